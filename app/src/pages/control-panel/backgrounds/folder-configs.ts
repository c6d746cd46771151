import { comparable, isRecord, textOf, type UnknownRecord } from '../../../../../shared/records.ts'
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

/** A folder with what it holds, as bundles and packages carry it. */
export function folderConfig(store: CPFolderStore, id: string, name: string): ResourceConfig {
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

/** Takes over the folders of somebody else's bundle or package. Those of the user only gain members. */
export function applyFolderConfigs(store: CPFolderStore, configs: readonly UnknownRecord[]): void {
  for (const config of configs.map(folderConfigOf)) {
    if (config.name !== '') applyFolderConfig(store, config)
  }
  store._save()
}

function applyFolderConfig(store: CPFolderStore, config: FolderConfig): void {
  const existing = folderFor(store.getFolders(), config)
  const folder = existing ?? newFolder(store, config)
  if (!folder) return
  if (!existing) {
    folder.name ||= config.name
    folder.triggerEnabled = config.folder.triggerEnabled !== false
    if ('collapsed' in config.folder) folder.collapsed = config.folder.collapsed
  }
  if (config.isOfficial) {
    folder.source = official
    // The folder may have had to take another name: by this it is found the next time
    folder.meta = { ...(isRecord(folder.meta) ? folder.meta : {}), source: official, configId: config.id }
  }
  const { memberships } = store._bucket()
  memberships[folder.id] = [...new Set([...store.getMembers('__global__', folder.id), ...config.members])]
}

/** What a package brings never goes into a folder that the user made. */
function folderFor(folders: readonly Folder[], { id, name, isOfficial }: FolderConfig): Folder | undefined {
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
  const taken = new Set(store.getFolders().map(folder => comparable(folder.name)))
  const made = store.createFolder('__global__', isOfficial ? freeName(name, taken) : name)
  return made.success ? made.folder : null
}

function freeName(name: string, taken: ReadonlySet<string>): string {
  if (!taken.has(comparable(name))) return name
  const marked = /^tvr_/i.test(name) ? name : `TVR_${name}`
  let free = marked
  for (let number = 2; taken.has(comparable(free)); number += 1) free = `${marked}_${number}`
  return free
}

function folderConfigOf(config: UnknownRecord): FolderConfig {
  const data = isRecord(config.data) ? config.data : {}
  const folder = isRecord(data.folder) ? data.folder : data
  const members = Array.isArray(data.members) ? data.members : []
  return {
    id: String(folder.id ?? data.id ?? config.id ?? '').trim(),
    name: String(folder.name ?? data.name ?? config.name ?? '导入背景组').trim(),
    folder,
    members: members.map(member => String(member ?? '').trim()).filter(member => member !== ''),
    isOfficial: textOf(config.source) === official,
  }
}
