import { html, type TemplateResult } from 'lit-html'
import { i18n } from '../../../services/i18n.ts'
import type { CardRows, CardView } from '../cards/card-rows.ts'
import { heading } from '../cards/sections.ts'

/** Returns the section with hotkeys that the launcher has added for backgrounds and overlays. */
export function launcherHotkeySection(cards: readonly CardView[], rows: CardRows): TemplateResult {
  return html`
    <div class="cp-grid-divider"></div>
    <section class="cp-grid-section cp-grid-section-own">
      ${heading({ title: i18n.t('cp.expressions.own'), count: cards.length })}
      ${rows.grid(cards)}
    </section>
  `
}
