import { ExclusiveGate } from '../../../../../shared/async/exclusive-gate.ts'
import { Generation } from '../../../../../shared/async/generation.ts'
import { LatestWins } from '../../../../../shared/async/latest-wins.ts'
import type { Answer } from '../../../../../shared/results.ts'
import type { ActiveEffects } from '../../../../bridge/control-panel.ts'
import { apiService } from '../../../services/api-service.ts'
import { i18n } from '../../../services/i18n.ts'
import { untilHeard } from '../../../services/late-answer.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { showWarning } from '../../../utils/toast.ts'

/** Values for the effects, as the editor has them. */
export interface EffectWish {
  /** Text of a list of `configID` and `configValue`. */
  readonly valuesJson: string
  readonly setsOthersToDefault: boolean
  readonly usesRestricted: boolean
  /** Whose values they are. VTube Studio itself forgets the preset as soon as one of them differs. */
  readonly preset: string
}

type EffectAnswer = Answer<ActiveEffects>

/**
 * The effects that viewers see. VTube Studio is asked for one change after the other, in the user's order. Of the
 * pictures that he asks for, the newest counts: one that still waits when another comes is never sent, and answers with
 * undefined.
 */
export class EffectStage {
  /** As VTube Studio has last told. */
  shown: ActiveEffects = { activePreset: '', activeEffectCount: 0 }
  /** The preset that it is being asked for, or will be next. */
  awaitedPreset = ''
  /** Grows each time all effects are turned off: nothing from before comes back after that. */
  timesCleared = 0
  /** Grows with each change: what was read before it is out of date. */
  changes = 0
  readonly #onChange: () => void
  readonly #turns = new ExclusiveGate()
  readonly #wishes = new Generation()
  readonly #pictures = new LatestWins<() => Promise<EffectAnswer>, EffectAnswer | undefined>({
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

  /** For what is done to presets. What else is asked for meanwhile means nothing: undefined. */
  async alone<Outcome>(operation: () => Promise<Outcome>): Promise<Outcome | undefined> {
    if (this.#isBusy) return undefined
    this.#isBusy = true
    try {
      return await operation()
    } finally {
      this.#isBusy = false
    }
  }

  // Presets. Times to fade are in seconds

  /** Another picture is on its way. */
  get isChanging(): boolean {
    return !this.#pictures.idle
  }

  async bring(preset: string, fadeTime: number): Promise<EffectAnswer | undefined> {
    const wish = this.#wishes.begin()
    if (this.isChanging) this.#await(preset)
    const answer = await this.#pictures.submit(async () => {
      // On its way before anything is drawn
      const asked = untilHeard(() => apiService.cpActivatePPPreset(preset, fadeTime))
      if (wish.current) this.#await(preset)
      const answer = await asked
      // What was moved meanwhile belongs to the picture before
      if (answer.success) this.dropPreviews()
      return answer
    })
    if (wish.current) this.#await('')
    if (answer?.success) {
      const { activePreset, activeEffectCount } = answer
      this.show({ activePreset: activePreset || preset, activeEffectCount: activeEffectCount || 1 })
    }
    return answer
  }

  /** Nothing changes the picture any more, neither presets nor single values. */
  async clear(fadeTime: number): Promise<EffectAnswer | undefined> {
    this.#wishes.cancel()
    this.timesCleared += 1
    if (this.awaitedPreset) this.#await('')
    const answer = await this.#pictures.submit(() => untilHeard(() => apiService.cpDeactivateAllPP(fadeTime)))
    if (answer?.success) this.show({ activePreset: '', activeEffectCount: answer.activeEffectCount })
    return answer
  }

  show(shown: ActiveEffects): void {
    this.shown = shown
    this.changes += 1
    this.#onChange()
  }

  /** A preview that came after it would bring the former picture back. */
  #replaceAll(ask: () => Promise<EffectAnswer>): Promise<EffectAnswer> {
    this.dropPreviews()
    return this.#turns.run(ask)
  }

  #await(preset: string): void {
    this.awaitedPreset = preset
    this.#onChange()
  }

  // Single values

  /** The wish is read when its turn comes, so that VTube Studio always gets the newest and never a backlog. */
  previewSoon(milliseconds: number, wish: () => EffectWish | null): void {
    this.#previewTimer ??= setTimeout(() => {
      this.#previewTimer = undefined
      const preview = this.#previews.begin()
      void this.#turns.run(async () => {
        const wanted = preview.current ? wish() : null
        const answer = wanted && (await update(wanted, 0.3))
        if (wanted && answer && preview.current) this.#takePreview(wanted, answer)
      })
    }, milliseconds)
  }

  dropPreviews(): void {
    clearTimeout(this.#previewTimer)
    this.#previewTimer = undefined
    this.#previews.cancel()
  }

  /** The user moves many things in a row, and one word about an outage is enough. */
  #takePreview(wish: EffectWish, answer: EffectAnswer): void {
    if (answer.success) this.#showValues(wish, answer)
    else if (!this.#previewsFail) warnOf(answer)
    this.#previewsFail = !answer.success
  }

  /** VTube Studio keeps what it shows, so the values must have arrived there first. */
  save(wish: EffectWish | null, name: string): Promise<Answer> {
    this.dropPreviews()
    return this.#turns.run(async () => {
      const answer = wish && (await update(wish, 0))
      if (answer?.success === false) return answer
      if (wish && answer) this.#showValues(wish, answer)
      const saved = await apiService.cpSavePPPreset(name)
      // What viewers see has this name now
      if (saved.success && this.shown.activeEffectCount > 0) this.show({ ...this.shown, activePreset: name })
      return saved
    })
  }

  #showValues({ preset }: EffectWish, { activePreset, activeEffectCount }: ActiveEffects): void {
    this.show({ activePreset: activePreset || preset, activeEffectCount })
  }
}

function update(wish: EffectWish, fadeTime: number): Promise<EffectAnswer> {
  return apiService.cpUpdatePPValues(wish.valuesJson, fadeTime, wish.setsOthersToDefault, wish.usesRestricted)
}

export function warnOf(answer: object): void {
  showWarning(reasonOf(answer) || i18n.t('cp.ppFailed'))
}
