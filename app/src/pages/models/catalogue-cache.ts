import { isRecord } from '../../../../shared/records.ts'
import type { ModelCatalogEntry } from '../../../bridge/models.ts'

export type Entries = readonly ModelCatalogEntry[]

/** The page waits at its start until all of local storage has been read, and the settings need room there too. */
const charactersForIcons = 1_000_000

export function modelsCacheKey(folder: string): string {
  return `models.catalog.cache::${folder}`
}

/** The list that was last shown for a folder, so that its cards are there before the scan is. */
export function modelsLoadCachedEntries(folder: string | null): Entries {
  if (!folder) return []
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(modelsCacheKey(folder)) ?? '[]')
    return Array.isArray(stored) ? stored.filter(isRecord).map(entry => entry as unknown as ModelCatalogEntry) : []
  } catch {
    return []
  }
}

/** Of a very long list only the first icons are kept; the others come with the next scan. The address of a file is good for this run only. */
export function modelsSaveCachedEntries(folder: string, entries: Entries): void {
  let space = charactersForIcons
  const kept = entries.map(entry => {
    space -= entry.iconBase64?.length ?? 0
    return space < 0 || entry.iconBase64?.startsWith('https:') ? { ...entry, iconBase64: undefined } : entry
  })
  try {
    localStorage.setItem(modelsCacheKey(folder), JSON.stringify(kept))
  } catch (error) {
    console.warn('[Models] the list could not be kept for the next start:', error)
  }
}
