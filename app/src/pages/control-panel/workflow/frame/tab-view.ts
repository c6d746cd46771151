/*
 * Builds the lit-html template for the workflow tab's frame from the host's current state and the
 * handlers passed in. `tabView` splits it into sidebar, materials, steps and step editor, and
 * small functions below it render the buttons and dividers. Nothing is stored here, so a change
 * shows only after the display renders a new template into the same container. Drags, keys and
 * pointer events go to the handler objects, while buttons get no click listener and carry only
 * classes and data attributes. The step list is left empty because the timeline or the vertical
 * rows draw into it afterwards.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { classMap } from 'lit-html/directives/class-map.js'
import { icon } from '../../../../components/icon.ts'
import { i18n } from '../../../../services/i18n.ts'
import type { Panel } from '../../panel.ts'
import * as WorkflowShortcutSupport from '../../shortcuts/shortcut-support.ts'
import { CPPlaybackCleanup } from '../cleanup/playback-cleanup.ts'
import { moduleIcon, workflowModuleLabel } from '../editor/step-display.ts'
import { stepEditor } from '../editor/step-editor.ts'
import type { WorkflowHost, WorkflowLayout, WorkflowViewMode } from '../host.ts'
import { nameOf, scriptList } from '../list/script-list.ts'
import { loadsOtherModel } from '../reload/steps-needing-reload.ts'
import { shortcutOf } from '../script-shortcuts.ts'
import { shareButtons } from '../share-buttons.ts'
import { arrangement, WORKFLOW_MODULES } from '../step-types.ts'
import { formatMs, runStartMs } from '../timeline-model.ts'
import type { WorkflowScript } from '../workflow-records.ts'
import { minSidebarWidth } from './layout.ts'
import type { Notice } from './notices.ts'
import { type PendingReload, pendingReload, preflightBanner } from './preflight.ts'
import { runWarnings } from './run-warnings.ts'

/** Event handlers of the tab's areas. */
export interface TabHandlers {
  /**
   * Each handler is an object rather than a function, so one instance receives several event types
   * through its `handleEvent` and can keep state between them, for example from dragstart to drop.
   */
  readonly list: EventListenerObject
  readonly materials: EventListenerObject
  /**
   * `timeline` and `steps` serve the same element, and `tabView` attaches just one of them at a
   * time.
   */
  readonly timeline: EventListenerObject
  readonly steps: EventListenerObject
  readonly sidebarDivider: EventListenerObject
  readonly splitDivider: EventListenerObject
  /** Called when the pointer enters the bar with the Run button. */
  readonly enterRunBar: () => void
}

/** Renders the tab without its steps and cards, which are rendered separately into their areas. */
export function tabView(
  host: WorkflowHost,
  handlers: TabHandlers,
  materials: TemplateResult | HTMLElement,
  notice: Notice | null,
): TemplateResult {
  const { sidebarCollapsed, sidebarWidth, splitRatio } = host._uiState
  // Both view modes share the step list element, so the view mode decides who gets its events.
  // After a switch, the next render replaces the handler, and the other one receives nothing more
  // from this element.
  const steps = host._viewMode === 'timeline' ? handlers.timeline : handlers.steps
  // The display looks up `.cp-wf-shell`, `#cp-wf-step-list` and `.cp-wf-script-list` by these
  // names. It takes a missing shell to mean that another tab has used the container, so renaming
  // one here breaks scrolling, focus or reopening there. The step list has no expression between
  // its tags, so lit-html leaves the separately drawn steps alone. Its `tabindex` lets it take the
  // focus when the step editor closes.
  return html`
    <div class="cp-wf-shell ${classMap({ 'sidebar-collapsed': sidebarCollapsed })}" style="--wf-sidebar-width: ${sidebarWidth}px">
      <aside class="cp-wf-sidebar">${sidebarCollapsed ? rail() : sidebar(host, handlers)}</aside>
      ${sidebarCollapsed ? nothing : sidebarHandle(handlers, host._uiState)}
      <div class="cp-wf-main" style="--wf-split: ${splitRatio}">
        <section class="cp-wf-material">
          <div class="cp-wf-area-head">
            <span class="cp-wf-area-title" title=${i18n.t('workflow.materialHint')}>${i18n.t('workflow.materialTitle')}</span>
            <div class="tabs cp-wf-module-tabs" id="cp-wf-module-tabs">${moduleTabs(host._activeModule)}</div>
          </div>
          <div class="cp-wf-embedded" id="cp-wf-embedded" aria-description=${i18n.t('workflow.materialHint')}
            @dblclick=${handlers.materials} @dragstart=${handlers.materials} @dragover=${handlers.materials} @drop=${handlers.materials}
            @dragend=${handlers.materials} @keydown=${handlers.materials}>${materials}</div>
        </section>
        ${splitHandle(handlers, splitRatio)}
        <section class="cp-wf-steps">
          ${stepsHead(host, notice, handlers)}
          <div class="cp-wf-step-list" id="cp-wf-step-list" tabindex="0" aria-label=${i18n.t('workflow.stepsTitle')}
            @pointerdown=${steps} @wheel=${steps} @scroll=${steps} @keydown=${steps} @dragstart=${steps}
            @dragover=${steps} @dragleave=${steps} @drop=${steps} @dragend=${steps}></div>
        </section>
        ${stepEditor(host)}
      </div>
    </div>
  `
}

