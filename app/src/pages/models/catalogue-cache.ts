import { Generation } from '../../../../shared/async/generation.ts'
import { recordsIn } from '../../../../shared/records.ts'
import type { ModelCatalogEntry } from '../../../bridge/models.ts'
import { drawSmall } from './small-icon.ts'

export type Entries = readonly ModelCatalogEntry[]

/** An entry whose icon was drawn small says from which one, so that this happens only once. */
type KeptEntry = ModelCatalogEntry & { readonly iconMark?: string }

/** The page waits at its start until all of local storage has been read, and the settings need room there too. */
const charactersForIcons = 1_000_000

/** Small icons by the mark of the one that they were drawn from. */
const smallIcons = new Map<string, string>()

export function modelsCacheKey(folder: string): string {
  return `models.catalog.cache::${folder}`
}

/** The list that was last shown for a folder, so that its cards are there before the scan is. */
export function modelsLoadCachedEntries(folder: string | null): Entries {
  if (!folder) return []
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(modelsCacheKey(folder)) ?? '[]')
    return recordsIn(stored).map(entry => takeEntry(entry as unknown as KeptEntry))
  } catch {
    return []
  }
}

function takeEntry({ iconMark, ...entry }: KeptEntry): ModelCatalogEntry {
  if (iconMark && entry.iconBase64) smallIcons.set(iconMark, entry.iconBase64)
  return entry
}

/**
 * Stores the list at once. Icons that do not fit in together are kept small: until the next scan they stand in for the
 * real ones. Those that must be drawn first follow later, unless another list has come by then.
 */
export async function modelsSaveCachedEntries(folder: string, entries: Entries): Promise<void> {
  const saving = savings.begin()
  const roomFor = (icon: string) => (isFile(icon) ? charactersForCard : icon.length)
  const total = entries.reduce((sum, { iconBase64 = '' }) => sum + roomFor(iconBase64), 0)
  const room = total > charactersForIcons ? charactersForIcons / entries.length : charactersForIcons
  storeEntries(folder, entries, room)
  let hasDrawn = false
  for (const { iconBase64: icon = '' } of entries) {
    if (fits(icon, room) || smallIcons.has(markOf(icon))) continue
    const small = await drawSmall(icon, Math.min(room, charactersForCard))
    if (small) smallIcons.set(markOf(icon), small)
    if (!saving.current) return
    hasDrawn = true
  }
  if (hasDrawn) storeEntries(folder, entries, room)
}
const savings = new Generation()

function storeEntries(folder: string, entries: Entries, room: number): void {
  try {
    const kept = entries.map(entry => withFittingIcon(entry, room))
    localStorage.setItem(modelsCacheKey(folder), JSON.stringify(kept))
  } catch (error) {
    console.warn('[Models] the list could not be kept for the next start:', error)
  }
}

function withFittingIcon(entry: ModelCatalogEntry, room: number): KeptEntry {
  const { iconBase64: icon = '' } = entry
  if (fits(icon, room)) return entry
  const iconMark = markOf(icon)
  const small = smallIcons.get(iconMark)
  if (small === undefined || small.length > 4 * room) return { ...entry, iconBase64: undefined }
  return { ...entry, iconBase64: small, iconMark }
}

function fits(icon: string, room: number): boolean {
  return icon.length <= room && !isFile(icon)
}

/** Its address is good for this run only. */
function isFile(icon: string): boolean {
  return icon.startsWith('https:')
}

/** As many as a portrait has that fills its card. */
const charactersForCard = 12_000

/** Two pictures of one length hardly ever agree in their middle. */
function markOf(icon: string): string {
  return `${icon.length} ${icon.slice(icon.length / 2, icon.length / 2 + 40)}`
}
