import { html, nothing, type TemplateResult } from 'lit-html'
import { ExclusiveGate } from '../../../../../shared/async/exclusive-gate.ts'
import { SingleFlightByKey } from '../../../../../shared/async/single-flight.ts'
import { isRecord, type UnknownRecord } from '../../../../../shared/records.ts'
import type { Item, ItemList, ItemScene } from '../../../../bridge/control-panel.ts'
import { emptyState } from '../../../components/empty-state.ts'
import type { FlatAnswer } from '../../../services/api-service.ts'
import { showWarning } from '../../../utils/toast.ts'
import { addCard, type CardPlace } from '../cards/card.ts'
import { attempt } from '../cards/card-clicks.ts'
import { type CardActions, CPCardTab } from '../cards/card-tab.ts'
import { flashCards } from '../cards/flash.ts'
import { folderCard } from '../cards/folder-card.ts'
import { folderTexts } from '../cards/folder-texts.ts'
import { failedList, loadingList } from '../cards/list-states.ts'
import { CPFolderStore, type Folder } from '../folder-store.ts'
import type { Panel } from '../panel.ts'
import type { TabResource, WorkflowExecutionStrategy } from '../resource.ts'
import type { ClickMeta } from '../tab-base.ts'
import { CPResourceCatalog } from '../user-data.ts'
import { HoverPreview } from './hover-preview.ts'
import { itemCardAt } from './item-card.ts'
import { deleteItem, duplicateItem, importItems, makeVideoPage } from './item-files.ts'
import { isItemFilter, type ItemFilter, matchesFilter } from './item-filter.ts'
import { isVideo } from './item-names.ts'
import { itemKind, itemResource, itemStrategy } from './item-resources.ts'
import { ItemStage } from './item-stage.ts'
import { filterBar, itemsToolbar } from './items-toolbar.ts'
import type { ItemRead } from './known-items.ts'
import { getLoadSettings, isKeptOffModel, setKeptOffModel, setLoadSettings } from './load-settings.ts'
import { ItemScenes } from './scenes/item-scenes.ts'
import type { SceneOutcome } from './scenes/scene-outcome.ts'
import type { SceneWish } from './scenes/scene-player.ts'
import { applyItemResourceConfigs, type ItemResourceConfig, itemResourceConfig } from './shared-settings.ts'
import './items.css'

declare module '../panel.ts' {
  interface PanelTabs {
    items: CPItemsTab
  }
}

const texts = { ...folderTexts, deleteMessage: 'cp.items.deleteFolderConfirm' }

/** Settings for one load, in each of the places where callers have them. */
export interface WorkflowItemLoad {
  readonly loadSettings?: unknown
  readonly itemLoadSettings?: unknown
  readonly step?: { readonly params?: UnknownRecord; readonly meta?: UnknownRecord }
}

/** Props on stage, and the scenes that the user has arranged of them in VTube Studio. */
export class CPItemsTab extends CPCardTab<Item> {
  _itemFilter: ItemFilter = 'all'
  readonly #stage = new ItemStage(() => this.redraw())
  readonly #scenes: ItemScenes
  readonly #preview = new HoverPreview()
  readonly #workflowLoads = new ExclusiveGate()
  readonly #folderRuns = new SingleFlightByKey<void>()

  constructor(cp: Panel) {
    super(cp, { kind: itemKind, folderStore: new CPFolderStore('items'), folderTexts: texts })
    this.#scenes = new ItemScenes(this, this.#stage)
  }

  get _items(): readonly Item[] {
    return this.#stage.known.items
  }

  get _itemScenes(): readonly ItemScene[] {
    return this.#stage.known.scenes
  }

  get _hasFetched(): boolean {
    return this.#stage.known.hasFetched
  }

  _fetchItems(read?: ItemRead): Promise<FlatAnswer<ItemList>> {
    return this.#stage.fetch(read)
  }

  override render(container: HTMLElement): void {
    super.render(container)
    if (!this._hasFetched) void this._fetchItems()
  }

  override onActivate(): void {
    const { known } = this.#stage
    this.#stage.follow()
    if (known.isReading) return
    if (known.needsRefresh || known.changes.areOpen) void this._fetchItems({ force: true })
    else this.redraw()
  }

  override onDeactivate(): void {
    this.#preview.stop()
    this.#stage.rest()
  }

  override destroy(): void {
    this.onDeactivate()
  }

  override onModelChanged(): void {
    this._activeFolderId = null
    this.#preview.forget()
    this.#stage.changeModel()
  }

  /** Somebody else has cleared the stage. */
  showStageCleared(): void {
    this.#stage.known.clearStage()
    void this._fetchItems({ includeAvailableFiles: false, silent: true, force: true })
  }

