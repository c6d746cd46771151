import { render } from 'lit-html'
import { renderNames } from '../../../../components/lazy-list.ts'
import type { ClickMeta } from '../../tab-base.ts'
import { repairWorkflowAudios } from '../audio/audio-service.ts'
import { readClipFiles } from '../audio/clip-files.ts'
import { CatalogSnapshot } from '../editor/catalog-snapshot.ts'
import { StepDragHandler } from '../editor/step-drag.ts'
import { StepRows } from '../editor/step-rows.ts'
import { bindWorkflowKeyboard } from '../keyboard.ts'
import { drawKeepingRowFocus } from '../list/keep-row-focus.ts'
import { ListDragHandler } from '../list/list-drag.ts'
import { Materials } from '../materials/materials.ts'
import { loadTabListsOf } from '../run/load-tab-lists.ts'
import { WorkflowTimelineView } from '../timeline/timeline.ts'
import { WorkflowTimelineController } from '../timeline/timeline-controller.ts'
import type { CPWorkflowTab } from '../workflow-tab.ts'
import { refreshStage } from './cleared-first.ts'
import { DividerHandler, sidebarDivider, splitDivider } from './dividers.ts'
import { removeLayoutClasses, setLayoutClasses } from './layout-classes.ts'
import { Notices } from './notices.ts'
import { type TabHandlers, tabView } from './tab-view.ts'

/** Draws the workflow tab on the page: the list of workflows, the materials, and the steps of the current workflow. */
export class WorkflowTabDisplay {
  readonly resources: CatalogSnapshot
  readonly notices = new Notices(() => this.drawSoon())
  readonly #tab: CPWorkflowTab
  readonly #materials: Materials
  readonly #timeline: WorkflowTimelineView
  readonly #rows: StepRows
  readonly #handlers: TabHandlers
  #sizeObserver: ResizeObserver | null = null
  #nextFrame = 0
  #followedStep: string | undefined
  #followedAt = 0
  #hasKeyboard = false
  /** Scroll position of the workflow list when the user left the tab last. */
  #listTop: number | undefined

  constructor(tab: CPWorkflowTab) {
    this.#tab = tab
    this.resources = new CatalogSnapshot(tab.cp, tab.catalog)
    this.#materials = new Materials(tab)
    this.#timeline = new WorkflowTimelineView(tab, () => this.#stepList)
    this.#rows = new StepRows(tab, () => this.#stepList)
    this.#handlers = {
      list: new ListDragHandler(tab),
      materials: this.#materials,
      timeline: new WorkflowTimelineController(this.#timeline),
      steps: new StepDragHandler(tab, this.#rows),
      sidebarDivider: new DividerHandler(tab, sidebarDivider),
      splitDivider: new DividerHandler(tab, splitDivider),
      enterRunBar: () => this.#refreshStage(),
    }
  }

  /** Null while the panel shows another tab, or is closed. */
  get #container(): HTMLElement | null {
    const { cp } = this.#tab
    return cp.currentTab === 'workflow' && cp.isActive() ? this.#tab.getContainer() : null
  }

