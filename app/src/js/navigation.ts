/*
 * Draws the sidebar from a stored layout and turns clicks, drags and key moves into a new layout
 * or another page. No copy of the layout is kept in memory: folding, deleting and moving read the
 * stored one, derive a new one, save it and draw again, so saving has to come before drawing. The
 * subclass supplies `switchPage` and `enterControlPanel`; this class reads `currentPage` to mark
 * one button and one page container as active.
 */
import { html, nothing, render, type TemplateResult } from 'lit-html'
import { icon } from '../components/icon.ts'
import { bindNavDrag } from '../components/sidebar/nav-drag.ts'
import { bindNavKeys } from '../components/sidebar/nav-keys.ts'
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
} from '../components/sidebar/nav-layout.ts'
import { navSeparator } from '../components/sidebar/separator.ts'
import { features } from '../config/features.ts'
import { configService } from '../services/config-service.ts'
import { i18n } from '../services/i18n.ts'
import { readStored, writeStored } from '../services/stored-json.ts'
import { pageContainer } from './page-containers.ts'
import { navDefaults, navDefinitions, type PageDefinition, type PageId } from './page-definitions.ts'
import { bindSidebarResize } from './sidebar-width.ts'

export const LAUNCHER_NAV_LAYOUT_KEY = 'vessarine_nav_layout_v1'

type NavLayout = Layout<PageId>
type Definitions = ReadonlyMap<PageId, PageDefinition>

/** The sidebar. Stores its layout, renders it, and handles clicks and drags. */
export abstract class Navigation {
  readonly navDefinitions = navDefinitions
  currentPage: PageId = 'models'
  protected textsLoaded = false
  /**
   * Looked up once, when the object is made, so the list must be in the document by then. Without
   * it nothing is drawn or bound.
   */
  readonly #list = document.querySelector<HTMLElement>('.nav-list')
  #navigationBound = false
  #resizeBound = false

  abstract switchPage(pageId: PageId): Promise<void>
  abstract enterControlPanel(): Promise<void>

