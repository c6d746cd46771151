import { isNobodyOnStage } from '../../../../../shared/results.ts'
import { apiService } from '../../../services/api-service.ts'
import type { Panel, TabId } from '../panel.ts'
import { kindOfTab } from '../tab-definitions.ts'

type Tabs = Pick<Panel, 'getTab'>

/** Reloads the tabs' lists. A list that can't be loaded stays as it was. */
export async function readListsOf(panel: Tabs, tabIds: Iterable<string>): Promise<void> {
  const ids = [...new Set(tabIds)] as readonly TabId[]
  await Promise.allSettled(ids.map(async tabId => panel.getTab(tabId)?.readList()))
}

/** Returns the tabs whose cards are unknown because VTube Studio doesn't answer. */
export async function unavailableTabs(panel: Tabs, tabIds: Iterable<string>): Promise<readonly string[]> {
  const isEmpty = (tabId: string) => {
    const cards = panel.getTab(tabId as TabId)?.listWorkflowResources() ?? []
    const kind = kindOfTab(tabId)
    return kind?.needsVts === true && cards.every(({ type }) => type !== kind.itemType)
  }
  const empty = [...new Set(tabIds)].filter(isEmpty)
  if (empty.length === 0) return []
  const answer = await apiService.cpGetHotkeys()
  return answer.success || isNobodyOnStage(answer) ? [] : empty
}
