import { SingleFlight } from '../../../../../shared/async/single-flight.ts'
import type { Answer } from '../../../../../shared/results.ts'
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
import { untilHeard } from '../../../services/late-answer.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { showNoChange, showSuccess, showToast, showWarning } from '../../../utils/toast.ts'
import { type ItemRead, KnownItems } from './known-items.ts'
import { isKeptOffModel, itemLoad, keepOffModel, setKeptOffModel } from './load-settings.ts'
import { StageTurn } from './stage-turn.ts'
import { StageWatch } from './stage-watch.ts'

/** Where many items move at once, their cards say it better. Failures are always told. */
type Success = 'told' | 'silent'

/** Brings items on stage and takes them away, and follows what happens there by itself. */
export class ItemStage {
  readonly known: KnownItems
  readonly turn: StageTurn
  readonly watch: StageWatch
  /** How often somebody wanted the stage empty. Who brings one item after the other stops then. */
  clearings = 0
  readonly #removal = new SingleFlight<Answer<UnloadedItems>>()
  #isWatched = false
  /** Whether items that are to stay off the model are kept off it. */
  #isGuarding = false
  /** The user drags an item: VTube Studio pins it on its way, which must not get in his way. */
  isDragged = false

  /** Shows what has changed, also in how items load. */
  readonly redraw: () => void

  constructor(redraw: () => void) {
    this.redraw = redraw
    this.known = new KnownItems(redraw)
    this.turn = new StageTurn(redraw)
    this.watch = new StageWatch(
      () => this.#look(),
      () => ({
        isWatched: this.#isWatched,
        hasFailed: this.known.needsRefresh,
        isInDoubt: this.known.changes.areOpen,
        hasGuarded: this.#isGuarding && this.#guarded().length > 0,
      }),
    )
  }

  async fetch(read?: ItemRead): Promise<Answer<ItemListResult>> {
    const answer = await this.known.fetch(read)
    this.watch.plan()
    return answer
  }

  /** From now on what happens on stage shows soon, and what has happened there meanwhile at once. */
  follow(): void {
    const isBack = !this.#isWatched && this.known.hasFetched && !this.known.needsRefresh
    this.#isWatched = true
    this.#isGuarding = true
    this.watch.plan(isBack ? 0 : undefined)
  }

  /** Keys work while nobody follows the stage, and the user may have taken an item off it by hand. */
  async catchUp(): Promise<void> {
    const { needsRefresh, readAt } = this.known
    const isOld = !this.#isWatched && Date.now() - readAt > 2000
    if (needsRefresh || isOld) await this.fetch({ includeAvailableFiles: false, silent: true })
  }

  rest(): void {
    this.#isWatched = false
    this.#isGuarding = false
    this.watch.stop()
  }

  changeModel(): void {
    this.#isGuarding = false
    this.known.forgetItems()
    this.watch.plan()
  }

  load(fileName: string, override: unknown, success: Success): Promise<Answer<LoadedItem>> {
    return this.turn.take(fileName, async () => {
      const wish = itemLoad(fileName, override)
      const answer = await apiService.cpLoadItem(wish)
      if (!answer.success) warn('cp.itemLoadFailed', reasonOf(answer) || 'Unknown')
      else {
        this.noteLoaded(wish, answer)
        if (success === 'told') showSuccess(i18n.t('cp.itemLoaded'), 'stage')
      }
      return answer
    })
  }

  /** The item has come on stage. VTube Studio lists it a moment later. */
  noteLoaded(wish: ItemLoadPayload, { instanceID }: LoadedItem): void {
    const { fileName, uniqueInstance, order = 1, flipped = false, locked = false, unpinFromModel = false } = wish
    const before = this.known.find(fileName)?.instances ?? []
    const gone = uniqueInstance === false ? [] : before.map(instance => instance.instanceID)
    const instance = { instanceID, order, flipped, locked, pinnedToModel: !unpinFromModel }
    this.known.add(fileName, instance, gone)
    if (unpinFromModel) {
      keepOffModel(fileName)
      this.#isGuarding = true
    }
    this.watch.plan()
  }

  /** Waits for its turn. */
  async toggle(item: ItemRecord, success: Success): Promise<void> {
    if (item.loadedCount > 0) await this.#unload(item, success)
    else await this.load(item.fileName, undefined, success)
  }

