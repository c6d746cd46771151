import { Generation } from '../../../../shared/async/generation.ts'
import { recordsIn } from '../../../../shared/records.ts'
import type { ModelCatalogEntry } from '../../../bridge/models.ts'
import { shrinkImage } from './shrink-image.ts'

export type Entries = readonly ModelCatalogEntry[]

/**
 * `iconMark` identifies the full-size icon from which the stored small one was made, so that each icon is shrunk only
 * once.
 */
type CachedEntry = ModelCatalogEntry & { readonly iconMark?: string }

/**
 * All icons together get one million characters: the page reads all of local storage before it starts, and the settings
 * are stored there too.
 */
const maxLengthOfIcons = 1_000_000

/** Small icons by `iconMark`. */
const smallIcons = new Map<string, string>()

export function modelsCacheKey(folder: string): string {
  return `models.catalog.cache::${folder}`
}

/** Returns the list that was last shown for this folder, so that its cards appear before the scan ends. */
export function modelsLoadCachedEntries(folder: string | null): Entries {
  if (!folder) return []
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(modelsCacheKey(folder)) ?? '[]')
    return recordsIn(stored).map(entry => restoreEntry(entry as unknown as CachedEntry))
  } catch {
    return []
  }
}

function restoreEntry({ iconMark, ...entry }: CachedEntry): ModelCatalogEntry {
  if (iconMark && entry.iconBase64) smallIcons.set(iconMark, entry.iconBase64)
  return entry
}

/**
 * Stores the list now, with the small icons made so far, and again when the missing ones are made. The second time is
 * skipped if another list was saved meanwhile. Until the next scan, small icons replace the real ones.
 */
export async function modelsSaveCachedEntries(folder: string, entries: Entries): Promise<void> {
  const saving = saveGenerations.begin()
  const storedLength = (icon: string) => (isFileAddress(icon) ? cardIconLength : icon.length)
  const total = entries.reduce((sum, { iconBase64 = '' }) => sum + storedLength(iconBase64), 0)
  const maxIconLength = total > maxLengthOfIcons ? maxLengthOfIcons / entries.length : maxLengthOfIcons
  storeEntries(folder, entries, maxIconLength)
  let hasDrawn = false
  for (const { iconBase64: icon = '' } of entries) {
    if (isSmallEnough(icon, maxIconLength) || smallIcons.has(iconMarkOf(icon))) continue
    const small = await shrinkImage(icon, Math.min(maxIconLength, cardIconLength))
    if (small) smallIcons.set(iconMarkOf(icon), small)
    if (!saving.current) return
    hasDrawn = true
  }
  if (hasDrawn) storeEntries(folder, entries, maxIconLength)
}
const saveGenerations = new Generation()

function storeEntries(folder: string, entries: Entries, maxIconLength: number): void {
  try {
    const cached = entries.map(entry => withFittingIcon(entry, maxIconLength))
    localStorage.setItem(modelsCacheKey(folder), JSON.stringify(cached))
  } catch (error) {
    console.warn('[Models] the list could not be kept for the next start:', error)
  }
}

function withFittingIcon(entry: ModelCatalogEntry, maxIconLength: number): CachedEntry {
  const { iconBase64: icon = '' } = entry
  if (isSmallEnough(icon, maxIconLength)) return entry
  const iconMark = iconMarkOf(icon)
  const small = smallIcons.get(iconMark)
  if (small === undefined || small.length > 4 * maxIconLength) return { ...entry, iconBase64: undefined }
  return { ...entry, iconBase64: small, iconMark }
}

function isSmallEnough(icon: string, maxIconLength: number): boolean {
  return icon.length <= maxIconLength && !isFileAddress(icon)
}

/** True when the icon is the address of a file. Such an address is valid only until the launcher quits. */
function isFileAddress(icon: string): boolean {
  return icon.startsWith('https:')
}

/** Length of a data URL with a portrait as large as its card. */
const cardIconLength = 12_000

/** Identifies an icon by its length and a part from its middle. */
function iconMarkOf(icon: string): string {
  return `${icon.length} ${icon.slice(icon.length / 2, icon.length / 2 + 40)}`
}
