import { normalizedFolders } from './normalize.ts'
import { presentText } from './values.ts'
import type { WorkflowFolder, WorkflowLibrary, WorkflowScript } from './workflow-records.ts'

/**
 * The root of the workflow list is a row of keys: `script:` or `folder:` and an id. A workflow stands in one folder or at
 * the root, never in both.
 */
export function rootKey(kind: 'script' | 'folder', id: string): string {
  return `${kind}:${id}`
}

export function parsedRootKey(key: string): { readonly kind: string; readonly id: string } {
  const [kind = '', id = ''] = key.split(':')
  return { kind, id }
}

/** In place, whatever was stored or imported: each folder and each workflow gets exactly one place. */
export function repairLayout(state: WorkflowLibrary): WorkflowLibrary {
  state.folders = normalizedFolders(state.folders)
  const loose = new Set(state.scripts.map(({ id }) => id))
  for (const folder of state.folders) folder.scriptIds = folder.scriptIds.filter(id => loose.delete(id))
  const folderKeys = state.folders.map(({ id }) => rootKey('folder', id))
  const looseKeys = [...loose].map(id => rootKey('script', id))
  const unplaced = new Set([...folderKeys, ...looseKeys])
  const wanted = [...storedOrder(state).map(canonical), ...folderKeys, ...looseKeys]
  state.order = wanted.filter(key => unplaced.delete(key))
  return state
}

/** Without a stored order the workflows come before the folders. */
function storedOrder({ order, scripts }: WorkflowLibrary): readonly string[] {
  const stored: unknown = order
  return Array.isArray(stored) && stored.length > 0
    ? stored.map(key => presentText(key) ?? '')
    : scripts.map(({ id }) => rootKey('script', id))
}

function canonical(key: string): string {
  return key.split(':', 2).join(':')
}

/** Every workflow once, as the list shows them; what the layout lost comes last. */
export function inListOrder({ scripts, folders, order }: WorkflowLibrary): WorkflowScript[] {
  const byId = new Map(scripts.map(script => [script.id, script]))
  const members = new Map(folders.map(({ id, scriptIds }) => [id, scriptIds]))
  const ids = order.flatMap(key => {
    const { kind, id } = parsedRootKey(key)
    return kind === 'folder' ? (members.get(id) ?? []) : kind === 'script' ? [id] : []
  })
  return [...new Set([...ids, ...byId.keys()])].flatMap(id => byId.get(id) ?? [])
}

/** A copy with the item at the index, or last when the index is no number. */
export function insertedAt<Item>(items: readonly Item[], index: unknown, ...inserted: readonly Item[]): Item[] {
  const place = typeof index === 'number' && Number.isFinite(index) ? Math.max(0, index) : items.length
  return items.toSpliced(place, 0, ...inserted)
}

export interface ExportedLayout {
  readonly order: readonly string[]
  readonly folders: readonly WorkflowFolder[]
}

type Selection = readonly string[] | null

/** The layout of a selection; null selects everything of its kind. Only a folder that was chosen itself may be empty. */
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
