import { Generation } from '../../../../../shared/async/generation.ts'
import type { Answer } from '../../../../../shared/results.ts'
import type {
  ItemInstance,
  ItemListResult,
  ItemRecord,
  ItemSceneRecord,
  SceneOnStage,
} from '../../../../bridge/control-panel.ts'
import { apiService } from '../../../services/api-service.ts'
import { i18n } from '../../../services/i18n.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { showWarning } from '../../../utils/toast.ts'
import { itemKey } from './item-names.ts'
import { RecentChanges, withInstances } from './recent-changes.ts'

export interface ItemRead {
  /** False skips VTube Studio's search for new files. The answer has all known items anyway. */
  readonly includeAvailableFiles?: boolean
  /** Shows no loading state, and no warning after a failure. */
  readonly silent?: boolean
  /** Sends a new request, even if one is running. */
  readonly force?: boolean
}

/** The items and scenes that VTube Studio has last listed, with the changes made since then. */
export class KnownItems {
  items: readonly ItemRecord[] = []
  /** Scenes that the user has saved in VTube Studio. */
  scenes: readonly ItemSceneRecord[] = []
  /** Says why the scenes can't be read now. `scenes` has those that were read before. Else empty. */
  sceneFailure = ''
  /** Item scenes with at least one layer on stage. */
  scenesOnStage: readonly SceneOnStage[] = []
  sceneCount = 0
  maxCount = 60
  hasFetched = false
  /** Whether the list must be read again: the last request failed, or another model was loaded. */
  needsRefresh = true
  /** Time of the last successful read, in milliseconds. */
  readAt = 0
  /** Whether the loading state is shown. */
  isLoading = false
  /** Error to show instead of the list. */
  failure = ''
  readonly changes = new RecentChanges()
  readonly #reads = new Generation()
  #byName = { items: this.items, byKey: new Map<string, readonly ItemRecord[]>() }
  readonly #onChange: () => void
  #reading: Promise<Answer<ItemListResult>> | null = null

  constructor(onChange: () => void) {
    this.#onChange = onChange
  }

  get isReading(): boolean {
    return this.#reading !== null
  }

