import { render } from 'lit-html'
import { nameAll } from '../../../components/while-near.ts'
import type { BundleImport } from '../panel.ts'
import { importWorkflow } from '../share/workflows/import-bundle.ts'
import type { ClickMeta } from '../tab-base.ts'
import { repairWorkflowAudios } from './audio/audio-service.ts'
import { readClipFiles } from './audio/clip-files.ts'
import { selectOnlyStep, setSelected } from './clips/selection.ts'
import { CPEditingTab } from './editing-tab.ts'
import { StepListHands } from './editor/step-list-hands.ts'
import { StepRows } from './editor/step-rows.ts'
import { answerClick } from './frame/clicks.ts'
import { DividerHands, sidebarDivider, splitDivider } from './frame/dividers.ts'
import { mark, unmark } from './frame/marks.ts'
import { Notices } from './frame/notices.ts'
import { type TabHands, tabView } from './frame/tab-view.ts'
import type { NoticeType, WorkflowViewMode } from './host.ts'
import { bindWorkflowKeyboard } from './keyboard.ts'
import { keepingRowFocus } from './list/keep-row-focus.ts'
import { ListHands } from './list/list-hands.ts'
import { Materials } from './materials/materials.ts'
import { readTabsOf } from './run/unread-tabs.ts'
import { WorkflowTimelineView } from './timeline/timeline.ts'
import { WorkflowTimelineController } from './timeline/timeline-controller.ts'
import './workflow.css'

declare module '../panel.ts' {
  interface PanelTabs {
    workflow: CPWorkflowTab
  }
}

/** The workflow tab on the page: the list, the materials and the timeline. */
export class CPWorkflowTab extends CPEditingTab {
  _contextActive = false

  readonly #materials = new Materials(this)
  readonly #timeline = new WorkflowTimelineView(this, () => this.#stepList)
  readonly #rows = new StepRows(this, () => this.#stepList)
  readonly #notices = new Notices(() => this._syncStepState())
  readonly #hands: TabHands = {
    list: new ListHands(this),
    materials: this.#materials,
    timeline: new WorkflowTimelineController(this.#timeline),
    steps: new StepListHands(this, this.#rows),
    sidebarDivider: new DividerHands(this, sidebarDivider),
    splitDivider: new DividerHands(this, splitDivider),
  }
  #sizes: ResizeObserver | null = null
  #nextFrame = 0
  #followedStep: string | undefined
  #followedAt = 0
  #hasKeyboard = false
  /** Where the list of workflows was scrolled to when the user left it last. */
  #listTop: number | undefined

  // What the panel asks

  render(container: HTMLElement): void {
    if (container === this.#place) this.#show(container)
  }

  #show(place: HTMLElement): void {
    this._contextActive = true
    // Another tab had the place: the editor has gone, with what stood in its fields, and so has the view
    const isBack = !place.querySelector('.cp-wf-shell')
    if (isBack) {
      this._editedStepId = null
      this.#timeline.openAtPlayhead()
    }
    this.#draw()
    if (isBack) this.#scrollListBack(place)
    void this.#readTargets()
    this.#materials.draw()
    this.#watchSizes(place)
    this.cp.getTab('expressions')?._startPolling()
    if (!this.#hasKeyboard) bindWorkflowKeyboard(this)
    this.#hasKeyboard = true
  }

  #scrollListBack(place: HTMLElement): void {
    const list = scriptListIn(place)
    if (this.#listTop === undefined) this.#showActiveScript()
    else if (list) list.scrollTop = this.#listTop
  }

  #showActiveScript(): void {
    nameAll()
    this.#place?.querySelector('.cp-wf-script-item.active')?.scrollIntoView({ block: 'nearest' })
  }

  /** A failure is told where the cards are shown. */
  async #readTargets(): Promise<void> {
    const steps = this._currentScript()?.steps ?? []
    if (await readTabsOf(this.cp, steps)) this._renderWithScroll()
  }

