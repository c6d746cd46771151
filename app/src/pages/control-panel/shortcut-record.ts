/** A key combination as it is stored. `code` and the four modifiers make it what it is; the rest is for people. */
export interface ShortcutRecord {
  readonly code: string
  readonly key: string
  readonly ctrlKey: boolean
  readonly metaKey: boolean
  readonly altKey: boolean
  readonly shiftKey: boolean
  readonly label?: string
}
