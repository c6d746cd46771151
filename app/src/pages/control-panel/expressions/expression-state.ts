import { Poll } from '../../../../../shared/async/poll.ts'
import { type Answer, isConnectionLost, type Result } from '../../../../../shared/results.ts'
import type { DeactivatedExpressions } from '../../../../bridge/control-panel.ts'
import { apiService } from '../../../services/api-service.ts'
import { i18n } from '../../../services/i18n.ts'
import { findLateResult, isVtsClosed, retryUntilAnswered } from '../../../services/late-answer.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { showError, showNoChange, showSuccess, showWarning } from '../../../utils/toast.ts'
import type { HotkeyRecord, Panel } from '../panel.ts'

/** Keeps `active` of the hotkeys in sync with VTube Studio. After a click it changes before VTube Studio answers. */
export class ExpressionState {
  readonly #panel: Panel
  readonly #draw: () => void
  /**
   * Counts how often all expressions were turned off. Code that turns on several expressions stops when this changes.
   */
  clearCount = 0
  #poll: Poll | undefined
  #redrawTimer: ReturnType<typeof setTimeout> | undefined
  /**
   * Numbers of changes begun and ended. A state that was read during a change may be older than the click, and is
   * ignored.
   */
  #changesBegun = 0
  #changesEnded = 0
  /** False when the last request for the state of the expressions has failed. */
  #isKnown = true

  constructor(panel: Panel, draw: () => void) {
    this.#panel = panel
    this.#draw = draw
  }

  async trigger(hotkeyID: string): Promise<void> {
    const answer = await this.#toggle(hotkeyID, this.#draw)
    if (!answer.success) showError(reasonOf(answer) || i18n.t('cp.expressions.triggerFailed'))
  }

