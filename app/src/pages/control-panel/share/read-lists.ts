import { isNobodyOnStage } from '../../../../../shared/results.ts'
import { apiService } from '../../../services/api-service.ts'
import type { Panel, TabId } from '../panel.ts'
import { coLightStore } from '../postfx/overlay/co-light-store.ts'
import { type CardTabId, kindOfTab } from '../tab-definitions.ts'

type Tabs = Pick<Panel, 'getTab'>

/** Reloads the tabs' lists before an export or import. A list that can't be loaded stays as it was. */
export async function readListsOf(panel: Tabs, tabIds: Iterable<string>): Promise<void> {
  const kinds = [...new Set(tabIds)].flatMap(tabId => kindOfTab(tabId) ?? [])
  await Promise.allSettled(kinds.map(({ tabId }) => readers[tabId]?.(panel)))
}

const options = { force: true, silent: true }

/**
 * Null if there is nothing to load: expressions come with the current model, and cameras are stored by the launcher.
 */
const readers: { readonly [Id in CardTabId]: ((panel: Tabs) => Promise<unknown> | undefined) | null } = {
  expressions: null,
  models: panel => panel.getTab('models')?._fetchModels(options),
  items: panel => panel.getTab('items')?._fetchItems({ ...options, includeAvailableFiles: true }),
  postfx: panel => Promise.allSettled([panel.getTab('postfx')?._fetchState(options), readOverlays()]),
  backgrounds: panel => panel.getTab('backgrounds')?._fetchBackgrounds(options),
  cameras: null,
}

/** Returns the tabs whose cards are unknown because VTube Studio doesn't answer. */
export async function unavailableTabs(panel: Tabs, tabIds: Iterable<string>): Promise<readonly string[]> {
  const isEmpty = (tabId: string) => {
    const cards = panel.getTab(tabId as TabId)?.listWorkflowResources() ?? []
    const kind = kindOfTab(tabId)
    // Cameras are stored by the launcher, so their list is always known
    return kind !== undefined && tabId !== 'cameras' && cards.every(({ type }) => type !== kind.itemType)
  }
  const empty = [...new Set(tabIds)].filter(isEmpty)
  if (empty.length === 0) return []
  const answer = await apiService.cpGetHotkeys()
  return answer.success || isNobodyOnStage(answer) ? [] : empty
}

/** Returns the colour overlays. If the backend doesn't answer, returns the last known ones. */
export async function readOverlays(): Promise<typeof coLightStore.presets> {
  const answer = await apiService.cpCoListPresets()
  if (answer.success) coLightStore.setPresets(answer.all)
  return coLightStore.presets
}
