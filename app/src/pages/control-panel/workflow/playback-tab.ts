import type { Show } from '../../../stage/show.ts'
import { type StagePiece, stage } from '../../../stage/stage.ts'
import type { Panel } from '../panel.ts'
import { CPTabBase } from '../tab-base.ts'
import { ClipSounds } from './audio/clip-sounds.ts'
import { WorkflowCatalog } from './catalog.ts'
import type { PlaybackHost } from './host.ts'
import { WorkflowModelReload } from './reload/model-reload.ts'
import { WorkflowExecutor } from './run/executor.ts'
import { workflowPiece } from './run/workflow-piece.ts'
import { WorkflowScriptStore } from './script-store.ts'
import { getAudios } from './timeline-model.ts'
import type { WorkflowScript } from './workflow-records.ts'

/** The half of the workflow tab that plays. What the user sees of it is the other half's. */
export abstract class CPPlaybackTab extends CPTabBase implements PlaybackHost {
  readonly catalog: WorkflowCatalog
  readonly store = new WorkflowScriptStore()
  readonly executor: WorkflowExecutor
  readonly _sounds = new ClipSounds()
  readonly _modelReload: PlaybackHost['_modelReload']
  #piece: StagePiece | null = null

  constructor(cp: Panel) {
    super(cp)
    this.catalog = new WorkflowCatalog(cp)
    this.executor = new WorkflowExecutor(cp)
    this._modelReload = new WorkflowModelReload(cp, this)
  }

  get _run(): Show | null {
    return stage.show?.piece === this.#piece ? stage.show : null
  }

  get _workflowRunning(): boolean {
    return this._run?.isPlaying === true
  }

  get _runningStepIds(): ReadonlySet<string> {
    return this._run?.stepsAtWork ?? new Set()
  }

  _currentScript(): WorkflowScript | null {
    return this.store.getScript(this.store.getActiveScriptId()) ?? this.store.listScripts()[0] ?? null
  }

  _pieceOf(script: WorkflowScript): StagePiece {
    this.#piece = workflowPiece({
      panel: this.cp,
      script,
      sounds: this._sounds,
      reload: () => this._modelReload.run(script, { silent: true }),
      onChange: () => this._syncStepState(),
      onStep: () => this.showSteps(),
      savePlayhead: () => this.store.updateScript(script.id, { playheadMs: script.playheadMs }),
    })
    return this.#piece
  }

  /**
   * True: it played, to its end or until it was stopped. False: a gate refused it, or a step failed. Nothing: there was
   * nothing to play, or it was stopped before it began. Never rejects.
   */
  async _runScript(): Promise<boolean | undefined> {
    const script = this._currentScript()
    if (!script || script.steps.length + getAudios(script).length === 0) return undefined
    const end = await stage.play(this._pieceOf(script))
    return end === 'cancelled' ? undefined : end === 'completed' || end === 'stopped'
  }

  /** Starts the workflow, or stops what plays or is about to. */
  _toggleRun(): void {
    if (this._run) stage.stop()
    else void this._runScript()
  }

  /** At once, with playhead, music and a running camera move. The next run goes on from there. */
  _stopRun(): void {
    if (this._run) stage.stop()
  }

  async _runOneClickReload(options?: { readonly silent?: boolean }): Promise<boolean> {
    const script = this._currentScript()
    return script !== null && this._modelReload.run(script, options)
  }

  abstract _renderWithScroll(preserve?: boolean): void
  abstract _syncStepState(): void
  abstract _scrollStepIntoView(stepId: string): void
  /** The steps at work are others. */
  protected abstract showSteps(): void
}
