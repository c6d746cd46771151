/*
 * Listens on the panel's root for clicks, double clicks and drags, and on the document for keys,
 * and hands them to the frame, the card shortcuts or the current tab. The tab is looked up at each
 * event, so switching tabs needs no new binding. Each call of `bindRouting` adds another set of
 * listeners, so a second call would handle every event twice.
 */
import type { Panel, TabId } from '../panel.ts'
import type { PanelParts } from '../panel-parts.ts'
import { CPCardShortcuts } from '../shortcuts/card-shortcuts.ts'

type RoutedParts = Pick<PanelParts, 'root' | 'state' | 'registry' | 'lock' | 'shell'>

/** Passes events to the current tab. The listeners are on the panel's root, so redraws need no new ones. */
export function bindRouting(parts: RoutedParts, panel: Panel): void {
  const { root, state, registry, lock } = parts
  const currentTab = () => registry.getTab(state.currentTab)

  root.addEventListener('click', event => {
    const target = event.target as HTMLElement
    // The frame comes before the lock check, so that navigation still works while tabs are locked.
    // A click it has handled goes no further.
    if (target.matches(inputs) || followFrame(target, parts.shell, panel)) return
    const shortcutButton = target.closest<HTMLElement>('[data-cp-action="configure-card-shortcut"]')
    if (lock.isInteractionLocked()) lock.announce()
    else if (shortcutButton) void CPCardShortcuts.configureFromButton(panel, shortcutButton)
    else currentTab()?.handleClick?.(event)
  })

  root.addEventListener('dblclick', event => {
    const target = event.target as HTMLElement
    // Buttons are left out because the two single clicks of a double click have already reached
    // them through the listener above.
    if (target.matches(inputs) || target.closest('button')) return
    if (lock.isInteractionLocked()) return lock.announce()
    const tab = currentTab()
    // A tab that has no double click handler, or whose handler returns nothing truthy, gets the
    // event as a click marked with `doubleClick`.
    if (!tab?.handleDoubleClick?.(event)) tab?.handleClick?.(event, { doubleClick: true })
  })

  const holdDrag = (event: DragEvent) => {
    if (!lock.isInteractionLocked()) return
    event.preventDefault()
    event.stopPropagation()
    lock.announce()
  }
  // Capturing runs this before the listener below and those deeper in the panel, so a locked panel
  // cancels the drag before a tab learns of it.
  root.addEventListener('dragstart', holdDrag, { capture: true })
  root.addEventListener('dragstart', event => {
    const target = event.target as Element
    // Navigation entries have their own drag handling, bound in `PanelShell.bind`. The target can
    // be a text node when selected text is dragged, and that has no `closest`.
    if (!target.closest?.('.cp-nav-entry')) currentTab()?.handleDragStart?.(event)
  })

  // Capture the key before other handlers on the page see it
  const pressKey = (event: KeyboardEvent) => {
    CPCardShortcuts.handleKeydown(panel, event).catch(error => console.warn('[CP] card shortcut failed:', error))
  }
  // Bound to the document, unlike the others, so that shortcuts also arrive while the focus is
  // outside the panel's root.
  document.addEventListener('keydown', pressKey, { capture: true })
}

/** Fields, whose events tabs handle themselves. */
const inputs = 'input, select, textarea'

/** Handles clicks on the panel's frame, which works while the panel is locked, too. True if the click was handled. */
function followFrame(target: HTMLElement, shell: PanelParts['shell'], panel: Panel): boolean {
  const separatorId = target.closest<HTMLElement>('[data-separator-id]')?.dataset.separatorId
  const tabId = target.closest<HTMLElement>('[data-cp-tab]')?.dataset.cpTab
  const action = target.closest<HTMLElement>('[data-cp-action]')?.dataset.cpAction
  // A delete button inside a separator meets this condition and the next one. Tested the other way
  // round, it would only toggle the group.
  if (separatorId !== undefined && action === 'delete-nav-separator') shell.deleteSeparator(separatorId)
  else if (separatorId !== undefined) shell.toggleSeparator(separatorId)
  else if (tabId !== undefined) shell.switchTab(tabId as TabId)
  else if (action === 'toggle-sidebar') shell.toggleSidebar()
  else if (action === 'export-control-panel') void panel.exportControlPanelShare()
  else if (action === 'import-control-panel') void panel.importControlPanelShare()
  else if (action === 'open-account') shell.openAccount()
  else if (action === 'back' || target.closest('.cp-btn-back')) shell.leave()
  else if (action === 'refresh' || target.closest('.cp-btn-refresh')) shell.refresh()
  else return false
  return true
}
