import { html, nothing, type TemplateResult } from 'lit-html'
import { Modal } from '../components/modal.ts'
import { i18n } from '../services/i18n.ts'
import { inUserLanguage } from '../services/user-language.ts'

let message = ''
let stop: (() => void) | null = null
let overlay: Modal<never> | undefined

/**
 * Covers the window during a long operation, with a cancel button if there is an `onStop`. Further calls only change
 * the text and the button.
 */
export function showLoading(text = i18n.t('common.loading', 'Loading...'), onStop: (() => void) | null = null): void {
  message = text
  stop = onStop
  overlay ??= new Modal<never>({ layer: 'loading-overlay', closedBy: 'none', content })
  void overlay.open()
}

export function hideLoading(): void {
  overlay?.close()
}

/** Renders the overlay, with a progress bar if the text contains a percentage. */
function content(): TemplateResult {
  const percent = /(\d+)\s*%/.exec(message)?.[1]
  return html`
    <span class="spinner"></span>
    <span role="status">${inUserLanguage(message)}</span>
    ${percent ? html`<div class="progress"><div class="progress-fill" style="width: ${percent}%"></div></div>` : nothing}
    ${stop ? html`<button class="btn btn-sm" type="button" @click=${stop}>${i18n.t('dialog.cancel')}</button>` : nothing}
  `
}
