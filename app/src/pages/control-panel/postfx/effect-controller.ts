import { ExclusiveGate } from '../../../../../shared/async/exclusive-gate.ts'
import { Generation } from '../../../../../shared/async/generation.ts'
import { LatestWins } from '../../../../../shared/async/latest-wins.ts'
import type { Answer } from '../../../../../shared/results.ts'
import type { ActiveEffects } from '../../../../bridge/control-panel.ts'
import { apiService } from '../../../services/api-service.ts'
import { i18n } from '../../../services/i18n.ts'
import { retryUntilAnswered } from '../../../services/late-answer.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { showWarning } from '../../../utils/toast.ts'

/** Effect values to send to VTube Studio. */
export interface EffectValues {
  /** JSON list of `configID` and `configValue`. */
  readonly valuesJson: string
  readonly setsOthersToDefault: boolean
  readonly usesRestricted: boolean
  /** Preset that the values belong to. VTube Studio names no preset once a value differs from it. */
  readonly preset: string
}

type EffectAnswer = Answer<ActiveEffects>

const noEffects: ActiveEffects = { activePreset: '', activeEffectCount: 0 }

/**
 * Changes the effects that viewers see, one request after the other. Requests that replace all effects don't queue up:
 * one that still waits when a newer one comes is never sent, and returns undefined.
 */
export class EffectController {
  /** The active effects as of VTube Studio's last answer. */
  shown: ActiveEffects = noEffects
  /** False until VTube Studio has answered, and after the connection is lost. */
  isKnown = false
  /** The preset that is being activated, or will be next. */
  awaitedPreset = ''
  /** Counts how often all effects were turned off. Code that restores effects checks that this hasn't changed. */
  clearCount = 0
  /** Counts all changes. A state read before the last change is out of date. */
  changes = 0
  readonly #onChange: () => void
  readonly #queue = new ExclusiveGate()
  readonly #presetRequests = new Generation()
  readonly #replacements = new LatestWins<() => Promise<EffectAnswer>, EffectAnswer | undefined>({
    run: ask => this.#replaceAll(ask),
    superseded: () => undefined,
  })
  readonly #previews = new Generation()
  #previewTimer: ReturnType<typeof setTimeout> | undefined
  #previewsFail = false
  #isBusy = false

  constructor(onChange: () => void) {
    this.#onChange = onChange
  }

  /**
   * Runs an operation on presets, such as copying or deleting. Returns undefined without running it if another one is
   * still running.
   */
  async runExclusive<Outcome>(operation: () => Promise<Outcome>): Promise<Outcome | undefined> {
    if (this.#isBusy) return undefined
    this.#isBusy = true
    try {
      return await operation()
    } finally {
      this.#isBusy = false
    }
  }

  // Presets. Fade times are in seconds

  /** Whether a request that replaces all effects is running. */
  get isChanging(): boolean {
    return !this.#replacements.idle
  }

  async activate(preset: string, fadeTime: number): Promise<EffectAnswer | undefined> {
    const presetRequest = this.#presetRequests.begin()
    if (this.isChanging) this.#setAwaited(preset)
    const answer = await this.#replacements.submit(async () => {
      // Send the request before redrawing
      const request = retryUntilAnswered(() => apiService.cpActivatePPPreset(preset, fadeTime))
      if (presetRequest.current) this.#setAwaited(preset)
      const answer = await request
      // Values changed meanwhile belong to the previous effects
      if (answer.success) this.dropPreviews()
      return answer
    })
    if (presetRequest.current) this.#setAwaited('')
    if (answer?.success) {
      const { activePreset, activeEffectCount } = answer
      this.show({ activePreset: activePreset || preset, activeEffectCount: activeEffectCount || 1 })
    }
    return answer
  }

  /** Turns all effects off, and cancels waiting requests for presets and values. */
  async clear(fadeTime: number): Promise<EffectAnswer | undefined> {
    this.#presetRequests.cancel()
    this.clearCount += 1
    if (this.awaitedPreset) this.#setAwaited('')
    const answer = await this.#replacements.submit(() =>
      retryUntilAnswered(() => apiService.cpDeactivateAllPP(fadeTime)),
    )
    if (answer?.success) this.show({ activePreset: '', activeEffectCount: answer.activeEffectCount })
    return answer
  }

  show(shown: ActiveEffects, isKnown = true): void {
    this.shown = shown
    this.isKnown = isKnown
    this.changes += 1
    this.#onChange()
  }

  /** Call this when VTube Studio stops answering: no card shows its effect as active then. */
  disconnect(): void {
    this.show(noEffects, false)
  }

  /** Replaces all effects. Waiting previews are dropped, since they would bring the previous effects back. */
  #replaceAll(ask: () => Promise<EffectAnswer>): Promise<EffectAnswer> {
    this.dropPreviews()
    return this.#queue.run(ask)
  }

  #setAwaited(preset: string): void {
    this.awaitedPreset = preset
    this.#onChange()
  }

  /**
   * Sends changed values after a delay. `readValues` is called just before sending, so VTube Studio gets the newest
   * values and never a backlog.
   */
  previewSoon(milliseconds: number, readValues: () => EffectValues | null): void {
    this.#previewTimer ??= setTimeout(() => {
      this.#previewTimer = undefined
      const preview = this.#previews.begin()
      void this.#queue.run(async () => {
        const wanted = preview.current ? readValues() : null
        const answer = wanted && (await update(wanted, 0.3))
        if (wanted && answer && preview.current) this.#handlePreview(wanted, answer)
      })
    }, milliseconds)
  }

  dropPreviews(): void {
    clearTimeout(this.#previewTimer)
    this.#previewTimer = undefined
    this.#previews.cancel()
  }

  /** Handles the answer to a preview. After an outage, only the first failure is shown. */
  #handlePreview(values: EffectValues, answer: EffectAnswer): void {
    if (answer.success) this.#showValues(values, answer)
    else if (!this.#previewsFail) warnOf(answer)
    this.#previewsFail = !answer.success
  }

  /** Saves the effects as a preset. VTube Studio saves what it shows, so the values are sent first. */
  save(values: EffectValues | null, name: string): Promise<Answer> {
    this.dropPreviews()
    return this.#queue.run(async () => {
      const answer = values && (await update(values, 0))
      if (answer?.success === false) return answer
      if (values && answer) this.#showValues(values, answer)
      const saved = await apiService.cpSavePPPreset(name)
      // The visible effects belong to the saved preset now
      if (saved.success && this.shown.activeEffectCount > 0) this.show({ ...this.shown, activePreset: name })
      return saved
    })
  }

  #showValues({ preset }: EffectValues, { activePreset, activeEffectCount }: ActiveEffects): void {
    this.show({ activePreset: activePreset || preset, activeEffectCount })
  }
}

function update(values: EffectValues, fadeTime: number): Promise<EffectAnswer> {
  return apiService.cpUpdatePPValues(values.valuesJson, fadeTime, values.setsOthersToDefault, values.usesRestricted)
}

export function warnOf(answer: object): void {
  showWarning(reasonOf(answer) || i18n.t('cp.ppFailed'))
}
