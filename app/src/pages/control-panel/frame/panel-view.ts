/*
 * Builds the frame of the control panel as lit-html templates: top bar, lock banner, sidebar,
 * resize handle, content area and, if needed, a cover over the tab. The main function hands its
 * read-only props to small functions that each return one piece, and nothing here keeps state
 * between redraws. The kind of cover decides several things together: whether the tab is inert,
 * whether the model's badge shows, and which message lies over the tab. Buttons built here for the
 * top bar and sidebar carry a data-cp-action instead of a handler, while the stop button binds its
 * click directly.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { classMap } from 'lit-html/directives/class-map.js'
import type { Result } from '../../../../../shared/results.ts'
import { emptyState } from '../../../components/empty-state.ts'
import { icon } from '../../../components/icon.ts'
import { features } from '../../../config/features.ts'
import { i18n } from '../../../services/i18n.ts'
import { inUserLanguage, reasonOf } from '../../../services/user-language.ts'
import { stage } from '../../../stage/stage.ts'
import { type VtsProblem, vtsProblemBar, vtsProblemView } from '../../../vts-away/vts-away.ts'
import { accountName } from '../../account/signed-in.ts'
import { nameOf } from '../workflow/list/script-list.ts'
import type { WorkflowScript } from '../workflow/workflow-records.ts'
import { sidebarWidth } from './view-settings.ts'

/** Everything that the frame of the panel shows. The tab draws itself into the content area. */
export interface PanelProps {
  /**
   * May be empty. The top bar then shows a text that depends on `isModelKnown`.
   */
  readonly modelName: string
  /** Whether VTube Studio has shown the model since the panel was opened, and still answers. */
  readonly isModelLive: boolean
  /** Whether VTube Studio was already asked for its model. */
  readonly isModelKnown: boolean
  /** The last error while the panel tries to reach VTube Studio again. Null while VTube Studio answers. */
  readonly connectionError: string | null
  /**
   * Null leaves out the banner. Both texts pass through `inUserLanguage` when they are drawn.
   */
  readonly lock: { readonly title: string; readonly detail: string } | null
  /**
   * The width is in pixels, and is written to the page even while the sidebar is collapsed.
   */
  readonly sidebar: { readonly isCollapsed: boolean; readonly width: number }
  /**
   * Drawn in the given order, below the toggle and the buttons for export and import.
   */
  readonly entries: readonly TemplateResult[]
  readonly currentTab: string
  /**
   * Null leaves the tab uncovered and usable.
   */
  readonly cover: Cover | null
  /** The running workflow, also one of a live preset. It goes on with its music even if VTube Studio doesn't answer. */
  readonly playing: WorkflowScript | null
}

/** Covers the tab. The tab below keeps its content, focus and sound. */
export type Cover =
  /** `isDelayed`: wait before showing it, since cards are visible and a short wait would make them flicker. */
  | { readonly kind: 'loading'; readonly isDelayed: boolean }
  | { readonly kind: 'error'; readonly failure: Result }
  | { readonly kind: 'no-model' }
  /** `isBar`: cover only the lower edge, since the tab can be used without VTube Studio. */
  | { readonly kind: 'away'; readonly reason: VtsProblem; readonly isBar: boolean; readonly help: () => void }

/**
 * A bar leaves the tab usable, so it must not make the content inert. The other kinds of cover
 * have no `isBar`, hence the check of the kind first.
 */
function isBar(cover: Cover | null): boolean {
  return cover?.kind === 'away' && cover.isBar
}

/** Whether the tab below shows outdated information. */
function isOutdated(cover: Cover | null): boolean {
  // A loading cover doesn't count, so the badge stays and the tab isn't made inert. A bar does
  // count: it hides the badge although the tab stays usable.
  return cover !== null && cover.kind !== 'loading'
}

/**
 * The content element has no child expression, so a redraw leaves alone what the tab has drawn
 * into it. The cover is its sibling and not its child, because `inert` on the content would
 * otherwise disable the buttons of the cover too.
 */
