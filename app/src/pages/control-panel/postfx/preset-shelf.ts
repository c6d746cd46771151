import { delay } from '../../../../../shared/async/time-limit.ts'
import type { Answer } from '../../../../../shared/results.ts'
import type { ActiveEffects, PostProcessingState } from '../../../../bridge/control-panel.ts'
import { apiService } from '../../../services/api-service.ts'
import { i18n } from '../../../services/i18n.ts'
import { showSuccess } from '../../../utils/toast.ts'
import { ListReader } from '../cards/list-reader.ts'
import { cpUserData } from '../user-data.ts'
import type { EffectEditor } from './editor/effect-editor.ts'
import { type EffectStage, warnOf } from './effect-stage.ts'
import { copyName, presetOfFile } from './preset-names.ts'

export interface PresetActivation {
  /** Seconds. */
  readonly fadeTime?: number
  /** The caller tells the user himself. */
  readonly silent?: boolean
}

/** Until VTube Studio notices a file that is new or gone, in milliseconds. */
const noticeMs = { gone: 400, copied: 500, saved: 800 }

/** The presets that VTube Studio has for the picture, and what the user does with them. */
export class PresetShelf {
  /** In VTube Studio's order. */
  names: readonly string[] = []
  /** False where VTube Studio may have others by now. */
  hasRead = false
  readonly reader: ListReader<PostProcessingState>
  readonly #stage: EffectStage
  readonly #editor: EffectEditor
  readonly #onChange: () => void

  constructor(stage: EffectStage, editor: EffectEditor, onChange: () => void) {
    this.#stage = stage
    this.#editor = editor
    this.#onChange = onChange
    this.reader = new ListReader({ ask: () => this.#ask(), take: state => this.#take(state), redraw: onChange })
  }

  /** What changes while the question is on its way is newer than its answer. */
  async #ask(): Promise<Answer<PostProcessingState>> {
    const { changes } = this.#stage
    const answer = await apiService.cpGetPPState()
    return answer.success && changes !== this.#stage.changes ? { ...answer, ...this.#stage.shown } : answer
  }

  #take({ presets, activePreset, activeEffectCount }: PostProcessingState): void {
    this.names = presets
    this.hasRead = true
    this.#stage.show({ activePreset, activeEffectCount })
  }

  /** The user can change the picture in VTube Studio, too. Without an answer the last one stands. */
  async follow(): Promise<void> {
    const isOurs = () => this.#editor.isOpen || this.#stage.isChanging
    if (!this.hasRead || isOurs()) return
    const answer = await this.#ask()
    if (answer.success && !isOurs()) this.#take(answer)
  }

  async toggle(preset: string): Promise<void> {
    const { shown, awaitedPreset, isChanging } = this.#stage
    if (preset === awaitedPreset) return
    const isShown = preset === shown.activePreset && !isChanging
    const answer = isShown ? await this.#stage.clear(0.5) : await this.#stage.bring(preset, 0.5)
    this.#tell(answer, isShown ? 'cp.ppDeactivated' : 'cp.ppActivated')
    if (answer?.success) this.#followInEditor()
  }

  /** For workflows and key bindings. Undefined when the user has asked for something else since. */
  async activate(
    preset: string,
    { fadeTime, silent = false }: PresetActivation,
  ): Promise<Answer<ActiveEffects> | undefined> {
    if (!preset) return undefined
    const answer = await this.#stage.bring(preset, Number.isFinite(fadeTime) ? Number(fadeTime) : 0.2)
    if (!silent) this.#tell(answer, 'cp.ppActivated')
    if (answer?.success) this.#followInEditor()
    return answer
  }

  async clearAll(): Promise<void> {
    this.#tell(await this.#stage.clear(0.5), 'cp.ppAllDeactivated')
  }

  /** Folders keep its name, should it come back. */
  async remove(preset: string): Promise<void> {
    const isGone = await this.#stage.alone(async () => {
      const answer = await apiService.cpDeletePPPreset(preset)
      this.#tell(answer, 'cp.ppPresetDeleted')
      if (answer.success && preset === this.#stage.shown.activePreset) await this.#stage.clear(0.3)
      return answer.success
    })
    if (!isGone) return
    if (preset === this.#editor.preset) this.#editor.close()
    cpUserData.removeItem('postfx', preset)
    this.#drop(preset)
    await delay(noticeMs.gone)
    await this.reader.read({ force: true, silent: true })
    this.#drop(preset)
  }

  /** VTube Studio may go on listing what is gone. */
  #drop(preset: string): void {
    this.names = this.names.filter(name => name !== preset)
    this.#onChange()
  }

  /** The copy is there to be changed, so the editor opens on it. */
  async copy(preset: string): Promise<void> {
    const wanted = copyName(preset, this.names)
    const copy = await this.#stage.alone(async () => {
      const answer = await apiService.cpCopyPPPreset(preset, wanted)
      this.#tell(answer, 'cp.ppPresetCopied')
      return answer.success ? presetOfFile(answer.fileName) || wanted : null
    })
    if (!copy) return
    await this.readNew(noticeMs.copied)
    if (!this.names.includes(copy)) this.names = [...this.names, copy]
    await this.edit(copy)
  }

  async edit(preset: string): Promise<void> {
    await this.#editor.keepPicture()
    const answer = await this.#stage.alone(() => this.#stage.bring(preset, 0))
    if (answer?.success) await this.#editor.open(preset)
    else if (answer) warnOf(answer)
  }

  /** Stores what the editor holds. True when VTube Studio has it. */
  async save(preset: string): Promise<boolean> {
    const answer = await this.#stage.alone(() => this.#editor.save(preset))
    this.#tell(answer, 'cp.ppPresetSaved')
    return answer?.success === true
  }

  async readNew(milliseconds = noticeMs.saved): Promise<void> {
    await delay(milliseconds)
    await this.reader.read({ force: true, silent: true })
  }

  #followInEditor(): void {
    const { activePreset } = this.#stage.shown
    if (this.#editor.isOpen && activePreset) void this.#editor.follow(activePreset)
  }

  #tell(answer: Answer | undefined, done: string): void {
    if (answer?.success) showSuccess(i18n.t(done), 'stage')
    else if (answer) warnOf(answer)
  }
}
