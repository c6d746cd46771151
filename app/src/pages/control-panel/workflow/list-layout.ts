import { normalizedFolders } from './normalize.ts'
import { presentText } from './values.ts'
import type { WorkflowFolder, WorkflowLibrary, WorkflowScript } from './workflow-records.ts'

/**
 * Returns the key of an entry at the root of the workflow list: `script:` or `folder:` and its id. A workflow is either
 * in one folder or at the root.
 */
export function rootKey(kind: 'script' | 'folder', id: string): string {
  return `${kind}:${id}`
}

export function parsedRootKey(key: string): { readonly kind: string; readonly id: string } {
  const [kind = '', id = ''] = key.split(':')
  return { kind, id }
}

/** Repairs a stored or imported list in place, so that it has each folder and each workflow exactly once. */
export function repairLayout(state: WorkflowLibrary): WorkflowLibrary {
  state.folders = normalizedFolders(state.folders)
  const unfiled = new Set(state.scripts.map(({ id }) => id))
  for (const folder of state.folders) folder.scriptIds = folder.scriptIds.filter(id => unfiled.delete(id))
  const folderKeys = state.folders.map(({ id }) => rootKey('folder', id))
  const unfiledKeys = [...unfiled].map(id => rootKey('script', id))
  const unplaced = new Set([...folderKeys, ...unfiledKeys])
  const wanted = [...storedOrder(state).map(canonical), ...folderKeys, ...unfiledKeys]
  state.order = wanted.filter(key => unplaced.delete(key))
  return state
}

/** Returns the stored order of the root. Without one, the workflows come before the folders. */
function storedOrder({ order, scripts }: WorkflowLibrary): readonly string[] {
  const stored: unknown = order
  return Array.isArray(stored) && stored.length > 0
    ? stored.map(key => presentText(key) ?? '')
    : scripts.map(({ id }) => rootKey('script', id))
}

function canonical(key: string): string {
  return key.split(':', 2).join(':')
}

/** Returns all workflows in the order of the list. Workflows that are missing in the list come last. */
export function inListOrder({ scripts, folders, order }: WorkflowLibrary): WorkflowScript[] {
  const byId = new Map(scripts.map(script => [script.id, script]))
  const members = new Map(folders.map(({ id, scriptIds }) => [id, scriptIds]))
  const ids = order.flatMap(key => {
    const { kind, id } = parsedRootKey(key)
    return kind === 'folder' ? (members.get(id) ?? []) : kind === 'script' ? [id] : []
  })
  return [...new Set([...ids, ...byId.keys()])].flatMap(id => byId.get(id) ?? [])
}

/** Returns a copy with the new items at the index, or at the end when the index is no number. */
export function insertedAt<Item>(items: readonly Item[], index: unknown, ...inserted: readonly Item[]): Item[] {
  const position = typeof index === 'number' && Number.isFinite(index) ? Math.max(0, index) : items.length
  return items.toSpliced(position, 0, ...inserted)
}

export interface ExportedLayout {
  readonly order: readonly string[]
  readonly folders: readonly WorkflowFolder[]
}

type Selection = readonly string[] | null

/**
 * Returns the order and the folders of a selection. Null selects all workflows or all folders. When only workflows were
 * selected, empty folders are left out.
 */
export function layoutOf(state: WorkflowLibrary, scriptIds: Selection, folderIds: Selection): ExportedLayout {
  const isChosen = (selection: Selection, id: string) => selection === null || selection.includes(id)
  const folders = state.folders
    .filter(({ id }) => isChosen(folderIds, id))
    .map(folder => ({ ...folder, scriptIds: folder.scriptIds.filter(id => isChosen(scriptIds, id)) }))
    .filter(folder => folder.scriptIds.length > 0 || !scriptIds || folderIds)
  const order = state.order.filter(key => {
    const { kind, id } = parsedRootKey(key)
    return kind === 'folder' ? folders.some(folder => folder.id === id) : kind === 'script' && isChosen(scriptIds, id)
  })
  return { order, folders }
}
