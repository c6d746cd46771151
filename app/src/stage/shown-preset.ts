import { Poll } from '../../../shared/async/poll.ts'
import { recordOf, textOf, valuesIn } from '../../../shared/records.ts'
import { sceneSlot } from '../../../shared/scene-slot.ts'
import type { ItemListResult } from '../../bridge/control-panel.ts'
import { apiService } from '../services/api-service.ts'
import { configService } from '../services/config-service.ts'
import { retryUntilAnswered, vtsStartedAt } from '../services/late-answer.ts'
import { readStored, removeStored, writeStored } from '../services/stored-json.ts'
import type { Show } from './show.ts'
import { targetIdOf } from './strategies.ts'

/** What was in VTube Studio's scene when the user chose to keep it for a show. */
export interface KeptScene {
  /** Ids of the user's own item instances. */
  readonly keptItems: readonly string[]
  /** Ids of item instances that earlier live presets have left. They go together with those of the next preset. */
  readonly earlierItems: readonly string[]
  /** Id of the user's own item scene. Empty if none was shown. */
  readonly ownScene: string
  /** Id of an item scene that an earlier live preset has left. */
  readonly earlierScene: string
}

export const nothingKept: KeptScene = { keptItems: [], earlierItems: [], ownScene: '', earlierScene: '' }

/** The live preset that was played last. */
interface PlayedPreset extends KeptScene {
  readonly preset: string
  /** Targets of its steps, such as file names of items. */
  readonly targets: readonly string[]
  readonly hasEffects: boolean
  readonly hasItemScene: boolean
  /** Milliseconds since 1970. */
  readonly at: number
}

const storageKey = 'stage_shown_preset'
/** Key of the id of the item scene that the launcher has loaded last. */
export const loadedSceneKey = 'item_scene_loaded_last'
const pollMs = 5000

/**
 * Finds out after a restart of the launcher whether VTube Studio still shows the last live preset, so that the user can
 * still end it.
 */
export class ShownPreset {
  /** Preset of an earlier run of the launcher that VTube Studio still shows. */
  #confirmed = ''
  /** Undefined until it has been read from disk. Null when there is nothing to find out any more. */
  #earlier: PlayedPreset | null | undefined
  readonly #onChange: () => void
  readonly #poll = new Poll(pollMs, () => this.#check())

  constructor(onChange: () => void) {
    this.#onChange = onChange
  }

  store({ turn, script, kept }: Show): void {
    this.forget()
    if (!turn.preset) return
    const targets = script.steps.map(targetIdOf).filter(Boolean)
    const has = (type: string) => script.steps.some(step => step.type === type)
    const played: PlayedPreset = {
      preset: turn.preset,
      targets,
      hasEffects: has('postfx'),
      hasItemScene: has('itemScene'),
      ...kept,
      at: Date.now(),
    }
    writeStored(storageKey, played)
  }

  /** Returns what stays when the last preset ends: the user's own items if they wanted to keep some, otherwise nothing. */
  async readKeptItems(): Promise<readonly string[]> {
    const played = readPlayedPreset()
    if (!played || played.keptItems.length === 0) return []
    const answer = await retryUntilAnswered(() => apiService.cpGetItems(false))
    if (!answer.success) return played.keptItems
    const presetItems = itemsOf(played, answer)
    return loadedItems(answer).filter(id => !presetItems.includes(id))
  }

  /**
   * Returns a function that finds the user's own item scene that the last preset has replaced. It returns an empty text
   * if there is none, or once the user has loaded another scene.
   */
  readReplacedScene(): () => string {
    const played = readPlayedPreset()
    return () => (played && isOfPreset(played, readLoadedScene()) ? played.ownScene : '')
  }

  /** Tells the user's own items and item scene from those that presets have left. */
  async readKeptScene(): Promise<KeptScene> {
    const played = readPlayedPreset()
    const answer = await retryUntilAnswered(() => apiService.cpGetItems(false))
    if (!answer.success) return nothingKept
    const isShown = played !== null && (await vtsStartedAt()) <= played.at
    const earlierItems = isShown ? itemsOf(played, answer) : []
    const keptItems = loadedItems(answer).filter(id => !earlierItems.includes(id))
    const scene = readLoadedScene()
    if (isShown && isOfPreset(played, scene)) {
      return { keptItems, earlierItems, ownScene: played.ownScene, earlierScene: scene }
    }
    const isSceneShown = answer.scenesOnStage?.some(({ name }) => name === sceneSlot.name)
    return { keptItems, earlierItems, ownScene: isSceneShown ? scene : '', earlierScene: '' }
  }

