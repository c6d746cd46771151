import { firstFilledText, recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import type { CameraStore } from '../../control-panel/cameras/camera-store.ts'
import { dependenciesOf } from '../dependencies.ts'
import { managedDependencyId, managedDependencyKey } from '../resources/managed-ids.ts'
import { workflowDependencyOldIds } from '../rewriting/old-ids.ts'
import { belongsToPackage } from './storage-id.ts'

/**
 * Differs from the mark of the official folder, since `ensureOfficialCameraFolder` merges all folders with that mark.
 */
const groupSource = 'official_live_preset_group'

/**
 * Adds a preset's groups of cameras to the control panel. Register the cameras first, since the groups name them by
 * their new ids.
 */
export function registerCameraFolders(
  store: CameraStore,
  preset: Pick<LivePresetSummary, 'dependencyAssets'>,
  packageId: string,
): void {
  const cameras = dependenciesOf(preset).filter(({ listed }) => listed.domain === 'cameras')
  const folders = cameras.filter(({ listed }) => isCameraFolder(recordOf(listed.configData)))
  const ids = cameras.map(camera => ({
    id: firstFilledText(camera.listed.installedResourceId),
    oldIds: workflowDependencyOldIds(camera, null),
  }))
  for (const { listed } of folders) {
    const config = recordOf(listed.configData)
    const wanted = managedDependencyId('cameras', listed, firstFilledText(config.id, listed.title, listed.assetId))
    const id = groupId(store, wanted, packageId)
    const members = membersOf(config).map(member => ids.find(({ oldIds }) => oldIds.has(member))?.id || member)
    Object.assign(listed, { installedResourceId: id, installedRuntimeName: id })
    const name = firstFilledText(config.name, listed.title, id)
    const group = store.getFolder(id) ?? store.addFolder({ id, name, source: groupSource })
    // Groups of earlier versions don't name their package
    group.packageId = packageId
    store.setMembers(id, [...new Set(members)])
  }
}

/**
 * Returns the group's own id, unless a folder of the user's own or of another package has it, or had it when the group
 * was added.
 */
function groupId(store: CameraStore, wanted: string, packageId: string): string {
  const ownId = `TVR_${managedDependencyKey(packageId, 'package')}_${wanted}`
  const holder = store.getFolder(wanted)
  const isFree = !holder || (holder.source === groupSource && belongsToPackage(packageId, holder))
  return isFree && !store.getFolder(ownId) ? wanted : ownId
}

export function isCameraFolder({ type }: UnknownRecord): boolean {
  return type === 'cameraFolder'
}

function membersOf(config: UnknownRecord): readonly string[] {
  const members = config.members ?? recordOf(config.folder).members
  return Array.isArray(members) ? members.map(member => firstFilledText(member)).filter(Boolean) : []
}