/**
 * Replaces the whole sidebar content while it is collapsed, so the workflow list is not in the
 * page then. When the user leaves the tab in this state, the display keeps the scroll position it
 * had saved earlier.
 */
function rail(): TemplateResult {
  const title = i18n.t('workflow.expandSidebarTitle')
  return html`
    <button class="cp-wf-sidebar-rail" type="button" title=${title} aria-label=${title}>
      ${icon('panel-left-open', '⇔')}<span>${i18n.t('workflow.expand')}</span>
    </button>
  `
}

function sidebar(host: WorkflowHost, { list }: TabHandlers): TemplateResult {
  return html`
    <div class="cp-wf-area-head cp-wf-sidebar-top">
      <span class="cp-wf-area-title">${i18n.t('workflow.sidebarTitle')}</span>
      <button class="cp-action-btn cp-wf-sidebar-toggle" type="button" title=${i18n.t('workflow.toggleSidebarTitle')}
        aria-label=${i18n.t('workflow.toggleSidebarAria')}>${icon('panel-left-close', '⇔')}</button>
    </div>
    <div class="cp-wf-script-list" id="cp-wf-script-list" @keydown=${list} @dragstart=${list} @dragover=${list} @drop=${list}
      @dragend=${list}>${scriptList(host)}</div>
    <div class="cp-wf-sidebar-actions-bottom">
      <button class="btn btn-sm cp-wf-new-script" type="button">${icon('plus', '➕')}${i18n.t('workflow.newScript')}</button>
      <button class="btn btn-sm cp-wf-new-folder" type="button">${icon('folder-plus', '📁')}${i18n.t('workflow.newFolder')}</button>
      ${shareButtons()}
    </div>
  `
}

/**
 * Width and minimum are both in pixels, the same unit as `--wf-sidebar-width`. `tabView` leaves
 * the handle out while the sidebar is collapsed.
 */
function sidebarHandle({ sidebarDivider }: TabHandlers, { sidebarWidth }: WorkflowLayout): TemplateResult {
  return html`
    <div class="cp-sidebar-resize" role="separator" aria-orientation="vertical" tabindex="0"
      aria-valuemin=${minSidebarWidth} aria-valuenow=${sidebarWidth} title=${i18n.t('workflow.resizeSidebarTitle')}
      @pointerdown=${sidebarDivider} @keydown=${sidebarDivider}></div>
  `
}

function splitHandle({ splitDivider }: TabHandlers, ratio: number): TemplateResult {
  // The ratio is a fraction, but a separator's value runs from 0 to 100 by default, so 0.45 is
  // reported as 45.
  return html`
    <div class="cp-wf-split" role="separator" aria-orientation="horizontal" tabindex="0" aria-valuenow=${Math.round(ratio * 100)}
      title=${i18n.t('workflow.resizeSplitTitle')} @pointerdown=${splitDivider} @keydown=${splitDivider}></div>
  `
}

function moduleTabs(activeModule: string): readonly TemplateResult[] {
  // `arrangement` is not among the modules but gets a tab after them. Its `icon` holds several
  // entries, so the second is picked to give the object the single glyph that the loop expects.
  const modules = [...WORKFLOW_MODULES, { ...arrangement, icon: arrangement.icon[1] }]
  return modules.map(({ id, icon: glyph, color }) => {
    const label = workflowModuleLabel(id)
    return html`
      <button class="cp-wf-module-tab ${classMap({ active: id === activeModule })}" type="button" data-module-id=${id}
        title=${label} aria-pressed=${id === activeModule} style="--wf-step-color: ${color}"
      >${moduleIcon(id, glyph)}${label}</button>
    `
  })
}

function stepsHead(host: WorkflowHost, notice: Notice | null, { enterRunBar }: TabHandlers): TemplateResult {
  const script = host._currentScript()
  // Worked out once and handed to both the warnings and the reload button, so that the two agree
  // within one drawing.
  const pending = pendingReload(host.cp, script)
  // All three conditions must hold: no reload is under way, VTube Studio is not lost, and a run
  // would not load another model.
  const isReady = host._modelReload.inProgress === null && !host.cp.isVtsLost && !changesModel(host.cp, script)
  return html`
    <div class="cp-wf-area-head" @pointerenter=${enterRunBar}>
      <span class="cp-wf-area-title">${i18n.t('workflow.stepsTitle')}</span>
      ${preflightBanner(notice, script ? runWarnings(host, script, pending) : [], isReady)}
      <div class="cp-wf-controls">
        <div class="segmented">${viewButton(host, 'timeline', 'workflow.timelineMode')}${viewButton(host, 'vertical', 'workflow.verticalMode')}</div>
        ${quickSettings(script)}
        <button class="btn btn-ghost cp-wf-audio-import" type="button" title=${i18n.t('workflow.audio')}>${icon('music', '🎵')}${i18n.t('workflow.audio')}</button>
        ${runButton(host, script)}
        ${CPPlaybackCleanup.renderControls('cp-wf-cleanup-controls')}
        ${reloadButton(host, pending)}
      </div>
    </div>
  `
}

