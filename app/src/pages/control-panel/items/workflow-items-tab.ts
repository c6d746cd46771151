import { ExclusiveGate } from '../../../../../shared/async/exclusive-gate.ts'
import type { UnknownRecord } from '../../../../../shared/records.ts'
import type { Answer } from '../../../../../shared/results.ts'
import type { ItemListResult, ItemRecord, ItemSceneRecord, UnloadedItems } from '../../../../bridge/control-panel.ts'
import { i18n } from '../../../services/i18n.ts'
import { showWarning } from '../../../utils/toast.ts'
import { CPCardTab } from '../cards/card-tab.ts'
import { folderTexts } from '../cards/folder-texts.ts'
import { CPFolderStore } from '../folder-store.ts'
import type { Panel } from '../panel.ts'
import type { TabResource, WorkflowExecutionStrategy } from '../resource.ts'
import { type ImportedNames, noNames } from '../share/imported-names.ts'
import { cardKinds } from '../tab-definitions.ts'
import { ItemController } from './item-controller.ts'
import { isVideo, itemKey } from './item-names.ts'
import { itemResource, itemStrategy } from './item-resources.ts'
import type { ItemRead } from './known-items.ts'
import type { SceneOutcome } from './scenes/scene-outcome.ts'
import { ScenePlayer, type SceneRequest } from './scenes/scene-player.ts'
import { sceneResource } from './scenes/scene-resource.ts'
import { applyItemResourceConfigs, type ItemResourceConfig, itemResourceConfig } from './shared-settings.ts'

export const itemFolderTexts = { ...folderTexts, deleteMessage: 'cp.items.deleteFolderConfirm' }

/** Options for loading an item. Callers put the settings into different members. */
export interface WorkflowItemLoad {
  /** Asked after waiting for other operations. True skips the load, for example because the workflow was stopped. */
  readonly isOver?: () => boolean
  /** Ids of instances that stay, even if the item replaces others of its file. */
  readonly keptItems?: readonly string[]
  readonly loadSettings?: unknown
  readonly itemLoadSettings?: unknown
  readonly step?: { readonly params?: UnknownRecord; readonly meta?: UnknownRecord }
}

