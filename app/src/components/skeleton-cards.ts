import { html, type TemplateResult } from 'lit-html'

/**
 * Placeholders of the size of model cards, for the first loading of a list. The page doesn't jump when the cards
 * arrive.
 */
export function skeletonCards({ withPrices = false } = {}): readonly TemplateResult[] {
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
