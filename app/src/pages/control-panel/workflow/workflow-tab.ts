import { render } from 'lit-html'
import { cpStateStore } from '../../../services/cp-state-store.ts'
import type { CPResource } from '../resource.ts'
import type { ClickMeta } from '../tab-base.ts'
import { WorkflowAudioService } from './audio/audio-service.ts'
import { readClipFiles } from './audio/clip-files.ts'
import { addResource } from './clips/add-steps.ts'
import type { Clip } from './clips/clip.ts'
import { firstStepId, WorkflowTimelineSelection } from './clips/selection.ts'
import { CatalogGlance } from './editor/glance.ts'
import { StepListHands } from './editor/list-hands.ts'
import { stepHasFixedDuration, workflowGetStepDisplay } from './editor/step-display.ts'
import { verticalList } from './editor/vertical-list.ts'
import { answerClick } from './frame/clicks.ts'
import { DividerHands, sidebarDivider, splitDivider } from './frame/dividers.ts'
import { type LayoutMode, layoutModeOf, readLayout } from './frame/layout.ts'
import { Notices } from './frame/notices.ts'
import { type TabHands, tabView } from './frame/tab-view.ts'
import type { ClipPlace, NoticeType, StepDisplay, WorkflowHost, WorkflowLayout, WorkflowViewMode } from './host.ts'
import { bindWorkflowKeyboard } from './keyboard.ts'
import { keepingRowFocus } from './list/keep-row-focus.ts'
import { ListHands } from './list/list-hands.ts'
import { Materials } from './materials/materials.ts'
import { CPPlaybackTab } from './playback-tab.ts'
import type { WorkflowAudioClip, WorkflowMeta, WorkflowScript, WorkflowStep } from './records.ts'
import { readTabsOf } from './run/unread-tabs.ts'
import { canPublish } from './share.ts'
import { boundedScale } from './timeline/geometry.ts'
import { Timeline } from './timeline/timeline.ts'
import { TimelineHands } from './timeline/timeline-hands.ts'
import { WorkflowTimelineModel } from './timeline-model.ts'
import { WORKFLOW_ACTIVE_MODULE_KEY, WORKFLOW_UI_STATE_KEY, WORKFLOW_VIEW_MODE_KEY } from './ui-keys.ts'
import './workflow.css'

declare module '../panel.ts' {
  interface PanelTabs {
    workflow: CPWorkflowTab
  }
}

/** The half of the workflow tab that the user sees: the list, the materials and the timeline. */
export class CPWorkflowTab extends CPPlaybackTab implements WorkflowHost {
  _activeModule = String(cpStateStore.getUi(WORKFLOW_ACTIVE_MODULE_KEY) || 'expressions')
  _viewMode: WorkflowViewMode = cpStateStore.getUi(WORKFLOW_VIEW_MODE_KEY) === 'vertical' ? 'vertical' : 'timeline'
  _uiState: WorkflowLayout = readLayout(cpStateStore.getUi(WORKFLOW_UI_STATE_KEY))
  _selectedStepIds = new Set<string>()
  _editedStepId: string | null = null
  _clipboardStep: readonly Clip[] = []
  _dragWorkflowResource: CPResource | null = null
  _contextActive = false

  readonly #resources = new CatalogGlance(this.catalog)
  readonly #materials = new Materials(this)
  readonly #timeline = new Timeline(this, () => this.#stepList)
  readonly #notices = new Notices(() => this._syncStepState())
  readonly #hands: TabHands = {
    list: new ListHands(this),
    materials: this.#materials,
    timeline: new TimelineHands(this.#timeline),
    steps: new StepListHands(this),
    sidebarDivider: new DividerHands(this, sidebarDivider),
    splitDivider: new DividerHands(this, splitDivider),
  }
  #sizes: ResizeObserver | null = null
  #nextFrame = 0
  #hasKeyboard = false

  // What the panel asks

