import { i18n } from '../../../services/i18n.ts'
import { showSuccess, showWarning } from '../../../utils/toast.ts'
import type { Panel } from '../panel.ts'
import type { TabResource } from '../resource.ts'
import type { ShortcutRecord } from '../shortcut-record.ts'
import {
  actionIdOf,
  actionKey,
  actionShortcut,
  type Binding,
  bindingsOf,
  bindKeys,
  cardShortcut,
  resourceKey,
  resourceShortcut,
} from './bindings.ts'
import { cardOf, nameOfBinding } from './bound-cards.ts'
import { boundNotice } from './bound-notice.ts'
import { namesOfKeyUsers } from './key-users.ts'
import { areCardsNotLoaded, loadMissingCards } from './missing-cards.ts'
import { runAction, runCard } from './run.ts'
import { openDialog } from './shortcut-dialog.ts'
import * as WorkflowShortcutSupport from './shortcut-support.ts'

/** Handles the key combinations of cards and toolbar actions. */
export class CPCardShortcutManager {
  #isTriggering = false

  /** Asks the user for a combination, after a click on a `shortcutButton`. Returns true if it was changed. */
  async configureFromButton(page: Panel, button: HTMLElement): Promise<boolean> {
    const {
      shortcutKind,
      shortcutTab: tabId,
      shortcutType = '',
      shortcutId = '',
      shortcutActionId = '',
    } = button.dataset
    if (!tabId) return false
    const key = shortcutKind === 'action' ? actionKey(shortcutActionId) : resourceKey(shortcutType, shortcutId)
    const name = button.dataset.shortcutName || key
    const othersWith = (shortcut: ShortcutRecord) => namesOfKeyUsers(shortcut, page, { tabId, key })
    const answer = await openDialog({
      title: `${i18n.t('workflow.shortcutTitle')} · ${name}`,
      currentShortcut: cardShortcut({ tabId, key }),
      allowClear: true,
      usedBy: othersWith,
    })
    if (answer.action === 'cancel') return false
    if (answer.action === 'clear') bindKeys({ tabId, key }, null)
    else {
      const shortcut = { ...answer.shortcut, label: WorkflowShortcutSupport.label(answer.shortcut) }
      const losers = bindKeys({ tabId, key }, shortcut).map(loser => nameOfBinding(loser, page))
      showSuccess(boundNotice(name, shortcut.label, losers.filter(Boolean), othersWith(shortcut)))
    }
    redraw(page)
    return true
  }

  /** Runs the card or action that has the pressed keys. Returns false if there is none. */
  async handleKeydown(page: Panel, event: KeyboardEvent): Promise<boolean> {
    if (event.defaultPrevented || this.#isTriggering || isTypingOrInDialog(event)) return false
    const bindings = bindingsOf(event)
    const action = bindings.find(binding => actionIdOf(binding) !== null)
    const cards = action ? [] : cardBindings(bindings, page)
    const mayRun = cards.some(({ tabId }) => areCardsNotLoaded(page, tabId)) || cardOf(cards, page) !== null
    if (!action && !mayRun) return false
    event.preventDefault()
    event.stopPropagation()
    // Ignore the repeats of a pressed key: an item would flicker in front of the viewers
    if (event.repeat) return true
    if (action) await runAction(page, action.tabId, actionIdOf(action) ?? '')
    else await this.#run(page, cards)
    return true
  }

  resourceShortcut = resourceShortcut
  actionShortcut = actionShortcut

  /** Removes the combination of a deleted card or folder. */
  clearResourceShortcut(tabId: string, type: string, id: string): boolean {
    if (!tabId || !type || !id) return false
    bindKeys({ tabId, key: resourceKey(type, id) }, null)
    return true
  }

  async #run(page: Panel, bindings: readonly Binding[]): Promise<void> {
    this.#isTriggering = true
    try {
      const card = cardOf(bindings, page) ?? (await readCardOf(bindings, page))
      if (card) await runCard(page, card)
    } finally {
      this.#isTriggering = false
    }
  }
}

/** Returns true while the user is typing or a dialog is open. */
function isTypingOrInDialog(event: KeyboardEvent): boolean {
  const isTyping = WorkflowShortcutSupport.isEditableTarget(event.target) && !WorkflowShortcutSupport.isSpare(event)
  return isTyping || document.querySelector('.cp-dialog-overlay') !== null
}

/** The keys of cards work only in the visible control panel, and not in the workflow tab, which has its own keys. */
function cardBindings(bindings: readonly Binding[], page: Panel): readonly Binding[] {
  return page.isActive() && page.currentTab !== 'workflow' ? bindings : []
}

async function readCardOf(bindings: readonly Binding[], page: Panel): Promise<TabResource | null> {
  await loadMissingCards(
    page,
    bindings.map(({ tabId }) => tabId),
  )
  const card = cardOf(bindings, page)
  if (!card && bindings.some(({ tabId }) => areCardsNotLoaded(page, tabId))) showWarning(i18n.t('cp.waitingForVts'))
  return card
}

function redraw(page: Panel): void {
  const tab = page.getTab(page.currentTab)
  const container = tab?.getContainer()
  if (container) tab?.render(container)
}

export const CPCardShortcuts = new CPCardShortcutManager()
