import { html, nothing, type TemplateResult } from 'lit-html'
import { delay } from '../../../../shared/async/time-limit.ts'
import { errorText } from '../../../../shared/results.ts'
import type { Hotkey, KeyTriggers } from '../../../bridge/control-panel.ts'
import { Modal } from '../../components/modal.ts'
import { apiService } from '../../services/api-service.ts'
import { i18n } from '../../services/i18n.ts'
import { findLateResult } from '../../services/late-answer.ts'
import { reasonOf } from '../../services/user-language.ts'
import { showSuccess, showWarning, showWork } from '../../utils/toast.ts'
import { askForKeys } from '../control-panel/expressions/keys-dialog.ts'
import { type GuideRow, hotkeyRow, sortExpressionHotkeys } from './hotkey-row.ts'

export interface Guide {
  readonly name: string
  readonly image: string | undefined
  readonly hotkeys: readonly Hotkey[]
}

const keysTexts = { title: 'globalOnboarding.editShortcutTitle', hint: 'globalOnboarding.editShortcutHint' }

interface Answer {
  /** True when the user doesn't want to see this model's guide again. */
  readonly dismiss: boolean
}

/**
 * Lists the shortcuts of the loaded model. The user can trigger them and change their keys. All changes are saved
 * together, since the model must be reloaded afterwards.
 */
export class GuideDialog {
  readonly #guide: Guide
  readonly #rows: readonly GuideRow[]
  readonly #staged = new Map<string, KeyTriggers>()
  #dismiss = false
  #isSaving = false
  readonly #modal: Modal<Answer>

  constructor(guide: Guide) {
    this.#guide = guide
    this.#rows = sortExpressionHotkeys(guide.hotkeys).map(hotkey => ({ hotkey, firing: 'idle' }))
    this.#modal = new Modal<Answer>({ closedBy: 'none', content: () => this.#view() })
  }

  /** Undefined when the user cancels and discards the changes. */
  open(): Promise<Answer | undefined> {
    return this.#modal.open()
  }

  /**
   * Triggers a shortcut. Clicks are ignored until it is done; the button isn't disabled, since it would lose the focus.
   */
  async #trigger(row: GuideRow): Promise<void> {
    if (row.firing !== 'idle') return
    this.#change(row, { firing: 'sent' })
    const answer = await apiService.cpTriggerHotkey(row.hotkey.hotkeyID)
    // If VTube Studio answers again, it has received the command. A second click would switch the expression off
    if (answer.success || (await findLateResult(answer, hasAnswered, () => true))) {
      this.#change(row, { firing: 'done' })
      await delay(900)
    } else {
      showWarning(reasonOf(answer) || i18n.t('globalOnboarding.triggerFailed'))
    }
    this.#change(row, { firing: 'idle' })
  }

  async #edit(row: GuideRow): Promise<void> {
    try {
      const hotkeys = this.#rows.map(({ hotkey }) => hotkey)
      const triggers = await askForKeys(row.hotkey, hotkeys, keysTexts)
      if (!triggers) return
      this.#staged.set(row.hotkey.hotkeyID, triggers)
      this.#change(row, { hotkey: { ...row.hotkey, triggers } })
      showSuccess(i18n.t('globalOnboarding.shortcutQueued'))
    } catch (error) {
      console.warn('[GlobalOnboarding] shortcut edit failed:', error)
      showWarning(errorText(error) || i18n.t('globalOnboarding.editFailed'))
    }
  }

  async #confirm(): Promise<void> {
    this.#isSaving = true
    this.#modal.redraw()
    const failure = this.#staged.size === 0 ? null : await saveShortcuts(Object.fromEntries(this.#staged))
    this.#isSaving = false
    if (failure === null) return this.#modal.close({ dismiss: this.#dismiss })
    this.#modal.redraw()
    showWarning(failure)
  }

  #change(row: GuideRow, change: Partial<GuideRow>): void {
    Object.assign(row, change)
    this.#modal.redraw()
  }

  #view(): TemplateResult {
    const { name, image } = this.#guide
    const model = name || i18n.t('globalOnboarding.thisModel')
    const actions = { trigger: (row: GuideRow) => this.#trigger(row), edit: (row: GuideRow) => this.#edit(row) }
    return html`
      <div class="dialog dialog-guide" tabindex="-1">
        <div class="dialog-head">
          ${image ? html`<img class="is-live" src=${image} alt="" />` : nothing}
          <h2 class="dialog-title">${i18n.t('globalOnboarding.expressionTitle')}</h2>
        </div>
        <p class="dialog-message">${i18n.t('globalOnboarding.expressionIntro', { model })}</p>
        <div class="hotkey-list">
          ${
            this.#rows.length > 0
              ? this.#rows.map(row => hotkeyRow(row, actions))
              : html`<p class="dialog-message">${i18n.t('globalOnboarding.noExpressions')}</p>`
          }
        </div>
        <label class="checkbox">
          <input type="checkbox" .checked=${this.#dismiss}
            @change=${(event: Event) => this.#chooseDismissal(event.currentTarget as HTMLInputElement)} />
          ${i18n.t('globalOnboarding.dontRemindExpression')}
        </label>
        <div class="dialog-buttons">
          <button class="btn btn-ghost" type="button" ?disabled=${this.#isSaving} @click=${() => this.#modal.close()}>
            ${i18n.t('dialog.cancel')}
          </button>
          <button class="btn btn-primary" type="button" ?disabled=${this.#isSaving} aria-busy=${this.#isSaving}
            @click=${() => this.#confirm()}>
            ${i18n.t(this.#isSaving ? 'globalOnboarding.saving' : 'globalOnboarding.ok')}
          </button>
        </div>
      </div>
    `
  }

  #chooseDismissal(box: HTMLInputElement): void {
    this.#dismiss = box.checked
  }
}

async function hasAnswered(): Promise<true | null> {
  return (await apiService.cpGetExpressionState()).success || null
}

/** Saves the new keys and reloads the model. Null on success, else the reason. A retry writes all keys again. */
async function saveShortcuts(staged: Readonly<Record<string, KeyTriggers>>): Promise<string | null> {
  const closeToast = showWork(i18n.t('globalOnboarding.shortcutSaving'))
  const failure = await writeAndReload(staged)
  closeToast()
  if (failure === null) showSuccess(i18n.t('globalOnboarding.shortcutSaved'))
  return failure
}

async function writeAndReload(staged: Readonly<Record<string, KeyTriggers>>): Promise<string | null> {
  const written = await apiService.cpUpdateMultipleHotkeyTriggers(staged)
  if (!written.success) return reasonOf(written) || i18n.t('globalOnboarding.editFailed')
  const reloaded = await apiService.cpReloadModel()
  return reloaded.success ? null : reasonOf(reloaded) || i18n.t('globalOnboarding.reloadFailed')
}
