import { recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import type { CameraStore } from '../../control-panel/cameras/camera-store.ts'
import type { Folder } from '../../control-panel/folder-store.ts'

export const officialSource = 'official_live_preset'

/** Not translated, since the name is stored. */
const folderName = '官方预设镜头'

/**
 * Returns the id of the folder for all presets' cameras, and creates it if needed. Empty if the user has a folder of
 * their own with this name.
 */
export function ensureOfficialCameraFolder(store: CameraStore): string {
  const folders = store.getFolders().filter(isOfficial)
  const folder = folders.find(({ name }) => name.trim() === folderName) ?? folders[0] ?? newFolder(store)
  if (!folder) return ''
  for (const other of folders) {
    if (other === folder) continue
    store.setMembers(folder.id, [...new Set([...store.getMembers(folder.id), ...store.getMembers(other.id)])])
    store.deleteFolder(other.id)
  }
  if (folder.name !== folderName || folder.source !== officialSource || folder.triggerEnabled !== false) {
    Object.assign(folder, { name: folderName, source: officialSource, triggerEnabled: false })
    store._folderStore._save()
  }
  return folder.id
}

/** Returns true if the camera or folder came with a preset, even if the user has renamed it. */
export function isOfficial({ source, meta }: UnknownRecord): boolean {
  return source === officialSource || recordOf(meta).source === officialSource
}

function newFolder(store: CameraStore): Folder | null {
  const made = store.createFolder(folderName)
  return made.success ? made.folder : null
}