/** The part of the items tab that workflows, shortcuts, bundles and packages use, also while the tab is closed. */
export abstract class CPWorkflowItemsTab extends CPCardTab<ItemRecord> {
  protected readonly stage = new ItemController(() => this.#redrawSoon())
  protected readonly scenePlayer: ScenePlayer
  readonly #loads = new ExclusiveGate()
  #redrawTimer: ReturnType<typeof setTimeout> | undefined

  constructor(cp: Panel) {
    super(cp, { kind: cardKinds.items, folderStore: new CPFolderStore('items'), folderTexts: itemFolderTexts })
    this.scenePlayer = new ScenePlayer(cp, () => void this.#refreshItems())
  }

  /** Redraws once for several changes that happen at the same time. */
  #redrawSoon(): void {
    this.#redrawTimer ??= setTimeout(() => {
      this.#redrawTimer = undefined
      this.redraw()
      this.cp.getTab('workflow')?.onStageChanged()
    })
  }

  get _items(): readonly ItemRecord[] {
    return this.stage.known.items
  }

  /** Item scenes that the user has saved in VTube Studio. */
  get _itemScenes(): readonly ItemSceneRecord[] {
    return this.stage.known.scenes
  }

  /** Returns the ids of the scene's layers that viewers see. */
  layersOfScene(sceneKey: string): readonly string[] {
    const { scenes, scenesOnStage } = this.stage.known
    const scene = scenes.find(other => other.sceneKey === sceneKey)
    return scene ? this.scenePlayer.layersOnStage(scene, scenesOnStage) : []
  }

  /** Whether the scene was saved again after the launcher has loaded it. */
  isSceneOutdated(sceneKey: string): boolean {
    const { scenes, scenesOnStage } = this.stage.known
    const scene = scenes.find(other => other.sceneKey === sceneKey)
    return scene !== undefined && this.scenePlayer.isOutdated(scene, scenesOnStage)
  }

  noteLayersRemoved(layers: readonly string[]): void {
    this.stage.known.removeLayers(layers)
    this.stage.watch.plan()
  }

  get _hasFetched(): boolean {
    return this.stage.known.hasFetched
  }

  _fetchItems(read?: ItemRead): Promise<Answer<ItemListResult>> {
    return this.stage.fetch(read)
  }

  readList(): Promise<Answer<ItemListResult>> {
    return this._fetchItems({ force: true, silent: true, includeAvailableFiles: true })
  }

  /** Removes all items except the kept instances, also those of a scene that is loading. Shows no message. */
  clearStage(kept?: readonly string[]): Promise<Answer<UnloadedItems>> {
    return this.scenePlayer.whileIdle(async () => {
      const answer = await this.stage.clear(kept)
      void this.#refreshItems()
      return answer
    })
  }

  /** Loads an item for a workflow step. Steps that start together load one after the other. */
  loadItemForWorkflow(id: string, given: WorkflowItemLoad = {}): Promise<object> {
    return this.#loads.run(async () => {
      if (!(await this.stage.queue.isIdleWithin(8000))) {
        showWarning(i18n.t('cp.items.oneSkipped'))
        return { success: false, error: 'item tab busy' }
      }
      if (given.isOver?.()) return { success: false, error: 'workflow stopped' }
      if (this.#isVideo(id)) return { success: false, error: 'video_web_source_requires_item_scene' }
      const fileName = this.stage.known.find(id)?.fileName ?? id
      return this.stage.load(fileName, settingsIn(given), 'silent', given.keptItems)
    })
  }

  /** Loads all items of a folder, even if clicks on the folder don't. */
  async runFolderForWorkflow(folderId: string, given: WorkflowItemLoad = {}): Promise<void> {
    for (const id of this.getFolderMembers(folderId)) if (!this.#isVideo(id)) await this.loadItemForWorkflow(id, given)
  }

  #isVideo(id: string): boolean {
    const item = this.stage.known.find(id)
    return item !== undefined && isVideo(item)
  }

  applyItemSceneForWorkflow(sceneId?: string, request?: SceneRequest): Promise<SceneOutcome> {
    return this.scenePlayer.apply(sceneId, request)
  }

  /**
   * Loads a saved scene again that a live preset has replaced. Shows a message only if that fails. `findScene` returns
   * an empty text once the user has loaded another scene.
   */
  async restoreScene(findScene: () => string): Promise<void> {
    const id = findScene()
    if (!id) return
    await this.refreshWorkflowItemScenes()
    const step = this.resolveWorkflowResource(id, 'itemScene')
    if (step) await this.scenePlayer.apply(id, { step, isOver: () => findScene() !== id, keepsModel: true })
  }

  ensureItemSceneRuntimeReady(config: UnknownRecord): ReturnType<ScenePlayer['ensureRuntimeReady']> {
    return this.scenePlayer.ensureRuntimeReady(config)
  }

  /** Reads the saved scenes again. If that fails, the last known scenes stay. */
  async refreshWorkflowItemScenes(): Promise<boolean> {
    return (await this.#refreshItems()).success
  }

  #refreshItems(): Promise<Answer<ItemListResult>> {
    return this._fetchItems({ includeAvailableFiles: false, silent: true, force: true })
  }

  override getWorkflowExecutionStrategy(resource?: TabResource | null): WorkflowExecutionStrategy | null {
    return resource ? itemStrategy(resource) : null
  }

  protected allCards(): readonly ItemRecord[] {
    return this._items
  }

  protected idOf({ fileName }: ItemRecord): string {
    return fileName
  }

  protected resourceOf(item: ItemRecord): TabResource {
    return itemResource(item)
  }

  override listWorkflowResources(): readonly TabResource[] {
    return [
      ...this.getFolders().map(folder => this.folderResource(folder)),
      ...this._items.filter(item => !isVideo(item)).map(listed),
      ...this._itemScenes.map(sceneResource),
    ]
  }

  /** Returns the videos. They aren't listed for workflows, which can show them only within item scenes. */
  listVideos(): readonly TabResource[] {
    return this._items.filter(isVideo).map(listed)
  }

  /** Returns one resource. Creates only this one, since workflows call this for each step. */
  override resolveWorkflowResource(id: string, type?: string | null): TabResource | null {
    if (!id) return null
    const isWanted = (other: string) => !type || type === other
    const folder = isWanted('itemFolder') && this.getFolders().find(other => itemKey(other.id) === itemKey(id))
    if (folder) return this.folderResource(folder)
    const item = isWanted('item') && this.stage.known.findAll(id).find(other => !isVideo(other))
    if (item) return listed(item)
    const isScene = ({ fileName, sceneKey, templateSha256 }: ItemSceneRecord) =>
      [fileName, sceneKey].some(name => itemKey(name) === itemKey(id)) || templateSha256 === id
    const scene = isWanted('itemScene') && this._itemScenes.find(isScene)
    return scene ? sceneResource(scene) : null
  }

  exportItemResourceConfig(resource?: TabResource | null): ItemResourceConfig | null {
    return itemResourceConfig(resource)
  }

  async applyImportedItemResourceConfigs(configs?: unknown): Promise<void> {
    applyItemResourceConfigs(configs)
  }

  override exportConfig(resource: TabResource): ItemResourceConfig | null {
    return this.exportItemResourceConfig(resource)
  }

  override async importConfigs(configs: readonly UnknownRecord[]): Promise<ImportedNames> {
    await this.applyImportedItemResourceConfigs(configs)
    return noNames
  }
}

function listed(item: ItemRecord): TabResource {
  return { ...itemResource(item), resourceKind: 'item', source: 'store' }
}

function settingsIn({ loadSettings, itemLoadSettings, step }: WorkflowItemLoad): unknown {
  return loadSettings ?? itemLoadSettings ?? step?.params?.loadSettings ?? step?.meta?.itemLoadSettings
}
