import { withoutBackgroundEnding } from '../../../../../shared/media-files.ts'
import { isRecord, type UnknownRecord } from '../../../../../shared/records.ts'
import type { SharedAsset } from '../../../../bridge/control-panel.ts'
import { kindOfDomain } from '../tab-definitions.ts'

/** What the giver's panel calls a card or folder, and what this one does. Only what differs. */
export type Names = ReadonlyMap<string, string>
export type NamesByTab = ReadonlyMap<string, Names>

export const noNames: Names = new Map()

/**
 * Where the receiver has another file of the same name, the one from the bundle lies beside it under a new name. What the
 * manifest says of it must follow, or it would mean the receiver's own file.
 */
export function withNamesHere(manifest: UnknownRecord, names: NamesByTab): UnknownRecord {
  if (names.size === 0) return manifest
  const inTab = under(names)
  const members: Readonly<Record<string, (value: unknown) => unknown>> = {
    config: config => inTab(manifest.tabId, config),
    folders: folders => inTab(manifest.tabId, folders),
    resources: resources => eachRecord(resources, resource => inTab(resource.moduleId, resource)),
    resourceConfigs: configs => eachRecord(configs, config => inTab(config.domain, config)),
    script: script => inScript(script, inTab),
    workflow: script => inScript(script, inTab),
    workflowScripts: list => inScripts(list, inTab),
    tabs: tabs =>
      eachMember(tabs, (tab, tabId) => (tabId === 'workflowScripts' ? inScripts(tab, inTab) : inTab(tabId, tab))),
  }
  return eachMember(manifest, (value, name) =>
    Object.hasOwn(members, name) ? members[name]?.(value) : value,
  ) as UnknownRecord
}

/** The same for a workflow by itself. */
export function scriptWithNamesHere<Script extends object>(script: Script, names: NamesByTab): Script {
  return inScript(script, under(names)) as Script
}

type InTab = (tabId: unknown, value: unknown) => unknown

function under(names: NamesByTab): InTab {
  return (tabId, value) => {
    const own = names.get(String(tabId))
    return own ? renamed(value, own) : value
  }
}

export function namesOfFiles(assets: readonly SharedAsset[]): NamesByTab {
  const renamings = assets.flatMap(({ domain, id, fileName = '' }) => {
    // The id of a model is in its file and stays
    const tabId = domain === 'itemScenes' ? 'items' : domain !== 'models' && kindOfDomain(domain)?.tabId
    const name = cardIdOf(domain, fileName)
    return tabId && name && name !== cardIdOf(domain, id) ? [{ tabId, id, name }] : []
  })
  const byTab = Map.groupBy(renamings, ({ tabId }) => tabId)
  return new Map([...byTab].map(([tabId, list]) => [tabId, new Map(list.map(({ id, name }) => [id, name]))]))
}

export function cardIdOf(domain: string, fileName: string): string {
  if (domain === 'itemScenes') return fileName.replace(/\.itemscene\.json$/i, '')
  if (domain === 'effects') return fileName.replace(/\.effects\.json$/i, '')
  return domain === 'backgrounds' ? withoutBackgroundEnding(fileName) : fileName
}

/** Some keys have words before the card's id, such as `load:`; no file name has a colon. */
export function renamed(value: unknown, names: Names): unknown {
  if (typeof value === 'string') return names.get(value) ?? value
  if (Array.isArray(value)) return value.map(entry => renamed(entry, names))
  if (!isRecord(value)) return value
  const keyOf = (key: string) => {
    const start = key.lastIndexOf(':') + 1
    return key.slice(0, start) + (names.get(key.slice(start)) ?? key.slice(start))
  }
  return Object.fromEntries(Object.entries(value).map(([key, entry]) => [keyOf(key), renamed(entry, names)]))
}

function inScripts(list: unknown, inTab: InTab): unknown {
  return eachMember(list, (value, name) =>
    name === 'scripts' ? eachRecord(value, script => inScript(script, inTab)) : value,
  )
}

function inScript(script: unknown, inTab: InTab): unknown {
  return eachMember(script, (value, name) =>
    name === 'steps' ? eachRecord(value, step => withTarget(step, inTab)) : value,
  )
}

const targets = ['targetId', 'resourceId', 'targetName', 'resourceName']

function withTarget(step: UnknownRecord, inTab: InTab): unknown {
  return eachMember(step, (value, name) => {
    if (name === 'params') return withSceneFiles(value, inTab)
    return targets.includes(name) ? inTab(step.moduleId, value) : value
  })
}

/** Item scenes name the file of each layer; their templates have digests and stay as they are. */
function withSceneFiles(value: unknown, inTab: InTab): unknown {
  if (Array.isArray(value)) return value.map(entry => withSceneFiles(entry, inTab))
  return eachMember(value, (member, name) =>
    name === 'sourceRelativePath' ? inTab('items', member) : withSceneFiles(member, inTab),
  )
}

/** What is no record, or no list, stays as it is. */
function eachMember(value: unknown, changed: (member: unknown, name: string) => unknown): unknown {
  if (!isRecord(value)) return value
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, changed(member, name)]))
}

function eachRecord(value: unknown, changed: (record: UnknownRecord) => unknown): unknown {
  return Array.isArray(value) ? value.map(entry => (isRecord(entry) ? changed(entry) : entry)) : value
}
