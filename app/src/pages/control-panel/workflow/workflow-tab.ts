/*
 * Keeps the state of the workflow tab and passes every drawing to one display object, while the
 * script store keeps the workflows and the stage plays them. Stored view settings are read once,
 * when the tab is constructed. After that, a user action changes the store, the layout, the
 * selection or the edited step, and then asks the display to draw what depends on it. A run starts
 * with a play request that the tab remembers, and whether this tab is playing is derived from
 * comparing that request with the stage's current show, so no separate running flag has to be kept
 * in step.
 */
import { cpStateStore } from '../../../services/cp-state-store.ts'
import type { Show } from '../../../stage/show.ts'
import { type StagePlayRequest, stage } from '../../../stage/stage.ts'
import type { BundleImport } from '../panel.ts'
import { canPublish } from '../publish/creator-check.ts'
import type { CPResource } from '../resource.ts'
import { importWorkflow } from '../share/workflows/import-bundle.ts'
import { type ClickMeta, CPTabBase } from '../tab-base.ts'
import { ClipSounds } from './audio/clip-sounds.ts'
import { WorkflowCatalog } from './catalog.ts'
import { addResource } from './clips/add-steps.ts'
import type { Clip } from './clips/clip.ts'
import { firstStepId, selectOnlyStep, setSelected } from './clips/selection.ts'
import { stepHasFixedDuration, workflowGetStepDisplay } from './editor/step-display.ts'
import { callClickHandler } from './frame/clicks.ts'
import { readLayout } from './frame/layout.ts'
import { WorkflowTabDisplay } from './frame/tab-display.ts'
import type { ClipPosition, NoticeType, StepDisplay, WorkflowHost, WorkflowLayout, WorkflowViewMode } from './host.ts'
import { WorkflowModelReload } from './reload/model-reload.ts'
import { WorkflowExecutor } from './run/executor.ts'
import { workflowPlayRequest } from './run/workflow-play-request.ts'
import { WorkflowScriptStore } from './script-store.ts'
import { boundedScale } from './timeline/geometry.ts'
import { getAudios } from './timeline-model.ts'
import { WORKFLOW_ACTIVE_MODULE_KEY, WORKFLOW_UI_STATE_KEY, WORKFLOW_VIEW_MODE_KEY } from './ui-keys.ts'
import type { WorkflowAudioClip, WorkflowMeta, WorkflowScript, WorkflowStep } from './workflow-records.ts'
import './workflow.css'

/**
 * Merges the tab's type into the panel's `PanelTabs`, so that looking up `workflow` there is
 * typed. It exists only for the type checker.
 */
declare module '../panel.ts' {
  interface PanelTabs {
    workflow: CPWorkflowTab
  }
}

/** The workflow tab: what is open, selected and playing. `WorkflowTabDisplay` draws it. */
export class CPWorkflowTab extends CPTabBase implements WorkflowHost {
  readonly catalog = new WorkflowCatalog(this.cp)
  readonly store = new WorkflowScriptStore()
  readonly executor = new WorkflowExecutor(this.cp)
  readonly _sounds = new ClipSounds()
  /**
   * Receives the tab while the fields below are still unset, so its constructor must not read
   * them.
   */
  readonly _modelReload: WorkflowHost['_modelReload'] = new WorkflowModelReload(this.cp, this)
  _contextActive = false
  /**
   * `||` also replaces an empty stored text, not just a missing one.
   */
  _activeModule = String(cpStateStore.getUi(WORKFLOW_ACTIVE_MODULE_KEY) || 'expressions')
  /**
   * Any stored value other than `vertical`, including none, gives the timeline.
   */
  _viewMode: WorkflowViewMode = cpStateStore.getUi(WORKFLOW_VIEW_MODE_KEY) === 'vertical' ? 'vertical' : 'timeline'
  _uiState: WorkflowLayout = readLayout(cpStateStore.getUi(WORKFLOW_UI_STATE_KEY))
  _selectedStepIds = new Set<string>()
  _editedStepId: string | null = null
  _clipboardStep: readonly Clip[] = []
  _dragWorkflowResource: CPResource | null = null
  /**
   * Created after the public fields, which its constructor may therefore read. `#playRequest`
   * comes later, so reading `_run` from that constructor would throw a TypeError.
   */
  readonly #display = new WorkflowTabDisplay(this)
  /**
   * The request made last, kept after its show has ended. Null until the first run.
   */
  #playRequest: StagePlayRequest | null = null

  // Called by the panel and by other tabs

  render(container: HTMLElement): void {
    // A container other than the tab's current one is ignored.
    if (container === this.getContainer()) this.#display.open()
  }

