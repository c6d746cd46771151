import type { CardKind } from '../tab-definitions.ts'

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
