import { firstFilledText, recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import type { CameraStore } from '../../control-panel/cameras/camera-store.ts'
import { dependenciesOf } from '../dependencies.ts'
import { managedDependencyId } from '../resources/managed-ids.ts'
import { workflowDependencyOldIds } from '../rewriting/old-ids.ts'

/** The one official folder would swallow it, if it had the same mark. */
const groupMark = 'official_live_preset_group'

/** Groups of cameras that a show runs together. Its cameras must be registered before. */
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
      store.addFolder({ id, name: firstFilledText(config.name, listed.title, id), source: groupMark })
    if (store.getFolder(id)?.source === groupMark) store.setMembers(id, [...new Set(members)])
  }
}

export function isCameraFolder({ type }: UnknownRecord): boolean {
  return type === 'cameraFolder'
}

function membersOf(config: UnknownRecord): readonly string[] {
  const members = config.members ?? recordOf(config.folder).members
  return Array.isArray(members) ? members.map(member => firstFilledText(member)).filter(Boolean) : []
}
