/*
 * Draws the items tab and turns clicks on it into work on the stage. What is known of items and
 * scenes lives in `stage.known`, which `view()` reads anew on each redraw, so a method changes
 * that state or a setting and then redraws instead of touching the cards. A click is first tried
 * as a filter button, then as a scene card, and otherwise goes to the base class, which is given
 * `actions`, `clickCard()` and `clickFolder()`. Loading or removing an item first waits for
 * `stage.catchUp()` and looks the item up after that.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { SingleFlightByKey } from '../../../../../shared/async/single-flight.ts'
import type { ImportedBundle, ItemRecord } from '../../../../bridge/control-panel.ts'
import { emptyState } from '../../../components/empty-state.ts'
import { i18n } from '../../../services/i18n.ts'
import { showWarning } from '../../../utils/toast.ts'
import { addCard, type CardSection } from '../cards/card.ts'
import { runHandler } from '../cards/card-clicks.ts'
import type { CardView } from '../cards/card-rows.ts'
import type { CardActions } from '../cards/card-tab.ts'
import { flashCards } from '../cards/flash.ts'
import { folderCard } from '../cards/folder-card.ts'
import { failedList, loadingList } from '../cards/list-states.ts'
import type { Folder } from '../folder-store.ts'
import type { Panel } from '../panel.ts'
import type { ClickMeta } from '../tab-base.ts'
import { cardKinds } from '../tab-definitions.ts'
import { HoverPreview } from './hover-preview.ts'
import { itemCardAt } from './item-card.ts'
import { deleteItem, duplicateItem, importItems, makeVideoPage } from './item-files.ts'
import { type ItemFilter, isItemFilter, matchesFilter } from './item-filter.ts'
import { isVideo } from './item-names.ts'
import { inCardOrder } from './item-order.ts'
import { filterBar, itemsToolbar } from './items-toolbar.ts'
import { openLayerDialog } from './layer-dialog.ts'
import { openLoadSettingsDialog } from './load-settings/load-settings-dialog.ts'
import { getLoadSettings, isKeptOffModel, setKeptOffModel, setLoadSettings } from './load-settings.ts'
import { SceneCards } from './scenes/scene-cards.ts'
import { CPWorkflowItemsTab, itemFolderTexts } from './workflow-items-tab.ts'
import './items.css'

declare module '../panel.ts' {
  interface PanelTabs {
    items: CPItemsTab
  }
}

/** The tab with items, and with item scenes that the user has saved in VTube Studio. */
export class CPItemsTab extends CPWorkflowItemsTab {
  /**
   * Decides which cards `#content()` draws. It survives a change of model, which resets just the
   * open folder and the preview.
   */
  _itemFilter: ItemFilter = 'all'
  readonly #scenes: SceneCards
  readonly #preview = new HoverPreview()
  /**
   * Keyed by folder id, so a running folder doesn't hold up another one.
   */
  readonly #folderRuns = new SingleFlightByKey<void>()
  /**
   * Separate from the folder runs, so a copy of an item and a run of a folder can't block each
   * other, even with equal ids.
   */
  readonly #copies = new SingleFlightByKey<void>()

  constructor(cp: Panel) {
    super(cp)
    // Has to follow `super()`, since it hands over `this` and reads `scenePlayer` from it.
    this.#scenes = new SceneCards(this, this.scenePlayer)
  }

  override render(container: HTMLElement): void {
    super.render(container)
    // As long as `_hasFetched` is false, each render asks for the list again. Until then
    // `#content()` draws nothing.
    if (!this._hasFetched) void this._fetchItems()
  }

  override onActivate(): void {
    const { known } = this.stage
    this.stage.follow()
    // A read that is already running is left to finish. Otherwise the list is read again if the
    // last read failed, the model changed, or changes are still pending.
    if (!known.isReading && (known.needsRefresh || known.changes.arePending)) void this._fetchItems({ force: true })
  }

  override onDeactivate(): void {
    this.#preview.stop()
    this.stage.unwatch()
  }

  override destroy(): void {
    this.onDeactivate()
  }

  /** Keyboard shortcuts of items work before the tab was opened, so the items are loaded here. */
  override onDataRefreshed(): void {
    if (this.stage.known.needsRefresh) void this._fetchItems({ includeAvailableFiles: false, silent: true })
  }

  override onVtsLost(): void {
    // Keeps the item cards but shows them as not loaded. It also sets `needsRefresh`, so the next
    // `onDataRefreshed()` reads the list again.
    this.stage.known.forgetInstances()
  }

  override onModelChanged(): void {
    this._activeFolderId = null
    this.#preview.forget()
    this.stage.changeModel()
  }

  /** Loads or removes an item. For a video, creates its web page instead. */
  async toggleItem(id: string): Promise<void> {
    // The item is looked up after this wait, because a read replaces the records in `known` and an
    // earlier one could have an old count of instances.
    if (!(await this.stage.catchUp())) return
    const item = this.stage.known.find(id)
    if (!item || this.stage.refusesClick(item.fileName)) return
    if (isVideo(item)) await this.generateVideoHtml(item.fileName)
    else await this.stage.toggle(item, 'told')
  }

