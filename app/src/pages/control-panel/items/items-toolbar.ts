/*
 * Builds the two bars above the item cards: the toolbar with its counter, and the row of filter
 * buttons. Both are plain functions of what they are given and keep no state, so the tab must
 * redraw to show a new count or filter. Their buttons have no listeners here; the tab recognizes
 * clicks by the `data-cp-action` and `data-item-filter` attributes.
 */
import { html, type TemplateResult } from 'lit-html'
import { icon } from '../../../components/icon.ts'
import { createFolderButton, toolbarButton } from '../cards/buttons.ts'
import { shareButtons } from '../cards/share.ts'
import { actionShortcutButton } from '../shortcuts/shortcut-button.ts'
import type { CPTabBase } from '../tab-base.ts'
import { type ItemFilter, itemFilters } from './item-filter.ts'
import type { KnownItems } from './known-items.ts'

export function itemsToolbar(tab: CPTabBase, { sceneCount, maxCount }: KnownItems): TemplateResult {
  // Serves as label, tooltip and name of the shortcut, so the three can't differ.
  const removeAll = tab.t('cp.unloadAllItems')
  return html`
    ${createFolderButton()}
    ${shareButtons(tab.t('cp.items.selectExportTitle'), tab.t('cp.items.importTitle'))}
    ${toolbarButton({
      action: 'refresh-items',
      label: tab.t('cp.refreshItems'),
      title: tab.t('cp.refresh'),
      icon: ['refresh-cw', '🔄'],
    })}
    <span class="cp-toolbar-space"></span>
    <button class="btn btn-live" type="button" data-cp-action="unload-all-items" data-cp-interactive="1" title=${removeAll}>
      ${icon('eye-off')}${removeAll}
    </button>
    ${actionShortcutButton({ tabId: 'items', actionId: 'unload-all', name: removeAll })}
    <span class="cp-toolbar-count" id="cp-items-counter">
      ${tab.t('cp.itemsCounter', '', { loaded: sceneCount, total: maxCount })}
    </span>
  `
}

/**
 * Texts that begin with 'cp.' are translation keys, and the others are shown as they are. The type
 * demands an entry for each filter.
 */
const filterTexts: Readonly<Record<ItemFilter, string>> = {
  all: 'cp.filterAll',
  live2d: 'Live2D',
  'live2d-sound': 'cp.items.withSound',
  anime: 'Anime/GIF',
  png: 'PNG/JPG',
  scene: 'cp.items.itemScenes',
}

export function filterBar(tab: CPTabBase, current: ItemFilter): TemplateResult {
  const label = (filter: ItemFilter) => {
    const text = filterTexts[filter]
    // 'cp.filterAll' is translated, while 'PNG/JPG' goes to the button unchanged.
    return text.startsWith('cp.') ? tab.t(text) : text
  }
  return html`
    <div class="segmented cp-filters" role="group" aria-label=${tab.t('cp.tabItems')}>
      ${itemFilters.map(
        filter => html`
          <button class="cp-filter-btn ${filter === current ? 'active' : ''}" type="button" aria-pressed=${filter === current}
            data-cp-interactive="1" data-item-filter=${filter}>${label(filter)}</button>
        `,
      )}
    </div>
  `
}
