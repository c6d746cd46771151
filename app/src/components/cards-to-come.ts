import { html, type TemplateResult } from 'lit-html'

/** In place of a list that was never there before: a row of cards in their size, so that nothing jumps when they come. */
export function cardsToCome(): readonly TemplateResult[] {
  return Array.from(
    { length: 6 },
    () => html`
      <div class="model-card" aria-hidden="true">
        <div class="model-icon-wrap skeleton"></div>
        <div class="model-card-main">
          <div class="skeleton model-line-to-come"></div>
          <div class="skeleton model-line-to-come"></div>
        </div>
        <div class="model-actions"><div class="skeleton model-button-to-come"></div></div>
      </div>
    `,
  )
}
