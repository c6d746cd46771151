/** A stored key combination, identified by `code` and the four modifiers. `key` and `label` are for display. */
export interface ShortcutRecord {
  readonly code: string
  readonly key: string
  readonly ctrlKey: boolean
  readonly metaKey: boolean
  readonly altKey: boolean
  readonly shiftKey: boolean
  readonly label?: string
}
