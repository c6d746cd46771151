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
  /** Index of the newest step that has begun. */
  #newest = -1
  /** Settles when the last hotkey of an expression has been answered. The keys are files. */
  readonly #presses = new Map<string, Promise<unknown>>()

  constructor(panel: Panel, isOver: () => boolean) {
    this.#panel = panel
    this.#isOver = isOver
  }

  startRound(timeline: readonly PlayableStep[]): void {
    this.#timeline = timeline
    // Steps before the playhead count as played
    this.#newest = timeline.findLastIndex(({ startMs = 0 }) => startMs < 0)
  }

  /** Call this at the time of each step, also if the step has to wait. */
  begin(step: PlayableStep): void {
    this.#newest = Math.max(this.#newest, this.#timeline.indexOf(step))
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
    const isTimed = this.#timeline.includes(step)
    return hotkey?.staysOn && isTimed ? this.#turn(hotkey) : this.#tab?.triggerHotkeyForWorkflow(id)
  }

  async runFolder(step: PlayableStep): Promise<void> {
    const tab = this.#tab
    const id = targetIdOf(step)
    const hotkeys = tab?.runnableHotkeysOf(id) ?? []
    if (!tab || hotkeys.length === 0) return
    if (!this.#timeline.includes(step)) return tab.runFolder(id)
    const turnsOn = this.#areOn(hotkeys.flatMap(({ file, staysOn }) => (staysOn ? file : [])))
    await tab.pressFolder(id, turnsOn, hotkey => {
      if (hotkey.staysOn) return this.#turn(hotkey)
      return hotkey.active || this.#isOver() ? undefined : tab.triggerHotkeyForWorkflow(hotkey.hotkeyID)
    })
  }

  /**
   * Turns off the show's expressions that came with a model. VTube Studio can restore those that were on when the model
   * was last unloaded, such as by this show. The user's other expressions stay.
   */
  endRestored(): void {
    const expressions = new ExpressionTimeline(this.#panel)
    for (const step of this.#timeline) expressions.apply(step)
    const restored = this.#panel.hotkeys.filter(({ staysOn, active }) => staysOn && active)
    for (const hotkey of restored) if (expressions.used.has(hotkey.file)) void this.#turn(hotkey)
  }

  /** Whether an expression stays on after the move of its camera. If it ends by itself, no hotkey has to end it. */
  readonly staysOn = (file: string): boolean =>
    this.#panel.hotkeys.some(hotkey => hotkey.file === file && !hotkey.staysOn) || this.#areOn([file])

  /** Whether the timeline has these expressions on after the newest step. */
  #areOn(files: readonly string[]): boolean {
    const expressions = new ExpressionTimeline(this.#panel)
    for (const step of this.#timeline.slice(0, this.#newest + 1)) expressions.apply(step)
    return expressions.areOn(files)
  }

  /** Waits for earlier hotkeys of the same expression, and then sends what the timeline says by then. */
  #turn({ hotkeyID, file }: HotkeyRecord): Promise<Result | undefined> {
    const pressing = Promise.allSettled([this.#reading, this.#presses.get(file)]).then(() => {
      const hotkey = this.#find(hotkeyID)
      if (!hotkey || hotkey.active === this.#areOn([file]) || this.#isOver()) return undefined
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