  forget(): void {
    this.#settle('')
    if (readStored(storageKey) !== null) removeStored(storageKey)
  }

  /** Asks VTube Studio at the first call. Until it has answered, returns false. */
  isFromEarlierRun(preset: string): boolean {
    if (this.#earlier === undefined) {
      this.#earlier = readPlayedPreset()
      if (this.#earlier) this.#poll.start()
    }
    return preset === this.#confirmed
  }

  /** Asks again later when VTube Studio doesn't answer, since it may be busy. */
  async #check(): Promise<void> {
    const earlier = this.#earlier
    if (!earlier) return
    const isShown = await isStillShown(earlier)
    if (isShown === null || earlier !== this.#earlier) return
    if (isShown) this.#settle(earlier.preset)
    else this.forget()
  }

  #settle(preset: string): void {
    this.#poll.stop()
    this.#earlier = null
    if (preset === this.#confirmed) return
    this.#confirmed = preset
    this.#onChange()
  }
}

function readLoadedScene(): string {
  return textOf(readStored(loadedSceneKey))
}

/** Returns true if the preset, or one before it, has loaded this item scene. */
function isOfPreset({ targets, earlierScene }: PlayedPreset, scene: string): boolean {
  return scene !== '' && (scene === earlierScene || targets.includes(scene))
}

function readPlayedPreset(): PlayedPreset | null {
  const stored = recordOf(readStored(storageKey))
  const { preset, targets, hasEffects, hasItemScene, keptItems, earlierItems, ownScene, earlierScene, at } = stored
  if (typeof preset !== 'string' || !preset || typeof at !== 'number') return null
  const texts = (list: unknown) => valuesIn(list).map(textOf)
  return {
    preset,
    targets: texts(targets),
    hasEffects: hasEffects === true,
    // Earlier versions didn't store it
    hasItemScene: hasItemScene !== false,
    keptItems: texts(keptItems),
    earlierItems: texts(earlierItems),
    ownScene: textOf(ownScene),
    earlierScene: textOf(earlierScene),
    at,
  }
}

/** Null when it can't be found out now. */
async function isStillShown(played: PlayedPreset): Promise<boolean | null> {
  const vts = await apiService.checkVtsRunning(configService.getVtsPath() ?? '')
  if (!vts.success) return null
  if (!vts.vts_running || (vts.vts_started_at ?? 0) > played.at) return false
  const [items, effects] = await Promise.all([apiService.cpGetItems(false), apiService.cpGetPPState()])
  if (!items.success || !effects.success) return null
  const hasEffects = played.hasEffects && effects.postProcessingActive && effects.activeEffectCount > 0
  return hasEffects || itemsOf(played, items).length > 0
}

type LoadedItems = Pick<ItemListResult, 'items' | 'scenesOnStage'>

/** Returns the ids of the loaded item instances that belong to the preset, or to earlier ones. */
function itemsOf(
  { targets, hasItemScene, keptItems, earlierItems }: PlayedPreset,
  loaded: LoadedItems,
): readonly string[] {
  const { items, scenesOnStage } = loaded
  const own = loadedItems({
    items: items.filter(({ fileName }) => targets.includes(fileName)),
    scenesOnStage: scenesOnStage?.filter(({ name }) => hasItemScene && name === sceneSlot.name),
  })
  const isOfPresets = (id: string) => own.includes(id) || earlierItems.includes(id)
  return loadedItems(loaded).filter(id => isOfPresets(id) && !keptItems.includes(id))
}

/** Returns the ids of all loaded item instances, also of web pages that only an item scene can load. */
function loadedItems({ items, scenesOnStage = [] }: LoadedItems): readonly string[] {
  const listed = items.flatMap(({ instances }) => instances.map(({ instanceID }) => instanceID))
  return [...listed, ...scenesOnStage.flatMap(({ instanceIDs }) => instanceIDs)]
}
