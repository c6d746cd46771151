import { html, type TemplateResult } from 'lit-html'

/** Shows the words between asterisks in bold: `for *all* cameras`. */
export function withEmphasis(text: string): TemplateResult {
  return html`${text.split('*').map((part, index) => (index % 2 === 1 ? html`<strong>${part}</strong>` : part))}`
}
