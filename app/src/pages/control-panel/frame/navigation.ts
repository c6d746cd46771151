import { html, nothing, type TemplateResult } from 'lit-html'
import type { DropPosition } from '../../../js/nav-layout.ts'
import { cpStateStore } from '../../../services/cp-state-store.ts'
import { i18n } from '../../../services/i18n.ts'
import type { TabId } from '../panel.ts'
import type { TabRegistry } from '../tab-registry.ts'
import {
  fallbackVisibleTabId,
  isFormerDefault,
  isTabHiddenByNavLayout,
  type NavLayout,
  type NavLayoutEntry,
  navEntryDomId,
  normalizeNavLayout,
  visibleNavEntries,
  withEntryMoved,
  withGroupOpened,
  withSeparatorToggled,
} from './nav-layout.ts'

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
  expandGroupOf(id: TabId): boolean {
    return this.#change(withGroupOpened(this.layout, id))
  }

  /** The tab to switch to when the current one is folded away now, else null. */
  toggleGroup(separatorId: string, currentTab: TabId): TabId | null {
    const layout = withSeparatorToggled(this.layout, separatorId)
    if (!layout) return null
    this.#save(layout)
    return isTabHiddenByNavLayout(currentTab, layout) ? fallbackVisibleTabId(layout, separatorId) : null
  }

  deleteSeparator(separatorId: string): void {
    this.#save(this.layout.filter(entry => entry.type !== 'separator' || entry.id !== separatorId))
  }

  /** True when there was something to move. */
  moveEntry(movedId: string, targetId: string, position: DropPosition): boolean {
    return this.#change(withEntryMoved(this.layout, movedId, targetId, position))
  }

  entries(currentTab: TabId): readonly TemplateResult[] {
    return visibleNavEntries(this.layout).map(entry => this.#entry(entry, currentTab))
  }

  #entry(entry: NavLayoutEntry, currentTab: TabId): TemplateResult {
    if (entry.type === 'separator') return separator(entry.id, entry.collapsed)
    const tab = this.#registry.get(entry.id)
    const label = tab ? tabLabel(tab.labelKey) : ''
    const isCurrent = entry.id === currentTab
    return html`
      <button class="cp-nav-entry cp-tab ${isCurrent ? 'active' : ''}" type="button" draggable="true" title=${label}
        aria-current=${isCurrent ? 'page' : nothing}
        data-tab=${entry.id} data-cp-tab=${entry.id} data-cp-nav-entry-id=${navEntryDomId(entry)}
        data-nav-entry=${navEntryDomId(entry)}>
        <span class="icon" aria-hidden="true">${tab?.icon}</span>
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
    return normalizeNavLayout(stored, this.#registry.ids)
  }
}

function separator(id: string, isCollapsed: boolean): TemplateResult {
  const title = isCollapsed ? i18n.t('cp.nav.separatorExpandTitle') : i18n.t('cp.nav.separatorCollapseTitle')
  const deletion = i18n.t('cp.nav.deleteSeparator')
  return html`
    <div class="cp-nav-entry cp-nav-separator ${isCollapsed ? 'is-collapsed' : ''}" draggable="true" title=${title}
      data-separator-id=${id} data-cp-nav-entry-id=${`separator:${id}`}
      data-nav-entry=${`separator:${id}`}>
      <button class="nav-separator-toggle" type="button" aria-label=${title} aria-expanded=${!isCollapsed}>
        <span class="nav-caret">${isCollapsed ? '▸' : '▾'}</span>
      </button>
      <button class="nav-separator-delete" type="button" title=${deletion} aria-label=${deletion}
        data-cp-action="delete-nav-separator" data-separator-id=${id}>×</button>
    </div>
  `
}

function tabLabel(labelKey: string): string {
  return labelKey.startsWith('cp.') ? i18n.t(labelKey) : labelKey
}
