import { html, type TemplateResult } from 'lit-html'
import { i18n } from '../../../services/i18n.ts'
import type { CardRows, CardView } from '../cards/card-rows.ts'
import { heading } from '../cards/sections.ts'

/** Keys that the launcher has made for its backgrounds and its colour overlay: quiet, but they work like any other. */
export function ownSection(cards: readonly CardView[], rows: CardRows): TemplateResult {
  return html`
    <div class="cp-grid-divider"></div>
    <section class="cp-grid-section cp-grid-section-own">
      ${heading({ title: i18n.t('cp.expressions.own'), count: cards.length })}
      ${rows.grid(cards)}
    </section>
  `
}
