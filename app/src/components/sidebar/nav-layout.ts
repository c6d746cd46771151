import { isRecord } from '../../../../shared/records.ts'

/** One line of a sidebar: a place to go to, or a divider that heads the places up to the next divider. */
export type NavLayoutEntry<Id extends string = string> = NavPlace<Id> | NavSeparator

interface NavPlace<Id> {
  readonly type: 'page' | 'tab'
  readonly id: Id
}

export interface NavSeparator {
  readonly type: 'separator'
  readonly id: string
  readonly collapsed: boolean
}

/** Every place exactly once, dividers anywhere. */
export type NavLayout<Id extends string = string> = readonly NavLayoutEntry<Id>[]

export interface NavPlaces<Id> {
  readonly type: 'page' | 'tab'
  readonly ids: readonly Id[]
  /** Ids and dividers as a new user finds them. */
  readonly usual: readonly unknown[]
}

export type DropPosition = 'before' | 'after'

/** Moves an entry beside another, both by the names that drag and drop has for them. */
export type MoveEntry = (movedId: string, targetId: string, position: DropPosition) => void

/** Makes a valid layout of any stored value, damaged ones included. */
export function normalizeNavLayout<Id extends string>(
  raw: unknown,
  { type, ids, usual }: NavPlaces<Id>,
): NavLayout<Id> {
  const missing = new Set(ids)
  const layout: NavLayoutEntry<Id>[] = []
  for (const item of Array.isArray(raw) ? raw : usual) {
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

/** Names an entry for drag and drop. */
export function navEntryDomId(entry: NavLayoutEntry): string {
  return `${entry.type}:${entry.id}`
}

/** The entries to draw: every divider, and the places that are neither folded away nor left out by `isShown`. */
export function visibleNavEntries<Id extends string>(
  layout: NavLayout<Id>,
  isShown: (id: Id) => boolean = () => true,
): NavLayout<Id> {
  return layout.filter(entry => entry.type === 'separator' || (!isFoldedAway(layout, entry.id) && isShown(entry.id)))
}

export function isFoldedAway<Id extends string>(layout: NavLayout<Id>, id: Id): boolean {
  return isCollapsed(layout[headOfGroup(layout, id)])
}

/** The place to show when folding away a divider's group hides the current one: the next above, if there is one. */
export function placeInstead<Id extends string>(
  layout: NavLayout<Id>,
  separatorId: string,
  isShown?: (id: Id) => boolean,
): Id | undefined {
  const places = visibleNavEntries(layout, isShown).filter(entry => entry.type !== 'separator')
  const separator = findSeparator(layout, separatorId)
  return (places.findLast(place => layout.indexOf(place) < separator) ?? places[0])?.id
}

/** The layout with the place's group unfolded, or null when it is not folded away. */
export function withGroupOpened<Id extends string>(layout: NavLayout<Id>, id: Id): NavLayout<Id> | null {
  const head = headOfGroup(layout, id)
  return isCollapsed(layout[head]) ? withToggled(layout, head) : null
}

/** The layout with the first divider of this id folded or unfolded, or null when there is none. */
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

/** The layout with one entry moved beside another, or null when there is nothing to move. */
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

/** Place of the divider above, or -1. */
function headOfGroup(layout: NavLayout, id: string): number {
  const place = layout.findIndex(entry => entry.type !== 'separator' && entry.id === id)
  return layout.findLastIndex((entry, index) => index < place && entry.type === 'separator')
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
