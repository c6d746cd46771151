/*
 * Draws the collapsible section for the cameras of live presets and keeps its state across visits.
 * `officialSection` holds no state: it gets the flag as an argument, so after `toggle` the caller
 * has to draw again.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { icon } from '../../../components/icon.ts'
import { i18n } from '../../../services/i18n.ts'
import { readStored, writeStored } from '../../../services/stored-json.ts'
import { scopeOf } from '../cards/card-drag.ts'
import type { CardRows, CardView } from '../cards/card-rows.ts'
import { heading } from '../cards/sections.ts'
import { cardKinds } from '../tab-definitions.ts'

const storageKey = 'cp_cameras_official_collapsed'

/** Remembers whether the cameras of live presets are collapsed, which is the default. */
export class OfficialSectionState {
  /**
   * Only a stored 0 means expanded. Any other value counts as collapsed.
   */
  #isCollapsed = readStored(storageKey) !== 0

  get isCollapsed(): boolean {
    return this.#isCollapsed
  }

  toggle(): void {
    this.#isCollapsed = !this.#isCollapsed
    // Stored as a number because the strict comparison with 0 above would take `false` for
    // collapsed.
    writeStored(storageKey, this.#isCollapsed ? 1 : 0)
  }
}

export function officialSection(
  isCollapsed: boolean,
  cards: readonly CardView[],
  rows: CardRows,
): TemplateResult | typeof nothing {
  if (cards.length === 0) return nothing
  // `aria-expanded` is set without lit's `?` prefix, so it is written out as "true" or "false"
  // instead of being left out when collapsed.
  const toggleButton = html`
    <button class="btn btn-ghost btn-sm cp-official-toggle" type="button" data-cp-action="toggle-official-cameras"
      data-cp-interactive="1" aria-expanded=${!isCollapsed}
    >${icon(isCollapsed ? 'chevron-right' : 'chevron-down')}${i18n.t(isCollapsed ? 'cp.cameras.expand' : 'cp.cameras.collapse')}</button>
  `
  // The heading counts the cards even while collapsed, when no grid is built.
  return html`
    <div class="cp-grid-divider"></div>
    <section class="cp-grid-section">
      ${heading({ title: i18n.t('cp.cameras.officialPresets'), titleIcon: toggleButton, count: cards.length })}
      ${isCollapsed ? nothing : rows.grid(cards, { id: 'cp-cameras-official-grid', scope: scopeOf(cardKinds.cameras) })}
    </section>
  `
}
