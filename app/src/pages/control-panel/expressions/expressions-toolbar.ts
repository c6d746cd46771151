/*
 * Builds the row of buttons above the expression cards. They carry no handlers of their own:
 * `data-cp-action` names what a click should do, and the tab's `actions` hold the functions for
 * turning all expressions off and for clearing all keys.
 */
import { html, type TemplateResult } from 'lit-html'
import { icon } from '../../../components/icon.ts'
import { toolbarButton } from '../cards/buttons.ts'
import { shareButtons } from '../cards/share.ts'
import { actionShortcutButton } from '../shortcuts/shortcut-button.ts'
import type { CPTabBase } from '../tab-base.ts'

export function expressionsToolbar(tab: CPTabBase): TemplateResult {
  // Used twice, as the button's label and as the name for its shortcut, so that both read the
  // same.
  const allOff = tab.t('cp.deactivateAll')
  return html`
    <div class="cp-toolbar">
      ${toolbarButton({
        action: 'create-folder',
        label: tab.t('cp.folder.folder'),
        title: tab.t('cp.expressions.newFolderTitle'),
        icon: ['folder-plus', '📁+'],
      })}
      ${shareButtons(tab.t('cp.expressions.exportSelectTitle'), tab.t('cp.expressions.importTitle'))}
      <span class="cp-toolbar-space"></span>
      <button class="btn btn-live" type="button" data-cp-action="deactivate-all" data-cp-interactive="1">
        ${icon('eye-off', '🚫')}${allOff}
      </button>
      ${actionShortcutButton({ tabId: 'expressions', actionId: 'deactivate-all', name: allOff })}
      <button class="cp-toolbar-btn" type="button" data-cp-action="clear-all-triggers" data-cp-interactive="1"
      >${tab.t('cp.clearAllTriggers')}</button>
    </div>
  `
}
