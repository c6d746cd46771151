import { comparable, isRecord, type UnknownRecord } from '../../../../../shared/records.ts'
import type { CPFolderStore, Folder } from '../folder-store.ts'
import type { Names } from './names-here.ts'

/**
 * Folders of one name become one, with the members of both. Gives the ids that the folders of the bundle have here, where
 * they differ.
 */
export function mergeFolders(store: CPFolderStore, key: string, given: unknown): Names {
  const folders = (Array.isArray(given) ? given.filter(isRecord) : []).filter(({ name }) => comparable(name) !== '')
  const ids = new Map<string, string>()
  for (const folder of folders) {
    const here = folderHere(store, key, folder)
    if (!here) continue
    if (folder.triggerEnabled !== undefined) here.triggerEnabled = folder.triggerEnabled !== false
    store.setMembers(key, here.id, united(store.getMembers(key, here.id), folder.members))
    if (here.id !== folder.id) ids.set(String(folder.id), here.id)
  }
  return ids
}

/** Of several with this name, the one that came from the same bundle. */
function folderHere(store: CPFolderStore, key: string, { id, name }: UnknownRecord): Folder | null {
  const ofThatName = store.getFolders(key).filter(folder => comparable(folder.name) === comparable(name))
  const here = ofThatName.find(folder => folder.id === id) ?? ofThatName[0]
  if (here) return here
  const made = store.createFolder(key, String(name))
  return made.success ? made.folder : null
}

/** First those that are there, then the new ones. */
export function united(members: readonly string[], given: unknown): readonly string[] {
  const added = (Array.isArray(given) ? given : []).map(member => String(member ?? '').trim()).filter(Boolean)
  return [...new Set([...members, ...added])]
}