export function panelView(props: PanelProps): TemplateResult {
  const { lock, sidebar, currentTab, cover } = props
  return html`
    <div class="cp-container">
      ${topBar(props)}
      ${
        lock
          ? html`
            <div class="cp-interaction-lock-banner" id="cp-interaction-lock-banner" role="status">
              ${icon('hourglass', '⏳')}<strong>${inUserLanguage(lock.title)}</strong><span>${inUserLanguage(lock.detail)}</span>
            </div>
          `
          : nothing
      }
      <div class="cp-body ${classMap({ 'cp-sidebar-collapsed': sidebar.isCollapsed, 'has-vts-bar': isBar(cover) })}" style="--cp-sidebar-width: ${sidebar.width}px">
        <nav class="cp-sidebar" id="cp-tabs" aria-label=${i18n.t('cp.enterBtn')}>
          ${sidebarToggle(sidebar.isCollapsed)}
          ${shareActions()}
          ${props.entries}
        </nav>
        <div class="cp-sidebar-resize" id="cp-sidebar-resize" role="separator" aria-orientation="vertical" tabindex="0"
          aria-valuemin=${sidebarWidth.min} aria-valuemax=${sidebarWidth.max} aria-valuenow=${sidebar.width}
          title=${i18n.t('cp.nav.resizeSidebar')}></div>
        <main class="cp-content" id="cp-content" data-active-tab=${currentTab} .inert=${isOutdated(cover) && !isBar(cover)}></main>
        ${cover ? coverView(cover, props) : nothing}
      </div>
    </div>
  `
}

/**
 * Without a name, the text is `cp.loading` until VTube Studio was asked for its model, and
 * `cp.noModelLoaded` after that. The badge is left out under an outdated cover, where it could
 * contradict the message.
 */
function topBar(props: PanelProps): TemplateResult {
  const { modelName, isModelKnown, cover } = props
  return html`
    <header class="cp-topbar" id="cp-model-bar">
      <div class="cp-model">
        <span class="icon" aria-hidden="true">🎭</span>
        <span class="cp-model-name">${modelName || i18n.t(isModelKnown ? 'cp.noModelLoaded' : 'cp.loading')}</span>
        ${isOutdated(cover) ? nothing : stageBadge(props)}
      </div>
      ${features.isEnabled('showAccountEntry') ? accountButton() : nothing}
      <button class="btn btn-ghost cp-btn-refresh" type="button" data-cp-action="refresh" title=${i18n.t('cp.refresh')}>
        <span class="icon" aria-hidden="true">🔄</span>${i18n.t('cp.refresh')}
      </button>
      <button class="btn btn-ghost cp-btn-back" type="button" data-cp-action="back" title=${i18n.t('cp.backToLauncher')}>
        <span class="icon" aria-hidden="true">←</span>${i18n.t('cp.backToLauncher')}
      </button>
    </header>
  `
}

/** Shows whether the model is loaded. Only shows that the panel waits while VTube Studio doesn't answer. */
function stageBadge({ isModelLive, connectionError }: PanelProps): TemplateResult | typeof nothing {
  // Comes before the check of the model, so a model that still counts as live shows no live badge
  // while the connection is being retried.
  if (connectionError !== null) {
    return html`<span class="badge badge-warning" role="status" title=${connectionError}><span class="spinner"></span>${i18n.t('cp.waitingForVts')}</span>`
  }
  return isModelLive ? html`<span class="badge badge-live">${i18n.t('cp.modelLoaded')}</span>` : nothing
}

function accountButton(): TemplateResult {
  const name = accountName()
  // Null and an empty name differ: null gives the general account label, while an empty name gives
  // `cp.loggedIn`. This is read at each draw, so a changed name shows only after the next redraw.
  const text = name === null ? i18n.t('cp.account') : name || i18n.t('cp.loggedIn')
  return html`
    <button class="btn btn-ghost cp-account" type="button" data-cp-action="open-account" title=${i18n.t('cp.openAccount')}>
      ${icon('circle-user-round', '👤')}<span>${text}</span>
    </button>
  `
}

