import { Generation } from '../../../../../../shared/async/generation.ts'
import { apiService, type FlatAnswer } from '../../../../services/api-service.ts'
import { reasonOf } from '../../../../services/user-language.ts'
import type { EffectStage } from '../effect-stage.ts'
import { deskOf, type EffectDesk, wishOf, withValue } from './effect-desk.ts'

export type EditorState =
  | { readonly kind: 'closed' }
  | { readonly kind: 'loading' }
  | { readonly kind: 'failed'; readonly reason: string }
  | { readonly kind: 'open'; readonly desk: EffectDesk }

/** Changes the effects value by value, on air. */
export class EffectEditor {
  state: EditorState = { kind: 'closed' }
  /** The preset whose values these are; empty for a new effect. */
  preset = ''
  readonly #stage: EffectStage
  readonly #onChange: () => void
  readonly #openings = new Generation()
  #chosen = ''

  constructor(stage: EffectStage, onChange: () => void) {
    this.#stage = stage
    this.#onChange = onChange
  }

  get isOpen(): boolean {
    return this.state.kind !== 'closed'
  }

  async open(preset: string): Promise<void> {
    this.#stage.dropPreviews()
    const opening = this.#openings.begin()
    this.preset = preset
    this.#turnTo({ kind: 'loading' })
    const answer = await apiService.cpGetPPEffectsDetail(preset)
    if (!opening.current) return
    const options = { isNew: preset === '', chosen: this.#chosen }
    this.#turnTo(
      answer.success
        ? { kind: 'open', desk: deskOf(answer, options) }
        : { kind: 'failed', reason: reasonOf(answer) || 'Unknown error' },
    )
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

  save(name: string): Promise<FlatAnswer> {
    return this.#stage.save(this.#wish(), name)
  }

  #wish() {
    return this.state.kind === 'open' ? wishOf(this.state.desk, this.preset) : null
  }

  #turnTo(state: EditorState): void {
    this.state = state
    this.#onChange()
  }
}
