/*
 * Keeps what users add to cards in the tab records of `cpStateStore`, and sorts cards by it.
 * Changes to a single entry go through `changeEntry`, which drops entries that hold nothing; the
 * other methods edit the tab's record in place and then save. Exports are deep copies. Imports
 * pass `requireTabData` first and then only add, so existing entries, folders and positions stay
 * as they are.
 */
import { isRecord, recordsIn, trimmedText, type UnknownRecord, valuesIn } from '../../../../shared/records.ts'
import type { ItemMeta, TabUserRecord } from '../../services/cp-state.ts'
import { cpStateStore } from '../../services/cp-state-store.ts'
import { newFolderId } from './folder-store.ts'
import { inDisplayOrder } from './order.ts'

export interface TabConfiguration {
  readonly schema: 'cp_tab_config'
  readonly type: 'tab_config'
  readonly tabId: string
  readonly data: TabUserRecord
}

/** What users add to the cards of each tab: aliases, favourites, order, settings. Every change is stored at once. */
export class CPUserData {
  getAlias(tabId: string, itemId: string): string {
    return entryOf(tabId, itemId)?.alias ?? ''
  }

  /**
   * An empty alias is passed on as undefined, which makes `changeEntry` remove the member.
   * `toggleFavorite` and `moveToFolder` clear their members in the same way.
   */
  setAlias(tabId: string, itemId: string, alias: string): void {
    changeEntry(tabId, itemId, { alias: alias || undefined })
  }

  isFavorite(tabId: string, itemId: string): boolean {
    return Boolean(entryOf(tabId, itemId)?.favorite)
  }

  /**
   * Returns the new state, true if the card is a favourite now.
   */
  toggleFavorite(tabId: string, itemId: string): boolean {
    const favorite = !this.isFavorite(tabId, itemId)
    changeEntry(tabId, itemId, { favorite: favorite || undefined })
    return favorite
  }

  /** Returns the stored list, not a copy. */
  getSortOrder(tabId: string): readonly string[] {
    return cpStateStore.getTab(tabId).sortOrder
  }

  setSortOrder(tabId: string, itemIds: readonly string[]): void {
    // Stores a copy, so that later changes to the caller's array don't reach the state unsaved.
    cpStateStore.getTab(tabId).sortOrder = [...itemIds]
    cpStateStore.saveTabs()
  }

  sortItems<Card>(tabId: string, cards: readonly Card[], idOf: (card: Card) => string): Card[] {
    return sortedCards(tabId, cards, idOf, () => false, 9999)
  }

  /**
   * Returns a shallow copy, empty if the card has no entry. Setting a member of it changes nothing
   * in the state; use `setMeta` for that.
   */
  getMeta(tabId: string, itemId: string): ItemMeta {
    return { ...entryOf(tabId, itemId) }
  }

  setMeta(tabId: string, itemId: string, patch: UnknownRecord): void {
    changeEntry(tabId, itemId, patch)
  }

  moveToFolder(tabId: string, itemId: string, folderId?: string | null): void {
    changeEntry(tabId, itemId, { folderId: folderId || undefined })
  }

  /**
   * Takes the cards out of both the entries and the order, and saves once for all ids.
   */
  removeItem(tabId: string, ...itemIds: readonly string[]): void {
    const tab = cpStateStore.getTab(tabId)
    const removed = new Set(itemIds)
    for (const id of removed) delete tab.items[id]
    tab.sortOrder = tab.sortOrder.filter(id => !removed.has(id))
    cpStateStore.saveTabs()
  }

  exportTab(tabId: string): TabConfiguration {
    const { items, folders, sortOrder } = cpStateStore.getTab(tabId)
    // The clone is deep, so a configuration doesn't change when the user goes on editing the tab.
    const data = structuredClone({ items, folders, sortOrder })
    return { schema: 'cp_tab_config', type: 'tab_config', tabId, data }
  }

  /** Adds entries, folders and order from a configuration, and keeps what the tab already has. */
  importTab(tabId: string, configuration: unknown): void {
    // Must come first: it throws before anything in the tab has been touched.
    const data = requireTabData(tabId, configuration)
    const tab = cpStateStore.getTab(tabId)
    addItems(tab, data.items)
    addFolders(tab, data.folders)
    // New ids go behind the user's own order. With `hat` stored, importing `cup, hat` gives `hat,
    // cup`. The check runs against the growing list, so duplicates in the import are added once.
    for (const id of valuesIn(data.sortOrder).map(trimmedText)) {
      if (id && !tab.sortOrder.includes(id)) tab.sortOrder.push(id)
    }
    cpStateStore.saveTabs()
  }
}

