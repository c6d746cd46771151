/**
 * A bundle's files come first, and what uses them afterwards. Until both are there the settings file names the import under
 * this key, so that the next start can bring to an end what this one was kept from.
 */
export const unfinishedImportKey = 'cp_unfinished_import'

export interface UnfinishedImport {
  readonly bundlePath: string
  /** As the place that it was chosen at takes them, the most likely one first. */
  readonly types: readonly string[]
  /** Empty for what belongs to no single tab. */
  readonly tabId: string
}
