import type { TabId } from '../panel.ts'

/**
 * What the cards of a tab are called in their markup and for workflows. The workflow tab, which draws all other tabs
 * inside itself, knows the cards by it.
 */
export interface CardKind {
  readonly tabId: TabId
  /** As workflows store it, whatever the language. */
  readonly moduleLabel: string
  /** Data attribute with the card's id, as a script writes it: `modelId` for `data-model-id`. */
  readonly idKey: string
  readonly itemType: string
  readonly folderType: string
  /** Who keeps the cards: VTube Studio, or the launcher itself. */
  readonly source: 'vts' | 'store'
}

export interface CardRef extends CardKind {
  readonly id: string
}

export function selectorOf({ idKey }: CardKind): string {
  return `[data-${idKey.replace(/[A-Z]/g, letter => `-${letter.toLowerCase()}`)}]`
}

/** Under this key the user's data of a folder stand beside those of the cards. */
export function folderDataKey(folderId: string): string {
  return `folder:${folderId}`
}
