import { html, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { errorText } from '../../../../shared/results.ts'
import { configService } from '../../services/config-service.ts'
import { i18n } from '../../services/i18n.ts'
import { showSuccess, showWarning } from '../../utils/toast.ts'
import { globalModelOnboarding } from '../onboarding/global-model-onboarding.ts'

/** The chosen value while it is being saved, else null. */
let pendingValue: boolean | null = null

/**
 * The switch for Light Mode. While a change is being saved, a spinner replaces the hint and clicks do nothing. The switch
 * isn't `disabled` then, since it would lose the focus.
 */
export function startupRow(redraw: () => void): TemplateResult {
  const isSaving = pendingValue !== null
  return html`
    <div class="setting-row" aria-busy=${isSaving}>
      <label for="setting-runtime-autostart">
        ${i18n.t('settings.runtimeAutostart')} <span class="badge">${i18n.t('settings.lightMode')}</span>
        <span class="hint-stack">
          <span class="field-hint">${i18n.t('settings.runtimeAutostartDesc')}</span>
          <span class="field-hint" role="status" ?hidden=${!isSaving}>
            <span class="spinner"></span>${i18n.t('settings.runtimeAutostartSaving')}
          </span>
        </span>
      </label>
      <input class="switch" id="setting-runtime-autostart" type="checkbox" role="switch"
        .checked=${live(pendingValue ?? configService.isRuntimeAutostartEnabled())} aria-disabled=${isSaving}
        @click=${(event: Event) => isSaving && event.preventDefault()}
        @change=${(event: Event) => changeStartup((event.currentTarget as HTMLInputElement).checked, redraw)} />
    </div>
  `
}

/** Saves the change. Turning Light Mode on may launch a model, so this can take as long as a launch. */
async function changeStartup(enabled: boolean, redraw: () => void): Promise<void> {
  pendingValue = enabled
  redraw()
  try {
    if (enabled && !(await globalModelOnboarding.enableRuntimeAndLaunchModel())) return
    if (!enabled) await globalModelOnboarding.setRuntimeAutostart(false)
    showSuccess(i18n.t(enabled ? 'settings.runtimeAutostartEnabled' : 'settings.runtimeAutostartDisabled'))
  } catch (error) {
    showWarning(errorText(error) || i18n.t('globalOnboarding.autostartFailed'))
  } finally {
    pendingValue = null
    redraw()
  }
}
