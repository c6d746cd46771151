import { html, nothing, type TemplateResult } from 'lit-html'
import { Modal } from '../components/modal.ts'
import { i18n } from '../services/i18n.ts'
import { inUserLanguage } from '../services/user-language.ts'

let message = ''
let overlay: Modal<never> | undefined

/** Covers the window during a long operation. Another call only changes the text, so that the spinner turns on. */
export function showLoading(text = i18n.t('common.loading', 'Loading...')): void {
  message = text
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
  `
}

Object.assign(globalThis, { showLoading, hideLoading })
