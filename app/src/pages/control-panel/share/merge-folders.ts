import { comparable, recordsIn, type UnknownRecord } from '../../../../../shared/records.ts'
import { type CPFolderStore, type Folder, newFolderId } from '../folder-store.ts'
import { kindOfTab } from '../tab-definitions.ts'
import type { Names } from './names-here.ts'

/** Where somebody else's folders go. */
interface FolderPlace {
  readonly tabId: string
  readonly store: CPFolderStore
  readonly key: string
}

/**
 * Files the members as they were. The user's own folders stay as they are: only where folders do nothing but sort, those of
 * one name become one. Gives the ids that the folders of the bundle have here, where they differ.
 */
export function mergeFolders(place: FolderPlace, given: unknown): Names {
  const { store, key } = place
  const folders = recordsIn(given).filter(({ name }) => comparable(name) !== '')
  const ids = new Map<string, string>()
  for (const folder of folders) {
    const here = folderHere(place, folder) ?? newFolder(place, folder)
    store.setMembers(key, here.id, united(store.getMembers(key, here.id), folder.members))
    if (here.id !== folder.id) ids.set(String(folder.id), here.id)
  }
  return ids
}

/** One that came with an earlier import, or makes no difference. */
function folderHere({ tabId, store, key }: FolderPlace, { id, name, members }: UnknownRecord): Folder | undefined {
  const folders = store.getFolders(key)
  const ofThatName = folders.filter(folder => comparable(folder.name) === comparable(name))
  const wanted = united([], members).toSorted().join('\n')
  const holdsTheSame = (folder: Folder) => store.getMembers(key, folder.id).toSorted().join('\n') === wanted
  const isAlike = kindOfTab(tabId)?.runsFolders ? holdsTheSame : () => true
  return folders.find(folder => folder.id === id) ?? ofThatName.find(isAlike)
}

/** With the id that it had, by which a later import finds it. */
function newFolder({ store, key }: FolderPlace, { id, name, triggerEnabled }: UnknownRecord): Folder {
  const folder = store.addFolder(key, {
    id: typeof id === 'string' && id !== '' && !(id in {}) ? id : newFolderId(),
    name: freeFolderName(store.getFolders(key), String(name).trim()),
  })
  if (triggerEnabled !== undefined) folder.triggerEnabled = triggerEnabled !== false
  return folder
}

export function freeFolderName(folders: readonly Folder[], wanted: string): string {
  const taken = new Set(folders.map(({ name }) => comparable(name)))
  let name = wanted
  for (let number = 2; taken.has(comparable(name)); number += 1) name = `${wanted} ${number}`
  return name
}

/** First those that are there, then the new ones. */
export function united(members: readonly string[], given: unknown): readonly string[] {
  const added = (Array.isArray(given) ? given : []).map(member => String(member ?? '').trim()).filter(Boolean)
  return [...new Set([...members, ...added])]
}
