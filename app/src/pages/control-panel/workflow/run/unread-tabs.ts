import type { Panel } from '../../panel.ts'
import { readListsOf } from '../../share/read-lists.ts'
import type { PlayableStep } from '../workflow-records.ts'

type Tabs = Pick<Panel, 'getTab'>

/** Some tabs read their cards when the user first looks at them. Nobody can say before what they have. */
export function isUnread(tabs: Tabs, tabId: string): boolean {
  const isList = tabId === 'models' || tabId === 'items' || tabId === 'backgrounds'
  return isList && tabs.getTab(tabId)?._hasFetched === false
}

/** False when all were read before. */
export async function readTabsOf(tabs: Tabs, steps: readonly PlayableStep[]): Promise<boolean> {
  const unread = [...new Set(steps.map(({ moduleId }) => moduleId))].filter(moduleId => isUnread(tabs, moduleId))
  await readListsOf(tabs, unread)
  return unread.length > 0
}
