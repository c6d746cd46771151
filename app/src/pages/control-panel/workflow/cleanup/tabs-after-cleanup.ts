import { neighbours } from '../neighbours.ts'

/** The tab shows the empty stage at once, and then what VTube Studio says of it. */
export function showItemsGone(): void {
  neighbours.controlPanelPage?.getTab('items')?.showStageCleared?.()
}

export function showEffectsOff(): void {
  neighbours.controlPanelPage?.getTab('postfx')?.showAllOff?.()
}
