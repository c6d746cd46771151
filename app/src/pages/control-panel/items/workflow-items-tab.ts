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
import { cardKinds } from '../tab-definitions.ts'
import { isVideo, itemKey } from './item-names.ts'
import { itemResource, itemStrategy } from './item-resources.ts'
import { ItemStage } from './item-stage.ts'
import type { ItemRead } from './known-items.ts'
import type { SceneOutcome } from './scenes/scene-outcome.ts'
import { ScenePlayer, type SceneWish } from './scenes/scene-player.ts'
import { sceneResource } from './scenes/scene-resource.ts'
import { applyItemResourceConfigs, type ItemResourceConfig, itemResourceConfig } from './shared-settings.ts'

export const itemFolderTexts = { ...folderTexts, deleteMessage: 'cp.items.deleteFolderConfirm' }

/** Settings for one load, in each of the places where callers have them. */
export interface WorkflowItemLoad {
  /** True when nobody wants it any more. It may have waited long for its turn. */
  readonly isOver?: () => boolean
  readonly loadSettings?: unknown
  readonly itemLoadSettings?: unknown
  readonly step?: { readonly params?: UnknownRecord; readonly meta?: UnknownRecord }
}

/** What workflows, key bindings, bundles and packages ask of the items tab, whether or not it is shown. */
export abstract class CPWorkflowItemsTab extends CPCardTab<ItemRecord> {
  protected readonly stage = new ItemStage(() => this.#redrawSoon())
  protected readonly scenePlayer: ScenePlayer
  readonly #loads = new ExclusiveGate()
  #drawing: ReturnType<typeof setTimeout> | undefined

  constructor(cp: Panel) {
    super(cp, { kind: cardKinds.items, folderStore: new CPFolderStore('items'), folderTexts: itemFolderTexts })
    this.scenePlayer = new ScenePlayer(cp, () => void this.#lookAtStage())
  }

  /** Once for all that changes at one moment. */
  #redrawSoon(): void {
    this.#drawing ??= setTimeout(() => {
      this.#drawing = undefined
      this.redraw()
    })
  }

  get _items(): readonly ItemRecord[] {
    return this.stage.known.items
  }

  /** Those that the user has saved in VTube Studio. */
  get _itemScenes(): readonly ItemSceneRecord[] {
    return this.stage.known.scenes
  }

  get _hasFetched(): boolean {
    return this.stage.known.hasFetched
  }

  _fetchItems(read?: ItemRead): Promise<Answer<ItemListResult>> {
    return this.stage.fetch(read)
  }

  /** Takes everything off the stage, also what is just coming. Who asks tells the user of it. */
  clearStage(): Promise<Answer<UnloadedItems>> {
    return this.scenePlayer.between(async () => {
      const answer = await this.stage.clear()
      void this.#lookAtStage()
      return answer
    })
  }

  // Running

  /** One after the other, however many steps begin at once. */
  loadItemForWorkflow(id: string, given: WorkflowItemLoad = {}): Promise<object> {
    return this.#loads.run(async () => {
      if (!(await this.stage.turn.isFreeWithin(8000))) {
        showWarning(i18n.t('cp.items.oneSkipped'))
        return { success: false, error: 'item tab busy' }
      }
      if (given.isOver?.()) return { success: false, error: 'workflow stopped' }
      if (this.#isFilm(id)) return { success: false, error: 'video_web_source_requires_item_scene' }
      return this.stage.load(this.stage.known.find(id)?.fileName ?? id, settingsIn(given), 'silent')
    })
  }

  /** Also loads the members of folders that only sort. */
  async runFolderForWorkflow(folderId: string, given: WorkflowItemLoad = {}): Promise<void> {
    for (const id of this.getFolderMembers(folderId)) if (!this.#isFilm(id)) await this.loadItemForWorkflow(id, given)
  }

  #isFilm(id: string): boolean {
    const item = this.stage.known.find(id)
    return item !== undefined && isVideo(item)
  }

  applyItemSceneForWorkflow(sceneId?: string, wish?: SceneWish): Promise<SceneOutcome> {
    return this.scenePlayer.apply(sceneId, wish)
  }

  ensureItemSceneRuntimeReady(config: UnknownRecord): ReturnType<ScenePlayer['ensureRuntimeReady']> {
    return this.scenePlayer.ensureRuntimeReady(config)
  }

  /** Reads the saved scenes anew. Those known stay when that fails. */
  async refreshWorkflowItemScenes(): Promise<boolean> {
    return (await this.#lookAtStage()).success
  }

  #lookAtStage(): Promise<Answer<ItemListResult>> {
    return this._fetchItems({ includeAvailableFiles: false, silent: true, force: true })
  }

  override getWorkflowExecutionStrategy(resource?: TabResource | null): WorkflowExecutionStrategy | null {
    return resource ? itemStrategy(resource) : null
  }

  // What there is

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

  /** Workflows ask for one at each of their steps, so only that one is made. */
  override resolveWorkflowResource(id: string, type?: string | null): TabResource | null {
    if (!id) return null
    const isWanted = (other: string) => !type || type === other
    const folder = isWanted('itemFolder') && this.getFolders().find(other => itemKey(other.id) === itemKey(id))
    if (folder) return this.folderResource(folder)
    const item = isWanted('item') && this.stage.known.namesakes(id).find(other => !isVideo(other))
    if (item) return listed(item)
    const isScene = ({ fileName, sceneKey, templateSha256 }: ItemSceneRecord) =>
      [fileName, sceneKey].some(name => itemKey(name) === itemKey(id)) || templateSha256 === id
    const scene = isWanted('itemScene') && this._itemScenes.find(isScene)
    return scene ? sceneResource(scene) : null
  }

  // How items load, on their way to others and back

  exportItemResourceConfig(resource?: TabResource | null): ItemResourceConfig | null {
    return itemResourceConfig(resource)
  }

  async applyImportedItemResourceConfigs(configs?: unknown): Promise<void> {
    applyItemResourceConfigs(configs)
  }
}

function listed(item: ItemRecord): TabResource {
  return { ...itemResource(item), resourceKind: 'item', source: 'store' }
}

function settingsIn({ loadSettings, itemLoadSettings, step }: WorkflowItemLoad): unknown {
  return loadSettings ?? itemLoadSettings ?? step?.params?.loadSettings ?? step?.meta?.itemLoadSettings
}
