import { Generation } from '../../../../../../shared/async/generation.ts'
import { type Answer, isConnectionLost } from '../../../../../../shared/results.ts'
import { apiService } from '../../../../services/api-service.ts'
import { i18n } from '../../../../services/i18n.ts'
import { reasonOf } from '../../../../services/user-language.ts'
import type { EffectController, EffectValues } from '../effect-controller.ts'
import { type EffectDraft, newDraft, valuesToSend, withValue } from './effect-draft.ts'

export type EditorState =
  | { readonly kind: 'closed' }
  | { readonly kind: 'loading' }
  | { readonly kind: 'failed'; readonly reason: string }
  | { readonly kind: 'open'; readonly draft: EffectDraft }

/** The effects before the editor was opened: a preset, values without a preset, or none. */
interface PreviousEffects {
  readonly preset: string
  readonly values: EffectValues | null
}

const nothing: PreviousEffects = { preset: '', values: null }

/** Edits single values of the effects, which viewers see at once. */
export class EffectEditor {
  state: EditorState = { kind: 'closed' }
  /** The edited preset. Empty for a new one. */
  preset = ''
  readonly #effects: EffectController
  readonly #onChange: () => void
  readonly #openings = new Generation()
  #selected = ''
  #previous = nothing
  #clearCount = 0
  /** The saved values, or those before the first change. */
  #savedValues: ReadonlyMap<string, string> | null = null

  constructor(effects: EffectController, onChange: () => void) {
    this.#effects = effects
    this.#onChange = onChange
  }

  get isOpen(): boolean {
    return this.state.kind !== 'closed'
  }

  get hasUnsaved(): boolean {
    return this.state.kind === 'open' && this.state.draft.values !== this.#savedValues
  }

  /**
   * Remembers the current effects, so that `leave` can restore them. If this fails, don't open the editor: leaving it
   * would turn off effects that it doesn't know.
   */
  async rememberEffects(): Promise<Answer> {
    if (this.isOpen) return { success: true }
    const { isKnown, shown } = this.#effects
    const { activePreset: preset, activeEffectCount } = shown
    this.#restoreLater(preset)
    if (preset || (isKnown && activeEffectCount === 0)) return { success: true }
    const answer = await apiService.cpGetPPEffectsDetail('')
    if (answer.success)
      this.#previous = { preset, values: valuesToSend(newDraft(answer, { isNew: false, selected: '' }), '') }
    return answer
  }

  /** Opens the editor with a preset that the user has activated meanwhile. `leave` then keeps this preset. */
  follow(preset: string): Promise<void> {
    this.#restoreLater(preset)
    return this.open(preset)
  }

  #restoreLater(preset: string): void {
    this.#previous = { preset, values: null }
    this.#clearCount = this.#effects.clearCount
  }

  async open(preset: string): Promise<void> {
    this.#effects.dropPreviews()
    const opening = this.#openings.begin()
    this.preset = preset
    this.#setState({ kind: 'loading' })
    const answer = await apiService.cpGetPPEffectsDetail(preset)
    if (!opening.current) return
    if (!answer.success)
      return this.#setState({ kind: 'failed', reason: reasonOf(answer) || i18n.t('models.unknownError') })
    const draft = newDraft(answer, { isNew: preset === '', selected: this.#selected })
    this.#savedValues = draft.values
    this.#setState({ kind: 'open', draft })
  }

  /** Closes the editor and restores the effects from before, unless the user has turned all effects off since. */
  async leave(): Promise<Answer | undefined> {
    const { preset, values } = this.#effects.clearCount === this.#clearCount ? this.#previous : nothing
    const isThere = preset !== '' && preset === this.#effects.shown.activePreset && !this.hasUnsaved
    this.close()
    if (values) this.#effects.previewSoon(0, () => values)
    if (isThere || values) return undefined
    const answer = preset ? await this.#effects.activate(preset, 0.5) : undefined
    const isGone = answer?.success === false && !isConnectionLost(answer)
    return preset && !isGone ? answer : this.#effects.clear(0.5)
  }

  close(): void {
    this.#effects.dropPreviews()
    this.#openings.cancel()
    this.preset = ''
    this.#setState({ kind: 'closed' })
  }

  choose(effect: string): void {
    this.#selected = effect
    if (this.state.kind === 'open') this.#setState({ kind: 'open', draft: { ...this.state.draft, selected: effect } })
  }

  /** Changes a value. The newest values are sent to VTube Studio after `milliseconds`. */
  change(configID: string, value: string, milliseconds = 120): void {
    if (this.state.kind !== 'open') return
    this.#setState({ kind: 'open', draft: withValue(this.state.draft, configID, value) })
    this.#effects.previewSoon(milliseconds, () => this.#valuesToSend())
  }

  valueOf(configID: string): string {
    return this.state.kind === 'open' ? (this.state.draft.values.get(configID) ?? '') : ''
  }

  async save(name: string): Promise<Answer> {
    const values = this.state.kind === 'open' ? this.state.draft.values : null
    const answer = await this.#effects.save(this.#valuesToSend(), name)
    if (answer.success) {
      this.#savedValues = values
      this.#restoreLater(name)
    }
    return answer
  }

  #valuesToSend() {
    return this.state.kind === 'open' ? valuesToSend(this.state.draft, this.preset) : null
  }

  #setState(state: EditorState): void {
    this.state = state
    this.#onChange()
  }
}
