import type { CPFolderStore } from '../folder-store.ts'
import { moved } from '../order.ts'
import { cpUserData } from '../user-data.ts'

/** A card as the user takes hold of it. */
export interface CardSpot {
  readonly kind: 'item' | 'folder'
  readonly id: string
  /** Whether it stands among the cards of the open folder. */
  readonly isInside: boolean
}

export type Drop = 'reorder' | 'reorder-members' | 'put-into-folder' | 'reorder-folders'

/** What it means to drop one card on another; null when it means nothing. */
export function dropOf(card: CardSpot, target: CardSpot, hasOpenFolder: boolean): Drop | null {
  if (card.kind === target.kind && card.id === target.id) return null
  if (target.kind === 'folder') return card.kind === 'folder' ? 'reorder-folders' : 'put-into-folder'
  if (card.kind === 'folder') return null
  if (!hasOpenFolder) return 'reorder'
  return card.isInside && target.isInside ? 'reorder-members' : null
}

export interface DropPlace {
  readonly tabId: string
  readonly folderStore: CPFolderStore
  readonly folderKey: string
  readonly openFolderId: string | null
  /** Ids of the cards as they stand on the page. */
  readonly shownIds: readonly string[]
}

export function carryOutDrop(drop: Drop, cardId: string, targetId: string, place: DropPlace): void {
  const { tabId, folderStore, folderKey, openFolderId, shownIds } = place
  if (drop === 'reorder-folders') folderStore.moveFolder(folderKey, cardId, targetId)
  else if (drop === 'put-into-folder') folderStore.addMember(folderKey, targetId, cardId)
  else if (drop === 'reorder') {
    const order = moved([...new Set(shownIds)], cardId, targetId)
    if (order) cpUserData.setSortOrder(tabId, withTheUnseen(order, cpUserData.getSortOrder(tabId)))
  } else if (openFolderId !== null) {
    const order = moved(folderStore.getMembers(folderKey, openFolderId), cardId, targetId)
    if (order) folderStore.setMembers(folderKey, openFolderId, order)
  }
}

/** Cards that are not shown now, such as those of another model, keep their order. */
function withTheUnseen(order: readonly string[], stored: readonly string[]): string[] {
  const shown = new Set(order)
  return [...order, ...stored.filter(id => !shown.has(id))]
}
