import type { Show } from '../../../stage/show.ts'
import { type StagePiece, stage } from '../../../stage/stage.ts'
import type { Panel } from '../panel.ts'
import { CPTabBase } from '../tab-base.ts'
import { ClipSounds } from './audio/clip-sounds.ts'
import { WorkflowCatalog } from './catalog.ts'
import type { PlaybackHost } from './host.ts'
import type { WorkflowScript } from './records.ts'
import { WorkflowModelReload } from './reload/model-reload.ts'
import { WorkflowExecutor } from './run/executor.ts'
import { WorkflowRuntimeController } from './run/runtime-controller.ts'
import { workflowPiece } from './run/workflow-piece.ts'
import { WorkflowScriptStore } from './script-store.ts'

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

  _runScript(): Promise<boolean | undefined> {
    return WorkflowRuntimeController.runScript(this)
  }

  _toggleRun(): void {
    WorkflowRuntimeController.toggleRun(this)
  }

  /** Whatever of it plays or is about to, with all that belongs to it. */
  _stopRun(): void {
    WorkflowRuntimeController.stopRun(this)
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