  /** What plays goes on. */
  override onDeactivate(): void {
    this.#listTop = scriptListIn(super.getContainer())?.scrollTop ?? this.#listTop
    this.#materials.leave()
    this.cp.getTab('expressions')?._stopPolling()
    this._contextActive = false
    this.#sizes?.disconnect()
    this.#sizes = null
    unmark(super.getContainer())
    // By then the next tab has the place
    queueMicrotask(() => this.#timeline.draw())
  }

  override onDataRefreshed(): void {
    if (this.#place) this.#show(this.#place)
  }

  override onModelChanged(): void {
    this.onDataRefreshed()
  }

  override onModelConfigReloadStatusChanged(): void {
    const script = this._currentScript()
    if (script) this._modelReload.forgetMetNeeds(script)
    this._renderWithScroll()
  }

  /** The line above the steps tells which ones a run would turn off. A show changes them all the time. */
  onExpressionsChanged(): void {
    if (!this._run) this._syncStepState()
  }

  override handleClick(event: MouseEvent, meta: ClickMeta = {}): boolean {
    const isForEditor = (event.target as Element).closest('.cp-wf-editor-popover, .cp-wf-step-config')
    if (this._editedStepId !== null && !isForEditor) this._closeEditor()
    return this.#materials.click(event, meta) || answerClick(this, event, meta)
  }

  /** For a bundle that was opened elsewhere. */
  _importWorkflow(options?: BundleImport): Promise<void> {
    return importWorkflow(this, options)
  }

  // Drawing

  /** Null while another tab has it, or the panel is closed. */
  get #place(): HTMLElement | null {
    return this.cp.currentTab === 'workflow' && this.cp.isActive() ? super.getContainer() : null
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
    this.resources.forget(script.steps)
    repairWorkflowAudios(this, script)
    this.#drawFrame()
    this.#drawSteps()
    readClipFiles(this, script)
  }

  #drawFrame(): void {
    const place = this.#place
    if (!place) return
    mark(place, this._viewMode)
    const view = tabView(this, this.#hands, this.#materials.content(), this.#notices.current)
    keepingRowFocus(place, () => render(view, place))
  }

  /** Each draws only in its own view. */
  #drawSteps(): void {
    this.#timeline.draw()
    this.#rows.draw()
  }

  /** With the next frame, however much changes until then. */
  _syncStepState(): void {
    if (!this.#place || this.#nextFrame) return
    this.#nextFrame = requestAnimationFrame(() => {
      this.#nextFrame = 0
      this.#drawFrame()
      this.#drawSteps()
    })
  }

  /** They come by the dozen. On the timeline the playhead marks them as it goes. */
  protected showSteps(): void {
    if (!this.#place) return
    this.#rows.draw()
    this.#followSteps()
  }

  /** The view goes to a step that has just begun, and stays there long enough to be read. */
  #followSteps(): void {
    const newest = [...this._runningStepIds].at(-1)
    const now = performance.now()
    if (!newest || newest === this.#followedStep || now - this.#followedAt < 2000) return
    this.#followedStep = newest
    this.#followedAt = now
    this._scrollStepIntoView(newest)
  }

  #watchSizes(place: HTMLElement): void {
    this.#sizes ??= new ResizeObserver(() => this.showLayout())
    this.#sizes.observe(place)
    if (this.#stepList) this.#sizes.observe(this.#stepList)
  }

  _openScript(scriptId: string | null): void {
    this.#timeline.openAtPlayhead()
    if (this.store.getActiveScriptId() !== scriptId) this.store.setActiveScriptId(scriptId)
    this._closeEditor()
    this.onModelConfigReloadStatusChanged()
    this.#showActiveScript()
    void this.#readTargets()
  }

  _openEditor(stepId: string | null): boolean {
    if (!this._currentScript()?.steps.some(({ id }) => id === stepId)) return false
    this._editedStepId = stepId
    selectOnlyStep(this, stepId)
    // It finds its place by the step
    this.#drawSteps()
    this.#drawFrame()
    this.#place?.querySelector<HTMLElement>('#cp-wf-edit-name')?.focus()
    return true
  }

  _closeEditor(): void {
    // The keys that led there lead on from the steps
    if (document.activeElement?.closest('.cp-wf-editor-popover')) this.#stepList?.focus({ preventScroll: true })
    this._editedStepId = null
    setSelected(this, [])
  }

  _scrollStepIntoView(stepId: string): void {
    const data = this._currentScript()?.steps.find(({ id }) => id === stepId)
    if (data) this.#timeline.reveal({ kind: 'step', data })
    this.#rows.reveal(stepId)
  }

  _showWorkflowNotice(message: string, type?: NoticeType, ttlMs?: number): void {
    this.#notices.show(message, type, ttlMs)
  }

  showLayout(): void {
    this.#drawFrame()
    this.#timeline.lookAgain()
    this.#rows.lookAgain()
  }

  _toggleSidebar(): void {
    this._uiState.sidebarCollapsed = !this._uiState.sidebarCollapsed
    this._saveUiState()
    this.showLayout()
  }

  _showModule(moduleId: string): void {
    this.showModule(moduleId)
    this.#drawFrame()
    this.#materials.draw()
  }

  _showAs(viewMode: WorkflowViewMode): void {
    this.showAs(viewMode)
    // The timeline and the list share a box, but no place in it
    this.#stepList?.scrollTo(0, 0)
    this.#timeline.openAtPlayhead()
    this._renderWithScroll()
  }
}

function scriptListIn(place: HTMLElement | null): Element | null {
  return place?.querySelector('.cp-wf-script-list') ?? null
}
