import { ClipPlayback } from '../audio/clip-playback.ts'
import type { PlaybackHost } from '../host.ts'
import type { PlayableStep, WorkflowScript } from '../records.ts'
import { WorkflowTimelineModel } from '../timeline-model.ts'
import { lengthOr } from '../values.ts'
import { PlayheadClock } from './playhead-clock.ts'
import { StopSign } from './stop-sign.ts'
import { haltCamera } from './tab-operations.ts'

/**
 * One run on a host, from its first gate to its end. All that it sets going is its own and ends with it: what a stopped
 * run still waits for finds the sign up, and touches nothing of the next one.
 */
export class WorkflowRun {
  readonly host: PlaybackHost
  /** As it is stored. Its playhead moves with the show. */
  readonly script: WorkflowScript
  readonly sign = new StopSign()
  /** By the user or by a newer show. */
  wasStopped = false
  readonly #clock = new PlayheadClock(playheadMs => this.movePlayhead(playheadMs))
  readonly #music: ClipPlayback
  readonly #stepIds = new Set<string>()
  #drawing: ReturnType<typeof setTimeout> | undefined

  constructor(host: PlaybackHost, script: WorkflowScript) {
    this.host = host
    this.script = script
    this.#music = new ClipPlayback(host._sounds)
    this.#music.prepare(this.#clips, lengthOr(script.playheadMs))
    host._run = this
    host._runningStepIds = this.#stepIds
    // The gates may take long, and the run button can cancel them
    host._syncStepState()
  }

  get isOver(): boolean {
    return this.sign.isUp
  }

  /** In milliseconds. */
  get playheadMs(): number {
    return this.#clock.isRunning ? this.#clock.playheadMs : lengthOr(this.script.playheadMs)
  }

  /** The gates are behind it. */
  beginPlaying(): void {
    this.host._workflowRunning = true
    this.host._syncStepState()
  }

  // Playhead and music go together

  play(playheadMs: number): void {
    if (this.isOver) return
    this.movePlayhead(playheadMs)
    this.#clock.start(playheadMs)
    this.#music.start(this.#clips, playheadMs)
  }

  pause(): void {
    if (!this.#clock.isRunning) return
    this.#clock.stop()
    this.#music.stop()
    this.movePlayhead(this.#clock.playheadMs)
  }

  resume(): void {
    this.play(lengthOr(this.script.playheadMs))
  }

  movePlayhead(playheadMs: number): void {
    const { host, script } = this
    script.playheadMs = playheadMs
    // The user may look at another workflow meanwhile
    if (host._currentScript()?.id !== script.id) return
    host._setPlayheadUi(playheadMs)
    host._followPlayhead(playheadMs)
  }

  savePlayhead(): void {
    const { id, playheadMs } = this.script
    this.host.store.updateScript(id, { playheadMs })
  }

  get #clips() {
    return WorkflowTimelineModel.getAudios(this.script)
  }

  // What the views mark

  stepStarted({ id }: PlayableStep): void {
    this.#stepIds.add(id)
    if (this.isOver) return
    this.host._runningStepId = id
    this.#drawSteps()
  }

  stepFinished({ id }: PlayableStep): void {
    this.#stepIds.delete(id)
    if (this.isOver) return
    if (this.host._runningStepId === id) this.host._runningStepId = null
    this.#drawSteps()
  }

  /** After the steps of this moment have left: drawing hundreds of clips would hold them up. */
  #drawSteps(): void {
    this.#drawing ??= setTimeout(() => {
      this.#drawing = undefined
      if (this.isOver) return
      this.host._syncStepState()
      if (this.host._runningStepId) this.host._scrollStepIntoView(this.host._runningStepId)
    })
  }

  /** Once, and at once, whatever is still under way. */
  end(): void {
    if (this.isOver) return
    this.pause()
    this.#music.stop()
    this.sign.raise()
    const { host } = this
    if (host._workflowRunning) haltCamera(host.catalog)
    host._run = null
    host._workflowRunning = false
    host._runningStepId = null
    host._runningStepIds = new Set()
    host._syncStepState()
  }
}
