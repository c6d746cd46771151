import { rootKey } from '../list-layout.ts'
import type { WorkflowScriptStore } from '../script-store.ts'

/** An entry of the workflow list that the user holds. */
export type ListEntry =
  /** `folderId`: where it was taken, null at the root. */
  | { readonly type: 'script'; readonly id: string; readonly folderId: string | null }
  | { readonly type: 'folder'; readonly id: string }

export type DropSide = 'before' | 'after'

export type ListPlace =
  | { readonly at: 'script'; readonly id: string; readonly folderId: string | null; readonly side: DropSide }
  | { readonly at: 'folder-head'; readonly id: string; readonly side: DropSide }
  | { readonly at: 'folder-body'; readonly id: string }
  | { readonly at: 'background' }

/** Where the entry goes: into a folder, or to the root. Without an index it becomes the last. */
export interface ListMove {
  readonly folderId: string | null
  readonly index: number | null
}

/** The orders as they stand now. */
export interface ListOrders {
  readonly root: readonly string[]
  membersOf(folderId: string): readonly string[]
}

/** What it means to drop the entry there; null when it means nothing. Folders never nest, and nothing moves onto itself. */
export function moveOf(entry: ListEntry, place: ListPlace, orders: ListOrders): ListMove | null {
  if (place.at === 'background') return { folderId: null, index: null }
  const isItself = place.id === entry.id && (place.at === 'script') === (entry.type === 'script')
  if (isItself) return null
  const key = rootKey(entry.type, entry.id)
  if (entry.type === 'folder') {
    if (place.at !== 'folder-head') return null
    return { folderId: null, index: indexBeside(orders.root, rootKey('folder', place.id), key, place.side) }
  }
  if (place.at !== 'script') return place.id === entry.folderId ? null : { folderId: place.id, index: null }
  const { folderId, side } = place
  return folderId
    ? { folderId, index: indexBeside(orders.membersOf(folderId), place.id, entry.id, side) }
    : { folderId, index: indexBeside(orders.root, rootKey('script', place.id), key, side) }
}

function indexBeside(order: readonly string[], targetKey: string, movedKey: string, side: DropSide): number {
  const index = order.filter(key => key !== movedKey).indexOf(targetKey)
  return index + (side === 'after' ? 1 : 0)
}

/** The next place in its own order; null at the end. */
export function stepOf(entry: ListEntry, by: -1 | 1, { root, membersOf }: ListOrders): ListMove | null {
  const folderId = entry.type === 'script' ? entry.folderId : null
  const order = folderId ? membersOf(folderId) : root
  const place = order.indexOf(folderId ? entry.id : rootKey(entry.type, entry.id))
  return place >= 0 && order[place + by] !== undefined ? { folderId, index: place + by } : null
}

export function ordersOf({ state }: WorkflowScriptStore): ListOrders {
  return {
    root: state.order,
    membersOf: folderId => state.folders.find(({ id }) => id === folderId)?.scriptIds ?? [],
  }
}

export function carryOut(store: WorkflowScriptStore, entry: ListEntry, { folderId, index }: ListMove): boolean {
  if (entry.type === 'folder') return store.moveRootEntryToIndex(rootKey('folder', entry.id), index)
  return store.moveScriptToFolder(entry.id, folderId, index)
}