  // Bringing items on stage

  /** What a click does: a film gets its page, another item comes or goes. */
  async toggleItem(id: string): Promise<void> {
    const item = this.#stage.known.find(id)
    if (!item || this.#stage.isBusyFor(item.fileName)) return
    if (isVideo(item)) await this.generateVideoHtml(item.fileName)
    else if (item.loadedCount > 0) await this.#stage.unload(item)
    else await this.#stage.load(item.fileName)
  }

  /** Each member comes or goes by itself. A second click while they do means nothing. */
  runFolder(folderId: string): Promise<void> {
    return this.#folderRuns.run(folderId, async () => {
      const folder = this._folderStore.getFolder(this.folderKey(), folderId)
      const members = this.getFolderMembers(folderId)
      if (!folder) return
      if (folder.triggerEnabled === false) return this.openFolder(folderId)
      flashCards(this.getContainer(), 'folderId', folderId, 420)
      if (members.length === 0) return this.openFolder(folderId)
      for (const id of members) if (!this.#isFilm(id)) await this.toggleItem(id)
    })
  }

  /** Workflows run folders that only sort as well. */
  async runFolderForWorkflow(folderId: string): Promise<void> {
    for (const id of this.getFolderMembers(folderId)) if (!this.#isFilm(id)) await this.loadItemForWorkflow(id)
  }

  /** One load after the other, however many steps begin at once. */
  loadItemForWorkflow(id: string, given: WorkflowItemLoad = {}): Promise<object> {
    return this.#workflowLoads.run(async () => {
      if (!(await this.#stage.turn.isFreeWithin(8000))) {
        showWarning('挂件操作尚未结束，已跳过此挂件')
        return { success: false, error: 'item tab busy' }
      }
      if (this.#isFilm(id)) return { success: false, error: 'video_web_source_requires_item_scene' }
      const fileName = this.#stage.known.find(id)?.fileName ?? id
      return this.#stage.load(fileName, settingsFor(given), 'silent')
    })
  }

  #isFilm(id: string): boolean {
    const item = this.#stage.known.find(id)
    return item !== undefined && isVideo(item)
  }

  unloadAllItems(): Promise<void> {
    return this.#stage.unloadAll()
  }

  // Item scenes

  applyItemSceneForWorkflow(sceneId?: string, wish?: SceneWish): Promise<SceneOutcome> {
    return this.#scenes.player.apply(sceneId, wish)
  }

  ensureItemSceneRuntimeReady(config: UnknownRecord): ReturnType<ItemScenes['player']['ensureRuntimeReady']> {
    return this.#scenes.player.ensureRuntimeReady(config)
  }

  refreshWorkflowItemScenes(): Promise<boolean> {
    return this.#scenes.refresh()
  }

  openItemSceneEditor(sceneKey: string): Promise<void> {
    return this.#scenes.edit(sceneKey)
  }

  // What the user does

  protected clickCard(id: string): unknown {
    return this.toggleItem(id)
  }

  protected override clickFolder(folderId: string): unknown {
    return this.runFolder(folderId)
  }

  protected readonly actions: CardActions = {
    tab: {
      'refresh-items': () => this._fetchItems({ force: true }),
      'unload-all-items': () => this.unloadAllItems(),
      'import-items': () => importItems(this.#stage.known),
    },
    card: {
      'duplicate-item': id => duplicateItem(id, this.#stage.known),
      'delete-item-asset': id => deleteItem(this, id, this.#stage.known),
      'edit-item-alias': id => this.askForAlias(id, this.t('cp.items.editAliasTitle'), id),
      'open-layer-dialog': id => this.openLayerDialog(id),
      'open-load-settings': id => this.openLoadSettingsDialog(id),
      'generate-video-html': id => this.generateVideoHtml(id),
      'toggle-item-lock': id => this.toggleItemLock(id),
      'toggle-item-unpin': (id, { dataset }) => this.toggleItemUnpin(id, dataset.instanceId),
      'flip-item': (_id, { dataset }) => this.#stage.flip(dataset.instanceId ?? ''),
    },
  }

  override handleClick(event: MouseEvent, meta?: ClickMeta): boolean {
    const target = event.target as HTMLElement
    const filter = target.closest<HTMLElement>('[data-item-filter]')?.dataset.itemFilter
    if (isItemFilter(filter)) {
      this._itemFilter = filter
      this.redraw()
      return true
    }
    const work = this.#scenes.workOfClick(target)
    if (work) void attempt(work)
    return work !== null || super.handleClick(event, meta)
  }
}