  fetch(read: ItemRead = {}): Promise<Answer<ItemListResult>> {
    if (this.#reading && !read.force) {
      if (!read.silent) this.#showLoading()
      return this.#reading
    }
    const reading = this.#read(read).finally(() => {
      if (this.#reading === reading) this.#reading = null
    })
    this.#reading = reading
    return reading
  }

  /** Reads the list. Ignores the answer if a newer request was sent meanwhile. */
  async #read({ includeAvailableFiles = true, silent = false }: ItemRead): Promise<Answer<ItemListResult>> {
    const read = this.#reads.begin()
    const asked = apiService.cpGetItems(includeAvailableFiles)
    if (!silent) this.#showLoading()
    const answer = await asked
    if (!read.current) return answer
    const before = this.#shown()
    this.isLoading = false
    if (answer.success) this.#applyAnswer(answer, silent)
    else this.#handleFailure(reasonOf(answer) || i18n.t('models.unknownError'), silent)
    // Most reads bring no changes, and redrawing a thousand cards takes much longer than this comparison
    if (this.#shown() !== before) this.#onChange()
    return answer
  }

  #showLoading(): void {
    this.isLoading = true
    this.#onChange()
  }

  #shown(): string {
    const { items, scenesOnStage, sceneCount, maxCount, isLoading, hasFetched, failure, sceneFailure } = this
    const scenes = this.scenes.map(({ portableTemplate, dependencies, ...shown }) => shown)
    const state = [sceneCount, maxCount, isLoading, hasFetched, failure, sceneFailure]
    return JSON.stringify([items, scenes, scenesOnStage, ...state])
  }

  #applyAnswer(answer: ItemListResult, silent: boolean): void {
    this.items = this.changes.applyTo(answer.items)
    this.sceneFailure = answer.sceneFailure ? reasonOf(answer.sceneFailure) : ''
    if (this.sceneFailure === '') this.scenes = answer.itemScenes
    else if (!silent) showWarning(this.sceneFailure)
    this.scenesOnStage = withoutInstances(answer.scenesOnStage ?? [], id => this.changes.isRemoved(id))
    this.sceneCount = answer.itemsInSceneCount + instancesOf(this.items) - instancesOf(answer.items)
    this.maxCount = answer.totalItemsAllowedCount || 60
    this.hasFetched = true
    this.needsRefresh = false
    this.readAt = Date.now()
    this.failure = ''
  }

  /** Handles a failed read. Keeps the last list, if there is one. */
  #handleFailure(reason: string, silent: boolean): void {
    this.needsRefresh = true
    if (!this.hasFetched || this.items.length + this.scenes.length === 0) this.failure = reason
    else if (!silent) showWarning(i18n.t('cp.items.readLater', { reason }))
  }

  find(name: string): ItemRecord | undefined {
    return this.findAll(name)[0]
  }

  /** Returns all items with this name. Cached, since thousands of workflow steps may ask at once. */
  findAll(name: string): readonly ItemRecord[] {
    const { items } = this
    if (this.#byName.items !== items) {
      this.#byName = { items, byKey: Map.groupBy(items, ({ fileName }) => itemKey(fileName)) }
    }
    return this.#byName.byKey.get(itemKey(name)) ?? []
  }

  findInstance(instanceID: string): { readonly item: ItemRecord; readonly instance: ItemInstance } | undefined {
    for (const item of this.items) {
      const instance = item.instances.find(other => other.instanceID === instanceID)
      if (instance) return { item, instance }
    }
    return undefined
  }

  /** Adds an instance. `gone`: ids of the instances that it replaces. */
  add(fileName: string, instance: ItemInstance, gone: readonly string[]): void {
    this.changes.remove(gone)
    this.changes.add(fileName, instance)
    this.#change(fileName, instances => [...instances.filter(other => !gone.includes(other.instanceID)), instance])
  }

  remove(fileName: string, instanceIDs: readonly string[]): void {
    this.changes.remove(instanceIDs)
    this.#change(fileName, instances => instances.filter(({ instanceID }) => !instanceIDs.includes(instanceID)))
  }

  /** Removes the layers of a scene. Some of them may be web pages, which aren't among the items. */
  removeLayers(instanceIDs: readonly string[]): void {
    const isGone = (id: string) => instanceIDs.includes(id)
    this.changes.remove(instanceIDs)
    this.scenesOnStage = withoutInstances(this.scenesOnStage, isGone)
    this.items = this.items.map(item => {
      const left = item.instances.filter(({ instanceID }) => !isGone(instanceID))
      return left.length === item.instances.length ? item : withInstances(item, left)
    })
    this.sceneCount = Math.max(0, this.sceneCount - instanceIDs.length)
    this.#onChange()
  }

  /** Updates an instance, whose id may have changed. */
  update(instanceID: string, changes: Partial<ItemInstance>): void {
    const item = this.findInstance(instanceID)?.item
    const updated = (instance: ItemInstance) =>
      instance.instanceID === instanceID ? { ...instance, ...changes } : instance
    if (item) this.#change(item.fileName, instances => instances.map(updated))
  }

  /** Removes all instances. `gone`: ids of the removed instances, including those not listed yet. */
  clearStage(gone: readonly string[]): void {
    this.#dropReads()
    this.changes.removeAll(gone)
    this.#emptyStage()
  }

  /** Forgets which items are loaded, until VTube Studio lists them again. */
  forgetInstances(): void {
    this.#dropReads()
    this.changes.clear()
    this.needsRefresh = true
    this.#emptyStage()
  }

  #emptyStage(): void {
    this.items = this.items.map(item => (item.loadedCount > 0 ? withInstances(item, []) : item))
    this.scenesOnStage = []
    this.sceneCount = 0
    this.#onChange()
  }

  /** Forgets all items, since another model has its own. Saved scenes are the same for all models. */
  forgetItems(): void {
    this.#dropReads()
    this.items = []
    this.hasFetched = false
    this.needsRefresh = true
  }

  /** Ignores the answers of running requests, which are out of date. */
  #dropReads(): void {
    this.#reads.cancel()
    this.#reading = null
    this.isLoading = false
  }

  #change(fileName: string, change: (instances: readonly ItemInstance[]) => readonly ItemInstance[]): void {
    const before = instancesOf(this.items)
    this.items = this.items.map(item =>
      item.fileName === fileName ? withInstances(item, change(item.instances)) : item,
    )
    this.sceneCount = Math.max(0, this.sceneCount + instancesOf(this.items) - before)
    this.#onChange()
  }
}

function withoutInstances(
  scenes: readonly SceneOnStage[],
  isGone: (instanceID: string) => boolean,
): readonly SceneOnStage[] {
  const left = scenes.map(({ name, instanceIDs }) => ({ name, instanceIDs: instanceIDs.filter(id => !isGone(id)) }))
  return left.filter(({ instanceIDs }) => instanceIDs.length > 0)
}

function instancesOf(items: readonly ItemRecord[]): number {
  return items.reduce((count, { instances }) => count + instances.length, 0)
}
