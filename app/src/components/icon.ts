import { html, type TemplateResult } from 'lit-html'

/** Any picture of Lucide, in the colour of its text. It covers the emoji, which stays in the markup. */
export function icon(name: string, emoji = ''): TemplateResult {
  return html`<span class="icon" aria-hidden="true" style="--icon: var(--i-${name})">${emoji}</span>`
}
