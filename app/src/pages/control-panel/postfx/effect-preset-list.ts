import { delay } from '../../../../../shared/async/time-limit.ts'
import type { Answer } from '../../../../../shared/results.ts'
import type { ActiveEffects, PostProcessingState } from '../../../../bridge/control-panel.ts'
import { apiService } from '../../../services/api-service.ts'
import { i18n } from '../../../services/i18n.ts'
import { showSuccess } from '../../../utils/toast.ts'
import { ListReader } from '../cards/list-reader.ts'
import { cpUserData } from '../user-data.ts'
import type { EffectEditor } from './editor/effect-editor.ts'
import { type EffectController, warnOf } from './effect-controller.ts'
import { copyName, presetOfFile } from './preset-names.ts'

export interface PresetActivation {
  /** Seconds. */
  readonly fadeTime?: number
  /** Shows no message: the caller does. */
  readonly silent?: boolean
}

/** Milliseconds until VTube Studio notices a deleted, copied or saved preset file. */
const detectionDelayMs = { gone: 400, copied: 500, saved: 800 }

/** The list of VTube Studio's effect presets, and what the user can do with them. */
export class EffectPresetList {
  /** Names of the presets in VTube Studio's order. */
  names: readonly string[] = []
  /** False if the list must be read again. */
  hasRead = false
  readonly reader: ListReader<PostProcessingState>
  readonly #effects: EffectController
  readonly #editor: EffectEditor
  readonly #onChange: () => void

  constructor(effects: EffectController, editor: EffectEditor, onChange: () => void) {
    this.#effects = effects
    this.#editor = editor
    this.#onChange = onChange
    this.reader = new ListReader({
      request: () => this.#request(),
      onAnswer: state => this.#applyState(state),
      redraw: onChange,
    })
  }

  /** Reads presets and active effects. If the effects change meanwhile, the change counts, not the answer. */
  async #request(): Promise<Answer<PostProcessingState>> {
    const { changes } = this.#effects
    const answer = await apiService.cpGetPPState()
    return answer.success && changes !== this.#effects.changes ? { ...answer, ...this.#effects.shown } : answer
  }

  #applyState({ presets, activePreset, activeEffectCount }: PostProcessingState): void {
    this.names = presets
    this.hasRead = true
    this.#effects.show({ activePreset, activeEffectCount })
  }

  /**
   * Reads the active effects again, since the user can change them in VTube Studio, too. After a failure the last state
   * stays.
   */
  async follow(): Promise<void> {
    const isOurs = () => this.#editor.isOpen || this.#effects.isChanging
    if (!this.hasRead || isOurs()) return
    const answer = await this.#request()
    if (answer.success && !isOurs()) this.#applyState(answer)
  }

  async toggle(preset: string): Promise<void> {
    const { shown, awaitedPreset, isChanging } = this.#effects
    if (preset === awaitedPreset) return
    const isShown = preset === shown.activePreset && !isChanging
    const answer = isShown ? await this.#effects.clear(0.5) : await this.#effects.activate(preset, 0.5)
    this.#showResult(answer, isShown ? 'cp.ppDeactivated' : 'cp.ppActivated')
    if (answer?.success) this.#followInEditor()
  }

  /** Activates a preset. Undefined if another request has replaced this one. */
  async activate(
    preset: string,
    { fadeTime, silent = false }: PresetActivation,
  ): Promise<Answer<ActiveEffects> | undefined> {
    if (!preset) return undefined
    const answer = await this.#effects.activate(preset, Number.isFinite(fadeTime) ? Number(fadeTime) : 0.2)
    if (!silent) this.#showResult(answer, 'cp.ppActivated')
    if (answer?.success) this.#followInEditor()
    return answer
  }

  async clearAll(): Promise<void> {
    this.#showResult(await this.#effects.clear(0.5), 'cp.ppAllDeactivated')
  }

  /** Deletes a preset. Folders keep its name, in case it is created again. */
  async remove(preset: string): Promise<void> {
    const isGone = await this.#effects.runExclusive(async () => {
      const answer = await apiService.cpDeletePPPreset(preset)
      this.#showResult(answer, 'cp.ppPresetDeleted')
      if (answer.success && preset === this.#effects.shown.activePreset) await this.#effects.clear(0.3)
      return answer.success
    })
    if (!isGone) return
    if (preset === this.#editor.preset) this.#editor.close()
    cpUserData.removeItem('postfx', preset)
    this.#drop(preset)
    await delay(detectionDelayMs.gone)
    await this.reader.read({ force: true, silent: true })
    this.#drop(preset)
  }

  /** Removes a preset from the list, since VTube Studio may still list it for a while. */
  #drop(preset: string): void {
    this.names = this.names.filter(name => name !== preset)
    this.#onChange()
  }

  /** Copies a preset, and opens the editor with the copy. */
  async copy(preset: string): Promise<void> {
    const wanted = copyName(preset, this.names)
    const copy = await this.#effects.runExclusive(async () => {
      const answer = await apiService.cpCopyPPPreset(preset, wanted)
      this.#showResult(answer, 'cp.ppPresetCopied')
      return answer.success ? presetOfFile(answer.fileName) || wanted : null
    })
    if (!copy) return
    await this.readNew(detectionDelayMs.copied)
    if (!this.names.includes(copy)) this.names = [...this.names, copy]
    await this.edit(copy)
  }

  async edit(preset: string): Promise<void> {
    const kept = await this.#editor.rememberEffects()
    if (!kept.success) return warnOf(kept)
    const answer = await this.#effects.runExclusive(() => this.#effects.activate(preset, 0))
    if (answer?.success) await this.#editor.open(preset)
    else if (answer) warnOf(answer)
  }

  /** Saves the editor's values as a preset. True if VTube Studio has saved it. */
  async save(preset: string): Promise<boolean> {
    const answer = await this.#effects.runExclusive(() => this.#editor.save(preset))
    this.#showResult(answer, 'cp.ppPresetSaved')
    return answer?.success === true
  }

  /** Returns the names in use, with those that the user has saved in VTube Studio since the list was read. */
  async namesInUse(): Promise<readonly string[]> {
    const answer = await apiService.cpGetPPState()
    return answer.success ? answer.presets : this.names
  }

  async readNew(milliseconds = detectionDelayMs.saved): Promise<void> {
    await delay(milliseconds)
    await this.reader.read({ force: true, silent: true })
  }

  #followInEditor(): void {
    const { activePreset } = this.#effects.shown
    if (this.#editor.isOpen && activePreset) void this.#editor.follow(activePreset)
  }

  #showResult(answer: Answer | undefined, done: string): void {
    if (answer?.success) showSuccess(i18n.t(done), 'stage')
    else if (answer) warnOf(answer)
  }
}
