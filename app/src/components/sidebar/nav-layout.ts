import { isRecord } from '../../../../shared/records.ts'

/** A line of the sidebar: a page or tab, or a divider that heads the entries up to the next divider. */
export type NavLayoutEntry<Id extends string = string> = NavTarget<Id> | NavSeparator

interface NavTarget<Id> {
  readonly type: 'page' | 'tab'
  readonly id: Id
}

export interface NavSeparator {
  readonly type: 'separator'
  readonly id: string
  readonly collapsed: boolean
}

/** Contains every page or tab exactly once, and any number of dividers. */
export type NavLayout<Id extends string = string> = readonly NavLayoutEntry<Id>[]

export interface NavTargets<Id> {
  readonly type: 'page' | 'tab'
  readonly ids: readonly Id[]
  /** Ids and dividers in the order that a new user sees. */
  readonly defaultLayout: readonly unknown[]
}

export type DropPosition = 'before' | 'after'

/** Moves an entry before or after another. Both ids come from `navEntryDomId`. */
export type MoveEntry = (movedId: string, targetId: string, position: DropPosition) => void

/** Makes a valid layout from any stored value, even a damaged one. */
export function normalizeNavLayout<Id extends string>(
  raw: unknown,
  { type, ids, defaultLayout }: NavTargets<Id>,
): NavLayout<Id> {
  const missing = new Set(ids)
  const layout: NavLayoutEntry<Id>[] = []
  for (const item of Array.isArray(raw) ? raw : defaultLayout) {
    const separator = readSeparator(item, layout.length)
    const id = (isRecord(item) && item.type === type ? item.id : item) as Id
    if (separator) layout.push(separator)
    else if (missing.delete(id)) layout.push({ type, id })
  }
  for (const id of missing) {
    const settings = layout.findIndex(entry => entry.id === 'settings' && entry.type === type)
    layout.splice(settings < 0 ? layout.length : settings, 0, { type, id })
  }
  return layout
}

function readSeparator(item: unknown, position: number): NavSeparator | null {
  if (!isRecord(item) || item.type !== 'separator') return null
  const id = String(item.id || `separator-${position}-${Date.now()}`).replace(/[^A-Za-z0-9_-]/g, '')
  return { type: 'separator', id: id || `separator-${position}`, collapsed: item.collapsed === true }
}

/** Id of an entry in the page, for drag and drop. */
export function navEntryDomId(entry: NavLayoutEntry): string {
  return `${entry.type}:${entry.id}`
}

/** Returns every divider, and the pages or tabs that are neither in a collapsed group nor hidden by `isShown`. */
export function visibleNavEntries<Id extends string>(
  layout: NavLayout<Id>,
  isShown: (id: Id) => boolean = () => true,
): NavLayout<Id> {
  return layout.filter(
    entry => entry.type === 'separator' || (!isInCollapsedGroup(layout, entry.id) && isShown(entry.id)),
  )
}

export function isInCollapsedGroup<Id extends string>(layout: NavLayout<Id>, id: Id): boolean {
  return isCollapsed(layout[separatorAbove(layout, id)])
}

/**
 * Returns what to show after a divider was collapsed over the current page or tab: the next visible one above it, else
 * the first.
 */
export function nearestVisibleId<Id extends string>(
  layout: NavLayout<Id>,
  separatorId: string,
  isShown?: (id: Id) => boolean,
): Id | undefined {
  const targets = visibleNavEntries(layout, isShown).filter(entry => entry.type !== 'separator')
  const separator = findSeparator(layout, separatorId)
  return (targets.findLast(candidate => layout.indexOf(candidate) < separator) ?? targets[0])?.id
}

/** Returns the layout with the group of this page or tab expanded, or null when the group is not collapsed. */
export function withGroupExpanded<Id extends string>(layout: NavLayout<Id>, id: Id): NavLayout<Id> | null {
  const separatorIndex = separatorAbove(layout, id)
  return isCollapsed(layout[separatorIndex]) ? withToggled(layout, separatorIndex) : null
}

/** Returns the layout with this divider expanded or collapsed, or null when there is no such divider. */
export function withSeparatorToggled<Id extends string>(
  layout: NavLayout<Id>,
  separatorId: string,
): NavLayout<Id> | null {
  const separator = findSeparator(layout, separatorId)
  return separator < 0 ? null : withToggled(layout, separator)
}

export function withoutSeparator<Id extends string>(layout: NavLayout<Id>, separatorId: string): NavLayout<Id> {
  return layout.filter(entry => entry.type !== 'separator' || entry.id !== separatorId)
}

/** Returns the layout with one entry moved beside another, or null when nothing changes. */
export function withEntryMoved<Id extends string>(
  layout: NavLayout<Id>,
  movedId: string,
  targetId: string,
  position: DropPosition,
): NavLayout<Id> | null {
  const moved = layout.find(entry => navEntryDomId(entry) === movedId)
  const rest = layout.filter(entry => entry !== moved)
  const target = rest.findIndex(entry => navEntryDomId(entry) === targetId)
  if (!moved || movedId === targetId || target < 0) return null
  return rest.toSpliced(position === 'after' ? target + 1 : target, 0, moved)
}

/** Index of the divider above a page or tab, or -1. */
function separatorAbove(layout: NavLayout, id: string): number {
  const position = layout.findIndex(entry => entry.type !== 'separator' && entry.id === id)
  return layout.findLastIndex((entry, index) => index < position && entry.type === 'separator')
}

function findSeparator(layout: NavLayout, separatorId: string): number {
  return layout.findIndex(entry => entry.type === 'separator' && entry.id === separatorId)
}

function isCollapsed(entry: NavLayoutEntry | undefined): boolean {
  return entry?.type === 'separator' && entry.collapsed
}

function withToggled<Id extends string>(layout: NavLayout<Id>, index: number): NavLayout<Id> {
  return layout.map((entry, at) =>
    at === index && entry.type === 'separator' ? { ...entry, collapsed: !entry.collapsed } : entry,
  )
}