export const cpUserData = new CPUserData()

/** Returns the data of a tab's configuration. Throws if it belongs to another tab. */
export function requireTabData(tabId: string, configuration: unknown): UnknownRecord {
  // Both the type and the tab must match, since card ids mean something only within their tab.
  // Data that isn't a record counts as empty.
  if (!isRecord(configuration) || configuration.type !== 'tab_config' || configuration.tabId !== tabId) {
    throw new Error('配置格式不匹配')
  }
  return isRecord(configuration.data) ? configuration.data : {}
}

/** Sorts cards like `CPUserData.sortItems`, with VTube Studio's built-in assets at the end. */
export const CPResourceCatalog = {
  sortItems<Card extends { readonly isBuiltinAsset?: unknown }>(
    tabId: string,
    cards: readonly Card[],
    idOf: (card: Card) => string,
    {
      isBuiltin = card => Boolean(card.isBuiltinAsset),
    }: { readonly isBuiltin?: (card: Card, id: string) => boolean } = {},
  ): Card[] {
    // Unlike `CPUserData.sortItems`, this tells `inDisplayOrder` which cards are built in.
    return sortedCards(tabId, cards, idOf, isBuiltin, Number.MAX_SAFE_INTEGER)
  },
}

function sortedCards<Card>(
  tabId: string,
  cards: readonly Card[],
  idOf: (card: Card) => string,
  isBuiltin: (card: Card, id: string) => boolean,
  lastPosition: number,
): Card[] {
  // Looking up positions in a map avoids searching the whole order for each card. A card that the
  // user never placed has the position undefined.
  const positions = new Map(cpUserData.getSortOrder(tabId).map((id, position) => [id, position]))
  const rank = (card: Card) => {
    const id = idOf(card)
    return {
      isFavorite: cpUserData.isFavorite(tabId, id),
      position: positions.get(id),
      isBuiltin: isBuiltin(card, id),
    }
  }
  return inDisplayOrder(cards, rank, lastPosition)
}

function entryOf(tabId: string, itemId: string): ItemMeta | undefined {
  const { items } = cpStateStore.getTab(tabId)
  // Card ids are arbitrary text, so an id such as `constructor` must not find a member that the
  // object inherits.
  return Object.hasOwn(items, itemId) ? items[itemId] : undefined
}

/** Changes an entry. Undefined members are removed, and an entry without any set value is deleted. */
function changeEntry(tabId: string, itemId: string, patch: UnknownRecord): void {
  const { items } = cpStateStore.getTab(tabId)
  // The patch is spread last, so its undefined members first replace the stored ones and are then
  // filtered out together with them.
  const entry = Object.fromEntries(
    Object.entries({ ...entryOf(tabId, itemId), ...patch }).filter(([, value]) => value !== undefined),
  )
  // An entry of `{ shortcut: null }` is deleted, while `{ shortcut: null, alias: 'Hat' }` is
  // stored with both members. 0 counts as a value.
  if (Object.values(entry).some(value => value !== null && value !== '' && value !== false)) items[itemId] = entry
  else delete items[itemId]
  cpStateStore.saveTabs()
}

function addItems(tab: TabUserRecord, given: unknown): void {
  for (const [name, entry] of Object.entries(isRecord(given) ? given : {})) {
    const id = name.trim()
    // An existing entry wins as a whole, without merging members. The test follows trimming, so `
    // hat ` can't bypass an existing `hat`.
    if (id && !Object.hasOwn(tab.items, id)) tab.items[id] = isRecord(entry) ? { ...entry } : {}
  }
}

function addFolders(tab: TabUserRecord, given: unknown): void {
  // Folders are compared by trimmed name in lower case, because the same folder may have different
  // ids in two configurations.
  const names = new Set(tab.folders.map(folder => trimmedText(folder.name).toLowerCase()))
  const ids = new Set(tab.folders.map(folder => folder.id))
  for (const folder of recordsIn(given)) {
    const name = trimmedText(folder.name)
    if (!name || names.has(name.toLowerCase())) continue
    // An imported id is kept if it is free, otherwise the folder gets a new one.
    const id = folder.id && !ids.has(folder.id) ? folder.id : newFolderId()
    // The new members come after the spread to override the imported ones. `order` is the length
    // before the push: with one folder present, the next gets 1.
    tab.folders.push({ ...folder, name, id, order: tab.folders.length })
    // Names and ids are recorded at once, so that duplicates within the import are caught, too.
    names.add(name.toLowerCase())
    ids.add(id)
  }
}
