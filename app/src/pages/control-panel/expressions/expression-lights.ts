import { Poll } from '../../../../../shared/async/poll.ts'
import { type Answer, isConnectionLost, type Result } from '../../../../../shared/results.ts'
import type { DeactivatedExpressions } from '../../../../bridge/control-panel.ts'
import { apiService } from '../../../services/api-service.ts'
import { i18n } from '../../../services/i18n.ts'
import { isVtsClosed, seenLate, untilHeard } from '../../../services/late-answer.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { showError, showNoChange, showSuccess, showWarning } from '../../../utils/toast.ts'
import type { HotkeyRecord, Panel } from '../panel.ts'

/** Keeps the hotkeys' `active` true to what VTube Studio shows. Only the user's own clicks run ahead of it. */
export class ExpressionLights {
  readonly #panel: Panel
  readonly #draw: () => void
  /** Grows each time the user turns all off: what was still turning others on must end, too. */
  timesAllOff = 0
  #poll: Poll | undefined
  #drawing: ReturnType<typeof setTimeout> | undefined
  /** Changes of ours so far. What a look tells that ran beside one of them may be older than the click. */
  #begun = 0
  #ended = 0

  constructor(panel: Panel, draw: () => void) {
    this.#panel = panel
    this.#draw = draw
  }

  async trigger(hotkeyID: string): Promise<void> {
    const answer = await this.#toggle(hotkeyID, this.#draw)
    if (!answer.success) showError(reasonOf(answer) || i18n.t('cp.expressions.triggerFailed'))
  }

  /** For a show, which tells of a failure itself. It presses many keys in a row, and none waits until the cards are drawn. */
  toggle(hotkeyID: string): Promise<Result> {
    return this.#toggle(hotkeyID, () => {
      this.#drawing ??= setTimeout(() => {
        this.#drawing = undefined
        this.#draw()
      }, 500)
    })
  }

  async #toggle(hotkeyID: string, draw: () => void): Promise<Result> {
    // On its way before anything is drawn
    const asked = apiService.cpTriggerHotkey(hotkeyID)
    const hotkey = this.#panel.hotkeys.find(candidate => candidate.hotkeyID === hotkeyID)
    if (hotkey) this.#flip(hotkey, draw)
    const answer = await this.#ahead(asked.then(answer => (hotkey ? confirmed(answer, hotkey) : answer)))
    if (!answer.success && hotkey) this.#flip(hotkey, draw)
    return answer
  }

  async turnAllOff(): Promise<void> {
    const answer = await this.endAll()
    const { deactivated = 0, failed = [] } = answer
    if (answer.success && failed.length === 0) {
      if (deactivated > 0) showSuccess(i18n.t('cp.deactivateAllDone', { count: deactivated }), 'stage')
      else showNoChange(i18n.t('cp.deactivateAllNone'), 'stage')
    } else if (failed.length > 0) {
      console.warn('[CP:Expr] still on:', failed)
      showWarning(i18n.t('cp.deactivateAllPartly', { count: deactivated, failed: failed.length }))
    } else showError(reasonOf(answer) || i18n.t('cp.deactivateAllFailed'))
  }

  /** Also what a folder would still turn on. Who asks tells the user of it. */
  async endAll(): Promise<Answer<DeactivatedExpressions>> {
    this.timesAllOff += 1
    const before = new Set(this.#panel.hotkeys.flatMap(({ active, file }) => (active ? file : []))).size
    const answer = await this.#ahead(
      untilHeard(async isAgain => {
        const answer = await apiService.cpDeactivateAllExpressions()
        return answer.success && isAgain ? { ...answer, deactivated: Math.max(before, answer.deactivated) } : answer
      }),
    )
    const { success, failed = [] } = answer
    if (success && failed.length === 0) {
      for (const hotkey of this.#panel.hotkeys) hotkey.active = false
      this.#draw()
    }
    return answer
  }

  /** Also when the settings have another interval. */
  startPolling(): void {
    this.stopPolling()
    const seconds = this.#panel.settings.pollInterval || 1
    console.log(`[CP:Expr] looking at the expressions every ${seconds} s`)
    this.#poll = new Poll(seconds * 1000, () => this.#look())
    this.#poll.start()
  }

  stopPolling(): void {
    this.#poll?.stop()
  }

  /** For decisions that depend on what shows, where no poll runs: beside other tabs, and in workflows. */
  async catchUp(): Promise<void> {
    if (!this.#isWatched) await this.#read()
  }

  async #look(): Promise<void> {
    if (this.#isWatched) await this.#read()
  }

  async #read(): Promise<void> {
    const begun = this.#begun
    if (begun !== this.#ended) return
    const answer = await apiService.cpGetExpressionState()
    if (!answer.success || begun !== this.#begun) return
    const changed = this.#panel.hotkeys.filter(({ file, active }) => active !== isOn(answer.expressionStates, file))
    for (const hotkey of changed) hotkey.active = !hotkey.active
    if (changed.length > 0) this.#draw()
  }

  get #isWatched(): boolean {
    const { currentTab } = this.#panel
    return this.#panel.isActive() && (currentTab === 'expressions' || currentTab === 'workflow') && !document.hidden
  }

  /**
   * Animations and other hotkeys are over at once, so nothing may say that viewers see them. Several hotkeys can stand for
   * one expression: a folder that has them all would turn it on and off again.
   */
  #flip(hotkey: HotkeyRecord, draw: () => void): void {
    if (hotkey.type !== 'ToggleExpression') return
    hotkey.active = !hotkey.active
    for (const other of this.#panel.hotkeys) {
      if (other.type === hotkey.type && other.file === hotkey.file) other.active = hotkey.active
    }
    draw()
  }

  async #ahead<Answer>(change: Promise<Answer>): Promise<Answer> {
    this.#begun += 1
    const answer = await change
    this.#ended += 1
    return answer
  }
}

/** Of several clicks in a row the last one shows. Of an animation nothing does: who answers again has played it. */
async function confirmed(answer: Result, hotkey: HotkeyRecord): Promise<Result> {
  if (!isConnectionLost(answer) || (await isVtsClosed())) return answer
  const isExpression = hotkey.type === 'ToggleExpression'
  const look = async () => {
    const state = await apiService.cpGetExpressionState()
    return state.success ? state.expressionStates : null
  }
  const seen = await seenLate(answer, look, states => !isExpression || isOn(states, hotkey.file) === hotkey.active)
  return seen ? { success: true } : answer
}

function isOn(states: Readonly<Record<string, boolean>>, file: string): boolean {
  return Object.hasOwn(states, file) && states[file] === true
}
