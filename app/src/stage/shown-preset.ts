import { Poll } from '../../../shared/async/poll.ts'
import { recordOf, textOf, valuesIn } from '../../../shared/records.ts'
import { sceneSlot } from '../../../shared/scene-slot.ts'
import { apiService } from '../services/api-service.ts'
import { configService } from '../services/config-service.ts'
import { readStored, removeStored, writeStored } from '../services/stored-json.ts'
import type { Show } from './show.ts'
import { targetIdOf } from './strategies.ts'

/** The live preset that was played last. */
interface PlayedPreset {
  readonly preset: string
  /** Targets of its steps, such as file names of items. */
  readonly targets: readonly string[]
  readonly hasEffects: boolean
  /** Ids of item instances from before the preset that the user wants to keep. */
  readonly keptItems: readonly string[]
  /** Milliseconds since 1970. */
  readonly at: number
}

const storageKey = 'stage_shown_preset'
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

  store({ turn, script, keptItems }: Show): void {
    this.forget()
    if (!turn.preset) return
    const targets = script.steps.map(targetIdOf).filter(Boolean)
    const hasEffects = script.steps.some(({ type }) => type === 'postfx')
    const played: PlayedPreset = { preset: turn.preset, targets, hasEffects, keptItems, at: Date.now() }
    writeStored(storageKey, played)
  }

  /** Items from before the last preset that the user wants to keep. */
  get keptItems(): readonly string[] {
    return readPlayedPreset()?.keptItems ?? []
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

function readPlayedPreset(): PlayedPreset | null {
  const { preset, targets, hasEffects, keptItems, at } = recordOf(readStored(storageKey))
  if (typeof preset !== 'string' || !preset || typeof at !== 'number') return null
  const [shown, kept] = [targets, keptItems].map(list => valuesIn(list).map(textOf))
  return { preset, targets: shown ?? [], hasEffects: hasEffects === true, keptItems: kept ?? [], at }
}

/** Null when it can't be found out now. */
async function isStillShown({ targets, hasEffects, at }: PlayedPreset): Promise<boolean | null> {
  const vts = await apiService.checkVtsRunning(configService.getVtsPath() ?? '')
  if (!vts.success) return null
  if (!vts.vts_running || (vts.vts_started_at ?? 0) > at) return false
  const [items, effects] = await Promise.all([apiService.cpGetItems(false), apiService.cpGetPPState()])
  if (!items.success || !effects.success) return null
  return (
    (hasEffects && effects.postProcessingActive && effects.activeEffectCount > 0) ||
    items.items.some(({ fileName, loadedCount }) => loadedCount > 0 && targets.includes(fileName)) ||
    (items.scenesOnStage ?? []).some(({ name }) => name === sceneSlot.name)
  )
}
