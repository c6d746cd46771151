import { html, nothing, type TemplateResult } from 'lit-html'
import { showMessageBox } from '../../components/message-box.ts'
import { Modal } from '../../components/modal.ts'
import { select } from '../../components/select.ts'
import { features } from '../../config/features.ts'
import { configService } from '../../services/config-service.ts'
import { i18n } from '../../services/i18n.ts'
import { encryptedLauncherModels, pickLightModeLaunchModel } from './launcher-models.ts'
import { enableRuntimeAndLaunchModel } from './runtime-autostart.ts'

type Choice = 'enable' | 'keep'

/** Offers Light Mode once to users with encrypted models. Throws when it can't be turned on. */
export async function maybeShowRuntimeAutostartOnStartup(): Promise<void> {
  const isDue =
    features.isGlobal() &&
    encryptedLauncherModels().length > 0 &&
    !configService.isRuntimeAutostartEnabled() &&
    !configService.isRuntimeAutostartReminderDismissed()
  if (!isDue) return
  if ((await askForMode()) === 'enable') {
    await enableRuntimeAndLaunchModel()
    return
  }
  configService.setRuntimeAutostartReminderDismissed(true)
  await showMessageBox({
    text: `${i18n.t('globalOnboarding.dismissedTitle')}\n\n${i18n.t('globalOnboarding.settingsSavedHint')}`,
    confirmText: i18n.t('globalOnboarding.understood'),
  })
}

/**
 * Asks whether to turn on Light Mode. Only the buttons close the dialog. Choosing a language changes the whole launcher
 * at once.
 */
async function askForMode(): Promise<Choice> {
  let isSwitching = false
  const switchLanguage = async (code: string) => {
    isSwitching = true
    dialog.redraw()
    await i18n.setLanguage(code)
    i18n.updatePageTexts()
    isSwitching = false
    dialog.redraw()
  }
  const dialog = new Modal<Choice>({
    closedBy: 'none',
    content: modal => view(modal, isSwitching, switchLanguage),
  })
  return (await dialog.open()) ?? 'keep'
}

function view(
  dialog: Modal<Choice>,
  isSwitching: boolean,
  switchLanguage: (code: string) => Promise<void>,
): TemplateResult {
  const image = pickLightModeLaunchModel()?.iconBase64
  return html`
    <div class="dialog ${image ? 'dialog-light-mode' : ''}" tabindex="-1">
      ${image ? html`<img src=${image} alt="" />` : nothing}
      <div class="dialog-content">
        <h2 class="dialog-title">${i18n.t('globalOnboarding.runtimeTitle')}</h2>
        <label class="language-row">
          ${i18n.t('globalOnboarding.languageLabel')}
          ${select({
            id: 'light-mode-language',
            options: languages,
            value: i18n.getLanguage(),
            disabled: isSwitching,
            onChange: code => void switchLanguage(code),
          })}
        </label>
        <p class="dialog-message">${i18n.t('globalOnboarding.runtimeIntro')}</p>
        <p class="dialog-message">${i18n.t('globalOnboarding.launcherValue')}</p>
        <div class="dialog-buttons">
          <button class="btn" type="button" @click=${() => dialog.close('enable')}>
            ${i18n.t('globalOnboarding.enableRuntimeAction')}
          </button>
          <button class="btn btn-primary" type="button" @click=${() => dialog.close('keep')}>
            ${i18n.t('globalOnboarding.understood')}
          </button>
        </div>
      </div>
    </div>
  `
}

const languages = [
  { value: 'en-US', label: 'English' },
  { value: 'ja-JP', label: '日本語' },
  { value: 'zh-CN', label: '中文' },
]
