import { html, type TemplateResult } from 'lit-html'
import { i18n } from '../../../services/i18n.ts'
import type { TabId } from '../panel.ts'
import { actionShortcut, resourceShortcut } from './bindings.ts'
import * as WorkflowShortcutSupport from './shortcut-support.ts'

export interface BoundCard {
  readonly tabId: TabId
  readonly type: string
  readonly id: string
  /** As the card calls itself. */
  readonly name: string
}

/** Shows the card's combination and lets the user choose it. The panel answers the click. */
export function shortcutButton({ tabId, type, id, name }: BoundCard): TemplateResult {
  const bound = WorkflowShortcutSupport.label(resourceShortcut(tabId, type, id))
  const title = `${i18n.t('workflow.shortcutTitle')}: ${bound || i18n.t('workflow.shortcutGeneric')}`
  return html`
    <button class="cp-action-btn cp-card-shortcut-btn ${bound ? 'is-bound' : ''}" type="button" title=${title} aria-label=${title}
      data-cp-action="configure-card-shortcut" data-cp-interactive="1" data-shortcut-kind="resource"
      data-shortcut-tab=${tabId} data-shortcut-type=${type} data-shortcut-id=${id} data-shortcut-name=${name || id}
    >${bound ? html`<span class="cp-card-shortcut-label">${bound}</span>` : keyboard('cp-card-shortcut-icon')}</button>
  `
}

export interface BoundAction {
  readonly tabId: TabId
  readonly actionId: string
  readonly name: string
}

/** The same for a button of a toolbar, beside which it stands. */
export function actionShortcutButton({ tabId, actionId, name }: BoundAction): TemplateResult {
  const bound = WorkflowShortcutSupport.label(actionShortcut(tabId, actionId))
  const title = [i18n.t('workflow.shortcutTitle'), ...(bound ? [bound] : [])].join(': ')
  return html`
    <button class="cp-toolbar-btn cp-toolbar-shortcut-btn cp-card-shortcut-btn ${bound ? 'is-bound' : ''}" type="button"
      title=${title} aria-label=${title}
      data-cp-action="configure-card-shortcut" data-cp-interactive="1" data-shortcut-kind="action"
      data-shortcut-tab=${tabId} data-shortcut-action-id=${actionId} data-shortcut-name=${name || actionId}
    >${keyboard('cp-toolbar-shortcut-icon')}${bound ? html`<span class="cp-toolbar-shortcut-label">${bound}</span>` : ''}</button>
  `
}

function keyboard(className: string): TemplateResult {
  return html`<span class="icon ${className}" aria-hidden="true" style="--icon: var(--i-keyboard)">⌨</span>`
}
