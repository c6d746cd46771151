/*
 * Builds the toolbar of the backgrounds tab: folder, share and refresh buttons, then a spacer, the
 * wind pill and a counter. It holds no state, so the caller must render it again when `total` or
 * the state of `wind` changes.
 */
import { html, type TemplateResult } from 'lit-html'
import { createFolderButton, toolbarButton } from '../cards/buttons.ts'
import { shareButtons } from '../cards/share.ts'
import type { CPTabBase } from '../tab-base.ts'
import type { PhysicsWind } from './wind/physics-wind.ts'
import { windPill } from './wind/wind-pill.ts'

export function backgroundsToolbar(tab: CPTabBase, wind: PhysicsWind, total: number): TemplateResult {
  return html`
    ${createFolderButton()}
    ${shareButtons(tab.t('cp.backgrounds.selectExportTitle'), tab.t('cp.backgrounds.importTitle'))}
    ${toolbarButton({
      action: 'refresh-backgrounds',
      label: tab.t('cp.bgRefresh'),
      title: tab.t('cp.refresh'),
      icon: ['refresh-cw', '🔄'],
    })}
    <span class="cp-toolbar-space"></span>
    ${windPill(wind)}
    <span class="cp-toolbar-count" id="cp-bg-counter">${tab.t('cp.bgCounter', '', { total })}</span>
  `
}