  /**
   * Toggles an expression for a workflow. Shows no message, and redraws the cards at most every 500 ms, since workflows
   * may press many hotkeys in a row.
   */
  toggle(hotkeyID: string): Promise<Result> {
    return this.#toggle(hotkeyID, () => {
      this.#redrawTimer ??= setTimeout(() => {
        this.#redrawTimer = undefined
        this.#draw()
      }, 500)
    })
  }

  async #toggle(hotkeyID: string, draw: () => void): Promise<Result> {
    // Send the request before redrawing
    const asked = apiService.cpTriggerHotkey(hotkeyID)
    const hotkey = this.#panel.hotkeys.find(candidate => candidate.hotkeyID === hotkeyID)
    if (hotkey) this.#toggleActive(hotkey, draw)
    if (hotkey?.type === 'RemoveAllExpressions') this.#noteOff(draw)
    const answer = await this.#trackChange(asked.then(answer => (hotkey ? confirmLostAnswer(answer, hotkey) : answer)))
    // A list that has been read again since the click already shows the true state
    if (!answer.success && hotkey && this.#panel.hotkeys.includes(hotkey)) this.#toggleActive(hotkey, draw)
    return answer
  }

  async turnAllOff(): Promise<void> {
    const answer = await this.deactivateAll()
    const { deactivated = 0, failed = [] } = answer
    if (answer.success && failed.length === 0) {
      if (deactivated > 0) showSuccess(i18n.t('cp.deactivateAllDone', { count: deactivated }), 'stage')
      else showNoChange(i18n.t('cp.deactivateAllNone'), 'stage')
    } else if (failed.length > 0) {
      console.warn('[CP:Expr] still on:', failed)
      showWarning(i18n.t('cp.deactivateAllPartly', { count: deactivated, failed: failed.length }))
    } else showError(reasonOf(answer) || i18n.t('cp.deactivateAllFailed'))
  }

  /** Turns all expressions off, and stops folders that are turning some on. Shows no message. */
  async deactivateAll(): Promise<Answer<DeactivatedExpressions>> {
    this.clearCount += 1
    const before = new Set(this.#panel.hotkeys.flatMap(({ active, file }) => (active ? file : []))).size
    const answer = await this.#trackChange(
      retryUntilAnswered(async isAgain => {
        const answer = await apiService.cpDeactivateAllExpressions()
        return answer.success && isAgain ? { ...answer, deactivated: Math.max(before, answer.deactivated) } : answer
      }),
    )
    const { success, failed = [] } = answer
    // A failure without this list doesn't say which expressions are off
    if (success || failed.length > 0) this.#noteOff(this.#draw, failed)
    return answer
  }

  /** Marks all expressions as off, except those whose files are in `stillOn`. */
  #noteOff(draw: () => void, stillOn: readonly string[] = []): void {
    for (const hotkey of this.#panel.hotkeys) hotkey.active &&= stillOn.includes(hotkey.file)
    draw()
  }

  /** Starts reading the state regularly. Call this again after the interval in the settings has changed. */
  startPolling(): void {
    this.stopPolling()
    const seconds = this.#panel.settings.pollInterval || 1
    console.log(`[CP:Expr] looking at the expressions every ${seconds} s`)
    this.#poll = new Poll(seconds * 1000, () => this.#refreshIfWatched())
    this.#poll.start()
  }

  stopPolling(): void {
    this.#poll?.stop()
  }

  /**
   * Updates `active`, also between two polls, since the user may just have pressed a hotkey. False if VTube Studio
   * doesn't say which expressions are on: `active` can't be relied on then.
   */
  async catchUp(): Promise<boolean> {
    await this.#read()
    return this.#isKnown
  }

  async #refreshIfWatched(): Promise<void> {
    if (this.#isWatched) await this.#read()
  }

  async #read(): Promise<void> {
    const begun = this.#changesBegun
    if (begun !== this.#changesEnded) return
    const answer = await apiService.cpGetExpressionState()
    this.#isKnown = answer.success
    if (!answer.success || begun !== this.#changesBegun) return
    const changed = this.#panel.hotkeys.filter(({ file, active }) => active !== isOn(answer.expressionStates, file))
    for (const hotkey of changed) hotkey.active = !hotkey.active
    if (changed.length > 0) this.#draw()
  }

  get #isWatched(): boolean {
    const { currentTab } = this.#panel
    return this.#panel.isActive() && (currentTab === 'expressions' || currentTab === 'workflow') && !document.hidden
  }

  /**
   * Changes `active` of all hotkeys for the same expression: a folder that contains several would otherwise turn it on
   * and off again. Ignores animations and other hotkeys, which have no lasting state.
   */
  #toggleActive(hotkey: HotkeyRecord, draw: () => void): void {
    if (hotkey.type !== 'ToggleExpression') return
    hotkey.active = !hotkey.active
    for (const other of this.#panel.hotkeys) {
      if (other.type === hotkey.type && other.file === hotkey.file) other.active = hotkey.active
    }
    draw()
  }

  async #trackChange<Answer>(change: Promise<Answer>): Promise<Answer> {
    this.#changesBegun += 1
    const answer = await change
    this.#changesEnded += 1
    return answer
  }
}

/** Number of answers after which a hotkey counts as lost. VTube Studio executes hotkeys soon after it answers again. */
const maxLateAnswers = 3

/**
 * Checks a hotkey whose answer was lost. An expression must have the state of the last click; an animation counts as
 * played if VTube Studio answers again.
 */
async function confirmLostAnswer(answer: Result, hotkey: HotkeyRecord): Promise<Result> {
  if (!isConnectionLost(answer) || (await isVtsClosed())) return answer
  let answers = 0
  const look = async () => {
    const state = await apiService.cpGetExpressionState()
    if (!state.success) return null
    answers += 1
    return hotkey.type !== 'ToggleExpression' || isOn(state.expressionStates, hotkey.file) === hotkey.active
  }
  const hasWorked = await findLateResult(answer, look, isAsClicked => isAsClicked || answers === maxLateAnswers)
  return hasWorked ? { success: true } : answer
}

function isOn(states: Readonly<Record<string, boolean>>, file: string): boolean {
  return Object.hasOwn(states, file) && states[file] === true
}
