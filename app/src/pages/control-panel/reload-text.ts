import { html, nothing, type TemplateResult } from 'lit-html'
import { i18n } from '../../services/i18n.ts'

/**
 * Returns the text beside a button that applies changes by reloading the model. If VTube Studio restarts for them, the text
 * also names what doesn't come back.
 */
export function reloadText(text: string, restarts: boolean): TemplateResult {
  const loss = restarts ? html`<small>${i18n.t('cp.restart.itemsStayAway')}</small>` : nothing
  return html`<span class="cp-reload-text">${text}${loss}</span>`
}
