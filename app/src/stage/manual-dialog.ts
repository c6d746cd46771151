/*
 * Shows a dialog with a stop and a continue button and turns the way it closes into an answer.
 * Only `close('continue')` continues; a close without an answer, by the stop button or the abort
 * signal, ends in `'stop'`.
 */
import { html } from 'lit-html'
import { Modal } from '../components/modal.ts'
import type { PlayableStep } from '../pages/control-panel/workflow/workflow-records.ts'
import { i18n } from '../services/i18n.ts'
import { inUserLanguage } from '../services/user-language.ts'

/** Pauses a show until the user continues it. Closing the dialog stops the show. */
export async function askToContinue(step: PlayableStep, signal: AbortSignal): Promise<'continue' | 'stop'> {
  // A signal that has already aborted fires no event, so the listener below would never close the
  // dialog.
  if (signal.aborted) return 'stop'
  const dialog = new Modal<'continue'>({ layer: 'cp-dialog-overlay', content: box => view(step, box) })
  signal.addEventListener('abort', () => dialog.close())
  return (await dialog.open()) ?? 'stop'
}

function view({ targetName }: PlayableStep, dialog: Modal<'continue'>) {
  return html`
    <div class="cp-dialog" tabindex="-1" @keydown=${(event: KeyboardEvent) => continueOnEnter(event, dialog)}>
      <div class="cp-dialog-title">${inUserLanguage(targetName ?? '') || i18n.t('workflow.manualDialogTitle')}</div>
      <p>${i18n.t('workflow.manualDialogBody')}</p>
      <div class="cp-dialog-buttons">
        <button class="cp-dialog-btn cancel" type="button" @click=${() => dialog.close()}>${i18n.t('workflow.stop')}</button>
        <button class="cp-dialog-btn primary" type="button" @click=${() => dialog.close('continue')}>
          ${i18n.t('workflow.continue')}
        </button>
      </div>
    </div>
  `
}

/** Continues when Enter is pressed, unless a button has the focus and handles the key itself. */
function continueOnEnter(event: KeyboardEvent, dialog: Modal<'continue'>): void {
  // With the focus on the stop button, Enter must stop the show: the browser turns the key into a
  // click, and continuing here would come first.
  if (event.key !== 'Enter' || event.target instanceof HTMLButtonElement) return
  event.preventDefault()
  dialog.close('continue')
}
