import { Generation } from '../../../../../../shared/async/generation.ts'
import type { Answer } from '../../../../../../shared/results.ts'
import { apiService } from '../../../../services/api-service.ts'
import { reasonOf } from '../../../../services/user-language.ts'
import type { EffectStage, EffectWish } from '../effect-stage.ts'
import { deskOf, type EffectDesk, wishOf, withValue } from './effect-desk.ts'

export type EditorState =
  | { readonly kind: 'closed' }
  | { readonly kind: 'loading' }
  | { readonly kind: 'failed'; readonly reason: string }
  | { readonly kind: 'open'; readonly desk: EffectDesk }

/** What viewers saw before: a preset, values without one, or neither. */
interface Picture {
  readonly preset: string
  readonly values: EffectWish | null
}

const nothing: Picture = { preset: '', values: null }

/** Changes the effects value by value, on air. */
export class EffectEditor {
  state: EditorState = { kind: 'closed' }
  /** The preset whose values these are; empty for a new effect. */
  preset = ''
  readonly #stage: EffectStage
  readonly #onChange: () => void
  readonly #openings = new Generation()
  #chosen = ''
  #before = nothing
  #timesCleared = 0
  /** The values that a preset has, or that nobody has changed. */
  #safe: ReadonlyMap<string, string> | null = null

  constructor(stage: EffectStage, onChange: () => void) {
    this.#stage = stage
    this.#onChange = onChange
  }

  get isOpen(): boolean {
    return this.state.kind !== 'closed'
  }

  get hasUnsaved(): boolean {
    return this.state.kind === 'open' && this.state.desk.values !== this.#safe
  }

  /** Before anything changes for the editor: `leave` comes back to it. */
  async keepPicture(): Promise<void> {
    if (this.isOpen) return
    const { activePreset: preset, activeEffectCount } = this.#stage.shown
    this.#stayWith(preset)
    if (preset || activeEffectCount === 0) return
    const answer = await apiService.cpGetPPEffectsDetail('')
    if (answer.success) this.#before = { preset, values: wishOf(deskOf(answer, { isNew: false, chosen: '' }), '') }
  }

  /** The user has chosen another picture meanwhile, which is to stay. */
  follow(preset: string): Promise<void> {
    this.#stayWith(preset)
    return this.open(preset)
  }

  #stayWith(preset: string): void {
    this.#before = { preset, values: null }
    this.#timesCleared = this.#stage.timesCleared
  }

  async open(preset: string): Promise<void> {
    this.#stage.dropPreviews()
    const opening = this.#openings.begin()
    this.preset = preset
    this.#turnTo({ kind: 'loading' })
    const answer = await apiService.cpGetPPEffectsDetail(preset)
    if (!opening.current) return
    if (!answer.success) return this.#turnTo({ kind: 'failed', reason: reasonOf(answer) || 'Unknown error' })
    const desk = deskOf(answer, { isNew: preset === '', chosen: this.#chosen })
    this.#safe = desk.values
    this.#turnTo({ kind: 'open', desk })
  }

  /** Viewers see again what they saw before, unless the user has turned all off since. */
  async leave(): Promise<Answer | undefined> {
    const { preset, values } = this.#stage.timesCleared === this.#timesCleared ? this.#before : nothing
    const isThere = preset !== '' && preset === this.#stage.shown.activePreset && !this.hasUnsaved
    this.close()
    if (values) this.#stage.previewSoon(0, () => values)
    if (isThere || values) return undefined
    const answer = preset ? await this.#stage.bring(preset, 0.5) : undefined
    // It may have been deleted
    return preset && answer?.success !== false ? answer : this.#stage.clear(0.5)
  }

  close(): void {
    this.#stage.dropPreviews()
    this.#openings.cancel()
    this.preset = ''
    this.#turnTo({ kind: 'closed' })
  }

  /** Shows the settings of another effect. */
  choose(effect: string): void {
    this.#chosen = effect
    if (this.state.kind === 'open') this.#turnTo({ kind: 'open', desk: { ...this.state.desk, chosen: effect } })
  }

  /** VTube Studio gets the value after that many milliseconds, or the newest one by then. */
  change(configID: string, value: string, milliseconds = 120): void {
    if (this.state.kind !== 'open') return
    this.#turnTo({ kind: 'open', desk: withValue(this.state.desk, configID, value) })
    this.#stage.previewSoon(milliseconds, () => this.#wish())
  }

  valueOf(configID: string): string {
    return this.state.kind === 'open' ? (this.state.desk.values.get(configID) ?? '') : ''
  }

  async save(name: string): Promise<Answer> {
    const values = this.state.kind === 'open' ? this.state.desk.values : null
    const answer = await this.#stage.save(this.#wish(), name)
    if (answer.success) {
      this.#safe = values
      this.#stayWith(name)
    }
    return answer
  }

  #wish() {
    return this.state.kind === 'open' ? wishOf(this.state.desk, this.preset) : null
  }

  #turnTo(state: EditorState): void {
    this.state = state
    this.#onChange()
  }
}