/** True when a run loads another model: the avatar leaves the stage for some seconds then. */
function changesModel(panel: Panel, script: WorkflowScript | null): boolean {
  // Disabled steps are left out, so a workflow whose only model change is switched off counts as
  // keeping its model. Without a workflow the list is empty.
  return loadsOtherModel(panel, script?.steps.filter(({ enabled }) => enabled) ?? [])
}

function viewButton({ _viewMode }: WorkflowHost, mode: WorkflowViewMode, text: string): TemplateResult {
  const name = i18n.t(text)
  return html`
    <button class="cp-wf-view-mode ${classMap({ active: mode === _viewMode })}" type="button" data-view-mode=${mode}
      title=${name} aria-pressed=${mode === _viewMode}>${name}</button>
  `
}

function quickSettings(script: WorkflowScript | null): TemplateResult {
  // Only a stored `true` counts as on; a missing setting or no workflow gives off.
  const loops = script?.meta.loopPlayback === true
  const id = script?.id ?? ''
  // An empty label means that no shortcut is bound. The button then loses `is-bound` and shows the
  // generic text instead of the keys.
  const keys = WorkflowShortcutSupport.label(shortcutOf(script))
  return html`
    <button class="btn btn-ghost cp-wf-shortcut-config ${classMap({ 'is-bound': keys !== '' })}" type="button"
      data-script-id=${id} data-no-wf-drop title=${i18n.t('workflow.shortcutTitle')}
    >${icon('keyboard', '⌨')}${keys || i18n.t('workflow.shortcutGeneric')}</button>
    <button class="btn btn-ghost cp-wf-loop-toggle ${classMap({ active: loops })}" type="button" data-script-id=${id}
      data-no-wf-drop aria-pressed=${loops} title=${i18n.t(loops ? 'workflow.loopOn' : 'workflow.loopOff')}
    >${icon('repeat', '🔁')}${i18n.t(loops ? 'workflow.loopOn' : 'workflow.loopOff')}</button>
  `
}

/** Renders the Run button. A click while the run is being prepared cancels it. */
function runButton(
  { _run, _workflowRunning, _modelReload }: WorkflowHost,
  script: WorkflowScript | null,
): TemplateResult {
  // Only a reload that belongs to a starting run changes this button's text. During any other
  // reload it still reads Run or Stop.
  const reload = _modelReload.inProgress?.beforeRun ? _modelReload.inProgress : null
  const text = reload ? reloadingText(reload.mode) : i18n.t(_run ? 'workflow.stop' : 'workflow.run')
  // The title names the workflow that is running, which can differ from the open one in `script`.
  const title = _run ? `${i18n.t('workflow.stop')} · ${nameOf(_run.script)}` : runStartText(script)
  // `_run` is set from the first check, `_workflowRunning` only once the checks have passed. With
  // a run set and the flag still false, the button is `is-preparing`; when the flag turns true it
  // becomes `is-running`.
  return html`
    <button class="btn btn-primary cp-wf-run ${classMap({ 'is-running': _workflowRunning, 'is-preparing': _run !== null && !_workflowRunning })}"
      type="button" title=${title} aria-busy=${reload ? 'true' : nothing}><span class="icon" aria-hidden="true">▶</span>${text}</button>
  `
}

function runStartText(script: WorkflowScript | null): string {
  // No workflow counts as 0, which gives the text for a run from the start. A start at 1500 ms
  // gives the text with the time.
  const from = script ? runStartMs(script) : 0
  return from > 0 ? i18n.t('workflow.runFrom', { time: formatMs(from) }) : i18n.t('workflow.runFromStart')
}

function reloadButton({ _modelReload }: WorkflowHost, pending: PendingReload | null): TemplateResult {
  const { inProgress } = _modelReload
  // A reload under way takes precedence over a pending one: with `reload` in progress and
  // `restart` pending, the button shows the reloading text. The final `reload` is reached only
  // when there is neither, and the button is hidden then.
  const mode = inProgress?.mode ?? pending?.mode ?? 'reload'
  const text = inProgress ? reloadingText(mode) : i18n.t(mode === 'restart' ? 'workflow.restartVts' : 'workflow.reload')
  // The button stays in the page and is merely hidden when there is nothing to reload. It is
  // disabled during every reload, including one that precedes a run.
  return html`
    <button class="btn cp-wf-reload" type="button" ?hidden=${!pending && !inProgress} ?disabled=${inProgress !== null}
      aria-busy=${inProgress ? 'true' : nothing}>${icon('refresh-cw', '♻')}${text}</button>
  `
}

/**
 * Shared by the Run button and the reload button, so both show the same words during a reload
 * before a run.
 */
function reloadingText(mode: PendingReload['mode']): string {
  return i18n.t(mode === 'restart' ? 'workflow.restarting' : 'workflow.reloading')
}
