import type { CardKind } from '../tab-definitions.ts'

export interface CardRef extends CardKind {
  readonly id: string
}

export function selectorOf({ idKey }: CardKind): string {
  return `[data-${idKey.replace(/[A-Z]/g, letter => `-${letter.toLowerCase()}`)}]`
}

/** Returns the key under which `CPUserData` stores a folder's data, beside the data of cards. */
export function folderDataKey(folderId: string): string {
  return `folder:${folderId}`
}
