/**
 * Storage key of an import that has begun. First the bundle's files are installed, then the cards that use them. If the
 * launcher ends in between, its next start reads this record and completes the import.
 */
export const unfinishedImportKey = 'cp_unfinished_import'

export interface UnfinishedImport {
  readonly bundlePath: string
  /** Bundle types that the user could choose at that point, the most likely one first. */
  readonly types: readonly string[]
  /** Empty if the bundle doesn't belong to a single tab. */
  readonly tabId: string
}
