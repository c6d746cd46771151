/*
 * Builds what a tab shows in place of or over its cards while the list is loading or after it
 * failed.
 */
import { html, type TemplateResult } from 'lit-html'
import { emptyState } from '../../../components/empty-state.ts'
import { icon } from '../../../components/icon.ts'
import { i18n } from '../../../services/i18n.ts'
import { inUserLanguage } from '../../../services/user-language.ts'

/** Shows that the list is loading, over the cards already there. */
export function loadingList(text: string): TemplateResult {
  return html`<div class="cp-loading" role="status"><span class="spinner"></span>${text}</div>`
}

/**
 * `retryAction` is the action name put on the button, so the tab must handle an action of that
 * name for the retry to work.
 */
export function failedList(message: string, retryAction: string): TemplateResult {
  return emptyState({
    isError: true,
    message: inUserLanguage(message),
    action: html`
      <button class="btn" type="button" data-cp-action=${retryAction}>${icon('refresh-cw', '🔄')}${i18n.t('cp.retry')}</button>
    `,
  })
}
