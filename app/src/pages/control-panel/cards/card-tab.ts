/*
 * Draws a tab of cards and folders and carries out what the user does with them. Drawing goes from
 * `render` or `redraw` through `#draw` to the subclass's `view`, which can pass its cards to
 * `cardGrid` to have them sorted into sections. Clicks reach a table of actions through
 * `handleClick`, and drops reach `#drop` through the drag handler. Both change the folder store,
 * `cpUserData` or `_activeFolderId`, and the tab must then be redrawn explicitly, since nothing
 * here watches that state.
 */
import { html, nothing, render, type TemplateResult } from 'lit-html'
import type { ImportedBundle } from '../../../../bridge/control-panel.ts'
import { showSuccess } from '../../../utils/toast.ts'
import * as cpUtils from '../cp-utils.ts'
import type { CPFolderStore, Folder } from '../folder-store.ts'
import type { Panel } from '../panel.ts'
import type { TabResource } from '../resource.ts'
import { CPCardShortcuts } from '../shortcuts/card-shortcuts.ts'
import { type ClickMeta, CPTabBase, type TabShareImport } from '../tab-base.ts'
import type { CardKind } from '../tab-definitions.ts'
import { cpUserData } from '../user-data.ts'
import { arrange } from './arrangement.ts'
import type { CardSection } from './card.ts'
import { type CardActions, type CardClicks, handlerOf, runHandler } from './card-clicks.ts'
import { CardDragHandler, scopeOf } from './card-drag.ts'
import { folderDataKey } from './card-kind.ts'
import { folderResource } from './card-resources.ts'
import { CardRows, type CardView } from './card-rows.ts'
import { applyDrop, type Drop } from './drop.ts'
import { askForFolder, askForFolderName, askToDeleteFolder, type FolderContext } from './folder-dialogs.ts'
import type { FolderTexts } from './folder-texts.ts'
import { keepingFocus } from './keep-focus.ts'
import { renderFolderSections, type SectionTitles } from './sections.ts'
import './cards.css'

export type { CardActions } from './card-clicks.ts'

export interface CardTabRules {
  readonly kind: CardKind
  readonly folderStore: CPFolderStore
  readonly folderTexts: FolderTexts
}

export interface CardGrid<Card> {
  /** Cards to show, in this order. */
  readonly cards: readonly Card[]
  /** First card of the grid. Adds new cards. */
  readonly addCard?: TemplateResult
  /** Titles that replace the default ones. */
  readonly titles?: Partial<SectionTitles>
  /**
   * Replaces both element ids together. Without it, a tab with the id `demo` gets
   * `cp-demo-raw-grid` and `cp-demo-folder-grid`.
   */
  readonly gridIds?: { readonly assets: string; readonly folder: string }
  readonly countsAssets?: boolean
  readonly repeatsFavoriteFolders?: boolean
  /** Folders to show. Default: all. */
  readonly folders?: readonly Folder[]
  /** Hides all other sections while a folder is open. */
  readonly opensAlone?: boolean
  /** A section with cards of its own, below the others. */
  readonly below?: TemplateResult | typeof nothing
  /** Shows only `addCard`. Default: when there are no cards, even if there are folders. */
  readonly isEmpty?: boolean
}

/**
 * Base class of tabs whose cards can be favourites, sorted into folders, renamed, reordered, dragged and bound to keys.
 */
export abstract class CPCardTab<Card> extends CPTabBase {
  readonly kind: CardKind
  readonly _folderStore: CPFolderStore
  _activeFolderId: string | null = null
  readonly #folderTexts: FolderTexts
  readonly #dragHandler: CardDragHandler
  /**
   * One instance serves all redraws, because it remembers the measured columns and card height. A
   * new one per redraw would start again with the first few cards.
   */
  protected readonly rows = new CardRows(() => this.redraw())

