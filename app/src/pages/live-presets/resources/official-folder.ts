import { recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import type { CameraStore } from '../../control-panel/cameras/camera-store.ts'
import type { Folder } from '../../control-panel/folder-store.ts'

export const official = 'official_live_preset'

/** The same in every language, since it is stored. */
const folderName = '官方预设镜头'

/** The one folder for the cameras of all presets. Empty when the user has a folder of this name himself. */
export function ensureOfficialCameraFolder(store: CameraStore): string {
  const folders = store.getFolders().filter(isOfficial)
  const folder = folders.find(({ name }) => name.trim() === folderName) ?? folders[0] ?? newFolder(store)
  if (!folder) return ''
  for (const other of folders) {
    if (other === folder) continue
    store.setMembers(folder.id, [...new Set([...store.getMembers(folder.id), ...store.getMembers(other.id)])])
    store.deleteFolder(other.id)
  }
  if (folder.name !== folderName || folder.source !== official || folder.triggerEnabled !== false) {
    Object.assign(folder, { name: folderName, source: official, triggerEnabled: false })
    store._folderStore._save()
  }
  return folder.id
}

/** Marked by a preset, whatever the user has called it since. */
export function isOfficial({ source, meta }: UnknownRecord): boolean {
  return source === official || recordOf(meta).source === official
}

function newFolder(store: CameraStore): Folder | null {
  const made = store.createFolder(folderName)
  return made.success ? made.folder : null
}