  /** A live preset that plays on this tab brings a place of its own along, where nobody looks. */
  render(container: HTMLElement): void {
    if (container === this.#place) this.#show(container)
    else this.#timeline.drawInto(container, this._currentScript())
  }

  #show(place: HTMLElement): void {
    this._contextActive = true
    this.#draw()
    void this.#readTargets()
    this.#materials.draw()
    this.#watchSizes(place)
    if (!this.#hasKeyboard) bindWorkflowKeyboard(this)
    this.#hasKeyboard = true
  }

  /** A failure is told where the cards are shown. */
  async #readTargets(): Promise<void> {
    const steps = this._editedScript()?.steps ?? []
    if (await readTabsOf(this.catalog, steps)) this._renderWithScroll()
  }

  override onActivate(): void {
    if (this.#place) this.#show(this.#place)
  }

  /** What plays goes on. */
  override onDeactivate(): void {
    this.#materials.leave()
    this._contextActive = false
    this.#sizes?.disconnect()
    this.#sizes = null
    const place = super.getContainer()
    place?.classList.remove(
      'cp-workflow-root',
      'is-timeline',
      'is-vertical',
      ...layoutModes.map(mode => `layout-${mode}`),
    )
    delete place?.dataset.viewMode
    delete place?.dataset.layoutMode
  }

  override onDataRefreshed(): void {
    this.onActivate()
  }

  override onModelChanged(): void {
    this.onActivate()
  }

  override handleClick(event: MouseEvent, meta: ClickMeta = {}): boolean {
    if (this.#materials.click(event, meta)) return true
    const isForEditor = (event.target as Element).closest('.cp-wf-editor-popover, .cp-wf-step-config')
    if (this._editedStepId !== null && !isForEditor) this._closeEditor()
    return answerClick(this, event, meta)
  }

  // Drawing

  /** Null while another tab has it. */
  get #place(): HTMLElement | null {
    return this.cp.currentTab === 'workflow' ? super.getContainer() : null
  }

  get #stepList(): HTMLElement | null {
    return this.#place?.querySelector('#cp-wf-step-list') ?? null
  }

  /** What stays on the page keeps its scroll position by itself. */
  _renderWithScroll(): void {
    if (this.#place) this.#draw()
  }

  #draw(): void {
    const script = this._ensureActiveScript()
    this.#resources.forget()
    WorkflowAudioService.repairWorkflowAudios(this, script)
    this.#drawFrame()
    this.#drawSteps()
    readClipFiles(this, script)
  }

  #drawFrame(): void {
    const place = this.#place
    if (!place) return
    place.classList.add('cp-workflow-root')
    place.classList.toggle('is-timeline', this._viewMode === 'timeline')
    place.classList.toggle('is-vertical', this._viewMode === 'vertical')
    place.dataset.viewMode = this._viewMode
    const view = tabView(this, this.#hands, this.#materials.content(), this.#notices.current)
    keepingRowFocus(place, () => render(view, place))
  }

