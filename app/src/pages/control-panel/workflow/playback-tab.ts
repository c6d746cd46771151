import type { Panel } from '../panel.ts'
import { CPTabBase } from '../tab-base.ts'
import { ClipSounds } from './audio/clip-sounds.ts'
import { WorkflowCatalog } from './catalog.ts'
import type { PlaybackHost } from './host.ts'
import type { WorkflowScript } from './records.ts'
import { WorkflowModelReload } from './reload/model-reload.ts'
import { WorkflowExecutor } from './run/executor.ts'
import { WorkflowRuntimeController } from './run/runtime-controller.ts'
import type { WorkflowRun } from './run/workflow-run.ts'
import { WorkflowScriptStore } from './script-store.ts'

/** The half of the workflow tab that plays. What the user sees of it is the other half's. */
export abstract class CPPlaybackTab extends CPTabBase implements PlaybackHost {
  readonly catalog: WorkflowCatalog
  readonly store = new WorkflowScriptStore()
  readonly executor: WorkflowExecutor
  readonly _sounds = new ClipSounds()
  readonly _modelReload: PlaybackHost['_modelReload'] = new WorkflowModelReload(this)
  _run: WorkflowRun | null = null
  _workflowRunning = false
  _runningStepId: string | null = null
  _runningStepIds = new Set<string>()
  _livePresetExistingItemsDecision: unknown

  constructor(cp: Panel) {
    super(cp)
    this.catalog = new WorkflowCatalog(cp)
    this.executor = new WorkflowExecutor(cp, this.catalog)
  }

  _currentScript(): WorkflowScript | null {
    return this.store.getScript(this.store.getActiveScriptId()) ?? this.store.listScripts()[0] ?? null
  }

  _runScript(): Promise<boolean | undefined> {
    return WorkflowRuntimeController.runScript(this)
  }

  _toggleRun(): void {
    WorkflowRuntimeController.toggleRun(this)
  }

  /** Whatever plays or is about to, with all that belongs to it. */
  _stopRun(): void {
    WorkflowRuntimeController.stopRun(this)
  }

  _runOneClickReload(options?: { readonly silent?: boolean }): Promise<boolean> {
    return this._modelReload.run(options)
  }

  abstract _renderWithScroll(preserve?: boolean): void
  abstract _setPlayheadUi(playheadMs: number): void
  abstract _followPlayhead(playheadMs: number): void
  abstract _syncStepState(): void
  abstract _scrollStepIntoView(stepId: string): void
}
