import type { CPTabBase } from '../../tab-base.ts'
import { neighbours } from '../neighbours.ts'

interface ItemsTab {
  readonly _items: { loadedCount: number; instances: readonly unknown[] }[]
  _sceneCount: number
  _renderItemGrid(): void
  _updateCounter(): void
  _fetchItems(options: {
    readonly includeAvailableFiles: boolean
    readonly silent: boolean
    readonly render: boolean
  }): Promise<unknown>
}

interface EffectsTab {
  _activePreset: string
  _activeEffectCount: number
  _ppActive: boolean
  _renderPresets(): void
  _updateStatus(): void
}

/** The tab shows the empty stage at once, and then what VTube Studio says of it. */
export function showItemsGone(): void {
  const page = neighbours.controlPanelPage
  const tab = page?.getTab('items') as (CPTabBase & Partial<ItemsTab>) | undefined
  if (!tab?._fetchItems) return
  const redraw = () => {
    tab._renderItemGrid?.()
    tab._updateCounter?.()
  }
  for (const item of tab._items ?? []) Object.assign(item, { loadedCount: 0, instances: [] })
  tab._sceneCount = 0
  redraw()
  tab
    ._fetchItems({ includeAvailableFiles: false, silent: true, render: false })
    .then(() => page?.currentTab === 'items' && redraw())
    .catch(error => console.warn('[PlaybackCleanup] items could not be read again:', error))
}

export function showEffectsOff(): void {
  const tab = neighbours.controlPanelPage?.getTab('postfx') as (CPTabBase & Partial<EffectsTab>) | undefined
  if (!tab) return
  Object.assign(tab, { _activePreset: '', _activeEffectCount: 0, _ppActive: false })
  tab._renderPresets?.()
  tab._updateStatus?.()
}
