/*
 * Builds the row of buttons above the preset cards and, if the active effects are known, a short
 * status line. It keeps no state and handles no clicks: the postfx buttons carry action names that
 * the tab's actions table resolves, so a name changed here has to change there as well.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import type { ActiveEffects } from '../../../../bridge/control-panel.ts'
import { icon } from '../../../components/icon.ts'
import { createFolderButton, toolbarButton } from '../cards/buttons.ts'
import { shareButtons } from '../cards/share.ts'
import { actionShortcutButton } from '../shortcuts/shortcut-button.ts'
import type { CPTabBase } from '../tab-base.ts'
import { presetName } from './preset-cards.ts'

/** `shown`: null while it is unknown which effects are on. */
export function postfxToolbar(tab: CPTabBase, shown: ActiveEffects | null): TemplateResult {
  const refresh = tab.t('cp.ppRefresh')
  const deactivate = tab.t('cp.ppDeactivateAll')
  const create = tab.t('cp.ppOpenEditor')
  return html`
    ${createFolderButton()}
    ${shareButtons(tab.t('cp.postfx.selectExportTitle'), tab.t('cp.postfx.importTitle'))}
    ${toolbarButton({ action: 'refresh-postfx', label: refresh, title: refresh, icon: ['refresh-cw', '🔄'] })}
    <button class="btn btn-live" type="button" data-cp-action="deactivate-all-postfx" data-cp-interactive="1"
      title=${deactivate}>${icon('eye-off')}${deactivate}</button>
    ${actionShortcutButton({ tabId: 'postfx', actionId: 'deactivate-all', name: deactivate })}
    ${toolbarButton({ action: 'open-postfx-editor', label: create, title: create, icon: ['sliders-horizontal', '🎚'] })}
    ${shown ? statusLine(shown) : nothing}
  `
}

/**
 * The effect count alone decides between ON and OFF. With 3 effects and no active preset the line
 * reads "ON"; with the preset "glow" it reads "ON | glow".
 */
function statusLine({ activePreset, activeEffectCount }: ActiveEffects): TemplateResult {
  const isOn = activeEffectCount > 0
  const preset = activePreset ? ` | ${presetName(activePreset)}` : ''
  return html`
    <span class="cp-pp-status ${isOn ? 'is-on' : ''}" role="status"><span class="icon" aria-hidden="true">${isOn ? '🟢' : '⚫'}</span> ${isOn ? 'ON' : 'OFF'}${preset}</span>
  `
}
