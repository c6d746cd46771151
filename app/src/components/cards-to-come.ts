import { html, type TemplateResult } from 'lit-html'

/** In place of a list that was never there before: a row of cards in their size, so that nothing jumps when they come. */
export function cardsToCome({ withPrices = false } = {}): readonly TemplateResult[] {
  const line = html`<div class="skeleton model-line-to-come"></div>`
  return Array.from(
    { length: 6 },
    () => html`
      <div class="model-card ${withPrices ? 'product-card' : ''}" aria-hidden="true">
        <div class="model-icon-wrap skeleton"></div>
        <div class="model-card-main">${line}${withPrices ? '' : line}</div>
        <div class="model-actions">${withPrices ? line : ''}<div class="skeleton model-button-to-come"></div></div>
      </div>
    `,
  )
}
