/*
 * Builds the parts of a browser inside the page as templates: buttons, address, the area for the
 * web site and the messages about its problems. Nothing here keeps state. The functions read the
 * web view's `state` at each call, so the caller has to render again when it changes, as
 * `showSite` does on `statechange`. Before there is a web view they accept null.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import type { ViewProblem, ViewState } from '../../../bridge/web-views.ts'
import { i18n } from '../../services/i18n.ts'
import type { LazyWebview } from '../../utils/lazy-webview.ts'
import { icon } from '../icon.ts'
import './browser.css'

export interface BrowserButton {
  readonly icon: string
  readonly emoji: string
  /**
   * Both tooltip and accessible name, as the button shows only an icon.
   */
  readonly title: string
  readonly id?: string
  readonly isDisabled?: boolean
  /** Every click of a quick series counts, not only the first. */
  readonly isPressedRepeatedly?: boolean
  readonly onClick: () => unknown
}

export function browserButton(button: BrowserButton): TemplateResult {
  // `nothing` leaves the `id` attribute out, where undefined would give an empty one.
  const { title, id = nothing, isDisabled = false, isPressedRepeatedly = false, onClick } = button
  // `data-each-click` is what `ignoreSecondClicks` looks for: without it, a second click on Back
  // within 300 ms would be stopped.
  return html`
    <button class="btn btn-ghost btn-icon" type="button" id=${id} title=${title} aria-label=${title}
      ?disabled=${isDisabled} ?data-each-click=${isPressedRepeatedly} @click=${onClick}>${icon(button.icon, button.emoji)}</button>
  `
}

/** `ids` begins the ids of both buttons: `shop` gives `shop-back` and `shop-forward`. */
export function historyButtons(webview: LazyWebview | null, ids?: string): TemplateResult {
  // Without a web view both values are false, so both buttons are disabled.
  const { canGoBack = false, canGoForward = false }: Partial<ViewState> = webview?.state ?? {}
  return html`
    ${browserButton({
      id: ids && `${ids}-back`,
      icon: 'arrow-left',
      emoji: '←',
      title: i18n.t('browser.back'),
      isDisabled: !canGoBack,
      isPressedRepeatedly: true,
      onClick: () => webview?.goBack(),
    })}
    ${browserButton({
      id: ids && `${ids}-forward`,
      icon: 'arrow-right',
      emoji: '→',
      title: i18n.t('browser.forward'),
      isDisabled: !canGoForward,
      isPressedRepeatedly: true,
      onClick: () => webview?.goForward(),
    })}
  `
}

export function browserAddress(id: string, address: string): TemplateResult {
  return html`<div class="browser-address">${icon('lock', '🔒')}<span id=${id}>${address}</span></div>`
}

/** Shown instead of a web site when this build has no address for it. */
export function missingAddress(): TemplateResult {
  return html`
    <div class="browser-content">
      <div class="empty-state is-error">
        <img src="assets/spot-plug.svg" alt="">
        <strong>${i18n.t('browser.unset')}</strong>
        <span>${i18n.t('browser.unsetHelp')}</span>
      </div>
    </div>
  `
}

/** Holds the web site. Shows a loading bar, or an error message with a button that reloads the site. */
export function browserContent(
  placeholderId: string,
  webview: LazyWebview | null,
  tryAgain = () => webview?.reload(),
): TemplateResult {
  // A problem takes precedence over loading, so the message and the bar don't appear together. The
  // placeholder is rendered in either case, because `showSite` passes its id to
  // `ensureLazyWebview`.
  const { isLoading = false, trouble = null }: Partial<ViewState> = webview?.state ?? {}
  return html`
    <div class="browser-content">
      ${isLoading && !trouble ? html`<div class="browser-loading" role="status" aria-label=${i18n.t('common.loading')}></div>` : nothing}
      ${trouble ? siteProblem(trouble, tryAgain) : nothing}
      <div id=${placeholderId}></div>
    </div>
  `
}

/**
 * Keys for `i18n.t`, not texts. The `Record` type makes the compiler demand an entry for each new
 * `ViewProblem`.
 */
const problemTexts: Readonly<Record<ViewProblem, { readonly title: string; readonly help: string }>> = {
  failed: { title: 'browser.failed', help: 'browser.failedHelp' },
  silent: { title: 'browser.silent', help: 'browser.silentHelp' },
  crashed: { title: 'browser.crashed', help: 'browser.crashedHelp' },
  unresponsive: { title: 'browser.unresponsive', help: 'browser.unresponsiveHelp' },
  closed: { title: 'browser.closed', help: 'browser.closedHelp' },
}

/**
 * The button calls `tryAgain`, which reloads the web view unless the caller of `browserContent`
 * passed something else.
 */
function siteProblem(trouble: ViewProblem, tryAgain: () => void): TemplateResult {
  const { title, help } = problemTexts[trouble]
  return html`
    <div class="empty-state is-error" role="alert">
      <img src="assets/spot-cloud.svg" alt="">
      <strong>${i18n.t(title)}</strong>
      <span>${i18n.t(help)}</span>
      <button class="btn" type="button" @click=${tryAgain}>${icon('refresh-cw', '↻')}${i18n.t('browser.refresh')}</button>
    </div>
  `
}
