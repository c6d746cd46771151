import { rulesOfDomain } from '../../../../../shared/asset-domains.ts'
import { withoutBackgroundExtension } from '../../../../../shared/media-files.ts'
import { isRecord, type UnknownRecord } from '../../../../../shared/records.ts'
import type { SharedAsset } from '../../../../bridge/control-panel.ts'

/** Names of imported cards and folders on this computer, by their names in the bundle. Has only those that differ. */
export type ImportedNames = ReadonlyMap<string, string>
export type NamesByTab = ReadonlyMap<string, ImportedNames>

export const noNames: ImportedNames = new Map()

/**
 * Replaces the names of imported cards in a manifest. An imported file gets another name if the user has a different
 * file with the same name, and the manifest would otherwise refer to the user's own file.
 */
export function withImportedNames(manifest: UnknownRecord, names: NamesByTab): UnknownRecord {
  if (names.size === 0) return manifest
  const renameInTab = renamerFor(names)
  const members: Readonly<Record<string, (value: unknown) => unknown>> = {
    config: config => renameInTab(manifest.tabId, config),
    folders: folders => renameInTab(manifest.tabId, folders),
    resources: resources => eachRecord(resources, resource => renameInTab(resource.moduleId, resource)),
    resourceConfigs: configs => eachRecord(configs, config => renameInTab(config.domain, config)),
    script: script => renameInScript(script, renameInTab),
    workflow: script => renameInScript(script, renameInTab),
    workflowScripts: list => renameInScripts(list, renameInTab),
    tabs: tabs =>
      eachMember(tabs, (tab, tabId) =>
        tabId === 'workflowScripts' ? renameInScripts(tab, renameInTab) : renameInTab(tabId, tab),
      ),
  }
  return eachMember(manifest, (value, name) =>
    Object.hasOwn(members, name) ? members[name]?.(value) : value,
  ) as UnknownRecord
}

/** Replaces the names of imported cards in a single workflow. */
export function scriptWithImportedNames<Script extends object>(script: Script, names: NamesByTab): Script {
  return renameInScript(script, renamerFor(names)) as Script
}

type RenameInTab = (tabId: unknown, value: unknown) => unknown

function renamerFor(names: NamesByTab): RenameInTab {
  return (tabId, value) => {
    const own = names.get(String(tabId))
    return own ? renamed(value, own) : value
  }
}

export function namesOfFiles(assets: readonly SharedAsset[]): NamesByTab {
  const renamings = assets.flatMap(({ domain, id, fileName = '' }) => {
    // Models keep their id, since it is in their files
    const tabId = domain !== 'models' && rulesOfDomain(domain)?.tabId
    const name = cardIdOf(domain, fileName)
    return tabId && name && name !== cardIdOf(domain, id) ? [{ tabId, id, name }] : []
  })
  const byTab = Map.groupBy(renamings, ({ tabId }) => tabId)
  return new Map([...byTab].map(([tabId, list]) => [tabId, new Map(list.map(({ id, name }) => [id, name]))]))
}

export function cardIdOf(domain: string, fileName: string): string {
  if (domain === 'itemScenes') return fileName.replace(/\.itemscene\.json$/i, '')
  if (domain === 'effects') return fileName.replace(/\.effects\.json$/i, '')
  return domain === 'backgrounds' ? withoutBackgroundExtension(fileName) : fileName
}

/**
 * Replaces names in values and keys. Some keys have a prefix before the card's id, such as `load:`; file names can't
 * contain a colon.
 */
export function renamed(value: unknown, names: ImportedNames): unknown {
  if (typeof value === 'string') return names.get(value) ?? value
  if (Array.isArray(value)) return value.map(entry => renamed(entry, names))
  if (!isRecord(value)) return value
  const keyOf = (key: string) => {
    const start = key.lastIndexOf(':') + 1
    return key.slice(0, start) + (names.get(key.slice(start)) ?? key.slice(start))
  }
  return Object.fromEntries(Object.entries(value).map(([key, entry]) => [keyOf(key), renamed(entry, names)]))
}

function renameInScripts(list: unknown, renameInTab: RenameInTab): unknown {
  return eachMember(list, (value, name) =>
    name === 'scripts' ? eachRecord(value, script => renameInScript(script, renameInTab)) : value,
  )
}

function renameInScript(script: unknown, renameInTab: RenameInTab): unknown {
  return eachMember(script, (value, name) =>
    name === 'steps' ? eachRecord(value, step => withTarget(step, renameInTab)) : value,
  )
}

const targets = ['targetId', 'resourceId', 'targetName', 'resourceName']

function withTarget(step: UnknownRecord, renameInTab: RenameInTab): unknown {
  return eachMember(step, (value, name) => {
    if (name === 'params') return withSceneFiles(value, renameInTab)
    return targets.includes(name) ? renameInTab(step.moduleId, value) : value
  })
}

/** Renames the files in an item scene's bindings. Leaves its template unchanged, since it has a digest. */
function withSceneFiles(value: unknown, renameInTab: RenameInTab): unknown {
  if (Array.isArray(value)) return value.map(entry => withSceneFiles(entry, renameInTab))
  return eachMember(value, (member, name) =>
    name === 'sourceRelativePath' ? renameInTab('items', member) : withSceneFiles(member, renameInTab),
  )
}

/** Changes each member of a record. Returns any other value unchanged. */
function eachMember(value: unknown, changed: (member: unknown, name: string) => unknown): unknown {
  if (!isRecord(value)) return value
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, changed(member, name)]))
}

function eachRecord(value: unknown, changed: (record: UnknownRecord) => unknown): unknown {
  return Array.isArray(value) ? value.map(entry => (isRecord(entry) ? changed(entry) : entry)) : value
}
