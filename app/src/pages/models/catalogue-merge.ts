import type { ModelCatalogEntry } from '../../../bridge/models.ts'

type Entry = ModelCatalogEntry
type Entries = readonly Entry[]
/** Makes the entry to show from a scanned one and the shown one that it matches, if any. */
type MergeRule = (scanned: Entry, shown?: Entry) => Entry

/** Brings a new scan into the shown list: cards that stay keep their places, new ones come last. */
export function modelsMergeLocalScanWithVisibleState(scanned: Entries, shown: Entries): Entry[] {
  return modelsStableMergeByVisibleOrder(scanned, shown, keepKnownProductData)
}

export function modelsStableMergeByVisibleOrder(incoming: Entries, shown: Entries, merge: MergeRule): Entry[] {
  if (shown.length === 0) return incoming.map(entry => merge(entry))
  const index = modelsBuildEntryIndex(incoming)
  const placed = new Set<string>()
  const merged: Entry[] = []
  for (const entry of shown) {
    const match = index.get(modelsEntryKey(entry))
    if (!match) continue
    placed.add(modelsEntryKey(match))
    merged.push(merge(match, entry))
  }
  for (const entry of incoming) {
    const key = modelsEntryKey(entry)
    if (placed.has(key)) continue
    placed.add(key)
    merged.push(merge(entry))
  }
  return merged
}

export function modelsEntryKey(entry: Entry): string {
  return entry.path || entry.id || nameKey(entry)
}

/** Every key under which an entry may be looked for; the first entry that has a key holds it. */
export function modelsBuildEntryIndex(entries: Entries): ReadonlyMap<string, Entry> {
  const index = new Map<string, Entry>()
  for (const entry of entries) {
    for (const key of [entry.path, entry.id, nameKey(entry)]) if (key && !index.has(key)) index.set(key, entry)
  }
  return index
}

function nameKey({ source_type, model_name, name, product_name }: Entry): string {
  return `${source_type ?? ''}:${model_name || name || product_name || ''}`
}

/** A quick scan has not read the product data yet; until it has, the shown data stay. */
function keepKnownProductData(scanned: Entry, shown?: Entry): Entry {
  if (!shown || !scanned.metadata_pending) return scanned
  const { product_name, model_name, author, is_free, metadata } = shown
  const known = Object.entries({ product_name, model_name, author, is_free, metadata })
  return { ...scanned, ...Object.fromEntries(known.filter(([, value]) => value != null && value !== '')) }
}
