/*
 * Keeps the order of the panel's tabs and dividers in the UI state store and turns it into
 * templates for the sidebar. Changes start from the `layout` getter, pass through a function that
 * builds a new layout, and end in `#save`. Reading `layout` can itself write to the store, when an
 * old default order is replaced. Nothing is drawn here: callers draw the frame after a change.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { classMap } from 'lit-html/directives/class-map.js'
import { icon } from '../../../components/icon.ts'
import {
  type DropPosition,
  isInCollapsedGroup,
  type NavLayout as Layout,
  type NavLayoutEntry,
  navEntryDomId,
  nearestVisibleId,
  normalizeNavLayout,
  visibleNavEntries,
  withEntryMoved,
  withGroupExpanded,
  withoutSeparator,
  withSeparatorToggled,
} from '../../../components/sidebar/nav-layout.ts'
import { navSeparator, type SeparatorLook } from '../../../components/sidebar/separator.ts'
import { cpStateStore } from '../../../services/cp-state-store.ts'
import { i18n } from '../../../services/i18n.ts'
import type { TabId } from '../panel.ts'
import { tabDefinitions } from '../tab-definitions.ts'
import type { TabRegistry } from '../tab-registry.ts'
import { defaultNavLayout, isFormerDefault } from './default-nav-layout.ts'

type NavLayout = Layout<TabId>

/** The panel's navigation, in the user's own order. */
export class PanelNavigation {
  readonly #registry: TabRegistry

  constructor(registry: TabRegistry) {
    this.#registry = registry
  }

  get layout(): NavLayout {
    const layout = this.#normalized(cpStateStore.getUi('navLayoutV2'))
    // The flag lets the replacement of an old default happen once. It is set before the
    // comparison, so a user who later arranges the tabs in such an order by hand keeps it.
    if (cpStateStore.getUi('navLayoutModelRecolorV1') === true) return layout
    cpStateStore.setUi('navLayoutModelRecolorV1', true)
    if (!isFormerDefault(layout)) return layout
    // Null leaves the stored entries out, so the result rests on the defaults alone. It has to be
    // saved, because later reads return the stored layout at the flag check above.
    const present = this.#normalized(null)
    this.#save(present)
    return present
  }

  /** Expands the group of a tab. True if the group was collapsed. */
  _expandNavGroupForTab(id: TabId): boolean {
    return this.#change(withGroupExpanded(this.layout, id))
  }

  /**
   * Collapses or expands the group below a separator. Returns the tab to switch to if the current one is hidden now,
   * otherwise null.
   */
  _toggleNavSeparatorCollapse(separatorId: string, currentTab: TabId): TabId | null {
    const layout = withSeparatorToggled(this.layout, separatorId)
    if (!layout) return null
    this.#save(layout)
    // Asks the new layout, because the toggle decides whether the current tab is hidden. With
    // `items` open, collapsing its group gives a visible tab near the divider, or 'expressions' if
    // none is found.
    return isInCollapsedGroup(layout, currentTab) ? (nearestVisibleId(layout, separatorId) ?? 'expressions') : null
  }

  _deleteNavSeparator(separatorId: string): void {
    this.#save(withoutSeparator(this.layout, separatorId))
  }

  /** True if the order has changed. */
  _moveNavEntry(movedId: string, targetId: string, position: DropPosition): boolean {
    return this.#change(withEntryMoved(this.layout, movedId, targetId, position))
  }

  /** `playingTab`: the tab whose show viewers see. Null when none plays. */
  entries(currentTab: TabId, playingTab: TabId | null): readonly TemplateResult[] {
    return visibleNavEntries(this.layout).map(entry => this.#entry(entry, currentTab, playingTab))
  }

  #entry(entry: NavLayoutEntry<TabId>, currentTab: TabId, playingTab: TabId | null): TemplateResult {
    if (entry.type === 'separator') return navSeparator(entry, separatorStyle())
    const tab = this.#registry.get(entry.id)
    const label = tab ? tabLabel(tab.labelKey) : ''
    // Scripts of the page may register tabs without a definition
    const [iconName = ''] = tabDefinitions[entry.id]?.icon ?? []
    const isCurrent = entry.id === currentTab
    // `nothing` leaves `aria-current` out altogether, and `PanelFrame.show` relies on that to find
    // the entry to focus. Clicks are recognised by `data-cp-tab`, so renaming it here would break
    // the switching of tabs.
    return html`
      <button class="cp-nav-entry cp-tab ${classMap({ active: isCurrent, 'is-running': entry.id === playingTab })}" type="button" draggable="true" title=${label}
        aria-current=${isCurrent ? 'page' : nothing}
        data-tab=${entry.id} data-cp-tab=${entry.id} data-cp-nav-entry-id=${navEntryDomId(entry)}>
        ${icon(iconName, tab?.icon)}
        <span class="nav-label">${label}</span>
      </button>
    `
  }

  /**
   * Null means that there was nothing to change: the store stays untouched and the caller gets
   * false.
   */
  #change(layout: NavLayout | null): boolean {
    if (layout) this.#save(layout)
    return layout !== null
  }

  #save(layout: NavLayout): void {
    cpStateStore.setUi('navLayoutV2', this.#normalized(layout))
  }

  #normalized(stored: unknown): NavLayout {
    // Reads the registry's ids at each call, so tabs registered since the last one are taken into
    // account.
    return normalizeNavLayout(stored, defaultNavLayout(this.#registry.ids))
  }
}

/**
 * Built anew for each separator drawn, so the titles follow a change of language.
 */
function separatorStyle(): SeparatorLook {
  return {
    className: 'cp-nav-entry cp-nav-separator',
    expandTitle: i18n.t('cp.nav.separatorExpandTitle'),
    collapseTitle: i18n.t('cp.nav.separatorCollapseTitle'),
    deleteTitle: i18n.t('cp.nav.deleteSeparator'),
  }
}

function tabLabel(labelKey: string): string {
  // A key such as 'cp.nav.deleteSeparator' is translated, while a label without the prefix is
  // shown as it is.
  return labelKey.startsWith('cp.') ? i18n.t(labelKey) : labelKey
}
