import type { ModelCatalogEntry } from '../../../bridge/models.ts'

type Entry = ModelCatalogEntry
type Entries = readonly Entry[]
/** Returns the entry to show for a scanned one. `shown` is the entry of the same model in the current list. */
type MergeRule = (scanned: Entry, shown?: Entry) => Entry

/** Merges a new scan into the shown list. Known models keep their position, and new ones are added at the end. */
export function modelsMergeLocalScanWithVisibleState(scanned: Entries, shown: Entries): Entry[] {
  return modelsStableMergeByVisibleOrder(scanned, shown, keepKnownProductData)
}

export function modelsStableMergeByVisibleOrder(incoming: Entries, shown: Entries, merge: MergeRule): Entry[] {
  if (shown.length === 0) return incoming.map(entry => merge(entry))
  const index = modelsBuildEntryIndex(incoming)
  const mergedKeys = new Set<string>()
  const merged: Entry[] = []
  for (const entry of shown) {
    const match = index.get(modelsEntryKey(entry))
    if (!match) continue
    mergedKeys.add(modelsEntryKey(match))
    merged.push(merge(match, entry))
  }
  for (const entry of incoming) {
    const key = modelsEntryKey(entry)
    if (mergedKeys.has(key)) continue
    mergedKeys.add(key)
    merged.push(merge(entry))
  }
  return merged
}

export function modelsEntryKey(entry: Entry): string {
  return entry.path || entry.id || nameKey(entry)
}

/** Indexes the entries by path, id and name. The first entry with a key keeps it. */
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

/** Keeps the shown product data while a quick scan has not read them from the model file yet. */
function keepKnownProductData(scanned: Entry, shown?: Entry): Entry {
  if (!shown || !scanned.metadata_pending) return scanned
  const { product_name, model_name, author, is_free, metadata } = shown
  const known = Object.entries({ product_name, model_name, author, is_free, metadata })
  return { ...scanned, ...Object.fromEntries(known.filter(([, value]) => value != null && value !== '')) }
}
