/*
 * Names the item grid's filters and decides whether an item passes one, judging by its class and
 * sound.
 */
import type { ItemRecord } from '../../../../bridge/control-panel.ts'

/** Filters of the item grid, in the order of their buttons. */
export const itemFilters = ['all', 'live2d', 'live2d-sound', 'anime', 'png', 'scene'] as const
export type ItemFilter = (typeof itemFilters)[number]

export function isItemFilter(name: unknown): name is ItemFilter {
  return itemFilters.some(filter => filter === name)
}

export function matchesFilter(
  { itemClass, hasSound }: Pick<ItemRecord, 'itemClass' | 'hasSound'>,
  filter: ItemFilter,
): boolean {
  // These two names exclude nothing here.
  if (filter === 'all' || filter === 'scene') return true
  if (filter === 'live2d-sound') return itemClass === 'live2d' && hasSound
  // Filter names double as class names, so 'live2d' also includes items with sound.
  return itemClass === filter
}