  override onDeactivate(): void {
    this.#display.leave()
  }

  override onDataRefreshed(): void {
    this.#display.open()
  }

  override onModelChanged(): void {
    this.#display.open()
  }

  override onVtsLost(): void {
    this.#display.draw()
  }

  override onModelConfigReloadStatusChanged(): void {
    // Must come before the drawing, which would otherwise still be based on the outdated flags.
    this.#clearOutdatedReloadFlags()
    this.#display.draw()
  }

  #clearOutdatedReloadFlags(): void {
    const script = this._currentScript()
    if (script) this._modelReload.clearOutdatedReloadFlags(script)
  }

  /**
   * Called when VTube Studio shows other expressions, items or effects: the line above the steps names those that a run
   * would clear. A running workflow changes them all the time.
   */
  onStageChanged(): void {
    if (!this._run) this.#display.drawSoon()
  }

  override handleClick(event: MouseEvent, meta: ClickMeta = {}): boolean {
    const isForEditor = (event.target as Element).closest('.cp-wf-editor-popover, .cp-wf-step-config')
    // Closes the editor before the click is handled. In the other order, a click that opens the
    // editor for another step would have it closed again at once.
    if (this._editedStepId !== null && !isForEditor) this._closeEditor()
    // The second handler runs only if the first one didn't take the click.
    return this.#display.clickMaterials(event, meta) || callClickHandler(this, event, meta)
  }

  /** `options`: a bundle that the user has opened elsewhere. */
  _importWorkflow(options?: BundleImport): Promise<void> {
    return importWorkflow(this, options)
  }

  // Playing

  get _run(): Show | null {
    // Compares by identity, so a show that another part of the app started doesn't count as this
    // tab's run. Without a show the left side is undefined, which equals neither a request nor the
    // initial null.
    return stage.show?.request === this.#playRequest ? stage.show : null
  }

  get _workflowRunning(): boolean {
    return this._run?.isPlaying === true
  }

  get _runningStepIds(): ReadonlySet<string> {
    return this._run?.runningSteps ?? new Set()
  }

  _pieceOf(script: WorkflowScript): StagePlayRequest {
    // From here on `_run` no longer finds a show of the previous request. Whoever wants to stop or
    // replace that show has to do it before calling this.
    this.#playRequest = workflowPlayRequest({
      panel: this.cp,
      script,
      sounds: this._sounds,
      reload: () => this._modelReload.run(script, { silent: true }),
      onChange: () => this._syncStepState(),
      onStep: () => this.showSteps(),
      // Uses the script that was passed in, not the current one, so the position is saved to the
      // workflow that plays even if another was opened meanwhile.
      savePlayhead: () => this.store.updateScript(script.id, { playheadMs: script.playheadMs }),
    })
    return this.#playRequest
  }

  /**
   * Plays the current workflow. True when it played, to its end or until it was stopped. False when a check refused it or a
   * step failed. Undefined when it is empty, or was stopped before it began. Never rejects.
   */
  async _runScript(): Promise<boolean | undefined> {
    const script = this._currentScript()
    if (!script || script.steps.length + getAudios(script).length === 0) return undefined
    const end = await stage.play(this._pieceOf(script))
    return end === 'cancelled' ? undefined : end === 'completed' || end === 'stopped'
  }

  /** Starts the current workflow, or stops the one that plays or is being prepared. */
  _toggleRun(): void {
    if (this._run) stage.stop()
    else void this._runScript()
  }

  /** Stops the playhead, the music and a running camera move at once. The next run continues from there. */
  _stopRun(): void {
    if (this._run) stage.stop()
  }

  /** Starts the workflow, or stops it when it is the one that plays. */
  async _triggerWorkflowShortcut(scriptId: string): Promise<true> {
    if (this._run?.script.id === scriptId) {
      this._stopRun()
      return true
    }
    // Has to come before `_runScript`, which makes a new request and so loses track of the running
    // show.
    this._run?.replace()
    if (this.store.getActiveScriptId() !== scriptId) this._openScript(scriptId)
    // The result is dropped: the promise resolves to true after the run has ended, even if the run
    // was refused or failed.
    await this._runScript()
    return true
  }

  async _runOneClickReload(options?: { readonly silent?: boolean }): Promise<boolean> {
    const script = this._currentScript()
    return script !== null && this._modelReload.run(script, options)
  }

  // The workflow on the page

  _currentScript(): WorkflowScript | null {
    // The stored id may belong to a deleted workflow. Then the first one in the list counts as
    // current, and null is left for an empty library.
    return this.store.getScript(this.store.getActiveScriptId()) ?? this.store.listScripts()[0] ?? null
  }

  _ensureActiveScript(): WorkflowScript {
    const script = this._currentScript() ?? this.store.createScript()
    // Stores the id when the workflow was only a fallback or has just been created, so that both
    // agree from now on.
    if (this.store.getActiveScriptId() !== script.id) this.store.setActiveScriptId(script.id)
    return script
  }

  _openScript(scriptId: string | null): void {
    if (this.store.getActiveScriptId() !== scriptId) this.store.setActiveScriptId(scriptId)
    this._closeEditor()
    // Works on the current workflow, so the active id must already have been changed.
    this.#clearOutdatedReloadFlags()
    this.#display.openScript()
  }

  _setScriptMeta(script: WorkflowScript | null, patch: WorkflowMeta): WorkflowScript | null {
    // Copies the existing members first, so a patch changes only those it names. A null script is
    // returned as null without touching the store.
    return script && this.store.updateScript(script.id, { meta: { ...script.meta, ...patch } })
  }

  _toggleWorkflowLoop(scriptId: string | null = null): boolean {
    const script = this.store.getScript(scriptId) ?? this._currentScript()
    // A missing setting counts as off: undefined becomes true, and true becomes false.
    const changed = this._setScriptMeta(script, { loopPlayback: script?.meta.loopPlayback !== true })
    this._renderWithScroll()
    return changed !== null
  }

  // Steps

  get _selectedStepId(): string | null {
    return firstStepId(this._selectedStepIds)
  }

  _addResourceToScript(resource: CPResource, position?: ClipPosition): boolean {
    return addResource(this, resource, position)
  }

  _openEditor(stepId: string | null): boolean {
    // Null or the id of a step in another workflow changes nothing, neither the selection nor an
    // open editor.
    if (!this._currentScript()?.steps.some(({ id }) => id === stepId)) return false
    this._editedStepId = stepId
    selectOnlyStep(this, stepId)
    this.#display.openEditor()
    return true
  }

  _closeEditor(): void {
    // Runs while `_editedStepId` still names the step that is being left.
    this.#display.leaveEditor()
    this._editedStepId = null
    // Empties the selection even if no editor was open, for example when `_openScript` calls this.
    setSelected(this, [])
  }

  _resolveStepDisplay(step: WorkflowStep): StepDisplay {
    return workflowGetStepDisplay(step, this._activeModule, this.#display.resources)
  }

  _expressionChange(step: WorkflowStep): string {
    return this.#display.resources.expressionChange(step.id)
  }

  _stepHasFixedDuration(step: WorkflowStep): boolean {
    return stepHasFixedDuration(step)
  }

  _scrollStepIntoView(stepId: string): void {
    this.#display.scrollToStep(stepId)
  }

  // The layout

  _timelineScale(): number {
    // Bounded at each reading, because `_uiState` may hold any value that was stored or assigned.
    return boundedScale(this._uiState.timelineScale)
  }

  _saveUiState(): void {
    // Saves the whole layout, so callers change `_uiState` in place first and then call this.
    cpStateStore.setUi(WORKFLOW_UI_STATE_KEY, this._uiState)
  }

  _toggleSidebar(): void {
    this._uiState.sidebarCollapsed = !this._uiState.sidebarCollapsed
    this._saveUiState()
    this.showLayout()
  }

  _showModule(moduleId: string): void {
    this._activeModule = moduleId
    cpStateStore.setUi(WORKFLOW_ACTIVE_MODULE_KEY, moduleId)
    this.#display.drawModule()
  }

  _showAs(viewMode: WorkflowViewMode): void {
    // Set before drawing, because the timeline finds its scrolling element only while this is
    // `timeline`.
    this._viewMode = viewMode
    cpStateStore.setUi(WORKFLOW_VIEW_MODE_KEY, viewMode)
    this.#display.drawViewMode()
  }

  // Drawing

  _renderWithScroll(): void {
    this.#display.draw()
  }

  _syncStepState(): void {
    this.#display.drawSoon()
  }

  showSteps(): void {
    this.#display.drawRunningSteps()
  }

  showLayout(): void {
    this.#display.drawLayout()
  }

  _showWorkflowNotice(message: string, type?: NoticeType, ttlMs?: number): void {
    this.#display.notices.show(message, type, ttlMs)
  }

  // Called from the browser console

  _getAudios(script: WorkflowScript | null): WorkflowAudioClip[] {
    return getAudios(script)
  }

  _canPublishLivePresetPackage(): boolean {
    return canPublish()
  }
}
