import type { Panel } from '../../control-panel/panel.ts'
import { ClipSounds } from '../../control-panel/workflow/audio/clip-sounds.ts'
import { waitForMetadata } from '../../control-panel/workflow/audio/media-waits.ts'
import { WorkflowCatalog } from '../../control-panel/workflow/catalog.ts'
import type { PlaybackHost } from '../../control-panel/workflow/host.ts'
import type { WorkflowAudioClip, WorkflowScript } from '../../control-panel/workflow/records.ts'
import { WorkflowModelReload } from '../../control-panel/workflow/reload/model-reload.ts'
import { WorkflowExecutor } from '../../control-panel/workflow/run/executor.ts'
import { WorkflowRuntimeController } from '../../control-panel/workflow/run/runtime-controller.ts'
import type { WorkflowRun } from '../../control-panel/workflow/run/workflow-run.ts'
import { lengthOr } from '../../control-panel/workflow/values.ts'

/** What becomes of the items that were on stage before; `none` leaves it to the user's settings. */
export type ExistingItemsDecision = 'keep' | 'clear' | 'none'

interface PresetShow {
  readonly workflow: WorkflowScript
  readonly existingItems: ExistingItemsDecision
  /** Nothing can refuse it any more. */
  readonly onBegin: () => void
}

/**
 * Plays the workflow of one preset. Nobody sees it and nothing of it is stored, so the workflow tab goes on showing what
 * the user works on.
 */
export class PresetHost implements PlaybackHost {
  readonly cp: Panel
  readonly catalog: WorkflowCatalog
  readonly executor: WorkflowExecutor
  readonly store = { updateScript: () => null }
  readonly _sounds = new ClipSounds()
  readonly _modelReload: PlaybackHost['_modelReload'] = new WorkflowModelReload(this)
  readonly _livePresetExistingItemsDecision: ExistingItemsDecision
  _run: WorkflowRun | null = null
  _runningStepId: string | null = null
  _runningStepIds = new Set<string>()
  readonly #show: PresetShow
  #isPlaying = false

  constructor(cp: Panel, show: PresetShow) {
    this.cp = cp
    this.catalog = new WorkflowCatalog(cp)
    this.executor = new WorkflowExecutor(cp, this.catalog)
    this._livePresetExistingItemsDecision = show.existingItems
    this.#show = show
  }

  /** The show lasts as long as its music, and packages need not say how long that is. Gives what cannot be played. */
  async readMusic(): Promise<readonly WorkflowAudioClip[]> {
    const music = this.#show.workflow.audios.map(clip => ({ clip, element: this._sounds.of(clip) }))
    await Promise.all(music.map(({ element }) => waitForMetadata(element)))
    for (const { clip, element } of music) {
      if (!(clip.durationMs > 0)) clip.durationMs = lengthOr(1000 * (element?.duration ?? 0))
    }
    return music.flatMap(({ clip, element }) => (element && !element.error ? [] : [clip]))
  }

  /** True when it has played to its end. What kept it from that has been told. */
  async play(): Promise<boolean> {
    const playing = this._runScript()
    const run = this._run
    const hasPlayed = await playing
    this._sounds.keepOnly([])
    return hasPlayed === true && run?.wasStopped === false
  }

  stop(): void {
    WorkflowRuntimeController.stopRun(this)
  }

  _runScript(): Promise<boolean | undefined> {
    return WorkflowRuntimeController.runScript(this)
  }

  _currentScript(): WorkflowScript {
    return this.#show.workflow
  }

  get _workflowRunning(): boolean {
    return this.#isPlaying
  }

  set _workflowRunning(isPlaying: boolean) {
    if (isPlaying && !this.#isPlaying) this.#show.onBegin()
    this.#isPlaying = isPlaying
  }

  // There is no view

  getContainer(): null {
    return null
  }

  _renderWithScroll(): void {}
  _setPlayheadUi(): void {}
  _followPlayhead(): void {}
  _syncStepState(): void {}
  _scrollStepIntoView(): void {}
}
