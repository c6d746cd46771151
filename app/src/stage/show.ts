import type { Panel } from '../pages/control-panel/panel.ts'
import type { ModelConfigApplyOptions } from '../pages/control-panel/reload-status.ts'
import type { PlayableStep, WorkflowScript } from '../pages/control-panel/workflow/workflow-records.ts'
import { askToContinue } from './manual-dialog.ts'
import { haltCamera } from './operations.ts'
import { runTimeline } from './schedule.ts'
import { ShowExpressions } from './show-expressions.ts'
import { type KeptScene, nothingKept } from './shown-preset.ts'
import { showStepFailure } from './step-failure.ts'
import { StepOutcomes } from './step-outcomes.ts'

/** A workflow to play, and the functions that are called meanwhile. */
export interface PlayRequest {
  readonly panel: Panel
  /** The show changes its `playheadMs`. */
  readonly script: WorkflowScript
  readonly music?: Music
  /** Called when the show begins, pauses, continues or ends. */
  readonly onChange?: () => void
  /** Called when a step begins or ends. */
  readonly onStep?: () => void
  /** Called at the end of the show, unless it failed. */
  readonly savePlayhead?: () => void
}

interface Music {
  start(playheadMs: number): void
  stop(): void
}

/**
 * Returns the steps of a round. Their times count from the playhead, so those of earlier steps are negative. Empty, or
 * only steps that are `isPast`, when the playhead is behind the last step.
 */
export type StepsFrom = (playheadMs: number) => Promise<readonly PlayableStep[]>

/** A request to play something, made at the click. It is aborted when it is cancelled, and when its show ends. */
export class Turn extends AbortController {
  /** Id of the live preset. Empty for a workflow of the user's own. */
  readonly preset: string

  constructor(preset = '') {
    super()
    this.preset = preset
  }
}

export interface ModelSwitch {
  readonly step: PlayableStep
  /** Resolves when the step has ended, after it has reloaded the model if the show needs that. */
  readonly end: Promise<unknown>
  /** How the model will be reloaded. Resolves with null if the show needs no reload. */
  reload?: Promise<ModelConfigApplyOptions | null>
}

/** One run of a workflow. Its steps check `signal`, so that a stopped show can't change the scene of the next one. */
export class Show {
  readonly request: PlayRequest
  readonly turn: Turn
  /** True once all checks have passed and the first step may begin. */
  isPlaying = false
  /** Ids of the steps that are running, in the order of their start. */
  readonly runningSteps = new Set<string>()
  /** How the show ends, unless it is cancelled. */
  end: 'completed' | 'failed' | 'stopped' = 'stopped'
  /** Whether the user has seen why a hotkey failed. Without VTube Studio, all hotkeys fail for the same reason. */
  hasShownHotkeyFailure = false
  /** What the user wants to keep of the scene from before the show. */
  kept: KeptScene = nothingKept
  /** The newest step that loads a model, until it has ended. */
  modelSwitch: ModelSwitch | null = null
  readonly outcomes = new StepOutcomes()
  readonly expressions: ShowExpressions
  readonly #unfinished = new Set<Promise<unknown> | undefined>()
  #isReplaced = false
  /** Time of `performance.now()` at which the playhead was at 0. Null while the show is paused. */
  #begin: number | null = null

  constructor(request: PlayRequest, turn = new Turn()) {
    this.request = request
    this.turn = turn
    this.expressions = new ShowExpressions(request.panel, () => this.isOver)
    this.signal.addEventListener('abort', () => this.#finish())
  }

  get panel(): Panel {
    return this.request.panel
  }

  get script(): WorkflowScript {
    return this.request.script
  }

  get signal(): AbortSignal {
    return this.turn.signal
  }

  get isOver(): boolean {
    return this.signal.aborted
  }

  /** Milliseconds. */
  get playheadMs(): number {
    return this.#begin === null ? this.script.playheadMs : performance.now() - this.#begin
  }

  /** Plays from the playhead to the end, and again from the beginning if the workflow loops. */
  async play(stepsFrom: StepsFrom): Promise<void> {
    for (let from = this.script.playheadMs; !this.isOver; from = 0) {
      const steps = await stepsFrom(from)
      if (steps.some(step => !step.isPast)) {
        this.#startPlayhead(from)
        await runTimeline(this, steps)
        if (this.isOver) return
        this.#pausePlayhead()
        this.script.playheadMs = 0
        if (!this.script.meta.loopPlayback) break
        haltCamera(this.panel)
      } else if (from === 0) break
    }
    if (!this.isOver) this.end = 'completed'
  }

  #startPlayhead(playheadMs: number): void {
    this.script.playheadMs = playheadMs
    this.#begin = performance.now() - playheadMs
    this.request.music?.start(playheadMs)
    this.request.onChange?.()
  }

  goBack(milliseconds: number): void {
    this.#startPlayhead(this.playheadMs - milliseconds)
  }

  #pausePlayhead(): void {
    this.script.playheadMs = this.playheadMs
    this.#begin = null
    this.request.music?.stop()
  }

  /** Pauses the show until the user continues it. Closing the dialog stops the show. */
  async waitForUser(step: PlayableStep): Promise<void> {
    const isTimed = this.#begin !== null
    this.#pausePlayhead()
    if ((await askToContinue(step, this.signal)) === 'stop') this.turn.abort()
    else if (isTimed) this.#startPlayhead(this.script.playheadMs)
  }

  /** Marks a step as running until `work` ends. With `holdsStage`, the next show waits for it even after a stop. */
  async follow(step: PlayableStep, work: Promise<unknown> | undefined, holdsStage = false): Promise<unknown> {
    this.runningSteps.add(step.id)
    if (holdsStage) this.#unfinished.add(work)
    this.request.onStep?.()
    try {
      return await work
    } finally {
      this.runningSteps.delete(step.id)
      this.#unfinished.delete(work)
      this.request.onStep?.()
    }
  }

  /** Resolves when no step is running any more that the next show has to wait for. */
  async untilStepsEnd(): Promise<void> {
    await Promise.allSettled(this.#unfinished)
  }

  /** Ends the show because of a failed step. If only the lighting stayed on, the show counts as completed. */
  fail(step: PlayableStep, result: unknown): void {
    this.end = showStepFailure(step, result)
    this.turn.abort()
  }

  /** Ends the show because another one takes its place. Its workflow begins at 0 the next time. */
  replace(): void {
    this.#isReplaced = true
    this.turn.abort()
  }

  #finish(): void {
    this.#pausePlayhead()
    if (this.#isReplaced && this.isPlaying) this.script.playheadMs = 0
    if (this.isPlaying) haltCamera(this.panel)
    if (this.isPlaying && this.end !== 'failed') this.request.savePlayhead?.()
  }
}
