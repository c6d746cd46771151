import type { Panel } from '../pages/control-panel/panel.ts'
import type { PlayableStep, WorkflowScript } from '../pages/control-panel/workflow/workflow-records.ts'
import { askToContinue } from './manual-dialog.ts'
import { haltCamera } from './operations.ts'
import { runTimeline } from './schedule.ts'
import { tellOfFailedStep } from './step-failure.ts'

/** What is played, and who hears of it. */
export interface Piece {
  readonly panel: Panel
  /** Its playhead moves with the show. */
  readonly script: WorkflowScript
  readonly music?: Music
  /** The show or its playhead has another state. */
  readonly onChange?: () => void
  /** A step has begun or ended. */
  readonly onStep?: () => void
  /** Keeps the playhead where the show has left it. */
  readonly savePlayhead?: () => void
}

interface Music {
  start(playheadMs: number): void
  stop(): void
}

/** The steps from a time on, which they count from. None when it lies behind the end. */
export type StepsFrom = (playheadMs: number) => Promise<readonly PlayableStep[]>

/** A wish for the stage, from the click on. It is aborted when it is given up, and at the end of its show. */
export class Turn extends AbortController {
  /** Empty for a workflow of the user's own. */
  readonly preset: string

  constructor(preset = '') {
    super()
    this.preset = preset
  }
}

/**
 * One play of one script. Whatever it has set going asks its signal, and ends with it: what a stopped show still waits for
 * touches nothing of the next one.
 */
export class Show {
  readonly piece: Piece
  readonly turn: Turn
  /** Nothing can refuse it any more. */
  isPlaying = false
  /** Steps whose tab is at them, by their ids. The newest is the last. */
  readonly stepsAtWork = new Set<string>()
  /** How it ends, unless it is given up. */
  end: 'completed' | 'failed' | 'stopped' = 'stopped'
  /** A fault of keys has been told: while VTube Studio is gone, all of them say the same. */
  hasToldOfKey = false
  readonly #unfinished = new Set<Promise<unknown> | undefined>()
  /** The moment at which the timeline stood at 0, while playhead and music go on. */
  #begin: number | null = null

  constructor(piece: Piece, turn = new Turn()) {
    this.piece = piece
    this.turn = turn
    this.signal.addEventListener('abort', () => this.#finish())
  }

  get panel(): Panel {
    return this.piece.panel
  }

  get script(): WorkflowScript {
    return this.piece.script
  }

  get signal(): AbortSignal {
    return this.turn.signal
  }

  get isOver(): boolean {
    return this.signal.aborted
  }

  /** In milliseconds. */
  get playheadMs(): number {
    return this.#begin === null ? this.script.playheadMs : performance.now() - this.#begin
  }

  /** From the playhead to the end, and from the beginning again while the workflow loops. */
  async play(stepsFrom: StepsFrom): Promise<void> {
    for (let from = this.script.playheadMs; !this.isOver; from = 0) {
      const steps = await stepsFrom(from)
      if (steps.length > 0) {
        this.#go(from)
        await runTimeline(this, steps)
        if (this.isOver) return
        this.#rest()
        this.script.playheadMs = 0
        if (!this.script.meta.loopPlayback) break
        haltCamera(this.panel)
      } else if (from === 0) break
    }
    if (!this.isOver) this.end = 'completed'
  }

  // Playhead and music go together

  #go(playheadMs: number): void {
    this.script.playheadMs = playheadMs
    this.#begin = performance.now() - playheadMs
    this.piece.music?.start(playheadMs)
    this.piece.onChange?.()
  }

  goBack(milliseconds: number): void {
    this.#go(this.playheadMs - milliseconds)
  }

  #rest(): void {
    this.script.playheadMs = this.playheadMs
    this.#begin = null
    this.piece.music?.stop()
  }

  /** To back out is to stop. */
  async waitForUser(step: PlayableStep): Promise<void> {
    const isTimed = this.#begin !== null
    this.#rest()
    if ((await askToContinue(step, this.signal)) === 'stop') this.turn.abort()
    else if (isTimed) this.#go(this.script.playheadMs)
  }

  // Steps

  /** `holdsStage`: no other show can begin beside it, also after a stop. */
  async follow(step: PlayableStep, work: Promise<unknown> | undefined, holdsStage = false): Promise<unknown> {
    this.stepsAtWork.add(step.id)
    if (holdsStage) this.#unfinished.add(work)
    this.piece.onStep?.()
    try {
      return await work
    } finally {
      this.stepsAtWork.delete(step.id)
      this.#unfinished.delete(work)
      this.piece.onStep?.()
    }
  }

  /** Settles when nothing of it is in the way of the next show. */
  async untilLeft(): Promise<void> {
    await Promise.allSettled(this.#unfinished)
  }

  /** Nothing goes on after it. Lighting that only could not be turned off leaves a show that has played. */
  fail(step: PlayableStep, result: unknown): void {
    this.end = tellOfFailedStep(step, result)
    this.turn.abort()
  }

  #finish(): void {
    this.#rest()
    if (this.isPlaying) haltCamera(this.panel)
    if (this.isPlaying && this.end !== 'failed') this.piece.savePlayhead?.()
  }
}
