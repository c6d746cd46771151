import { isNotLoaded } from '../../../stage/strategies.ts'
import type { Panel } from '../panel.ts'
import { coLightStore } from '../postfx/overlay/co-light-store.ts'
import { readListsOf } from '../share/read-lists.ts'

/** Returns true if the tab hasn't loaded its cards. Their keys must work before the tab is first shown. */
export function areCardsNotLoaded(page: Panel, tabId: string): boolean {
  if (tabId !== 'postfx') return isNotLoaded(page, tabId)
  return page.getTab('postfx')?._presets.length === 0 || coLightStore.presets.length === 0
}

export async function loadMissingCards(page: Panel, tabIds: readonly string[]): Promise<void> {
  const notLoaded = tabIds.filter(tabId => areCardsNotLoaded(page, tabId))
  await readListsOf(page, notLoaded)
}