  /** The one that came first, where there are several. */
  async #unload({ fileName, instances }: ItemRecord, success: Success): Promise<void> {
    const instanceId = instances[0]?.instanceID ?? ''
    await this.turn.take(fileName, async () => {
      const answer = await apiService.cpUnloadItem({ instanceId, fileName })
      if (!answer.success) return warn('cp.itemUnloadFailed', reasonOf(answer))
      this.known.remove(fileName, [instanceId])
      this.watch.plan()
      if (success === 'told') showSuccess(i18n.t('cp.itemUnloaded'), 'stage')
    })
  }

  /** The one click that is never refused: whatever is just coming goes, too. */
  async unloadAll(): Promise<void> {
    if (this.#removal.running) return
    const answer = await this.#removal.run(() => this.clear())
    if (answer.success && answer.unloadedCount === 0) showNoChange(i18n.t('cp.noItemsLoaded'), 'stage')
    else if (answer.success) showSuccess(i18n.t('cp.allItemsUnloaded', { count: answer.unloadedCount }), 'stage')
    else warn('cp.itemUnloadFailed', reasonOf(answer))
    await this.fetch({ force: true })
  }

  /** Waits for its turn: an item that is just coming would stay. */
  clear(): Promise<Answer<UnloadedItems>> {
    this.clearings += 1
    return this.turn.take('', async () => {
      const before = this.known.items.flatMap(({ instances }) => instances.map(({ instanceID }) => instanceID))
      const answer = await untilHeard(async isAgain => {
        const answer = await apiService.cpUnloadAllItems()
        if (!answer.success || !isAgain) return answer
        const instanceIDs = [...new Set([...before, ...answer.instanceIDs])]
        return { ...answer, instanceIDs, unloadedCount: instanceIDs.length }
      })
      if (answer.success) this.known.clearStage(answer.instanceIDs)
      return answer
    })
  }

  async flip(instanceID: string): Promise<void> {
    const found = this.known.findInstance(instanceID)
    if (!found || this.refusesClick(found.item.fileName)) return
    await this.turn.take(found.item.fileName, async () => {
      const flipped = !found.instance.flipped
      const answer = await untilHeard(() => apiService.cpFlipItem(instanceID, flipped))
      if (!answer.success) return warn('cp.itemFlipFailed', reasonOf(answer))
      this.known.update(instanceID, { flipped })
      showSuccess(i18n.t('cp.itemFlipped'), 'stage')
    })
  }

  /** From now on it is taken off whenever VTube Studio pins it. Gives why not, or an empty text. */
  async takeOffModel(fileName: string, instanceID: string): Promise<string> {
    return this.turn.take(fileName, async () => {
      const answer = await this.#unpin(instanceID)
      if (!answer.success) return reasonOf(answer) || 'unknown error'
      setKeptOffModel(fileName, true)
      this.#isGuarding = true
      this.watch.plan()
      return ''
    })
  }

  /** True when a click comes too early. The user is told, unless it is only his second one on the same card. */
  refusesClick(fileName: string): boolean {
    const { worksOn, isTaken } = this.turn
    if (isTaken && worksOn !== fileName) showToast(i18n.t('cp.items.busy'))
    return isTaken
  }

  async #look(): Promise<void> {
    if (this.turn.isTaken || this.isDragged) return
    await this.known.fetch({ includeAvailableFiles: false, silent: true })
    if (!this.#isGuarding || this.turn.isTaken || this.isDragged) return
    for (const { instanceID, pinnedToModel } of this.#guarded()) if (pinnedToModel) await this.#unpin(instanceID)
  }

  /** Locked ones stay as they are: the user cannot drag them, so they can lie on the model only on purpose. */
  #guarded(): readonly ItemInstance[] {
    const onStage = this.known.items.filter(
      ({ fileName, instances }) => instances.length > 0 && isKeptOffModel(fileName),
    )
    return onStage.flatMap(({ instances }) => instances.filter(({ locked }) => !locked))
  }

  async #unpin(instanceId: string) {
    const answer = await untilHeard(() => apiService.cpUpdateItemState({ instanceId, unpinFromModel: true }))
    if (answer.success) this.known.update(instanceId, { pinnedToModel: answer.unpinResult.isPinned })
    return answer
  }
}

function warn(key: string, reason: string): void {
  showWarning([i18n.t(key), reason].filter(Boolean).join(': '))
}