  renderLauncherNav(): void {
    if (!this.#list) return
    const definitions: Definitions = new Map(navDefinitions.map(definition => [definition.id, definition]))
    const entries = this._visibleNavEntries().map(entry => this._renderNavEntry(entry, definitions))
    render(entries, this.#list)
    // lit-html reuses buttons by their place in the list. After a move, a button can stand for
    // another page and still carry the old `active` class, so the marks are set again after each
    // drawing.
    this._syncPageVisibility()
  }

  _renderNavEntry(entry: NavLayoutEntry<PageId>, definitions: Definitions): TemplateResult {
    if (entry.type === 'separator') return navSeparator(entry, this.#separatorLook)
    const { icon: emoji, lucideIcon, label, i18n: key } = definitions.get(entry.id) as PageDefinition
    const text = key ? this.#text(key, label) : label
    // The control panel's button is no entry of the layout. It is drawn right after Live Presets,
    // moves along with it and is missing whenever that page isn't drawn.
    return html`
      <button class="nav-item" type="button" draggable="true" title=${text}
        data-page=${entry.id} data-cp-nav-entry-id=${navEntryDomId(entry)}>
        ${icon(lucideIcon, emoji)}
        <span class="nav-label">${text}</span>
      </button>
      ${entry.id === 'live-presets' ? this._renderControlPanelNavEntry() : nothing}
    `
  }

  /**
   * The button has no `data-page`, so it is never marked as the current page, and a click on it is
   * recognised by `data-control-panel`.
   */
  _renderControlPanelNavEntry(): TemplateResult | typeof nothing {
    if (!features.getConfig('showControlPanelNav')) return nothing
    const title = 'Opens the control panel for VTube Studio, as the button in Models does.'
    return html`
      <button class="nav-item" type="button" data-control-panel title=${this.#text('nav.controlPanelTitle', title)}>
        <span class="icon" aria-hidden="true">🎛️</span>
        <span class="nav-label">${this.#text('nav.controlPanel', 'Control Panel')}</span>
      </button>
    `
  }

  get #separatorLook() {
    return {
      className: 'nav-separator',
      expandTitle: this.#text('nav.separatorExpandTitle', 'Click to expand this group. Drag to reorder.'),
      collapseTitle: this.#text('nav.separatorCollapseTitle', 'Click to collapse this group. Drag to reorder.'),
      deleteTitle: this.#text('nav.deleteSeparator', 'Delete divider'),
    }
  }

  /** Uses `fallback` until the texts are loaded: the sidebar is rendered once before that. */
  #text(key: string, fallback: string): string {
    return this.textsLoaded ? i18n.t(key, fallback) : fallback
  }

  _syncPageVisibility(): void {
    for (const item of this.#list?.querySelectorAll<HTMLElement>('[data-page]') ?? []) {
      const isCurrent = item.dataset.page === this.currentPage
      item.classList.toggle('active', isCurrent)
      // Null removes the attribute, so that screen readers announce one current page.
      item.ariaCurrent = isCurrent ? 'page' : null
    }
    // Runs even when the sidebar is missing. The first `pageContainer` call may create the
    // containers, which this loop then marks.
    for (const { id } of navDefinitions) pageContainer(id).classList.toggle('active', id === this.currentPage)
    document.body.dataset.shownPage = this.currentPage
  }

  bindNavigation(): void {
    const list = this.#list
    // A second binding would handle each click twice, and a divider would fold and unfold at once.
    if (!list || this.#navigationBound) return
    this.#navigationBound = true
    // One listener on the list serves all buttons, also those that a later drawing adds.
    list.addEventListener('click', event => this.#handleClick(event.target as HTMLElement))
    const move = (moved: string, target: string, position: DropPosition) => this._moveNavEntry(moved, target, position)
    bindNavDrag(list, move)
    bindNavKeys(list, move)
  }

  #handleClick(target: HTMLElement): void {
    const separatorId = target.closest<HTMLElement>('[data-separator-id]')?.dataset.separatorId
    const pageId = target.closest<HTMLElement>('[data-page]')?.dataset.page
    // A click on the delete button finds the divider's id as well, so deleting has to be tested
    // before folding.
    if (separatorId !== undefined && target.closest('.nav-separator-delete')) this._deleteNavSeparator(separatorId)
    else if (target.closest('[data-control-panel]')) void this.enterControlPanel()
    else if (separatorId !== undefined) this._toggleNavSeparatorCollapse(separatorId)
    else if (pageId !== undefined) void this.switchPage(pageId as PageId)
  }

  /** Returns the id that drag and drop uses for an entry. */
  _navEntryDomId(entry: NavLayoutEntry): string {
    return navEntryDomId(entry)
  }

  _getNavLayout(): NavLayout {
    return this._normalizeNavLayout(readStored(LAUNCHER_NAV_LAYOUT_KEY))
  }

  _saveNavLayout(layout: NavLayout): void {
    writeStored(LAUNCHER_NAV_LAYOUT_KEY, this._normalizeNavLayout(layout))
  }

  /**
   * Both reading and saving pass through here, so a damaged stored value is treated like a layout
   * that was just changed.
   */
  _normalizeNavLayout(raw: unknown): NavLayout {
    return normalizeNavLayout(raw, navDefaults)
  }

  _defaultNavLayout(): NavLayout {
    return this._normalizeNavLayout(null)
  }

  /**
   * Goes by the feature switches alone, not by folded groups. With `showShop` off, the pages
   * `store`, `free-models` and `artwork` disappear together; `global-shop` also needs the consent
   * of `configService`. Pages not named here are always visible.
   */
  _isNavPageVisible(pageId: PageId): boolean {
    const { showShop, showGlobalShop, showDouyinAuth } = features.getFeatures()
    if (pageId === 'store' || pageId === 'free-models' || pageId === 'artwork') return showShop
    if (pageId === 'global-shop') return showGlobalShop && !configService.shouldHideGlobalShop()
    return pageId !== 'douyin' || showDouyinAuth
  }

  _visibleNavEntries(layout = this._getNavLayout()): NavLayout {
    return visibleNavEntries(layout, id => this._isNavPageVisible(id))
  }

  /**
   * Tells only whether the page's group is folded. A page left out by a feature switch doesn't
   * count as hidden here.
   */
  _isPageHiddenByNavLayout(pageId: PageId, layout = this._getNavLayout()): boolean {
    return isInCollapsedGroup(layout, pageId)
  }

  /**
   * Falls back to `models` when no visible page is found near the divider.
   */
  _fallbackVisiblePageId(layout: NavLayout, separatorId: string): PageId {
    return nearestVisibleId(layout, separatorId, id => this._isNavPageVisible(id)) ?? 'models'
  }

  /** Unfolds the page's group in the sidebar. True when the group was folded. */
  _expandNavGroupForPage(pageId: PageId): boolean {
    // Saves the change but doesn't draw it: the caller has to call `renderLauncherNav` when the
    // result is true.
    const opened = withGroupExpanded(this._getNavLayout(), pageId)
    if (opened) this._saveNavLayout(opened)
    return opened !== null
  }

  _toggleNavSeparatorCollapse(separatorId: string): void {
    const layout = withSeparatorToggled(this._getNavLayout(), separatorId)
    if (!layout) return
    this._saveNavLayout(layout)
    // If the folded group holds the current page, its button would vanish while the page stays
    // open, so a page that is still visible is opened instead. The switch isn't awaited, and the
    // sidebar is drawn right away.
    if (this._isPageHiddenByNavLayout(this.currentPage, layout)) {
      void this.switchPage(this._fallbackVisiblePageId(layout, separatorId))
    }
    this.renderLauncherNav()
  }

  _deleteNavSeparator(separatorId: string): void {
    this._saveNavLayout(withoutSeparator(this._getNavLayout(), separatorId))
    this.renderLauncherNav()
  }

  /**
   * Returns false, with nothing saved or drawn, when the move gives no new layout. The ids are
   * those of `navEntryDomId`, such as `page:store`, not bare page ids.
   */
  _moveNavEntry(movedId: string, targetId: string, position: DropPosition): boolean {
    const layout = withEntryMoved(this._getNavLayout(), movedId, targetId, position)
    if (!layout) return false
    this._saveNavLayout(layout)
    this.renderLauncherNav()
    return true
  }

  initLauncherSidebarResize(): void {
    if (this.#resizeBound) return
    this.#resizeBound = true
    bindSidebarResize()
  }
}
