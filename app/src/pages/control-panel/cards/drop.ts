import type { CPFolderStore } from '../folder-store.ts'
import { withMoved } from '../order.ts'
import { cpUserData } from '../user-data.ts'

/** A dragged card, or the card under it. */
export interface CardSpot {
  readonly kind: 'item' | 'folder'
  readonly id: string
  /** Whether the card is drawn inside the open folder. */
  readonly isInside: boolean
}

export type Drop = 'reorder' | 'reorder-members' | 'put-into-folder' | 'reorder-folders'

/** Returns what happens when a card is dropped on another one. Null for nothing. */
export function dropBetween(card: CardSpot, target: CardSpot, hasOpenFolder: boolean): Drop | null {
  if (card.kind === target.kind && card.id === target.id) return null
  if (target.kind === 'folder') return card.kind === 'folder' ? 'reorder-folders' : 'put-into-folder'
  if (card.kind === 'folder') return null
  if (!hasOpenFolder) return 'reorder'
  return card.isInside && target.isInside ? 'reorder-members' : null
}

export interface DropContext {
  readonly tabId: string
  readonly folderStore: CPFolderStore
  readonly folderKey: string
  readonly openFolderId: string | null
  /** Ids of the visible cards in display order. */
  readonly shownIds: readonly string[]
}

export function applyDrop(drop: Drop, cardId: string, targetId: string, context: DropContext): void {
  const { tabId, folderStore, folderKey, openFolderId, shownIds } = context
  if (drop === 'reorder-folders') folderStore.moveFolder(folderKey, cardId, targetId)
  else if (drop === 'put-into-folder') folderStore.addMember(folderKey, targetId, cardId)
  else if (drop === 'reorder') {
    const order = withMoved([...new Set(shownIds)], cardId, targetId)
    if (order) cpUserData.setSortOrder(tabId, withHiddenCards(order, cpUserData.getSortOrder(tabId)))
  } else if (openFolderId !== null) {
    const order = withMoved(folderStore.getMembers(folderKey, openFolderId), cardId, targetId)
    if (order) folderStore.setMembers(folderKey, openFolderId, order)
  }
}

/** Adds the stored ids of cards that aren't shown now, such as those of another model, in their old order. */
function withHiddenCards(order: readonly string[], stored: readonly string[]): string[] {
  const shown = new Set(order)
  return [...order, ...stored.filter(id => !shown.has(id))]
}
