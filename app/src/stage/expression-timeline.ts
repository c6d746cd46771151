import type { HotkeyRecord, Panel } from '../pages/control-panel/panel.ts'
import type { PlayableStep } from '../pages/control-panel/workflow/workflow-records.ts'
import { strategyFor, targetIdOf } from './strategies.ts'

/** How a step changes the expressions that stay on. Expressions are named by their files. */
type ExpressionChange =
  /**
   * Turns all files on, or all off if they are on. Without `canBeOff`, always turns them on. With `clears`, first turns
   * all others off.
   */
  | { readonly kind: 'switch'; readonly files: readonly string[]; readonly canBeOff: boolean; readonly clears: boolean }
  /** Turns all expressions off. */
  | { readonly kind: 'clear' }
  /** Leaves these files on, unless others were on before the move. */
  | { readonly kind: 'camera'; readonly files: readonly string[] }

/**
 * Tells which expressions are on at each moment of a timeline. This depends only on the steps, so that a show does the
 * same each time: no expression is on at the beginning, and each step counts, whether it was played, skipped or refused.
 */
export class ExpressionTimeline {
  readonly #panel: Panel
  readonly #hotkeys: ReadonlyMap<string, HotkeyRecord>
  readonly #on = new Set<string>()
  /** Files of all expressions that the applied steps have turned on. */
  readonly used = new Set<string>()

  constructor(panel: Panel) {
    this.#panel = panel
    this.#hotkeys = new Map(panel.hotkeys.map(hotkey => [hotkey.hotkeyID, hotkey]))
  }

  /**
   * Applies the next step. Returns whether it turns its expressions on or off; null if it does neither. `briefly`: they
   * come on and end by themselves.
   */
  apply(step: PlayableStep): 'on' | 'off' | 'briefly' | null {
    const change = this.#changeOf(step)
    if (change?.kind === 'clear') this.#on.clear()
    if (change?.kind === 'camera' && this.#on.size === 0) this.#add(change.files)
    if (change?.kind !== 'switch') return null
    if (change.clears) this.#on.clear()
    if (!change.canBeOff || !this.areOn(change.files)) {
      this.#add(change.files)
      return change.files.length > 0 ? 'on' : 'briefly'
    }
    for (const file of change.files) this.#on.delete(file)
    return 'off'
  }

  areOn(files: readonly string[]): boolean {
    return files.every(file => this.#on.has(file))
  }

  #add(files: readonly string[]): void {
    for (const file of files) {
      this.#on.add(file)
      this.used.add(file)
    }
  }

  /** Null for steps that change no expressions of the loaded model, such as those of another model. */
  #changeOf(step: PlayableStep): ExpressionChange | null {
    const { moduleId } = step
    if (moduleId === 'cameras') return this.#cameraChange(step)
    if (moduleId === 'models')
      return strategyFor(this.#panel, step)?.action === 'switchModel' ? { kind: 'clear' } : null
    return moduleId === 'expressions' ? hotkeyChange(this.#hotkeysOf(step)) : null
  }

  /** Returns the hotkeys of a step. Empty while another model is loaded, and for a folder whose clicks only open it. */
  #hotkeysOf(step: PlayableStep): readonly HotkeyRecord[] {
    const id = targetIdOf(step)
    if (step.type === 'expressionFolder') return this.#panel.getTab('expressions')?.runnableHotkeysOf(id) ?? []
    const hotkey = this.#hotkeys.get(id)
    return hotkey ? [hotkey] : []
  }

  /**
   * A folder plays its cameras one after the other, and the expressions of the first one stay on. A camera that takes no
   * time turns none on.
   */
  #cameraChange(step: PlayableStep): ExpressionChange {
    const store = this.#panel.getTab('cameras')?._store
    const id = targetIdOf(step)
    const ids = step.type === 'cameraFolder' ? (store?.getMembers(id) ?? []) : [id]
    const cameras = ids.flatMap(each => store?.getCamera(each) ?? []).filter(({ timeInSeconds }) => timeInSeconds > 0)
    const canStay = (file: string) => this.#panel.hotkeys.some(hotkey => hotkey.file === file && hotkey.staysOn)
    const first = cameras.find(({ expressionIds }) => expressionIds.some(canStay))
    return { kind: 'camera', files: first?.expressionIds.filter(canStay) ?? [] }
  }
}

/** Of the hotkeys of a folder, those before a "remove all" have no lasting effect. */
function hotkeyChange(hotkeys: readonly HotkeyRecord[]): ExpressionChange | null {
  const clearIndex = hotkeys.findLastIndex(({ type }) => type === 'RemoveAllExpressions')
  const clears = clearIndex >= 0
  const lasting = hotkeys.slice(clearIndex + 1)
  // Animations and other hotkeys have no state
  if (!lasting.some(({ type }) => type === 'ToggleExpression')) return clears ? { kind: 'clear' } : null
  const files = lasting.flatMap(({ staysOn, file }) => (staysOn ? file : []))
  return { kind: 'switch', files, canBeOff: files.length === hotkeys.length, clears }
}
