import { SingleFlight } from '../../../../../shared/async/single-flight.ts'
import { type Answer, isConnectionLost, type Result } from '../../../../../shared/results.ts'
import type {
  ItemInstance,
  ItemListResult,
  ItemLoadPayload,
  ItemRecord,
  LoadedItem,
  UnloadedItems,
} from '../../../../bridge/control-panel.ts'
import { apiService } from '../../../services/api-service.ts'
import { i18n } from '../../../services/i18n.ts'
import { retryUntilAnswered } from '../../../services/late-answer.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { showNoChange, showSuccess, showToast, showWarning } from '../../../utils/toast.ts'
import { ItemPolling } from './item-polling.ts'
import { ItemQueue } from './item-queue.ts'
import { type ItemRead, KnownItems } from './known-items.ts'
import { isKeptOffModel, itemLoad, keepOffModel, setKeptOffModel } from './load-settings.ts'

/** Whether a success is shown as a message. It isn't when many items load at once. Failures are always shown. */
type SuccessMessage = 'told' | 'silent'

/** Loads items into VTube Studio, removes them, and keeps the list up to date with changes made there. */
export class ItemController {
  readonly known: KnownItems
  readonly queue: ItemQueue
  readonly watch: ItemPolling
  /** Counts requests to remove all items. Code that loads several items stops when this changes. */
  clearCount = 0
  readonly #removal = new SingleFlight<Answer<UnloadedItems>>()
  #isWatched = false
  /** Whether items that must not be pinned to the model are unpinned again. */
  #keepsOffModel = false
  /** Whether the user is dragging an item. VTube Studio may pin it meanwhile; it is only unpinned afterwards. */
  isDragged = false

  /** Called after changes to items or to their load settings. */
  readonly redraw: () => void

  constructor(redraw: () => void) {
    this.redraw = redraw
    this.known = new KnownItems(redraw)
    this.queue = new ItemQueue(redraw)
    this.watch = new ItemPolling(
      () => this.#refresh(),
      () => ({
        isWatched: this.#isWatched,
        hasFailed: this.known.needsRefresh,
        isInDoubt: this.known.changes.arePending,
        hasGuarded: this.#keepsOffModel && this.#unpinnedItems().length > 0,
      }),
    )
    apiService.onItemsChange(() => this.#isWatched && this.watch.noteChange())
  }

  async fetch(read?: ItemRead): Promise<Answer<ItemListResult>> {
    const answer = await this.known.fetch(read)
    this.watch.plan()
    return answer
  }

  /** Starts watching the loaded items. If they were watched before, they are read at once. */
  follow(): void {
    const isBack = !this.#isWatched && this.known.hasFetched && !this.known.needsRefresh
    this.#isWatched = true
    this.#keepsOffModel = true
    this.watch.plan(isBack ? 0 : undefined)
  }

  /**
   * Reads the stage again if nothing has followed it, since the user may have taken an item off by hand. False, with a
   * warning, when that fails: an item that seems to be off might be on.
   */
  async catchUp(): Promise<boolean> {
    const { needsRefresh, readAt } = this.known
    const isOld = !this.#isWatched && Date.now() - readAt > 2000
    if (!needsRefresh && !isOld) return true
    const answer = await this.fetch({ includeAvailableFiles: false, silent: true })
    if (!answer.success)
      showWarning(i18n.t('cp.items.readLater', { reason: reasonOf(answer) || i18n.t('models.unknownError') }))
    return answer.success
  }

  unwatch(): void {
    this.#isWatched = false
    this.#keepsOffModel = false
    this.watch.stop()
  }

  changeModel(): void {
    this.#keepsOffModel = false
    this.known.forgetItems()
    this.watch.plan()
  }

  /** `keptInstanceIDs`: instances of the same file that stay, even if the new one replaces the others. */
  load(
    fileName: string,
    override: unknown,
    success: SuccessMessage,
    keptInstanceIDs: readonly string[] = [],
  ): Promise<Answer<LoadedItem>> {
    return this.queue.run(fileName, async () => {
      const request = { ...itemLoad(fileName, override), keptInstanceIDs }
      const answer = await apiService.cpLoadItem(request)
      this.#readAgainIfLost(answer)
      if (!answer.success) warn('cp.itemLoadFailed', reasonOf(answer) || 'Unknown')
      else {
        this.noteLoaded(request, answer)
        if (success === 'told') showSuccess(i18n.t('cp.itemLoaded'), 'stage')
      }
      return answer
    })
  }

  /** Adds a loaded item to the list at once, since VTube Studio lists it a moment later. */
  noteLoaded(request: ItemLoadPayload, { instanceID }: LoadedItem): void {
    const { fileName, uniqueInstance, order = 1, flipped = false, locked = false, unpinFromModel = false } = request
    const before = this.known.find(fileName)?.instances.map(instance => instance.instanceID) ?? []
    const gone = uniqueInstance === false ? [] : before.filter(id => !request.keptInstanceIDs?.includes(id))
    const instance = { instanceID, order, flipped, locked, pinnedToModel: !unpinFromModel }
    this.known.add(fileName, instance, gone)
    if (unpinFromModel) {
      keepOffModel(fileName)
      this.#keepsOffModel = true
    }
    this.watch.plan()
  }

  /** Loads an item, or removes one instance if it is loaded already. Waits for running operations. */
  async toggle(item: ItemRecord, success: SuccessMessage): Promise<void> {
    if (item.loadedCount > 0) await this.#unload(item, success)
    else await this.load(item.fileName, undefined, success)
  }

  /** Removes the oldest instance of the item. */
  async #unload({ fileName, instances }: ItemRecord, success: SuccessMessage): Promise<void> {
    const instanceId = instances[0]?.instanceID ?? ''
    await this.queue.run(fileName, async () => {
      const answer = await apiService.cpUnloadItem({ instanceId, fileName })
      this.#readAgainIfLost(answer)
      if (!answer.success) return warn('cp.itemUnloadFailed', reasonOf(answer))
      this.known.remove(fileName, [instanceId])
      this.watch.plan()
      if (success === 'told') showSuccess(i18n.t('cp.itemUnloaded'), 'stage')
    })
  }

