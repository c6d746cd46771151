import { firstFilledText, recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import type { CameraStore } from '../../control-panel/cameras/camera-store.ts'
import { dependenciesOf } from '../dependencies.ts'
import { managedDependencyId } from '../resources/managed-ids.ts'
import { workflowDependencyOldIds } from '../rewriting/old-ids.ts'

/**
 * Differs from the mark of the official folder, since `ensureOfficialCameraFolder` merges all folders with that mark.
 */
const groupSource = 'official_live_preset_group'

/**
 * Adds a preset's groups of cameras to the control panel. Register the cameras first, since the groups name them by
 * their new ids.
 */
export function registerCameraFolders(store: CameraStore, preset: Pick<LivePresetSummary, 'dependencyAssets'>): void {
  const cameras = dependenciesOf(preset).filter(({ listed }) => listed.domain === 'cameras')
  const folders = cameras.filter(({ listed }) => isCameraFolder(recordOf(listed.configData)))
  const ids = cameras.map(camera => ({
    id: firstFilledText(camera.listed.installedResourceId),
    oldIds: workflowDependencyOldIds(camera, null),
  }))
  for (const { listed } of folders) {
    const config = recordOf(listed.configData)
    const id = managedDependencyId('cameras', listed, firstFilledText(config.id, listed.title, listed.assetId))
    const members = membersOf(config).map(member => ids.find(({ oldIds }) => oldIds.has(member))?.id || member)
    Object.assign(listed, { installedResourceId: id, installedRuntimeName: id })
    if (!store.getFolder(id))
      store.addFolder({ id, name: firstFilledText(config.name, listed.title, id), source: groupSource })
    if (store.getFolder(id)?.source === groupSource) store.setMembers(id, [...new Set(members)])
  }
}

export function isCameraFolder({ type }: UnknownRecord): boolean {
  return type === 'cameraFolder'
}

function membersOf(config: UnknownRecord): readonly string[] {
  const members = config.members ?? recordOf(config.folder).members
  return Array.isArray(members) ? members.map(member => firstFilledText(member)).filter(Boolean) : []
}