  /** Loads or removes each item of a folder. Clicks are ignored until all are done. */
  runFolder(folderId: string): Promise<void> {
    return this.#folderRuns.run(folderId, async () => {
      // The folder and its members are read when the run starts, so a member added during the run
      // waits for the next click.
      const folder = this._folderStore.getFolder(this.folderKey(), folderId)
      const members = this.getFolderMembers(folderId)
      if (!folder) return
      // Just an explicit false turns the trigger off. A folder without this setting runs.
      if (folder.triggerEnabled === false) return this.openFolder(folderId)
      flashCards(this.getContainer(), 'folderId', folderId, 420)
      if (members.length === 0) return this.openFolder(folderId)
      await this.#toggleInTurn(members)
    })
  }

  /**
   * Toggles each member by its own state, one after the other. With one of three items loaded, a
   * run removes that one and loads the other two, so it ends with two on stage.
   */
  async #toggleInTurn(members: readonly string[]): Promise<void> {
    const { stage } = this
    // Taken before the first wait, so that a clearing during `catchUp()` also ends the run.
    const { clearCount: clearings } = stage
    if (!(await stage.catchUp())) return
    for (const id of members) {
      // Stops when the stage was cleared meanwhile. Otherwise the remaining members would be
      // loaded onto the stage that the user has just emptied.
      if (stage.clearCount !== clearings) return
      const item = stage.known.find(id)
      // Skips members that are no longer listed, and videos, for which a click would create a web
      // page instead of loading something.
      if (item && !isVideo(item)) await stage.toggle(item, 'silent')
    }
  }

  protected clickCard(id: string): unknown {
    return this.toggleItem(id)
  }

  protected override clickFolder(folderId: string): unknown {
    return this.runFolder(folderId)
  }

  override handleClick(event: MouseEvent, meta?: ClickMeta): boolean {
    // A double click skips filters and scenes and goes straight to the base class.
    const work = meta?.doubleClick ? null : this.#workOfClick(event.target as HTMLElement)
    if (work) void runHandler(work)
    // True tells the caller that the click is used up. The work itself may still be running then.
    return work !== null || super.handleClick(event, meta)
  }

  #workOfClick(target: HTMLElement): (() => unknown) | null {
    const filter = target.closest<HTMLElement>('[data-item-filter]')?.dataset.itemFilter
    // A click outside the filter buttons gives undefined here, which `isItemFilter` must reject so
    // that the scenes get their turn.
    return isItemFilter(filter) ? () => this.#filter(filter) : this.#scenes.workOfClick(target)
  }

  #filter(filter: ItemFilter): void {
    this._itemFilter = filter
    this.redraw()
  }

  /**
   * The keys under `tab` are the action names on the buttons, such as 'refresh-items' in the
   * toolbar, so both must be renamed together. Actions for a single instance, such as flipping,
   * take its id from the data of the clicked button, since one item can have several instances.
   */
  protected readonly actions: CardActions = {
    tab: {
      'refresh-items': () => this._fetchItems({ force: true }),
      'unload-all-items': () => this.unloadAllItems(),
      'import-items': () => importItems(this, this.stage.known),
    },
    card: {
      'duplicate-item': id => this.#copies.run(id, () => duplicateItem(id, this.stage.known)),
      'delete-item-asset': id => deleteItem(this, id, this.stage.known),
      'edit-item-alias': id => this.askForAlias(id, this.t('cp.items.editAliasTitle'), id),
      'open-layer-dialog': id => openLayerDialog(this.stage, id),
      'open-load-settings': id => openLoadSettingsDialog(this.stage, id),
      'generate-video-html': id => this.generateVideoHtml(id),
      'toggle-item-lock': id => this.toggleItemLock(id),
      'toggle-item-unpin': (id, { dataset }) => this.toggleItemUnpin(id, dataset.instanceId ?? ''),
      'flip-item': (_id, { dataset }) => this.stage.flip(dataset.instanceId ?? ''),
    },
  }

  /** Removes all items. Waits for a scene that is loading, or its items would stay. */
  async unloadAllItems(): Promise<void> {
    // Read once, before any wait, so that the warning and the wait are about the same scene.
    // Without a loading scene, the wait ends at once.
    const { loading: coming } = this.#scenes
    if (coming) showWarning(this.t('cp.items.sceneApplying'))
    await coming
    await this.stage.unloadAll()
    // If layers of a scene are still listed after the removal, the player keeps what it knows of
    // them.
    if (this.stage.known.scenesOnStage.length === 0) this.scenePlayer.forget()
  }

  async generateVideoHtml(fileName: string): Promise<void> {
    const item = this.stage.known.find(fileName)
    // Checks again, because this is reached from the card's own button as well as from
    // `toggleItem()`.
    if (!item || this.stage.refusesClick(fileName)) return
    // Queued under the file name, which `cardAt()` compares with `busyItem` to draw this card as
    // busy.
    await this.stage.queue.run(fileName, () => makeVideoPage(item, this.stage.known))
  }

  /** Locks or unlocks the item from its next load on, since VTube Studio can't change this for loaded items. */
  toggleItemLock(fileName: string): void {
    const locked = !getLoadSettings(fileName).locked
    setLoadSettings(fileName, { locked })
    this.redraw()
    showWarning(i18n.t(locked ? 'cp.items.lockedFromNextLoad' : 'cp.items.unlockedFromNextLoad'))
  }

  async toggleItemUnpin(fileName: string, instanceID: string): Promise<void> {
    if (this.stage.refusesClick(fileName)) return
    // Works as a switch. An item that is kept off the model is released by changing the setting
    // alone, without a request to the stage. Otherwise this one instance is unpinned, and a
    // returned reason means that it failed.
    if (isKeptOffModel(fileName)) {
      setKeptOffModel(fileName, false)
      this.redraw()
      return showWarning(i18n.t('cp.items.unpinGuardEnded'))
    }
    const reason = await this.stage.unpinPermanently(fileName, instanceID)
    if (reason) showWarning(i18n.t('cp.items.unpinFailed', { reason }))
  }

  protected override async afterBundleImport(_bundle: ImportedBundle): Promise<void> {
    // Forced, since a read that is already running may have been sent before the import and would
    // then lack the new files.
    await this._fetchItems({ force: true })
  }

  /**
   * While loading, the loading state stands above the previous cards, which stay visible. A
   * failure replaces them once loading has ended. The preview object itself is the listener for
   * both mouse events.
   */
  protected view(): TemplateResult {
    const { known } = this.stage
    const preview = this.#preview
    return html`
      <div class="cp-toolbar">${itemsToolbar(this, known)}</div>
      ${filterBar(this, this._itemFilter)}
      <div id="cp-items-grid" aria-busy=${known.isLoading} @mouseover=${preview} @mouseout=${preview}>
        ${known.isLoading ? loadingList(this.t('cp.loadingItems')) : nothing}
        ${known.failure && !known.isLoading ? failedList(known.failure, 'refresh-items') : this.#content()}
      </div>
    `
  }

  #content(): TemplateResult | typeof nothing {
    const scenes = this._itemScenes
    if (!this._hasFetched) return nothing
    if (this._itemFilter === 'scene') {
      const { sceneFailure } = this.stage.known
      // Scenes from an earlier read are still shown after a failure. The error takes their place
      // if there are none.
      if (scenes.length === 0 && sceneFailure) return failedList(sceneFailure, 'refresh-items')
      return this.cardArea(this.#scenes.grid(scenes))
    }
    const shown = this._items.filter(item => matchesFilter(item, this._itemFilter))
    // True if there are items but the filter hides them all. With no items at all, the grid is
    // drawn instead, so that its card for importing stays within reach.
    const isFilteredOut = shown.length === 0 && this._items.length > 0
    return html`
      ${isFilteredOut ? emptyState({ message: this.t('cp.items.noneOfKind') }) : this.#items(shown)}
      ${scenes.length > 0 ? this.cardArea(this.#scenes.section(scenes)) : nothing}
    `
  }

  #items(shown: readonly ItemRecord[]): TemplateResult {
    return this.cardGrid({
      cards: inCardOrder(shown),
      addCard: addCard({ action: 'import-items', name: this.t('cp.addItem'), hint: this.t('cp.addItemHint') }),
    })
  }

  protected cardAt(item: ItemRecord, section: CardSection): CardView {
    return itemCardAt(item, section, item.fileName === this.stage.queue.busyItem)
  }

  protected folderCard(folder: Folder): TemplateResult {
    const members = this.getFolderMembers(folder.id)
    const count = this.t('cp.items.folderCount', '', { count: members.length })
    // Must treat a missing setting as `runFolder()` does, or the hint would promise something
    // other than what the click does.
    const runs = folder.triggerEnabled !== false
    const click = this.t(runs ? 'cp.items.folderTriggerHint' : 'cp.folder.archiveOnly')
    return folderCard(cardKinds.items, {
      folder,
      texts: itemFolderTexts,
      lines: [`${click} · ${count}`],
      hint: this.t(runs ? 'cp.items.triggerFolder' : 'cp.items.archiveFolder'),
      canRun: true,
      members: this.#stateOf(members),
    })
  }

  /** Whether all items of the folder are loaded or none is, with a text that says so. Null if only some are loaded. */
  #stateOf(members: readonly string[]): { readonly areOn: boolean; readonly title: string } | null {
    // Members whose files are no longer listed don't count. If one of three is gone and the other
    // two are loaded, the folder counts as fully loaded.
    const found = this._items.filter(({ fileName }) => members.includes(fileName))
    const onStage = found.filter(({ loadedCount }) => loadedCount > 0).length
    // With one of two loaded, `onStage` is 1 and the result is null. A folder without any listed
    // item gives null too, since neither text would fit it.
    if (found.length === 0 || (onStage > 0 && onStage < found.length)) return null
    const areOn = onStage > 0
    return { areOn, title: this.t(areOn ? 'cp.items.folderAllLoaded' : 'cp.items.folderAllUnloaded') }
  }
}
