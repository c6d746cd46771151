import { isNobodyOnStage } from '../../../../../shared/results.ts'
import { apiService } from '../../../services/api-service.ts'
import type { Panel, TabId } from '../panel.ts'
import { coLightStore } from '../postfx/overlay/co-light-store.ts'
import { type CardTabId, kindOfTab } from '../tab-definitions.ts'

type Tabs = Pick<Panel, 'getTab'>

/** Reads anew what the tabs show, so that a bundle refers to what there is now. What cannot be read stays as it was. */
export async function readListsOf(panel: Tabs, tabIds: Iterable<string>): Promise<void> {
  const kinds = [...new Set(tabIds)].flatMap(tabId => kindOfTab(tabId) ?? [])
  await Promise.allSettled(kinds.map(({ tabId }) => readers[tabId]?.(panel)))
}

const options = { force: true, silent: true }

/** Hotkeys come with the model on stage, and cameras are the launcher's own. */
const readers: { readonly [Id in CardTabId]: ((panel: Tabs) => Promise<unknown> | undefined) | null } = {
  expressions: null,
  models: panel => panel.getTab('models')?._fetchModels(options),
  items: panel => panel.getTab('items')?._fetchItems({ ...options, includeAvailableFiles: true }),
  postfx: panel => Promise.allSettled([panel.getTab('postfx')?._fetchState(options), readOverlays()]),
  backgrounds: panel => panel.getTab('backgrounds')?._fetchBackgrounds(options),
  cameras: null,
}

/** Those of whose cards nothing is known, since VTube Studio does not answer. */
export async function unreadTabs(panel: Tabs, tabIds: readonly TabId[]): Promise<readonly TabId[]> {
  const isEmpty = (tabId: TabId) => {
    const cards = panel.getTab(tabId)?.listWorkflowResources() ?? []
    const kind = kindOfTab(tabId)
    // Cameras are the launcher's own
    return kind !== undefined && tabId !== 'cameras' && cards.every(({ type }) => type !== kind.itemType)
  }
  const empty = tabIds.filter(isEmpty)
  if (empty.length === 0) return []
  const answer = await apiService.cpGetHotkeys()
  return answer.success || isNobodyOnStage(answer) ? [] : empty
}

/** As last known, while the backend does not answer. */
export async function readOverlays(): Promise<typeof coLightStore.presets> {
  const answer = await apiService.cpCoListPresets()
  if (answer.success) coLightStore.setPresets(answer.all)
  return coLightStore.presets
}
