import { html, type TemplateResult } from 'lit-html'

/** Shows a Lucide icon in the text colour. The emoji stays in the page as text, but is not visible. */
export function icon(name: string, emoji = ''): TemplateResult {
  return html`<span class="icon" aria-hidden="true" style="--icon: var(--i-${name})">${emoji}</span>`
}