  #drawSteps(): void {
    const list = this.#stepList
    if (this._viewMode === 'timeline') this.#timeline.draw()
    else if (list) render(verticalList(this, this._editedScript()), list)
  }

  /** With the next frame: steps of a show come by the dozen. */
  _syncStepState(): void {
    if (!this.#place || this.#nextFrame) return
    this.#nextFrame = requestAnimationFrame(() => {
      this.#nextFrame = 0
      this.#drawFrame()
      this.#drawSteps()
    })
  }

  #watchSizes(place: HTMLElement): void {
    this.#sizes ??= new ResizeObserver(() => {
      const mode = layoutModeOf(place.clientWidth)
      for (const other of layoutModes) place.classList.toggle(`layout-${other}`, other === mode)
      place.dataset.layoutMode = mode
      this.#timeline.lookAgain()
    })
    this.#sizes.observe(place)
    if (this.#stepList) this.#sizes.observe(this.#stepList)
  }

  // The workflow on the page

  _editedScript(): WorkflowScript | null {
    return super._currentScript()
  }

  _ensureActiveScript(): WorkflowScript {
    const script = this._editedScript() ?? this.store.createScript()
    if (this.store.getActiveScriptId() !== script.id) this.store.setActiveScriptId(script.id)
    return script
  }

  _openScript(scriptId: string | null): void {
    if (this.store.getActiveScriptId() !== scriptId) this.store.setActiveScriptId(scriptId)
    this._closeEditor()
    this._renderWithScroll()
    void this.#readTargets()
  }

  _setScriptMeta(script: WorkflowScript | null, patch: WorkflowMeta): WorkflowScript | null {
    return script && this.store.updateScript(script.id, { meta: { ...script.meta, ...patch } })
  }

  _toggleWorkflowLoop(scriptId: string | null = null): boolean {
    const script = this.store.getScript(scriptId) ?? this._editedScript()
    const changed = this._setScriptMeta(script, { loopPlayback: script?.meta.loopPlayback !== true })
    this._renderWithScroll()
    return changed !== null
  }

  /** Starts the workflow, or stops it when it is the one that plays. */
  async _triggerWorkflowShortcut(scriptId: string): Promise<true> {
    const isPlaying = this._run?.script.id === scriptId
    this._stopRun()
    if (isPlaying) return true
    if (this.store.getActiveScriptId() !== scriptId) this._openScript(scriptId)
    await this._runScript()
    return true
  }

  // Steps

  get _selectedStepId(): string | null {
    return firstStepId(this._selectedStepIds)
  }

  _openEditor(stepId: string | null): boolean {
    if (!this._editedScript()?.steps.some(({ id }) => id === stepId)) return false
    this._editedStepId = stepId
    WorkflowTimelineSelection.selectOnlyStep(this, stepId)
    this.#drawFrame()
    this.#place?.querySelector<HTMLElement>('#cp-wf-edit-name')?.focus()
    return true
  }

  _closeEditor(): void {
    this._editedStepId = null
    WorkflowTimelineSelection.setSelected(this, [])
  }

  _addResourceToScript(resource: CPResource, place?: ClipPlace): boolean {
    return addResource(this, resource, place)
  }

  _resolveStepDisplay(step: WorkflowStep): StepDisplay {
    return workflowGetStepDisplay(step, this._activeModule, this.#resources)
  }

  _stepHasFixedDuration(step: WorkflowStep): boolean {
    return stepHasFixedDuration(step)
  }

  _scrollStepIntoView(stepId: string): void {
    const data = this._editedScript()?.steps.find(({ id }) => id === stepId)
    if (data) this.#timeline.reveal({ kind: 'step', data })
    const row = this.#stepList?.querySelector(`.cp-wf-rows > [data-step-id="${CSS.escape(stepId)}"]`)
    row?.scrollIntoView({ block: 'nearest', behavior: 'smooth' })
  }

  // The playhead tells its time itself

  _setPlayheadUi(): void {
    this.#timeline.playhead.show()
  }

  /** While a workflow plays, the view goes after the playhead with each frame. */
  _followPlayhead(): void {}

  _showWorkflowNotice(message: string, type?: NoticeType, ttlMs?: number): void {
    this.#notices.show(message, type, ttlMs)
  }

  // How the user arranged the tab

  _timelineScale(): number {
    return boundedScale(this._uiState.timelineScale)
  }

  _saveUiState(): void {
    cpStateStore.setUi(WORKFLOW_UI_STATE_KEY, this._uiState)
  }

  showLayout(): void {
    this.#drawFrame()
    this.#timeline.lookAgain()
  }

  _toggleSidebar(): void {
    this._uiState.sidebarCollapsed = !this._uiState.sidebarCollapsed
    this._saveUiState()
    this.showLayout()
  }

  _showModule(moduleId: string): void {
    this._activeModule = moduleId
    cpStateStore.setUi(WORKFLOW_ACTIVE_MODULE_KEY, moduleId)
    this.#drawFrame()
    this.#materials.draw()
  }

  _showAs(viewMode: WorkflowViewMode): void {
    this._viewMode = viewMode
    cpStateStore.setUi(WORKFLOW_VIEW_MODE_KEY, viewMode)
    this._renderWithScroll()
  }

  // For files with workflows

  _getAudios(script: WorkflowScript | null): WorkflowAudioClip[] {
    return WorkflowTimelineModel.getAudios(script)
  }

  _canPublishLivePresetPackage(): boolean {
    return canPublish()
  }
}

const layoutModes: readonly LayoutMode[] = ['compact', 'medium', 'wide']
