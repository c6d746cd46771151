import type { Panel } from '../panel.ts'
import { coLightStore } from '../postfx/overlay/co-light-store.ts'
import { readListsOf } from '../share/read-lists.ts'
import { isUnread } from '../workflow/run/unread-tabs.ts'

/** Tabs read their cards when the user first looks at them, but the cards' keys work before. */
export function areCardsUnread(page: Panel, tabId: string): boolean {
  if (tabId !== 'postfx') return isUnread(page, tabId)
  return page.getTab('postfx')?._presets.length === 0 || coLightStore.presets.length === 0
}

export async function readUnread(page: Panel, tabIds: readonly string[]): Promise<void> {
  const unread = tabIds.filter(tabId => areCardsUnread(page, tabId))
  await readListsOf(page, unread)
}
