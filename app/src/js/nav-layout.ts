import { isRecord } from '../../../shared/records.ts'
import { navDefinitions, type PageId } from './page-definitions.ts'

/** One line of the sidebar: a page, or a divider that heads the pages up to the next divider. */
export type NavLayoutEntry =
  | { readonly type: 'page'; readonly id: PageId }
  | { readonly type: 'separator'; readonly id: string; readonly collapsed: boolean }

/** Every page exactly once, dividers anywhere. */
export type NavLayout = readonly NavLayoutEntry[]

export type DropPosition = 'before' | 'after'

const preferredLayout = [
  'models',
  'live-presets',
  'store',
  { type: 'separator', id: 'primary-separator' },
  'artwork',
  'tutorial',
  'douyin',
  'free-models',
  { type: 'separator', id: 'settings-separator' },
  'settings',
]

/** Makes a valid layout of any stored value, damaged ones included. */
export function normalizeNavLayout(raw: unknown): NavLayout {
  const missing = new Set(navDefinitions.map(definition => definition.id))
  const layout: NavLayoutEntry[] = []
  for (const item of Array.isArray(raw) ? raw : preferredLayout) {
    const entry = readEntry(item, layout.length)
    if (entry?.type === 'separator') layout.push(entry)
    else if (entry && missing.delete(entry.id)) layout.push(entry)
  }
  for (const id of missing) {
    const settings = layout.findIndex(entry => entry.id === 'settings' && entry.type === 'page')
    layout.splice(settings < 0 ? layout.length : settings, 0, pageEntry(id))
  }
  return layout
}

function readEntry(item: unknown, position: number): NavLayoutEntry | null {
  if (typeof item === 'string') return pageEntry(item as PageId)
  if (!isRecord(item)) return null
  if (item.type === 'page') return pageEntry(item.id as PageId)
  if (item.type !== 'separator') return null
  const id = String(item.id || `separator-${position}-${Date.now()}`).replace(/[^A-Za-z0-9_-]/g, '')
  return { type: 'separator', id: id || `separator-${position}`, collapsed: item.collapsed === true }
}

function pageEntry(id: PageId): NavLayoutEntry {
  return { type: 'page', id }
}

/** Names an entry for drag and drop. */
export function navEntryDomId(entry: NavLayoutEntry): string {
  return `${entry.type}:${entry.id}`
}

/** The entries to draw: every divider, and the pages that are neither folded away nor left out by `isPageVisible`. */
export function visibleNavEntries(layout: NavLayout, isPageVisible: (id: PageId) => boolean): NavLayout {
  return layout.filter(
    entry => entry.type === 'separator' || (!isPageHiddenByNavLayout(layout, entry.id) && isPageVisible(entry.id)),
  )
}

export function isPageHiddenByNavLayout(layout: NavLayout, pageId: PageId): boolean {
  return isCollapsed(layout[headOfGroup(layout, pageId)])
}

/** The page to show when folding away a divider's group hides the current one. */
export function fallbackVisiblePageId(
  layout: NavLayout,
  separatorId: string,
  isPageVisible: (id: PageId) => boolean,
): PageId {
  const pages = visibleNavEntries(layout, isPageVisible).filter(entry => entry.type === 'page')
  const separator = findSeparator(layout, separatorId)
  const above = pages.findLast(page => layout.indexOf(page) < separator)
  return (above ?? pages[0])?.id ?? 'models'
}

/** The layout with the page's group unfolded, or null when it is not folded away. */
export function withGroupOpened(layout: NavLayout, pageId: PageId): NavLayout | null {
  const head = headOfGroup(layout, pageId)
  return isCollapsed(layout[head]) ? withToggled(layout, head) : null
}

/** The layout with the first divider of this id folded or unfolded, or null when there is none. */
export function withSeparatorToggled(layout: NavLayout, separatorId: string): NavLayout | null {
  const separator = findSeparator(layout, separatorId)
  return separator < 0 ? null : withToggled(layout, separator)
}

/** The layout with one entry moved beside another, or null when there is nothing to move. */
export function withEntryMoved(
  layout: NavLayout,
  movedId: string,
  targetId: string,
  position: DropPosition,
): NavLayout | null {
  const moved = layout.find(entry => navEntryDomId(entry) === movedId)
  const rest = layout.filter(entry => entry !== moved)
  const target = rest.findIndex(entry => navEntryDomId(entry) === targetId)
  if (!moved || movedId === targetId || target < 0) return null
  return rest.toSpliced(position === 'after' ? target + 1 : target, 0, moved)
}

/** Place of the divider above the page, or -1. */
function headOfGroup(layout: NavLayout, pageId: PageId): number {
  const page = layout.findIndex(entry => entry.type === 'page' && entry.id === pageId)
  return layout.findLastIndex((entry, index) => index < page && entry.type === 'separator')
}

function findSeparator(layout: NavLayout, separatorId: string): number {
  return layout.findIndex(entry => entry.type === 'separator' && entry.id === separatorId)
}

function isCollapsed(entry: NavLayoutEntry | undefined): boolean {
  return entry?.type === 'separator' && entry.collapsed
}

function withToggled(layout: NavLayout, index: number): NavLayout {
  return layout.map((entry, at) =>
    at === index && entry.type === 'separator' ? { ...entry, collapsed: !entry.collapsed } : entry,
  )
}
