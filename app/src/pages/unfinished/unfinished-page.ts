/*
 * Draws a placeholder view for a page, with its title from the navigation definition and a message
 * whose translation key comes from a table here. A page missing from either source gets no view.
 */
import { html } from 'lit-html'
import { emptyState } from '../../components/empty-state.ts'
import { showView } from '../../components/show-view.ts'
import { pageContainer } from '../../js/page-containers.ts'
import { navDefinitions, type PageId } from '../../js/page-definitions.ts'
import { i18n } from '../../services/i18n.ts'

const descriptions: Partial<Record<PageId, string>> = {
  store: 'unfinished.store',
  'free-models': 'unfinished.freeModels',
  tutorial: 'unfinished.tutorial',
  artwork: 'unfinished.artwork',
  'global-shop': 'unfinished.globalShop',
}
/**
 * Pages already handed to `showView`, so that a repeated call doesn't set up the same view again.
 */
const drawn = new Set<PageId>()

/** Fills the place of a page that does not exist yet: says so, and what it will offer. */
export function drawUnfinishedPage(pageId: PageId): void {
  const definition = navDefinitions.find(({ id }) => id === pageId)
  const description = descriptions[pageId]
  if (!definition || !description || drawn.has(pageId)) return
  drawn.add(pageId)
  // A definition without a translation key shows its `label` untranslated; with a key, `label` is
  // passed along to `i18n.t`.
  const { i18n: key, label } = definition
  showView(
    pageContainer(pageId),
    () => html`
      <header class="page-header">
        <h1 class="page-title">${key ? i18n.t(key, label) : label}</h1>
      </header>
      <div class="page-body">
        ${emptyState({ icon: 'hammer', title: i18n.t('unfinished.title'), message: i18n.t(description) })}
      </div>
    `,
    'window',
  )
}
