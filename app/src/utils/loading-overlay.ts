import { html, nothing, type TemplateResult } from 'lit-html'
import { Modal } from '../components/modal.ts'
import { i18n } from '../services/i18n.ts'
import { inUserLanguage } from '../services/user-language.ts'

let message = ''
let stop: (() => void) | null = null
let overlay: Modal<never> | undefined

/**
 * Covers the window during a long operation, with a button where the user can stop it. Another call only changes what it
 * says, so that the spinner turns on.
 */
export function showLoading(text = i18n.t('common.loading', 'Loading...'), onStop: (() => void) | null = null): void {
  message = text
  stop = onStop
  overlay ??= new Modal<never>({ layer: 'loading-overlay', closedBy: 'none', content })
  void overlay.open()
}

/** One call is enough, however often the overlay was shown. */
export function hideLoading(): void {
  overlay?.close()
}

/** A text with a percentage gets a bar. */
function content(): TemplateResult {
  const percent = /(\d+)\s*%/.exec(message)?.[1]
  return html`
    <span class="spinner"></span>
    <span role="status">${inUserLanguage(message)}</span>
    ${percent ? html`<div class="progress"><div class="progress-fill" style="width: ${percent}%"></div></div>` : nothing}
    ${stop ? html`<button class="btn btn-sm" type="button" @click=${stop}>${i18n.t('dialog.cancel')}</button>` : nothing}
  `
}
