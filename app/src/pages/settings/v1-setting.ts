/*
 * Offers the way back to the V1 launcher and carries it out. Both functions share isSwitching:
 * switchLauncher sets it and redraws, and v1Row shows it as the busy state.
 */
import { html, type TemplateResult } from 'lit-html'
import { icon } from '../../components/icon.ts'
import { features } from '../../config/features.ts'
import { configService } from '../../services/config-service.ts'
import { i18n } from '../../services/i18n.ts'
import { modelsPage } from '../models/models-page.ts'
import { switchToV1 } from '../models/v1-switch.ts'

let isSwitching = false

/** A button that switches to the V1 launcher. It is never `disabled`, so that it has the focus again after the question. */
export function v1Row(redraw: () => void): TemplateResult {
  return html`
    <div class="setting-row">
      <span class="setting-text">
        ${i18n.t('settings.v1FallbackLabel')}<span class="field-hint">${i18n.t('settings.v1FallbackDesc')}</span>
      </span>
      <button class="btn" id="setting-use-v1" type="button" aria-disabled=${isSwitching} aria-busy=${isSwitching}
        @click=${() => switchLauncher(redraw)}>
        ${icon('undo-2', '🔧')}${i18n.t('settings.v1FallbackBtn')}
      </button>
    </div>
  `
}

async function switchLauncher(redraw: () => void): Promise<void> {
  // The button still receives clicks while it is marked as disabled, so this check is what
  // prevents a second switch.
  if (isSwitching || modelsPage.namesRunningWork()) return
  isSwitching = true
  redraw()
  try {
    await switchToV1({ vtsPath: configService.getVtsPath() }, features.isGlobal())
  } finally {
    // Reset even if the switch fails, or the button would ignore clicks from then on.
    isSwitching = false
    redraw()
  }
}
