/*
 * Turns a picture of the panel into the lit-html template of its frame: top bar, lock banner,
 * navigation, content area and cover. The functions keep no state, so a change shows up only when
 * the caller renders a new picture. Clicks are not handled here: the buttons carry data-cp-action
 * values or class names that bindRouting looks for on the root element, so both sides have to
 * change together.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { icon } from '../../components/icon.ts'
import { features } from '../../config/features.ts'
import { i18n } from '../../services/i18n.ts'
import { inUserLanguage } from '../../services/user-language.ts'
import { accountName, neighbours } from './neighbours.ts'
import { sidebarWidth } from './view-settings.ts'

/** What the frame of the panel shows at a moment. The tab draws itself into the content area. */
export interface PanelPicture {
  readonly model: ModelLine
  readonly lock: { readonly title: string; readonly detail: string } | null
  readonly sidebar: { readonly isCollapsed: boolean; readonly width: number }
  readonly entries: readonly TemplateResult[]
  readonly currentTab: string
  readonly cover: Cover
}

/**
 * An empty name is allowed; the top bar then shows a text chosen by the state.
 */
export interface ModelLine {
  readonly name: string
  /** `waiting`: VTube Studio is away, so nobody knows what viewers see. */
  readonly state: 'unread' | 'none' | 'live' | 'waiting'
}

/** What lies over the tab, which stays as it is below: its place, its focus and its sound. */
export type Cover =
  | { readonly kind: 'none' }
  | { readonly kind: 'loading' }
  | { readonly kind: "error"; readonly message: string }

/** The panel goes on trying by itself. */
export interface Retry {
  /** Why the last attempt failed; empty while there was none. */
  readonly lastResult: string
}

/**
 * The main element has no expression between its tags, so rendering the frame again updates its
 * attributes but leaves alone what the tab has drawn inside. The cover is a sibling of main for
 * the same reason: it can come and go without touching the tab.
 */
export function panelView(picture: PanelPicture): TemplateResult {
  const { lock, sidebar, cover } = picture
  return html`
    <div class="cp-container">
      ${topBar(picture.model)}
      ${
        lock
          ? html`
            <div class="cp-interaction-lock-banner" id="cp-interaction-lock-banner" role="status">
              ${icon('hourglass', '⏳')}<strong>${inUserLanguage(lock.title)}</strong><span>${inUserLanguage(lock.detail)}</span>
            </div>
          `
          : nothing
      }
      <div class="cp-body ${sidebar.isCollapsed ? 'cp-sidebar-collapsed' : ''}" style="--cp-sidebar-width: ${sidebar.width}px">
        <nav class="cp-sidebar" id="cp-tabs" aria-label=${i18n.t('cp.enterBtn')}>
          ${sidebarToggle(sidebar.isCollapsed)}
          ${picture.entries}
        </nav>
        <div class="cp-sidebar-resize" id="cp-sidebar-resize" role="separator" aria-orientation="vertical" tabindex="0"
          aria-valuemin=${sidebarWidth.min} aria-valuemax=${sidebarWidth.max} aria-valuenow=${sidebar.width}
          title=${i18n.t('cp.nav.resizeSidebar')}></div>
        <main class="cp-content" id="cp-content" data-active-tab=${picture.currentTab}></main>
        ${cover.kind === 'none' ? nothing : html`<div class="cp-cover">${coverView(cover)}</div>`}
      </div>
    </div>
  `
}

/**
 * A known name is shown in any state. Without one, "unread" gives the loading text and the other
 * states the text for no model, so an empty name with "waiting" reads as no model beside the
 * waiting badge. The account button needs both the feature switch and an account page that can
 * open; both are checked on each draw, so an account page that appears later shows up with the
 * next one.
 */
function topBar({ name, state }: ModelLine): TemplateResult {
  return html`
    <header class="cp-topbar" id="cp-model-bar">
      <div class="cp-model">
        <span class="icon" aria-hidden="true">🎭</span>
        <span class="cp-model-name">${name || i18n.t(state === 'unread' ? 'cp.loading' : 'cp.noModelLoaded')}</span>
        ${state === 'live' ? html`<span class="badge badge-live">${i18n.t('cp.modelLoaded')}</span>` : nothing}
        ${
          state === 'waiting'
            ? html`<span class="badge badge-warning" role="status"><span class="spinner"></span>${i18n.t('cp.waitingForVts')}</span>`
            : nothing
        }
      </div>
      ${features.isEnabled('showAccountEntry') && neighbours.accountPage?.open ? accountButton() : nothing}
      <button class="btn btn-ghost cp-btn-refresh" type="button" data-cp-action="refresh" title=${i18n.t('cp.refresh')}>
        <span class="icon" aria-hidden="true">🔄</span>${i18n.t('cp.refresh')}
      </button>
      <button class="btn btn-ghost cp-btn-back" type="button" data-cp-action="back" title=${i18n.t('cp.backToLauncher')}>
        <span class="icon" aria-hidden="true">←</span>${i18n.t('cp.backToLauncher')}
      </button>
    </header>
  `
}

/**
 * Null and an empty name mean different things, so null is tested before the fallback with ||.
 * Null gives the general account label, an empty name the label for being logged in, and any other
 * name is shown itself.
 */
function accountButton(): TemplateResult {
  const name = accountName()
  return html`
    <button class="btn btn-ghost" type="button" data-cp-action="open-account" title=${i18n.t('cp.openAccount')}>
      ${icon('circle-user-round', '👤')}${name === null ? i18n.t('cp.account') : name || i18n.t('cp.loggedIn')}
    </button>
  `
}

/**
 * The label names what a click will do, not the present state. aria-expanded is bound as a plain
 * attribute, so false is written out as "false" instead of the attribute being dropped.
 */
function sidebarToggle(isCollapsed: boolean): TemplateResult {
  const title = isCollapsed ? i18n.t('cp.nav.expandSidebar') : i18n.t('cp.nav.collapseSidebar')
  return html`
    <button class="cp-sidebar-toggle" type="button" data-cp-action="toggle-sidebar"
      title=${title} aria-label=${title} aria-expanded=${!isCollapsed}>${isCollapsed ? '☰' : '‹'}</button>
  `
}

/**
 * The type leaves out "none", which panelView handles before calling, so whatever is not loading
 * here is an error. The retry button has no data-cp-action; followNavigation finds it by the class
 * cp-btn-refresh, which therefore must stay. That path is taken before the lock is checked, so
 * retrying also works while the panel is locked.
 */
function coverView(cover: Exclude<Cover, { readonly kind: 'none' }>): TemplateResult {
  if (cover.kind === 'loading') {
    return html`<div class="cp-panel-loading" role="status"><span class="spinner"></span>${i18n.t('cp.loading')}</div>`
  }
  return html`
    <div class="empty-state is-error" role="alert">
      <span class="icon" aria-hidden="true">⚠️</span>
      <span>${inUserLanguage(cover.message)}</span>
      ${cover.retry ? retryLine(cover.retry) : nothing}
      <button class="btn cp-btn-refresh" type="button">
        <span class="icon" aria-hidden="true">🔄</span>${i18n.t('cp.retry')}
      </button>
    </div>
  `
}

function retryLine({ lastResult }: Retry): TemplateResult {
  const text = lastResult
    ? i18n.t('cp.vtsAutoRetryWithError', { error: inUserLanguage(lastResult) })
    : i18n.t('cp.vtsAutoRetry')
  return html`
    <div class="cp-vts-auto-retry">
      <span class="spinner"></span><span class="cp-vts-auto-retry-detail">${text}</span>
    </div>
  `
}
