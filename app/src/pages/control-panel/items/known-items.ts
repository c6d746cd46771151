import { Generation } from '../../../../../shared/async/generation.ts'
import type { Answer } from '../../../../../shared/results.ts'
import type { ItemInstance, ItemListResult, ItemRecord, ItemSceneRecord } from '../../../../bridge/control-panel.ts'
import { apiService } from '../../../services/api-service.ts'
import { i18n } from '../../../services/i18n.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { showWarning } from '../../../utils/toast.ts'
import { itemKey } from './item-names.ts'
import { RecentChanges, withInstances } from './recent-changes.ts'

export interface ItemRead {
  /** False spares VTube Studio a look at its files; the answer has all items just the same. */
  readonly includeAvailableFiles?: boolean
  /** The user has not asked for it: shows nothing while it goes on, and no warning when it fails. */
  readonly silent?: boolean
  /** Does not share the answer of a read that runs already. */
  readonly force?: boolean
}

/** What VTube Studio offers and shows, as last read, with what was done since. */
export class KnownItems {
  items: readonly ItemRecord[] = []
  /** Scenes that the user has saved in VTube Studio. */
  scenes: readonly ItemSceneRecord[] = []
  sceneCount = 0
  maxCount = 60
  hasFetched = false
  /** The last read failed, or was of another model's time. */
  needsRefresh = true
  /** When VTube Studio last told, in milliseconds. */
  readAt = 0
  /** The user waits for the list. */
  isAwaited = false
  /** Why there is nothing to show. */
  failure = ''
  readonly changes = new RecentChanges()
  readonly #reads = new Generation()
  #named = { items: this.items, byKey: new Map<string, readonly ItemRecord[]>() }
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
      if (!read.silent) this.#await()
      return this.#reading
    }
    const reading = this.#read(read).finally(() => {
      if (this.#reading === reading) this.#reading = null
    })
    this.#reading = reading
    return reading
  }

  /** Only the newest read counts, whichever answer comes first. */
  async #read({ includeAvailableFiles = true, silent = false }: ItemRead): Promise<Answer<ItemListResult>> {
    const read = this.#reads.begin()
    const asked = apiService.cpGetItems(includeAvailableFiles)
    if (!silent) this.#await()
    const answer = await asked
    if (!read.current) return answer
    const before = this.#shown()
    this.isAwaited = false
    if (answer.success) this.#accept(answer)
    else this.#refuse(reasonOf(answer) || 'Unknown error', silent)
    // Most looks find nothing new, and to draw a thousand cards takes far longer than this
    if (this.#shown() !== before) this.#onChange()
    return answer
  }

  #await(): void {
    this.isAwaited = true
    this.#onChange()
  }

  #shown(): string {
    const { items, sceneCount, maxCount, isAwaited, hasFetched, failure } = this
    const scenes = this.scenes.map(({ portableTemplate, dependencies, ...shown }) => shown)
    return JSON.stringify([items, scenes, sceneCount, maxCount, isAwaited, hasFetched, failure])
  }

  #accept(answer: ItemListResult): void {
    this.items = this.changes.laidOver(answer.items)
    this.scenes = answer.itemScenes
    this.sceneCount = answer.itemsInSceneCount + instancesOf(this.items) - instancesOf(answer.items)
    this.maxCount = answer.totalItemsAllowedCount || 60
    this.hasFetched = true
    this.needsRefresh = false
    this.readAt = Date.now()
    this.failure = ''
  }

  /** A list that is there stays. */
  #refuse(reason: string, silent: boolean): void {
    this.needsRefresh = true
    if (!this.hasFetched || this.items.length + this.scenes.length === 0) this.failure = reason
    else if (!silent) showWarning(i18n.t('cp.items.readLater', { reason }))
  }

  find(name: string): ItemRecord | undefined {
    return this.namesakes(name)[0]
  }

  /** Thousands of steps of workflows ask for theirs at one moment. */
  namesakes(name: string): readonly ItemRecord[] {
    const { items } = this
    if (this.#named.items !== items) {
      this.#named = { items, byKey: Map.groupBy(items, ({ fileName }) => itemKey(fileName)) }
    }
    return this.#named.byKey.get(itemKey(name)) ?? []
  }

  findInstance(instanceID: string): { readonly item: ItemRecord; readonly instance: ItemInstance } | undefined {
    for (const item of this.items) {
      const instance = item.instances.find(other => other.instanceID === instanceID)
      if (instance) return { item, instance }
    }
    return undefined
  }

  /** `gone`: those that made way for it. */
  add(fileName: string, instance: ItemInstance, gone: readonly string[]): void {
    this.changes.remove(gone)
    this.changes.add(fileName, instance)
    this.#change(fileName, instances => [...instances.filter(other => !gone.includes(other.instanceID)), instance])
  }

  remove(fileName: string, instanceIDs: readonly string[]): void {
    this.changes.remove(instanceIDs)
    this.#change(fileName, instances => instances.filter(({ instanceID }) => !instanceIDs.includes(instanceID)))
  }

  /** VTube Studio has told something new of an instance, perhaps another id. */
  update(instanceID: string, news: Partial<ItemInstance>): void {
    const item = this.findInstance(instanceID)?.item
    const renewed = (instance: ItemInstance) =>
      instance.instanceID === instanceID ? { ...instance, ...news } : instance
    if (item) this.#change(item.fileName, instances => instances.map(renewed))
  }

  /** Nothing is on stage any more. `gone`: what was, also what was not known yet. */
  clearStage(gone: readonly string[]): void {
    this.#dropReads()
    this.changes.removeAll(gone)
    this.#emptyStage()
  }

  /** Nobody knows what is on stage until VTube Studio lists it again. What was there may still be. */
  loseStage(): void {
    this.#dropReads()
    this.changes.clear()
    this.needsRefresh = true
    this.#emptyStage()
  }

  #emptyStage(): void {
    this.items = this.items.map(item => (item.loadedCount > 0 ? withInstances(item, []) : item))
    this.sceneCount = 0
    this.#onChange()
  }

  /** Another model brings and takes items of its own. The saved scenes are the same for all. */
  forgetItems(): void {
    this.#dropReads()
    this.items = []
    this.hasFetched = false
    this.needsRefresh = true
  }

  /** What they will tell is out of date already. */
  #dropReads(): void {
    this.#reads.cancel()
    this.#reading = null
    this.isAwaited = false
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

function instancesOf(items: readonly ItemRecord[]): number {
  return items.reduce((count, { instances }) => count + instances.length, 0)
}
