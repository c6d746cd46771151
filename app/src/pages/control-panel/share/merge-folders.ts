import { comparable, recordsIn, trimmedText, type UnknownRecord, valuesIn } from '../../../../../shared/records.ts'
import { type CPFolderStore, type Folder, newFolderId } from '../folder-store.ts'
import { kindOfTab } from '../tab-definitions.ts'
import type { ImportedNames } from './imported-names.ts'

/** The folders of a tab into which others are merged. */
interface FolderTarget {
  readonly tabId: string
  readonly store: CPFolderStore
  readonly key: string
}

/**
 * Adds imported folders with their members. In tabs whose folders can be run, a folder with the same name but other
 * members is added beside the user's own. In other tabs the two are merged. Returns the new ids of folders that got
 * another id.
 */
export function mergeFolders(target: FolderTarget, given: unknown): ImportedNames {
  const { store, key } = target
  const folders = recordsIn(given).filter(({ name }) => comparable(name) !== '')
  const ids = new Map<string, string>()
  for (const folder of folders) {
    const existing = findFolder(target, folder) ?? newFolder(target, folder)
    store.setMembers(key, existing.id, mergedMembers(store.getMembers(key, existing.id), folder.members))
    if (existing.id !== folder.id) ids.set(String(folder.id), existing.id)
  }
  return ids
}

function findFolder({ tabId, store, key }: FolderTarget, given: UnknownRecord): Folder | undefined {
  const folders = store.getFolders(key)
  if (kindOfTab(tabId)?.runsFolders) return sameFolder(folders, ({ id }) => store.getMembers(key, id), given)
  const ofThatName = folders.find(({ name }) => comparable(name) === comparable(given.name))
  return folders.find(({ id }) => id === given.id) ?? ofThatName
}

/** Finds a folder with the same members that has the same id or name, or an id from an earlier import. */
export function sameFolder(
  folders: readonly Folder[],
  membersOf: (folder: Folder) => readonly string[],
  { id, name, members }: UnknownRecord,
): Folder | undefined {
  const contentOf = (list: readonly string[]) => list.toSorted().join('\n')
  const wanted = contentOf(mergedMembers([], members))
  const isNamesake = (folder: Folder) =>
    folder.id === id || folder.id.startsWith(`${id}_`) || comparable(folder.name) === comparable(name)
  return folders.find(folder => isNamesake(folder) && contentOf(membersOf(folder)) === wanted)
}

function newFolder({ store, key }: FolderTarget, { id, name, triggerEnabled }: UnknownRecord): Folder {
  const folders = store.getFolders(key)
  const folder = store.addFolder(key, {
    id: freeFolderId(folders, id),
    name: freeFolderName(folders, String(name).trim()),
  })
  if (triggerEnabled !== undefined) folder.triggerEnabled = triggerEnabled !== false
  return folder
}

/** Returns the wanted id, with a number if it is in use. Later imports find the folder by it. */
export function freeFolderId(folders: readonly Folder[], wanted: unknown): string {
  // Member lists are stored by folder id, and a member of all objects such as `constructor` would break them
  if (typeof wanted !== 'string' || wanted === '' || wanted in {}) return newFolderId()
  const used = new Set(folders.map(({ id }) => id))
  let id = wanted
  for (let number = 2; used.has(id); number += 1) id = `${wanted}_${number}`
  return id
}

export function freeFolderName(folders: readonly Folder[], wanted: string): string {
  const used = new Set(folders.map(({ name }) => comparable(name)))
  let name = wanted
  for (let number = 2; used.has(comparable(name)); number += 1) name = `${wanted} ${number}`
  return name
}

/** Returns the existing members followed by the new ones, without duplicates. */
export function mergedMembers(members: readonly string[], given: unknown): readonly string[] {
  const added = valuesIn(given)
    .map(member => trimmedText(member))
    .filter(Boolean)
  return [...new Set([...members, ...added])]
}
