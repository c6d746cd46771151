/*
 * Keeps the state that editing works on and passes most of the work on to helpers that take the
 * tab itself as their host. The open module, the view mode and the layout are read from
 * `cpStateStore` when the tab is created, and are written back one by one when they change. The
 * selection lives only in memory. Methods that change a workflow go through `store`, while opening
 * scripts, the step editor and notices are left to the subclass.
 */
import { cpStateStore } from '../../../services/cp-state-store.ts'
import { canPublish } from '../publish/creator-check.ts'
import type { CPResource } from '../resource.ts'
import { addResource } from './clips/add-steps.ts'
import type { Clip } from './clips/clip.ts'
import { firstStepId } from './clips/selection.ts'
import { CatalogGlance } from './editor/glance.ts'
import { stepHasFixedDuration, workflowGetStepDisplay } from './editor/step-display.ts'
import { readLayout } from './frame/layout.ts'
import type { ClipPlace, NoticeType, StepDisplay, WorkflowHost, WorkflowLayout, WorkflowViewMode } from './host.ts'
import { CPPlaybackTab } from './playback-tab.ts'
import { boundedScale } from './timeline/geometry.ts'
import { getAudios } from './timeline-model.ts'
import { WORKFLOW_ACTIVE_MODULE_KEY, WORKFLOW_UI_STATE_KEY, WORKFLOW_VIEW_MODE_KEY } from './ui-keys.ts'
import type { WorkflowAudioClip, WorkflowMeta, WorkflowScript, WorkflowStep } from './workflow-records.ts'

/** The half of the workflow tab that edits: what is open, what is chosen, and how the user has arranged it. */
export abstract class CPEditingTab extends CPPlaybackTab implements WorkflowHost {
  _activeModule = String(cpStateStore.getUi(WORKFLOW_ACTIVE_MODULE_KEY) || 'expressions')
  /**
   * Any stored value other than 'vertical', including none at all, gives the timeline.
   */
  _viewMode: WorkflowViewMode = cpStateStore.getUi(WORKFLOW_VIEW_MODE_KEY) === 'vertical' ? 'vertical' : 'timeline'
  _uiState: WorkflowLayout = readLayout(cpStateStore.getUi(WORKFLOW_UI_STATE_KEY))
  /**
   * Holds clip keys such as 'step:a', not bare step ids. Change it through `setSelected`, which
   * puts a new set here and then calls `_syncStepState`; adding to the set directly would skip
   * that call.
   */
  _selectedStepIds = new Set<string>()
  _editedStepId: string | null = null
  _clipboardStep: readonly Clip[] = []
  _dragWorkflowResource: CPResource | null = null
  /**
   * Answers from its cache until `forget` is called, so call that when the tabs' resources or the
   * steps on the page may have changed.
   */
  protected readonly resources = new CatalogGlance(this.cp, this.catalog)

  abstract _openScript(scriptId: string | null): void
  /**
   * The result decides what happens to the Enter key in the vertical list: on true the list
   * consumes the key press, on false the event goes on.
   */
  abstract _openEditor(stepId: string | null): boolean
  abstract _closeEditor(): void
  abstract _showWorkflowNotice(message: string, type?: NoticeType, ttlMs?: number): void

  // The workflow on the page

  _ensureActiveScript(): WorkflowScript {
    const script = this._currentScript() ?? this.store.createScript()
    if (this.store.getActiveScriptId() !== script.id) this.store.setActiveScriptId(script.id)
    return script
  }

  _setScriptMeta(script: WorkflowScript | null, patch: WorkflowMeta): WorkflowScript | null {
    // The merge is shallow: keys in `patch` win and the others stay. Without a script the store
    // isn't touched and the result is null.
    return script && this.store.updateScript(script.id, { meta: { ...script.meta, ...patch } })
  }

  _toggleWorkflowLoop(scriptId: string | null = null): boolean {
    const script = this.store.getScript(scriptId) ?? this._currentScript()
    // Only a stored `true` counts as on, so a workflow that never had the setting starts to loop
    // at the first toggle.
    const changed = this._setScriptMeta(script, { loopPlayback: script?.meta.loopPlayback !== true })
    this._renderWithScroll()
    return changed !== null
  }

  /** Starts the workflow, or stops it when it is the one that plays. */
  async _triggerWorkflowShortcut(scriptId: string): Promise<true> {
    // Has to be read before `_stopRun`, because it asks about the run that is about to be stopped.
    const isPlaying = this._run?.script.id === scriptId
    this._stopRun()
    if (isPlaying) return true
    // `_runScript` takes no id, so the wanted workflow must be opened first.
    if (this.store.getActiveScriptId() !== scriptId) this._openScript(scriptId)
    await this._runScript()
    return true
  }

  // Steps

  get _selectedStepId(): string | null {
    // Keys of other clips are passed over, so a selection of audio clips alone gives null.
    return firstStepId(this._selectedStepIds)
  }

  _addResourceToScript(resource: CPResource, place?: ClipPlace): boolean {
    return addResource(this, resource, place)
  }

  _resolveStepDisplay(step: WorkflowStep): StepDisplay {
    return workflowGetStepDisplay(step, this._activeModule, this.resources)
  }

  _stepHasFixedDuration(step: WorkflowStep): boolean {
    return stepHasFixedDuration(step)
  }

  // How the user arranged the tab

  _timelineScale(): number {
    return boundedScale(this._uiState.timelineScale)
  }

  _saveUiState(): void {
    cpStateStore.setUi(WORKFLOW_UI_STATE_KEY, this._uiState)
  }

  protected showModule(moduleId: string): void {
    this._activeModule = moduleId
    cpStateStore.setUi(WORKFLOW_ACTIVE_MODULE_KEY, moduleId)
  }

  protected showAs(viewMode: WorkflowViewMode): void {
    this._viewMode = viewMode
    cpStateStore.setUi(WORKFLOW_VIEW_MODE_KEY, viewMode)
  }

  // For files with workflows

  _getAudios(script: WorkflowScript | null): WorkflowAudioClip[] {
    return getAudios(script)
  }

  _canPublishLivePresetPackage(): boolean {
    return canPublish()
  }
}
