import { rootKey } from '../list-layout.ts'
import type { WorkflowScriptStore } from '../script-store.ts'

/** A workflow or folder that the user moves in the workflow list. */
export type ListEntry =
  /** `folderId`: the folder that the workflow is moved out of. Null for the root. */
  | { readonly type: 'script'; readonly id: string; readonly folderId: string | null }
  | { readonly type: 'folder'; readonly id: string }

export type DropSide = 'before' | 'after'

export type DropPosition =
  | { readonly at: 'script'; readonly id: string; readonly folderId: string | null; readonly side: DropSide }
  | { readonly at: 'folder-head'; readonly id: string; readonly side: DropSide }
  | { readonly at: 'folder-body'; readonly id: string }
  | { readonly at: 'background' }

/** Where the entry goes: into a folder, or to the root when `folderId` is null. Without an index it goes to the end. */
export interface ListMove {
  readonly folderId: string | null
  readonly index: number | null
}

/** The current order of the list: keys at the root, ids of workflows in each folder. */
export interface ListOrders {
  readonly root: readonly string[]
  membersOf(folderId: string): readonly string[]
}

/** Returns the move for a drop at this position. Null when the drop changes nothing. Folders can't be nested. */
export function moveOf(entry: ListEntry, position: DropPosition, orders: ListOrders): ListMove | null {
  if (position.at === 'background') return { folderId: null, index: null }
  const isItself = position.id === entry.id && (position.at === 'script') === (entry.type === 'script')
  if (isItself) return null
  const key = rootKey(entry.type, entry.id)
  if (entry.type === 'folder') {
    if (position.at !== 'folder-head') return null
    return { folderId: null, index: indexBeside(orders.root, rootKey('folder', position.id), key, position.side) }
  }
  if (position.at !== 'script') return position.id === entry.folderId ? null : { folderId: position.id, index: null }
  const { folderId, side } = position
  return folderId
    ? { folderId, index: indexBeside(orders.membersOf(folderId), position.id, entry.id, side) }
    : { folderId, index: indexBeside(orders.root, rootKey('script', position.id), key, side) }
}

function indexBeside(order: readonly string[], targetKey: string, movedKey: string, side: DropSide): number {
  const index = order.filter(key => key !== movedKey).indexOf(targetKey)
  return index + (side === 'after' ? 1 : 0)
}

/** Returns the move by one position up or down. Null at the end of the list or folder. */
export function moveBy(entry: ListEntry, by: -1 | 1, { root, membersOf }: ListOrders): ListMove | null {
  const folderId = entry.type === 'script' ? entry.folderId : null
  const order = folderId ? membersOf(folderId) : root
  const position = order.indexOf(folderId ? entry.id : rootKey(entry.type, entry.id))
  return position >= 0 && order[position + by] !== undefined ? { folderId, index: position + by } : null
}

export function ordersOf({ state }: WorkflowScriptStore): ListOrders {
  return {
    root: state.order,
    membersOf: folderId => state.folders.find(({ id }) => id === folderId)?.scriptIds ?? [],
  }
}

export function applyMove(store: WorkflowScriptStore, entry: ListEntry, { folderId, index }: ListMove): boolean {
  if (entry.type === 'folder') return store.moveRootEntryToIndex(rootKey('folder', entry.id), index)
  return store.moveScriptToFolder(entry.id, folderId, index)
}
