/*
 * Renders the buttons through which a card or toolbar action shows and changes its key
 * combination. Both look up the combination while rendering, so a new one appears only after the
 * tab renders again. They attach no click handler: their data attributes carry what
 * configureFromButton reads from the dataset to form the key and the dialog's title.
 */
import { html, type TemplateResult } from 'lit-html'
import { i18n } from '../../../services/i18n.ts'
import type { TabId } from '../panel.ts'
import { actionShortcut, resourceShortcut } from './bindings.ts'
import * as WorkflowShortcutSupport from './shortcut-support.ts'

export interface BoundCard {
  readonly tabId: TabId
  readonly type: string
  readonly id: string
  /** The name on the card. */
  readonly name: string
}

/** A button that shows the card's key combination. The panel handles its clicks and asks for a new combination. */
export function shortcutButton({ tabId, type, id, name }: BoundCard): TemplateResult {
  // Empty without a combination, which shows the icon instead of the text and leaves out
  // `is-bound`.
  const bound = WorkflowShortcutSupport.label(resourceShortcut(tabId, type, id))
  const title = titleOf(bound)
  return html`
    <button class="cp-action-btn cp-card-shortcut-btn ${bound ? 'is-bound' : ''}" type="button" title=${title} aria-label=${title}
      data-cp-action="configure-card-shortcut" data-cp-interactive="1" data-shortcut-kind="resource"
      data-shortcut-tab=${tabId} data-shortcut-type=${type} data-shortcut-id=${id} data-shortcut-name=${name || id}
    >${bound ? html`<span class="cp-card-shortcut-label">${bound}</span>` : keyboard('cp-card-shortcut-icon')}</button>
  `
}

export interface BoundAction {
  readonly tabId: TabId
  /**
   * Together with the tab it must form a key of toolbarActions in run.ts: `items` and `unload-all`
   * give 'items unload-all'. For an unknown pair runAction does nothing.
   */
  readonly actionId: string
  readonly name: string
}

/** A button beside a toolbar button, which shows the toolbar button's key combination. */
export function actionShortcutButton({ tabId, actionId, name }: BoundAction): TemplateResult {
  const bound = WorkflowShortcutSupport.label(actionShortcut(tabId, actionId))
  const title = titleOf(bound)
  // The kind `action` makes configureFromButton use actionKey instead of resourceKey. Here the
  // icon stays beside the text.
  return html`
    <button class="cp-toolbar-btn cp-toolbar-shortcut-btn cp-card-shortcut-btn ${bound ? 'is-bound' : ''}" type="button"
      title=${title} aria-label=${title}
      data-cp-action="configure-card-shortcut" data-cp-interactive="1" data-shortcut-kind="action"
      data-shortcut-tab=${tabId} data-shortcut-action-id=${actionId} data-shortcut-name=${name || actionId}
    >${keyboard('cp-toolbar-shortcut-icon')}${bound ? html`<span class="cp-toolbar-shortcut-label">${bound}</span>` : ''}</button>
  `
}

function titleOf(bound: string): string {
  // An unbound button gets the bare title, without a colon at its end.
  return [i18n.t('workflow.shortcutTitle'), ...(bound ? [bound] : [])].join(': ')
}

function keyboard(className: string): TemplateResult {
  return html`<span class="icon ${className}" aria-hidden="true" style="--icon: var(--i-keyboard)">⌨</span>`
}
