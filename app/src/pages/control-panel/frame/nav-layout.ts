import { isRecord } from '../../../../../shared/records.ts'
import type { DropPosition } from '../../../js/nav-layout.ts'
import type { TabId } from '../panel.ts'

/** One line of the navigation: a tab, or a divider that heads the tabs up to the next divider. */
export type NavLayoutEntry = TabEntry | DividerEntry

interface TabEntry {
  readonly type: 'tab'
  readonly id: TabId
}

interface DividerEntry {
  readonly type: 'separator'
  readonly id: string
  readonly collapsed: boolean
}

/** Every registered tab exactly once, dividers anywhere. */
export type NavLayout = readonly NavLayoutEntry[]

const preferredOrder = [
  'expressions',
  'livePresets',
  'modelStyles',
  { type: 'separator', id: 'primary-separator' },
  'models',
  'items',
  'postfx',
  'backgrounds',
  'cameras',
  'workflow',
  { type: 'separator', id: 'advanced-separator' },
  'settings',
]

/** Orders that earlier versions began with. Who never changed them gets the present one. */
const formerOrders = [
  'expressions,livePresets,models,modelStyles,|,items,postfx,backgrounds,cameras,workflow,|,settings',
  'expressions,livePresets,models,|,items,postfx,backgrounds,cameras,workflow,|,modelStyles,settings',
]

export function defaultNavLayout(tabs: readonly TabId[]): NavLayout {
  const known = readEntries(preferredOrder, tabs)
  const named = new Set(known.map(entry => entry.id))
  return [...known, ...tabs.filter(id => !named.has(id)).map(tabEntry)]
}

/** Makes a valid layout of any stored value, damaged ones included. */
export function normalizeNavLayout(stored: unknown, tabs: readonly TabId[]): NavLayout {
  if (!Array.isArray(stored)) return defaultNavLayout(tabs)
  const layout = readEntries(stored, tabs)
  const missing = tabs.filter(id => !layout.some(entry => isTab(entry, id))).map(tabEntry)
  const settings = layout.findIndex(entry => isTab(entry, 'settings'))
  return layout.toSpliced(settings < 0 ? layout.length : settings, 0, ...missing)
}

function readEntries(stored: readonly unknown[], tabs: readonly TabId[]): NavLayoutEntry[] {
  const free = new Set(tabs)
  const layout: NavLayoutEntry[] = []
  for (const item of stored) {
    const entry = readEntry(item, layout.length)
    if (entry?.type === 'separator' || (entry && free.delete(entry.id))) layout.push(entry)
  }
  return layout
}

function readEntry(item: unknown, position: number): NavLayoutEntry | null {
  if (typeof item === 'string') return tabEntry(item as TabId)
  if (!isRecord(item)) return null
  if (item.type === 'tab') return tabEntry(item.id as TabId)
  if (item.type !== 'separator') return null
  const id = String(item.id || `separator-${position}-${Date.now()}`).replace(/[^A-Za-z0-9_-]/g, '')
  return { type: 'separator', id: id || `separator-${position}`, collapsed: item.collapsed === true }
}

export function isFormerDefault(layout: NavLayout): boolean {
  return formerOrders.includes(layout.map(entry => (entry.type === 'tab' ? entry.id : '|')).join())
}

/** Names an entry for drag and drop. */
export function navEntryDomId(entry: NavLayoutEntry): string {
  return `${entry.type}:${entry.id}`
}

export function visibleNavEntries(layout: NavLayout): NavLayout {
  return layout.filter(entry => entry.type === 'separator' || !isTabHiddenByNavLayout(entry.id, layout))
}

export function isTabHiddenByNavLayout(id: TabId, layout: NavLayout): boolean {
  return headOf(id, layout)?.collapsed === true
}

/** The tab to show when folding a group away hides the current one: the next above the divider. */
export function fallbackVisibleTabId(layout: NavLayout, separatorId: string): TabId {
  const tabs = visibleNavEntries(layout).filter(entry => entry.type === 'tab')
  const divider = layout.findIndex(entry => isDivider(entry, separatorId))
  return (tabs.findLast(tab => layout.indexOf(tab) < divider) ?? tabs[0])?.id ?? 'expressions'
}

/** The layout with the tab's group unfolded, or null when it is not folded away. */
export function withGroupOpened(layout: NavLayout, id: TabId): NavLayout | null {
  const head = headOf(id, layout)
  return head?.collapsed ? withToggled(layout, head) : null
}

/** The layout with the first divider of this id folded or unfolded, or null when there is none. */
export function withSeparatorToggled(layout: NavLayout, separatorId: string): NavLayout | null {
  const divider = layout.find(entry => isDivider(entry, separatorId))
  return divider ? withToggled(layout, divider) : null
}

/** The layout with one entry moved beside another, or null when there is nothing to move. */
export function withEntryMoved(layout: NavLayout, movedId: string, targetId: string, position: DropPosition) {
  const moved = layout.find(entry => navEntryDomId(entry) === movedId)
  const rest = layout.filter(entry => entry !== moved)
  const target = rest.findIndex(entry => navEntryDomId(entry) === targetId)
  if (!moved || movedId === targetId || target < 0) return null
  return rest.toSpliced(position === 'after' ? target + 1 : target, 0, moved)
}

/** The divider above the tab. */
function headOf(id: TabId, layout: NavLayout): DividerEntry | undefined {
  const tab = layout.findIndex(entry => isTab(entry, id))
  return layout.slice(0, Math.max(0, tab)).findLast(entry => entry.type === 'separator')
}

function withToggled(layout: NavLayout, toggled: NavLayoutEntry): NavLayout {
  return layout.map(entry =>
    entry === toggled && entry.type === 'separator' ? { ...entry, collapsed: !entry.collapsed } : entry,
  )
}

function tabEntry(id: TabId): TabEntry {
  return { type: 'tab', id }
}

function isTab(entry: NavLayoutEntry, id: TabId): boolean {
  return entry.type === 'tab' && entry.id === id
}

function isDivider(entry: NavLayoutEntry, id: string): entry is DividerEntry {
  return entry.type === 'separator' && entry.id === id
}
