import type { TabId } from './panel.ts'
import type { CPTabBase } from './tab-base.ts'

/** What the panel does itself; everything else goes to the current tab. */
export interface PanelActions {
  readonly currentTab: CPTabBase | undefined
  switchTab(id: TabId): void
  toggleSeparator(id: string): void
  deleteSeparator(id: string): void
  toggleSidebar(): void
  openAccount(): void
  leave(): void
  refresh(): void
  isLocked(): boolean
  announceLock(): void
}

/** One listener for each kind of event, whatever a tab draws. */
export function bindRouting(root: HTMLElement, actions: PanelActions): void {
  root.addEventListener('click', event => {
    const target = event.target as HTMLElement
    if (target.matches(inputs) || followNavigation(target, actions)) return
    if (actions.isLocked()) actions.announceLock()
    else actions.currentTab?.handleClick?.(event)
  })

  root.addEventListener('dblclick', event => {
    const target = event.target as HTMLElement
    if (target.matches(inputs) || target.closest('button')) return
    if (actions.isLocked()) return actions.announceLock()
    const tab = actions.currentTab
    if (!tab?.handleDoubleClick?.(event)) tab?.handleClick?.(event, { doubleClick: true })
  })

  // Before the navigation and the cards see it
  root.addEventListener(
    'dragstart',
    event => {
      if (!actions.isLocked()) return
      event.preventDefault()
      event.stopPropagation()
      actions.announceLock()
    },
    { capture: true },
  )
  root.addEventListener('dragstart', event => {
    if (!(event.target as HTMLElement).closest?.('.cp-nav-entry')) actions.currentTab?.handleDragStart?.(event)
  })
}

/** Tabs listen to these themselves. */
const inputs = 'input, select, textarea'

/** True when the click was meant for the panel. These work while the panel is locked, too. */
function followNavigation(target: HTMLElement, actions: PanelActions): boolean {
  const separatorId = target.closest<HTMLElement>('[data-separator-id]')?.dataset.separatorId
  const tabId = target.closest<HTMLElement>('[data-cp-tab]')?.dataset.cpTab
  const action = target.closest<HTMLElement>('[data-cp-action]')?.dataset.cpAction
  if (separatorId !== undefined && action === 'delete-nav-separator') actions.deleteSeparator(separatorId)
  else if (separatorId !== undefined) actions.toggleSeparator(separatorId)
  else if (tabId !== undefined) actions.switchTab(tabId as TabId)
  else if (action === 'toggle-sidebar') actions.toggleSidebar()
  else if (action === 'open-account') actions.openAccount()
  else if (action === 'back' || target.closest('.cp-btn-back')) actions.leave()
  else if (action === 'refresh' || target.closest('.cp-btn-refresh')) actions.refresh()
  else return false
  return true
}
