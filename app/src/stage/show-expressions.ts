import type { Result } from '../../../shared/results.ts'
import type { HotkeyRecord, Panel } from '../pages/control-panel/panel.ts'
import type { PlayableStep } from '../pages/control-panel/workflow/workflow-records.ts'
import { ExpressionTimeline } from './expression-timeline.ts'
import { targetIdOf } from './strategies.ts'

/** Steps that follow each other closely share one request for the expressions. */
const minReadPauseMs = 100

/**
 * Turns expressions on and off as the timeline of a show says. Hotkeys only toggle, so a hotkey is sent only while VTube
 * Studio shows the other state.
 */
export class ShowExpressions {
  readonly #panel: Panel
  readonly #isOver: () => boolean
  /** The steps of the current round in the order of their times. Empty for cards: their steps toggle, like a click. */
  #timeline: readonly PlayableStep[] = []
  #reading: Promise<unknown> = Promise.resolve()
  #readAt = Number.NEGATIVE_INFINITY
  /** What the newest step of each expression wants. The keys are files. */
  readonly #wanted = new Map<string, boolean>()
  readonly #presses = new Map<string, Promise<unknown>>()

  constructor(panel: Panel, isOver: () => boolean) {
    this.#panel = panel
    this.#isOver = isOver
  }

  startRound(timeline: readonly PlayableStep[]): void {
    this.#timeline = timeline
  }

  /** Reads which expressions are on. Call this shortly before a step, so that the step needn't wait for the answer. */
  read(): void {
    const now = performance.now()
    if (now - this.#readAt < minReadPauseMs) return
    this.#readAt = now
    this.#reading = this.#tab?.catchUp() ?? Promise.resolve()
  }

  /** Runs the step of one hotkey. Resolves with undefined if its expression was already as wanted. */
  async trigger(step: PlayableStep): Promise<Result | undefined> {
    const id = targetIdOf(step)
    const hotkey = this.#find(id)
    const isOn = hotkey?.staysOn ? this.#isWanted(step, [hotkey.file]) : null
    return hotkey && isOn !== null ? this.#turn(hotkey, isOn) : this.#tab?.triggerHotkeyForWorkflow(id)
  }

  async runFolder(step: PlayableStep): Promise<void> {
    const tab = this.#tab
    const id = targetIdOf(step)
    const hotkeys = tab?.runnableHotkeysOf(id) ?? []
    if (!tab || hotkeys.length === 0) return
    const isOn = this.#isWanted(
      step,
      hotkeys.flatMap(({ file, staysOn }) => (staysOn ? file : [])),
    )
    if (isOn === null) return tab.runFolder(id)
    await tab.pressFolder(id, isOn, hotkey => (this.#isOver() ? undefined : this.#turn(hotkey, isOn)))
  }

  /** Whether the timeline has these expressions on after the step. Null for the step of a card. */
  #isWanted(step: PlayableStep, files: readonly string[]): boolean | null {
    const index = this.#timeline.indexOf(step)
    if (index < 0) return null
    const isBeforePlayhead = ({ startMs = 0 }: PlayableStep) => startMs < 0
    const expressions = new ExpressionTimeline(this.#panel)
    // A step that was running at the playhead starts late: later steps may have changed its expressions by then
    const earlier = isBeforePlayhead(step)
      ? this.#timeline.filter(isBeforePlayhead)
      : this.#timeline.slice(0, index + 1)
    for (const each of earlier) expressions.apply(each)
    return expressions.areOn(files)
  }

  /** Waits for earlier hotkeys of the same expression, and then sends what the newest step wants. */
  #turn({ hotkeyID, file }: HotkeyRecord, isOn: boolean): Promise<Result | undefined> {
    this.#wanted.set(file, isOn)
    const pressing = Promise.allSettled([this.#reading, this.#presses.get(file)]).then(() => {
      const hotkey = this.#find(hotkeyID)
      if (!hotkey || hotkey.active === this.#wanted.get(file) || this.#isOver()) return undefined
      return this.#tab?.triggerHotkeyForWorkflow(hotkeyID)
    })
    this.#presses.set(file, pressing)
    return pressing
  }

  #find(id: string): HotkeyRecord | undefined {
    return this.#panel.hotkeys.find(({ hotkeyID }) => hotkeyID === id)
  }

  get #tab() {
    return this.#panel.getTab('expressions')
  }
}
