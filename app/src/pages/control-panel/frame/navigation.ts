import { html, nothing, type TemplateResult } from 'lit-html'
import { icon } from '../../../components/icon.ts'
import {
  type DropPosition,
  isFoldedAway,
  type NavLayout as Layout,
  type NavLayoutEntry,
  navEntryDomId,
  normalizeNavLayout,
  placeInstead,
  visibleNavEntries,
  withEntryMoved,
  withGroupOpened,
  withoutSeparator,
  withSeparatorToggled,
} from '../../../components/sidebar/nav-layout.ts'
import { navSeparator, type SeparatorLook } from '../../../components/sidebar/separator.ts'
import { cpStateStore } from '../../../services/cp-state-store.ts'
import { i18n } from '../../../services/i18n.ts'
import type { TabId } from '../panel.ts'
import { tabDefinitions } from '../tab-definitions.ts'
import type { TabRegistry } from '../tab-registry.ts'
import { isFormerDefault, navPlaces } from './nav-places.ts'

type NavLayout = Layout<TabId>

/** The list of tabs as the user has arranged it. */
export class PanelNavigation {
  readonly #registry: TabRegistry

  constructor(registry: TabRegistry) {
    this.#registry = registry
  }

  get layout(): NavLayout {
    const layout = this.#normalized(cpStateStore.getUi('navLayoutV2'))
    if (cpStateStore.getUi('navLayoutModelRecolorV1') === true) return layout
    cpStateStore.setUi('navLayoutModelRecolorV1', true)
    if (!isFormerDefault(layout)) return layout
    const present = this.#normalized(null)
    this.#save(present)
    return present
  }

  /** True when the tab's group was folded away. */
  _expandNavGroupForTab(id: TabId): boolean {
    return this.#change(withGroupOpened(this.layout, id))
  }

  /** The tab to switch to when the current one is folded away now, else null. */
  _toggleNavSeparatorCollapse(separatorId: string, currentTab: TabId): TabId | null {
    const layout = withSeparatorToggled(this.layout, separatorId)
    if (!layout) return null
    this.#save(layout)
    return isFoldedAway(layout, currentTab) ? (placeInstead(layout, separatorId) ?? 'expressions') : null
  }

  _deleteNavSeparator(separatorId: string): void {
    this.#save(withoutSeparator(this.layout, separatorId))
  }

  /** True when there was something to move. */
  _moveNavEntry(movedId: string, targetId: string, position: DropPosition): boolean {
    return this.#change(withEntryMoved(this.layout, movedId, targetId, position))
  }

  entries(currentTab: TabId): readonly TemplateResult[] {
    return visibleNavEntries(this.layout).map(entry => this.#entry(entry, currentTab))
  }

  #entry(entry: NavLayoutEntry<TabId>, currentTab: TabId): TemplateResult {
    if (entry.type === 'separator') return navSeparator(entry, separatorLook())
    const tab = this.#registry.get(entry.id)
    const label = tab ? tabLabel(tab.labelKey) : ''
    // Scripts of the page may register tabs of their own
    const [picture = ''] = tabDefinitions[entry.id]?.icon ?? []
    const isCurrent = entry.id === currentTab
    return html`
      <button class="cp-nav-entry cp-tab ${isCurrent ? 'active' : ''}" type="button" draggable="true" title=${label}
        aria-current=${isCurrent ? 'page' : nothing}
        data-tab=${entry.id} data-cp-tab=${entry.id} data-cp-nav-entry-id=${navEntryDomId(entry)}>
        ${icon(picture, tab?.icon)}
        <span class="nav-label">${label}</span>
      </button>
    `
  }

  #change(layout: NavLayout | null): boolean {
    if (layout) this.#save(layout)
    return layout !== null
  }

  #save(layout: NavLayout): void {
    cpStateStore.setUi('navLayoutV2', this.#normalized(layout))
  }

  #normalized(stored: unknown): NavLayout {
    return normalizeNavLayout(stored, navPlaces(this.#registry.ids))
  }
}

function separatorLook(): SeparatorLook {
  return {
    className: 'cp-nav-entry cp-nav-separator',
    expandTitle: i18n.t('cp.nav.separatorExpandTitle'),
    collapseTitle: i18n.t('cp.nav.separatorCollapseTitle'),
    deleteTitle: i18n.t('cp.nav.deleteSeparator'),
  }
}

function tabLabel(labelKey: string): string {
  return labelKey.startsWith('cp.') ? i18n.t(labelKey) : labelKey
}
