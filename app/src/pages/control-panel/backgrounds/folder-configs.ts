/*
 * Converts background folders to configs for export, and merges imported configs into the folder
 * store. On import, `folderConfigOf` first brings each raw record into one shape.
 * `applyFolderConfig` then finds or creates the folder and adds the members. Folders and
 * memberships are changed in place, so the store has to be saved once at the end.
 */
import {
  comparable,
  isRecord,
  textOf,
  trimmedText,
  type UnknownRecord,
  valuesIn,
} from '../../../../../shared/records.ts'
import type { CPFolderStore, Folder } from '../folder-store.ts'
import type { ResourceConfig } from '../share/resource-configs.ts'

const official = 'official_live_preset'

interface FolderConfig {
  readonly id: string
  readonly name: string
  readonly folder: UnknownRecord
  readonly members: readonly string[]
  readonly isOfficial: boolean
}

/** Returns a folder with its members for bundles and packages. */
export function folderConfig(store: CPFolderStore, id: string, name: string): ResourceConfig {
  // If the store has no such folder, a config still results, named by `name` or else by the id.
  const folder = store.getFolder('__global__', id)
  return {
    domain: 'backgrounds',
    id,
    type: 'backgroundFolder',
    data: {
      type: 'backgroundFolder',
      id,
      name: name || folder?.name || id,
      folder: structuredClone(folder),
      members: store.getMembers('__global__', id),
    },
  }
}

/** Adds the folders of an imported bundle or package. Existing folders only gain members. */
export function applyFolderConfigs(store: CPFolderStore, configs: readonly UnknownRecord[]): void {
  for (const config of configs.map(folderConfigOf)) {
    // A name of blanks is trimmed to an empty one, and such a config is skipped with its members.
    if (config.name !== '') applyFolderConfig(store, config)
  }
  store._save()
}

function applyFolderConfig(store: CPFolderStore, config: FolderConfig): void {
  // The folders are read again for each config, so two configs of the same name in one import end
  // up in one folder.
  const existing = folderFor(store.getFolders(), config)
  const folder = existing ?? newFolder(store, config)
  if (!folder) return
  if (!existing) {
    folder.name ||= config.name
    // Only an explicit false switches the trigger off; a missing value counts as on.
    folder.triggerEnabled = config.folder.triggerEnabled !== false
    if ('collapsed' in config.folder) folder.collapsed = config.folder.collapsed
  }
  if (config.isOfficial) {
    folder.source = official
    // The folder may have got another name. The next import finds it by this id
    folder.meta = { ...(isRecord(folder.meta) ? folder.meta : {}), source: official, configId: config.id }
  }
  const { memberships } = store._bucket()
  // The set keeps the present order and drops duplicates: snow, beach plus beach, city gives snow,
  // beach, city.
  memberships[folder.id] = [...new Set([...store.getMembers('__global__', folder.id), ...config.members])]
}

/**
 * Returns the existing folder for an imported one. Official packages never add to a folder that the user has created.
 */
function folderFor(folders: readonly Folder[], { id, name, isOfficial }: FolderConfig): Folder | undefined {
  // An official config sees only official folders, whereas other configs may match any folder. The
  // id is tried before the name, so a renamed folder is still found.
  const open = folders.filter(folder => !isOfficial || isOfficialFolder(folder))
  return (
    open.find(folder => id !== '' && (folder.id === id || (isRecord(folder.meta) && folder.meta.configId === id))) ??
    open.find(folder => comparable(folder.name) === comparable(name))
  )
}

function isOfficialFolder({ source, meta }: Folder): boolean {
  return source === official || (isRecord(meta) && meta.source === official)
}

function newFolder(store: CPFolderStore, { name, isOfficial }: FolderConfig): Folder | null {
  const names = new Set(store.getFolders().map(folder => comparable(folder.name)))
  // An official name may be taken by a folder that `folderFor` has left out, hence the free name.
  // For other configs, `folderFor` has already ruled out a folder of that name.
  const made = store.createFolder('__global__', isOfficial ? freeName(name, names) : name)
  return made.success ? made.folder : null
}

function freeName(name: string, names: ReadonlySet<string>): string {
  if (!names.has(comparable(name))) return name
  const marked = /^tvr_/i.test(name) ? name : `TVR_${name}`
  let free = marked
  // If `Seasons` and `tvr_seasons` exist, `TVR_Seasons` counts as taken too, because names are
  // compared without regard to case. The result is `TVR_Seasons_2`.
  for (let number = 2; names.has(comparable(free)); number += 1) free = `${marked}_${number}`
  return free
}

function folderConfigOf(config: UnknownRecord): FolderConfig {
  const data = isRecord(config.data) ? config.data : {}
  // Without a nested `folder` record, the data itself describes the folder.
  const folder = isRecord(data.folder) ? data.folder : data
  const members = valuesIn(data.members)
  return {
    id: String(folder.id ?? data.id ?? config.id ?? '').trim(),
    name: String(folder.name ?? data.name ?? config.name ?? '导入背景组').trim(),
    folder,
    members: members.map(member => trimmedText(member)).filter(member => member !== ''),
    isOfficial: textOf(config.source) === official,
  }
}
