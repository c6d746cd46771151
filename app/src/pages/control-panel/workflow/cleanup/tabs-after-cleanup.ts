import type { CPTabBase } from '../../tab-base.ts'
import { neighbours } from '../neighbours.ts'

interface EffectsTab {
  _activePreset: string
  _activeEffectCount: number
  _ppActive: boolean
  _renderPresets(): void
  _updateStatus(): void
}

/** The tab shows the empty stage at once, and then what VTube Studio says of it. */
export function showItemsGone(): void {
  neighbours.controlPanelPage?.getTab('items')?.showStageCleared?.()
}

export function showEffectsOff(): void {
  const tab = neighbours.controlPanelPage?.getTab('postfx') as (CPTabBase & Partial<EffectsTab>) | undefined
  if (!tab) return
  Object.assign(tab, { _activePreset: '', _activeEffectCount: 0, _ppActive: false })
  tab._renderPresets?.()
  tab._updateStatus?.()
}