  get #stepList(): HTMLElement | null {
    return this.#container?.querySelector('#cp-wf-step-list') ?? null
  }

  // Opening and leaving

  /** Draws the tab and reads again what other tabs and VTube Studio have. Does nothing while the panel shows another tab. */
  open(): void {
    const container = this.#container
    if (!container) return
    const tab = this.#tab
    tab._contextActive = true
    // After another tab the container is empty: the step editor has lost what was in its fields
    const isBack = !container.querySelector('.cp-wf-shell')
    if (isBack) {
      tab._editedStepId = null
      this.#timeline.openAtPlayhead()
    }
    this.draw(() => isBack && this.#scrollListBack(container))
    void this.#loadTargetLists()
    this.#refreshStage()
    // With the cards in the same frame, steps of a running workflow would be late
    if (isBack) requestAnimationFrame(() => setTimeout(() => this.#materials.draw()))
    else this.#materials.draw()
    this.#watchSizes(container)
    tab.cp.getTab('expressions')?._startPolling()
    if (!this.#hasKeyboard) bindWorkflowKeyboard(tab)
    this.#hasKeyboard = true
  }

  /** Hands the container over to the next tab. A running workflow plays on. */
  leave(): void {
    const tab = this.#tab
    const container = tab.getContainer()
    this.#listTop = scriptListIn(container)?.scrollTop ?? this.#listTop
    this.#materials.leave()
    tab.cp.getTab('expressions')?._stopPolling()
    tab._contextActive = false
    this.#sizeObserver?.disconnect()
    this.#sizeObserver = null
    removeLayoutClasses(container)
    // Releases the timeline's elements, once the panel shows the next tab
    queueMicrotask(() => this.#timeline.draw())
  }

  /** Draws the workflow that the user has just opened. */
  openScript(): void {
    this.#timeline.openAtPlayhead()
    this.draw()
    this.#showActiveScript()
    void this.#loadTargetLists()
  }

  #scrollListBack(container: HTMLElement): void {
    const list = scriptListIn(container)
    if (this.#listTop === undefined) this.#showActiveScript()
    else if (list) list.scrollTop = this.#listTop
  }

  #showActiveScript(): void {
    renderNames()
    this.#container?.querySelector('.cp-wf-script-item.active')?.scrollIntoView({ block: 'nearest' })
  }

  /** Updates the line above the steps, which names what a run would clear from the scene. */
  #refreshStage(): void {
    if (!this.#tab._run) void refreshStage(this.#tab.cp)
  }

  /** Loads the lists of the tabs that the steps refer to. The tabs show their own failures. */
  async #loadTargetLists(): Promise<void> {
    const steps = this.#tab._currentScript()?.steps ?? []
    if (await loadTabListsOf(this.#tab.cp, steps)) this.draw()
  }

  // Drawing

  /**
   * Elements that stay on the page keep their scroll positions. `scroll` sets others before the steps are drawn, which
   * need the new layout as well: scrolling afterwards would force a second one.
   */
  draw(scroll?: () => void): void {
    if (!this.#container) return
    const tab = this.#tab
    const script = tab._ensureActiveScript()
    this.resources.reset(script)
    repairWorkflowAudios(tab, script)
    this.drawFrame()
    scroll?.()
    this.#drawSteps()
    readClipFiles(tab, script)
  }

  /** Draws all but the steps and the cards among the materials. */
  drawFrame(): void {
    const container = this.#container
    if (!container) return
    const tab = this.#tab
    setLayoutClasses(container, tab._viewMode)
    const view = tabView(tab, this.#handlers, this.#materials.content(), this.notices.current)
    drawKeepingRowFocus(container, () => render(view, container))
  }

  /** The timeline and the vertical list each draw only in their own view mode. */
  #drawSteps(): void {
    this.#timeline.draw()
    this.#rows.draw()
  }

  /** Draws once with the next frame, however often it is called until then. */
  drawSoon(): void {
    if (!this.#container || this.#nextFrame) return
    this.#nextFrame = requestAnimationFrame(() => {
      this.#nextFrame = 0
      this.drawFrame()
      this.#drawSteps()
    })
  }

  drawLayout(): void {
    this.drawFrame()
    this.#timeline.drawMissing()
    this.#rows.drawMissing()
  }

  drawModule(): void {
    this.drawFrame()
    this.#materials.draw()
  }

  drawViewMode(): void {
    // The timeline and the vertical list share an element, but not its scroll position
    this.#stepList?.scrollTo(0, 0)
    this.#timeline.openAtPlayhead()
    this.draw()
  }

  #watchSizes(container: HTMLElement): void {
    let isDrawn = true
    this.#sizeObserver ??= new ResizeObserver(() => {
      // The first call only reports the sizes at which the tab was just drawn
      if (!isDrawn) this.drawLayout()
      isDrawn = false
    })
    this.#sizeObserver.observe(container)
    if (this.#stepList) this.#sizeObserver.observe(this.#stepList)
  }

  // Steps

  /** Shows which steps run. On the timeline the playhead does that. */
  drawRunningSteps(): void {
    if (!this.#container) return
    this.#rows.draw()
    this.#followSteps()
  }

  /** Scrolls to the step that began last, at most every two seconds so that its name can be read. */
  #followSteps(): void {
    const newest = [...this.#tab._runningStepIds].at(-1)
    const now = performance.now()
    if (!newest || newest === this.#followedStep || now - this.#followedAt < 2000) return
    this.#followedStep = newest
    this.#followedAt = now
    this.scrollToStep(newest)
  }

  scrollToStep(stepId: string): void {
    const data = this.#tab._currentScript()?.steps.find(({ id }) => id === stepId)
    if (data) this.#timeline.reveal({ kind: 'step', data })
    this.#rows.reveal(stepId)
  }

  openEditor(): void {
    // The editor is placed beside its step, so the steps come first
    this.#drawSteps()
    this.drawFrame()
    this.#container?.querySelector<HTMLElement>('#cp-wf-edit-name')?.focus()
  }

  /** Gives the focus back to the steps, where the keyboard user came from. */
  leaveEditor(): void {
    if (document.activeElement?.closest('.cp-wf-editor-popover')) this.#stepList?.focus({ preventScroll: true })
  }

  /** True when the click was on a card or a control among the materials. */
  clickMaterials(event: MouseEvent, meta: ClickMeta): boolean {
    const isHandled = this.#materials.click(event, meta)
    if (isHandled) {
      // The click may have changed what steps do, such as the ⚡ of a folder
      this.resources.reset(this.#tab._ensureActiveScript())
      this.drawSoon()
    }
    return isHandled
  }
}

function scriptListIn(container: HTMLElement | null): Element | null {
  return container?.querySelector('.cp-wf-script-list') ?? null
}
