import { isRecord } from '../../../../shared/records.ts'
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
    return Array.isArray(stored) ? stored.filter(isRecord).map(entry => takeEntry(entry as unknown as KeptEntry)) : []
  } catch {
    return []
  }
}

function takeEntry({ iconMark, ...entry }: KeptEntry): ModelCatalogEntry {
  if (iconMark && entry.iconBase64) smallIcons.set(iconMark, entry.iconBase64)
  return entry
}

/** Icons that do not fit in together are kept small: until the next scan they stand in for the real ones. */
export async function modelsSaveCachedEntries(folder: string, entries: Entries): Promise<void> {
  const total = entries.reduce((sum, { iconBase64 = '' }) => sum + iconBase64.length, 0)
  const room = total > charactersForIcons ? charactersForIcons / entries.length : charactersForIcons
  const kept: KeptEntry[] = []
  for (const entry of entries) kept.push(await withFittingIcon(entry, room))
  try {
    localStorage.setItem(modelsCacheKey(folder), JSON.stringify(kept))
  } catch (error) {
    console.warn('[Models] the list could not be kept for the next start:', error)
  }
}

/** The address of a file is good for this run only. */
async function withFittingIcon(entry: ModelCatalogEntry, room: number): Promise<KeptEntry> {
  const { iconBase64: icon = '' } = entry
  const isAddress = icon.startsWith('https:')
  if (!isAddress && icon.length <= room) return entry
  const iconMark = markOf(icon)
  const small = smallIcons.get(iconMark) ?? (await drawSmall(icon, Math.min(room, charactersForCard)))
  if (small === null || small.length > 4 * room) return { ...entry, iconBase64: undefined }
  smallIcons.set(iconMark, small)
  return { ...entry, iconBase64: small, iconMark }
}

/** As many as a portrait has that fills its card. */
const charactersForCard = 12_000

/** Two pictures of one length hardly ever agree in their middle. */
function markOf(icon: string): string {
  return `${icon.length} ${icon.slice(icon.length / 2, icon.length / 2 + 40)}`
}
