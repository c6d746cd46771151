import { apiService } from '../../../services/api-service.ts'
import { isNoModelResult } from '../../../services/late-answer.ts'
import type { Panel, TabId } from '../panel.ts'
import { coLightStore } from '../postfx/overlay/co-light-store.ts'

/** Reads anew what the tabs show, so that a bundle refers to what there is now. What cannot be read stays as it was. */
export async function readListsOf(panel: Pick<Panel, 'getTab'>, tabIds: Iterable<string>): Promise<void> {
  const options = { force: true, silent: true }
  const readers = new Map<string, () => Promise<unknown> | undefined>([
    ['items', () => panel.getTab('items')?._fetchItems({ ...options, includeAvailableFiles: true })],
    ['backgrounds', () => panel.getTab('backgrounds')?._fetchBackgrounds(options)],
    ['postfx', () => Promise.allSettled([panel.getTab('postfx')?._fetchState(options), readOverlays()])],
    ['models', () => panel.getTab('models')?._fetchModels(options)],
  ])
  await Promise.allSettled([...new Set(tabIds)].map(tabId => readers.get(tabId)?.()))
}

const cardTypes = {
  expressions: 'expression',
  models: 'model',
  items: 'item',
  backgrounds: 'background',
  postfx: 'postfx',
} as const

/** Those of whose cards nothing is known, since VTube Studio does not answer. */
export async function unreadTabs(panel: Pick<Panel, 'getTab'>, tabIds: readonly TabId[]): Promise<readonly TabId[]> {
  const isEmpty = (tabId: TabId) => {
    const cards = panel.getTab(tabId)?.listWorkflowResources() ?? []
    return tabId in cardTypes && cards.every(({ type }) => type !== cardTypes[tabId as keyof typeof cardTypes])
  }
  const empty = tabIds.filter(isEmpty)
  if (empty.length === 0) return []
  const answer = await apiService.cpGetHotkeys()
  return answer.success || isNoModelResult(answer) ? [] : empty
}

/** As last known, while the backend does not answer. */
export async function readOverlays(): Promise<typeof coLightStore.presets> {
  const answer = await apiService.cpCoListPresets()
  if (answer.success) coLightStore.setPresets(answer.all)
  return coLightStore.presets
}