  constructor(cp: Panel, { kind, folderStore, folderTexts }: CardTabRules) {
    super(cp)
    this.kind = kind
    this._folderStore = folderStore
    this.#folderTexts = folderTexts
    this.#dragHandler = new CardDragHandler(kind, {
      // Looks the id up instead of testing for null, since `_activeFolderId` may name a folder
      // that doesn't exist under the current folder key.
      hasOpenFolder: () => this.getFolders().some(({ id }) => id === this._activeFolderId),
      drop: (drop, cardId, targetId, shownIds) => this.#drop(drop, cardId, targetId, shownIds),
    })
  }

  /** Returns the content of the whole tab. Called for every redraw. */
  protected abstract view(): TemplateResult
  /**
   * Favourites, aliases and folder members are all stored by this id, so it must stay the same
   * between redraws, and two cards with one id would share them.
   */
  protected abstract idOf(card: Card): string
  protected abstract cardAt(card: Card, section: CardSection): CardView
  protected abstract folderCard(folder: Folder): TemplateResult

  protected abstract readonly actions: CardActions
  protected abstract clickCard(id: string, element: HTMLElement): unknown
  protected clickFolder(folderId: string): unknown {
    return this.openFolder(folderId)
  }

  /**
   * Declared abstract again, so that each concrete tab has to bring its own way to load the list.
   */
  abstract override readList(): Promise<unknown>

  /** Returns all cards that workflows, shortcuts and bundles may use, including those that the grid hides. */
  protected abstract allCards(): readonly Card[]
  /**
   * `listWorkflowResources` sets `resourceKind` and `source` on top of this result, overriding
   * values given here. `getWorkflowFolderResources` returns the result as it is.
   */
  protected abstract resourceOf(card: Card): TabResource
  protected folderResource(folder: Folder): TabResource {
    return folderResource(this.kind, folder)
  }

  /** Key of the current folders in the store: a model, if each model has its own folders. */
  protected folderKey(): string {
    return '__global__'
  }

  /** Called when the panel shows the tab. Tabs that load their cards on first use start here, not in `redraw`. */
  render(container: HTMLElement): void {
    this.#draw(container)
  }

  /** Draws the tab again after a change. Does nothing while another tab is shown. */
  redraw(): void {
    const container = this.getContainer()
    if (container && this.isShown()) this.#draw(container)
  }

  isShown(): boolean {
    // An embedded tab counts as shown even while the panel is on another tab. `isConnected` turns
    // false once the embedding element leaves the page, so a leftover reference alone doesn't
    // cause redraws.
    return Boolean(this.embeddedIn?.isConnected) || this.cp.currentTab === this.kind.tabId
  }

  /**
   * The order matters: `observe` searches the container for the grid that `render` has just put
   * there. A change of width may later lead back here through `redraw`, which ends once columns
   * and card height stay the same.
   */
  #draw(container: HTMLElement): void {
    keepingFocus(container, this.kind, () => render(this.view(), container))
    this.rows.observe(container)
  }

  /** Returns the sections with favourites, folders and the other cards. */
  protected cardGrid(grid: CardGrid<Card>): TemplateResult {
    const { tabId } = this.kind
    const { addCard = nothing, isEmpty = grid.cards.length === 0, opensAlone = false } = grid
    // This branch ignores `below` and the folders, so a tab that wants them without any cards must
    // pass `isEmpty: false`. The class lets `rows.observe` find this grid too, and measure the
    // columns before there is a card.
    if (isEmpty) return this.cardArea(html`<div class="cp-grid-cards">${addCard}</div>`)
    const idOf = (card: Card) => this.idOf(card)
    const arrangement = arrange({
      cards: grid.cards,
      idOf,
      folders: grid.folders ?? this.getFolders(),
      membersOf: folderId => this.getFolderMembers(folderId),
      isFavorite: card => cpUserData.isFavorite(tabId, idOf(card)),
      // Folders share the tab's favourites with cards. The prefix keeps them apart: folder `7` is
      // looked up as `folder:7`, card `7` as `7`.
      isFavoriteFolder: ({ id }) => cpUserData.isFavorite(tabId, folderDataKey(id)),
      openFolderId: this._activeFolderId,
      repeatsFavoriteFolders: grid.repeatsFavoriteFolders ?? false,
      opensAlone,
    })
    const titles = {
      favorites: this.t('cp.favorites'),
      folders: this.t('cp.folder.folders'),
      assets: this.t('cp.assets'),
    }
    const content = renderFolderSections(arrangement, {
      rows: this.rows,
      reorderScope: scopeOf(this.kind),
      cardAt: (card, section) => this.cardAt(card, section),
      folderCard: folder => this.folderCard(folder),
      // A workflow's list of materials can't add cards
      addCard: this.embeddedIn?.isConnected ? nothing : addCard,
      opensAlone,
      isFolderEmpty: this._activeFolderId !== null && this.#isEmpty(this._activeFolderId),
      titles: { ...titles, ...grid.titles },
      gridIds: grid.gridIds ?? { assets: `cp-${tabId}-raw-grid`, folder: `cp-${tabId}-folder-grid` },
      countsAssets: grid.countsAssets ?? false,
    })
    return this.cardArea(html`${content}${grid.below ?? nothing}`)
  }

  /** Wraps the cards in the element that handles drags and keys. */
  protected cardArea(content: TemplateResult): TemplateResult {
    const dragHandler = this.#dragHandler
    return html`
      <div class="cp-card-area" @keydown=${dragHandler} @dragstart=${dragHandler} @dragover=${dragHandler} @dragleave=${dragHandler}
        @drop=${dragHandler} @dragend=${dragHandler}>${content}</div>
    `
  }

  /**
   * Folders come before cards, which decides what `resolveWorkflowResource` finds when ids
   * collide.
   */
  override listWorkflowResources(): readonly TabResource[] {
    const { source } = this.kind
    const cards = this.allCards().map(card => ({ ...this.resourceOf(card), resourceKind: 'item' as const, source }))
    return [...this.getFolders().map(folder => this.folderResource(folder)), ...cards]
  }

  /**
   * Without a type, the first match wins: if a folder and a card both have the id `7`, the folder
   * is returned. Callers that need the card must pass its type.
   */
  override resolveWorkflowResource(id: string, type?: string | null): TabResource | null {
    if (!id) return null
    return this.listWorkflowResources().find(found => found.id === id && (!type || found.type === type)) ?? null
  }

  /**
   * The result follows the order of the store's member list, not that of `allCards`. Members
   * without a card are left out: `a, b, c` with no card `b` gives the resources of `a` and `c`.
   * The map avoids a search through all cards for each member.
   */
  override getWorkflowFolderResources(folderId: string): readonly TabResource[] {
    const byId = new Map(this.allCards().map(card => [this.idOf(card), card]))
    return this.getFolderMembers(folderId).flatMap(id => {
      const card = byId.get(id)
      return card ? this.resourceOf(card) : []
    })
  }

  /** Ignores the second click of a double click, which would undo the first. */
  override handleClick(event: MouseEvent, { doubleClick = false }: ClickMeta = {}): boolean {
    if (doubleClick) return false
    const work = handlerOf(event.target as HTMLElement, this.kind, this.#clicks())
    if (work) void runHandler(work)
    // True means that a handler was found, not that its work is done, as dialogs and other
    // asynchronous actions are still running then.
    return work !== null
  }

  /**
   * The subclass's `actions` come after the defaults, so an entry such as `toggle-favorite`
   * replaces the one given here. Folder actions have no such entry point, and change only by
   * overriding the method they call.
   */
  #clicks(): CardClicks {
    const { tabId } = this.kind
    return {
      tab: {
        'create-folder': () => this.createFolder(),
        'close-folder': () => this.closeFolder(),
        'export-share-select': () => this.exportTabShare(tabId, { ...this._shareOptions(), advanced: true }),
        'import-share': () => this.importTabShare(tabId, this._shareOptions()),
        ...this.actions.tab,
      },
      card: { 'toggle-favorite': id => this.toggleFavorite(id), ...this.actions.card },
      folder: {
        'open-folder': id => this.openFolder(id),
        'rename-folder': id => this.renameFolder(id),
        'delete-folder': id => this.deleteFolder(id),
        'toggle-folder-favorite': id => this.toggleFolderFavorite(id),
        'toggle-folder-trigger': id => this.toggleFolderTrigger(id),
        'remove-from-folder': (id, cardId) => this.removeFromFolder(id, cardId),
      },
      clickCard: (id, element) => this.clickCard(id, element),
      clickFolder: id => this.clickFolder(id),
    }
  }

  /**
   * The folder key is read when the options are made. If it changes while an import is under way,
   * these options still hold the earlier key.
   */
  override _shareOptions(): TabShareImport {
    const afterImport = (_manifest: object, bundle: ImportedBundle) => this.afterBundleImport(bundle)
    return { folderStore: this._folderStore, folderKey: this.folderKey(), afterImport }
  }

  /** Called after a bundle was imported. */
  protected afterBundleImport(_bundle: ImportedBundle): unknown {
    return this.redraw()
  }

  toggleFavorite(id: string): void {
    cpUserData.toggleFavorite(this.kind.tabId, id)
    this.redraw()
  }

  /** Text key of the placeholder in the alias field. */
  protected readonly aliasHint: string = 'cp.aliasPlaceholder'

  /** Asks the user for another name of the card. */
  protected async askForAlias(id: string, title: string, subtitle: string): Promise<void> {
    const { tabId } = this.kind
    const alias = await cpUtils.showAliasDialog(this, {
      title,
      subtitle,
      defaultValue: cpUserData.getAlias(tabId, id),
      placeholder: this.t(this.aliasHint),
      maxLength: 60,
    })
    // Only `undefined` stops here. An empty string is passed on to `setAlias`, followed by the
    // redraw and the success message.
    if (alias === undefined) return
    cpUserData.setAlias(tabId, id, alias)
    this.redraw()
    showSuccess(this.t('cp.aliasSaved'))
  }

  /**
   * Folder key and open folder are read at the moment of the drop, not when the drag began.
   * `shownIds` is the order on the page, which can differ from that of `allCards`.
   */
  #drop(drop: Drop, cardId: string, targetId: string, shownIds: readonly string[]): void {
    const { tabId } = this.kind
    const { _folderStore: folderStore, _activeFolderId: openFolderId } = this
    applyDrop(drop, cardId, targetId, { tabId, folderStore, folderKey: this.folderKey(), openFolderId, shownIds })
    this.redraw()
  }

  /**
   * Asks for `folderKey()` on each call and caches nothing, so a subclass whose key has changed
   * gets the other folders with its next redraw.
   */
  getFolders(): readonly Folder[] {
    return this._folderStore.getFolders(this.folderKey())
  }

  getFolderMembers(folderId: string): readonly string[] {
    return this._folderStore.getMembers(this.folderKey(), folderId)
  }

  /**
   * Compares with `allCards()` rather than the cards of the grid, so a folder whose cards are
   * merely filtered out isn't reported as empty. Stored ids without a card don't count: members
   * `a` and `b` with neither card left give true.
   */
  #isEmpty(folderId: string): boolean {
    const members = new Set(this.getFolderMembers(folderId))
    return !this.allCards().some(card => members.has(this.idOf(card)))
  }

  async createFolder(): Promise<void> {
    // Passes a function, so the context and its folder key are built when `askForFolder` calls it.
    // `renameFolder` instead fixes them before its dialog opens.
    if (await askForFolder(() => this.#folderContext())) this.redraw()
  }

  async renameFolder(folderId: string): Promise<void> {
    if (await askForFolderName(this.#folderContext(), folderId)) this.redraw()
  }

  async deleteFolder(folderId: string): Promise<void> {
    if (!(await askToDeleteFolder(this.#folderContext(), folderId))) return
    CPCardShortcuts.clearResourceShortcut(this.kind.tabId, this.kind.folderType, folderId)
    // Checked after the dialog, since another folder may have been opened meanwhile, which should
    // then stay open. The reset must precede the redraw, or the grid would be arranged around the
    // deleted folder.
    if (this._activeFolderId === folderId) this._activeFolderId = null
    this.redraw()
  }

  openFolder(folderId: string): void {
    this._activeFolderId = folderId
    this.redraw()
    // The query relies on `redraw` having drawn synchronously, so the folder's section is already
    // on the page. While the tab is hidden nothing was drawn, and a missing section is simply
    // skipped.
    const inside = this.getContainer()?.querySelector('.cp-grid-section-folder-inside')
    inside?.scrollIntoView({ block: 'nearest', behavior: 'smooth' })
  }

  closeFolder(): void {
    this._activeFolderId = null
    this.redraw()
  }

  removeFromFolder(folderId: string, cardId: string): void {
    this._folderStore.removeMember(this.folderKey(), folderId, cardId)
    this.redraw()
  }

  toggleFolderFavorite(folderId: string): void {
    // `toggleFavorite` also does the redraw, so none is needed here. The key must match the one
    // that `cardGrid` uses to look up favourite folders.
    this.toggleFavorite(folderDataKey(folderId))
  }

  toggleFolderTrigger(folderId: string): void {
    this._folderStore.toggleTrigger(this.folderKey(), folderId)
    this.redraw()
  }

  #folderContext(): FolderContext {
    // Built anew for each dialog, because `folderKey()` may give another value next time.
    return { tab: this, store: this._folderStore, key: this.folderKey(), texts: this.#folderTexts }
  }
}
