import { html, type TemplateResult } from 'lit-html'
import type { UpdateDownloadResult } from '../../bridge/update.ts'
import { type Modal, showModal } from '../components/modal.ts'
import { i18n } from '../services/i18n.ts'
import { inUserLanguage } from '../services/user-language.ts'
import { fallbackSaveTime } from './save-time.ts'
import type { UpdateCheckResult } from './update-checker.ts'

export type UpdateChoice = 'later' | 'manual' | 'auto'

export async function showUpdateChoiceDialog({ latestVersion = '', currentVersion = '' }: UpdateCheckResult) {
  const answer = await showModal<UpdateChoice>({
    content: dialog =>
      updateBox<UpdateChoice>(dialog, {
        art: 'spot-parcel.svg',
        title: i18n.t('update.found', { version: latestVersion }),
        paragraphs: [i18n.t('update.current', { version: currentVersion }), i18n.t('update.ways')],
        enter: 'auto',
        buttons: [
          { answer: 'later', text: i18n.t('update.later'), look: 'btn-ghost' },
          { answer: 'manual', text: i18n.t('update.inBrowser'), look: 'btn-outline' },
          { answer: 'auto', text: i18n.t('update.automatically'), look: 'btn-primary' },
        ],
      }),
  })
  return answer ?? 'later'
}

/** The update goes on in any case; the user is to know what may be lost. */
export async function showRuntimeUpdateDecisionDialog({ fallbackCache = {} }: UpdateDownloadResult): Promise<void> {
  const state = String(fallbackCache.state ?? '').toLowerCase()
  await showModal<'continue'>({
    closedBy: 'none',
    content: dialog => {
      const saved = fallbackSaveTime(fallbackCache, i18n.getLanguage())
      const message = {
        verified: () => i18n.t('update.decision.dated', { saved }),
        partial: () => i18n.t('update.decision.partial', { saved }),
      }[saved ? state : '']
      return updateBox<'continue'>(dialog, {
        art: 'spot-safe.svg',
        look: 'is-warning',
        title: i18n.t('update.decision.title'),
        paragraphs: [message?.() ?? i18n.t('update.decision.undated'), i18n.t('update.decision.rest')],
        buttons: [{ answer: 'continue', text: i18n.t('update.decision.continue'), look: 'btn-primary' }],
      })
    },
  })
}

/** True when the user wants to download the installer by hand. */
export async function showUpdateFallbackDialog(reason: string): Promise<boolean> {
  const answer = await showModal<'close' | 'manual'>({
    content: dialog =>
      updateBox<'close' | 'manual'>(dialog, {
        art: 'spot-cloud.svg',
        look: 'is-error',
        title: i18n.t('update.failed'),
        paragraphs: [reasonText(reason) || i18n.t('update.failedSomehow'), i18n.t('update.byHand')],
        enter: 'manual',
        buttons: [
          { answer: 'close', text: i18n.t('update.close'), look: 'btn-ghost' },
          { answer: 'manual', text: i18n.t('update.inBrowser'), look: 'btn-primary' },
        ],
      }),
  })
  return answer === 'manual'
}

/** The main process has these in English alone. */
const runtimeReasons: Readonly<Record<string, () => string>> = {
  'Runtime cache could not be verified': () => i18n.t('update.blocked.notVerified'),
  'Runtime cache verification timed out': () => i18n.t('update.blocked.timedOut'),
  'Runtime could not be safely unmounted': () => i18n.t('update.blocked.mounted'),
}

function reasonText(reason: string): string {
  return Object.hasOwn(runtimeReasons, reason) ? (runtimeReasons[reason]?.() ?? '') : inUserLanguage(reason)
}

interface UpdateBox<Answer> {
  readonly art: string
  readonly look?: 'is-warning' | 'is-error'
  readonly title: string
  readonly paragraphs: readonly string[]
  /** What Enter stands for. */
  readonly enter?: Answer
  readonly buttons: readonly { readonly answer: Answer; readonly text: string; readonly look: string }[]
}

function updateBox<Answer>(dialog: Modal<Answer>, box: UpdateBox<Answer>): TemplateResult {
  const press = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || !box.enter || event.target instanceof HTMLButtonElement) return
    event.preventDefault()
    dialog.close(box.enter)
  }
  return html`
    <div class="dialog ${box.look ?? ''}" tabindex="-1" @keydown=${press}>
      <img class="dialog-art" src="assets/${box.art}" alt="" />
      <h2 class="dialog-title">${box.title}</h2>
      <div class="dialog-content">${box.paragraphs.map(text => html`<p class="dialog-message">${text}</p>`)}</div>
      <div class="dialog-buttons">
        ${box.buttons.map(
          ({ answer, text, look }) =>
            html`<button class="btn ${look}" type="button" @click=${() => dialog.close(answer)}>${text}</button>`,
        )}
      </div>
    </div>
  `
}
