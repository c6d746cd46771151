/*
 * Renders a notice into a page's container, with the title from the navigation definitions and the
 * text from `descriptions`. If container, definition or description is missing, the page is left
 * untouched.
 */
import { html, nothing, render } from 'lit-html'
import { icon } from '../components/icon.ts'
import { navDefinitions, type PageId } from '../js/page-definitions.ts'
import { i18n } from '../services/i18n.ts'

/**
 * Holds translation keys, not texts. A page without an entry gets no notice.
 */
const descriptions: Partial<Record<PageId, string>> = {
  'live-presets': 'unfinished.livePresets',
  store: 'unfinished.store',
  'free-models': 'unfinished.freeModels',
  tutorial: 'unfinished.tutorial',
  douyin: 'unfinished.douyin',
  artwork: 'unfinished.artwork',
  'global-shop': 'unfinished.globalShop',
}

/** Fills the place of a page that does not exist yet: says so, and what it will offer. */
export function drawUnfinishedPage(pageId: PageId): void {
  const container = document.getElementById(`page-${pageId}`)
  const definition = navDefinitions.find(candidate => candidate.id === pageId)
  const description = descriptions[pageId]
  if (!container || !definition || !description) return
  // A definition without a translation key shows its label in every language.
  const title = definition.i18n ? i18n.t(definition.i18n, definition.label) : definition.label
  // Texts are set through the `textContent` property, so lit-html keeps no markers inside these
  // elements, and replacing their text elsewhere doesn't break a later render.
  render(
    html`
      <header class="page-header">
        <h1 class="page-title" data-i18n=${definition.i18n ?? nothing} .textContent=${title}></h1>
      </header>
      <div class="page-body">
        <div class="empty-state">
          ${icon('hammer', '🔨')}
          <strong data-i18n="unfinished.title" .textContent=${i18n.t('unfinished.title')}></strong>
          <span data-i18n=${description} .textContent=${i18n.t(description)}></span>
        </div>
      </div>
    `,
    container,
  )
}