  /** Has the list read before the next click if an answer was lost: VTube Studio may have carried out the request. */
  #readAgainIfLost(answer: Result): void {
    if (!isConnectionLost(answer)) return
    this.known.needsRefresh = true
    this.watch.plan()
  }

  /** Removes all items. Works even while items are loading, which are removed as well. */
  async unloadAll(): Promise<void> {
    if (this.#removal.running) return
    const answer = await this.#removal.run(() => this.clear())
    if (answer.success && answer.unloadedCount === 0) showNoChange(i18n.t('cp.noItemsLoaded'), 'stage')
    else if (answer.success) showSuccess(i18n.t('cp.allItemsUnloaded', { count: answer.unloadedCount }), 'stage')
    else warn('cp.itemUnloadFailed', reasonOf(answer))
    await this.fetch({ force: true })
  }

  /**
   * Removes all items except the kept instances. Waits for running operations, or an item that is just loading would
   * stay.
   */
  clear(kept: readonly string[] = []): Promise<Answer<UnloadedItems>> {
    this.clearCount += 1
    return this.queue.run('', async () => {
      const loaded = this.known.items.flatMap(({ instances }) => instances.map(({ instanceID }) => instanceID))
      const before = loaded.filter(id => !kept.includes(id))
      const answer = await retryUntilAnswered(async isAgain => {
        const answer = await apiService.cpUnloadAllItems(kept)
        if (!answer.success || !isAgain) return answer
        const instanceIDs = [...new Set([...before, ...answer.instanceIDs])]
        return { ...answer, instanceIDs, unloadedCount: instanceIDs.length }
      })
      if (answer.success && kept.length > 0) this.known.removeLayers(answer.instanceIDs)
      else if (answer.success) this.known.clearStage(answer.instanceIDs)
      return answer
    })
  }

  async flip(instanceID: string): Promise<void> {
    const found = this.known.findInstance(instanceID)
    if (!found || this.refusesClick(found.item.fileName)) return
    await this.queue.run(found.item.fileName, async () => {
      const flipped = !found.instance.flipped
      const answer = await retryUntilAnswered(() => apiService.cpFlipItem(instanceID, flipped))
      if (!answer.success) return warn('cp.itemFlipFailed', reasonOf(answer))
      this.known.update(instanceID, { flipped })
      showSuccess(i18n.t('cp.itemFlipped'), 'stage')
    })
  }

  /**
   * Unpins an item from the model now, and again whenever VTube Studio pins it. Returns the error, or an empty text.
   */
  async unpinPermanently(fileName: string, instanceID: string): Promise<string> {
    return this.queue.run(fileName, async () => {
      const answer = await this.#unpin(instanceID)
      if (!answer.success) return reasonOf(answer) || 'unknown error'
      setKeptOffModel(fileName, true)
      this.#keepsOffModel = true
      this.watch.plan()
      return ''
    })
  }

  /**
   * True if the click must be ignored, because another operation is running. Shows a message, unless the click is on
   * the same card.
   */
  refusesClick(fileName: string): boolean {
    const { busyItem, isBusy } = this.queue
    if (isBusy && busyItem !== fileName) showToast(i18n.t('cp.items.busy'))
    return isBusy
  }

  async #refresh(): Promise<void> {
    if (this.queue.isBusy || this.isDragged) return
    await this.known.fetch({ includeAvailableFiles: false, silent: true })
    if (!this.#keepsOffModel || this.queue.isBusy || this.isDragged) return
    for (const { instanceID, pinnedToModel } of this.#unpinnedItems()) if (pinnedToModel) await this.#unpin(instanceID)
  }

  /**
   * Returns the loaded items that must not be pinned to the model. Leaves out locked items: the user can't drag them,
   * so they were pinned on purpose.
   */
  #unpinnedItems(): readonly ItemInstance[] {
    const onStage = this.known.items.filter(
      ({ fileName, instances }) => instances.length > 0 && isKeptOffModel(fileName),
    )
    return onStage.flatMap(({ instances }) => instances.filter(({ locked }) => !locked))
  }

  async #unpin(instanceId: string) {
    const answer = await retryUntilAnswered(() => apiService.cpUpdateItemState({ instanceId, unpinFromModel: true }))
    if (answer.success) this.known.update(instanceId, { pinnedToModel: answer.unpinResult.isPinned })
    return answer
  }
}

function warn(key: string, reason: string): void {
  showWarning([i18n.t(key), reason].filter(Boolean).join(': '))
}