function sidebarToggle(isCollapsed: boolean): TemplateResult {
  // Serves as tooltip and as accessible name, since the button itself contains only a symbol. It
  // names what a click will do, not the current state.
  const title = isCollapsed ? i18n.t('cp.nav.expandSidebar') : i18n.t('cp.nav.collapseSidebar')
  return html`
    <button class="cp-sidebar-toggle" type="button" data-cp-action="toggle-sidebar"
      title=${title} aria-label=${title} aria-expanded=${!isCollapsed}>${isCollapsed ? '☰' : '‹'}</button>
  `
}

function shareActions(): TemplateResult {
  return html`
    <div class="cp-global-share-actions">
      <button class="btn btn-ghost btn-sm" type="button" data-cp-action="export-control-panel"
        title=${i18n.t('cp.controlShare.exportTitle')}>${i18n.t('cp.exportAll')}</button>
      <button class="btn btn-ghost btn-sm" type="button" data-cp-action="import-control-panel"
        title=${i18n.t('cp.controlShare.importTitle')}>${i18n.t('cp.importAll')}</button>
    </div>
  `
}

/**
 * Each kind returns on its own, and what remains at the end must be an error. That is what lets
 * the compiler accept `cover.failure` there, so handle a new kind of cover before that point.
 */
function coverView(cover: Cover, { connectionError, playing }: PanelProps): TemplateResult {
  const stop = playing ? stopButton(playing) : nothing
  if (cover.kind === 'loading') {
    // No timer runs here for a delayed cover. It only gets the class `is-patient`.
    return html`
      <div class="cp-cover ${cover.isDelayed ? 'is-patient' : ''}">
        <div class="cp-panel-loading" role="status"><span class="spinner"></span>${i18n.t('cp.loading')}${stop}</div>
      </div>
    `
  }
  if (cover.kind === 'no-model') {
    return html`<div class="cp-cover">${emptyState({ icon: 'users-round', message: i18n.t('cp.noModelLoaded') })}</div>`
  }
  if (cover.kind === 'away') {
    // A bar leaves before the stop button is used, since the tab with its own button stays
    // visible.
    if (cover.isBar) return vtsProblemBar(cover.reason, cover.help)
    // Only these two reasons get the note about automatic retries. With `asks` or `refused`, for
    // example, the view appears without it.
    const waits = cover.reason === 'closed' || cover.reason === 'off'
    const more = html`<small class="cp-vts-auto-retry cp-vts-auto-retry-detail">${i18n.t('cp.vtsAutoRetry')}</small>`
    return html`<div class="cp-cover">${vtsProblemView(cover.reason, cover.help, html`${waits ? more : nothing}${stop}`)}</div>`
  }
  // An empty reason also falls back to the general text, so the alert isn't blank.
  const text = reasonOf(cover.failure) || i18n.t('models.unknownError')
  // The connection error is passed on only if it differs from the text above it. If both are the
  // same, the retry line stays general and the user doesn't read one message twice.
  return html`
    <div class="cp-cover">
      <div class="empty-state is-error">
        <span class="icon" aria-hidden="true">⚠️</span>
        <span role="alert">${text}</span>
        <div class="cp-vts-auto-retry">
          <span class="spinner"></span><span class="cp-vts-auto-retry-detail">${retryText(connectionError === text ? null : connectionError)}</span>
        </div>
        <button class="btn cp-btn-refresh" type="button">
          <span class="icon" aria-hidden="true">🔄</span>${i18n.t('cp.retry')}
        </button>
        ${stop}
      </div>
    </div>
  `
}

/** Stops the running workflow, since the cover hides the tab's own stop button. */
function stopButton(script: WorkflowScript): TemplateResult {
  // The script only supplies the name on the label. The click stops whatever the stage is running
  // at that moment.
  return html`
    <button class="btn btn-live" type="button" @click=${() => stage.stop()}
    >${icon('square-filled', '■')}${i18n.t('workflow.stop')} · ${nameOf(script)}</button>
  `
}

/**
 * Null and an empty error both give the text without an error.
 */
function retryText(error: string | null): string {
  return error ? i18n.t('cp.vtsAutoRetryWithError', { error }) : i18n.t('cp.vtsAutoRetry')
}
