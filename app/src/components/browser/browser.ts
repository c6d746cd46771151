import { html, nothing, type TemplateResult } from 'lit-html'
import type { ViewState, ViewTrouble } from '../../../bridge/web-views.ts'
import { i18n } from '../../services/i18n.ts'
import type { LazyWebview } from '../../utils/lazy-webview.ts'
import { icon } from '../icon.ts'
import './browser.css'

/** Parts of a page that shows a web site: its bar and the site itself. */

export interface BrowserButton {
  readonly icon: string
  readonly emoji: string
  readonly title: string
  readonly id?: string
  readonly isDisabled?: boolean
  /** Of clicks in quick succession, each counts. */
  readonly takesEachClick?: boolean
  readonly onClick: () => unknown
}

export function browserButton(button: BrowserButton): TemplateResult {
  const { title, id = nothing, isDisabled = false, takesEachClick = false, onClick } = button
  return html`
    <button class="btn btn-ghost btn-icon" type="button" id=${id} title=${title} aria-label=${title}
      ?disabled=${isDisabled} ?data-each-click=${takesEachClick} @click=${onClick}>${icon(button.icon, button.emoji)}</button>
  `
}

/** Back and forward. Where their ids begin alike, they may be given. */
export function stepButtons(webview: LazyWebview | null, ids?: string): TemplateResult {
  const { canGoBack = false, canGoForward = false }: Partial<ViewState> = webview?.state ?? {}
  return html`
    ${browserButton({
      id: ids && `${ids}-back`,
      icon: 'arrow-left',
      emoji: '←',
      title: i18n.t('browser.back'),
      isDisabled: !canGoBack,
      takesEachClick: true,
      onClick: () => webview?.goBack(),
    })}
    ${browserButton({
      id: ids && `${ids}-forward`,
      icon: 'arrow-right',
      emoji: '→',
      title: i18n.t('browser.forward'),
      isDisabled: !canGoForward,
      takesEachClick: true,
      onClick: () => webview?.goForward(),
    })}
  `
}

export function browserAddress(id: string, address: string): TemplateResult {
  return html`<div class="browser-address">${icon('lock', '🔒')}<span id=${id}>${address}</span></div>`
}

/** In place of a site whose address this build was not given. */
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

/** The place of the site, what stands there when it cannot be shown, and the way to try again. */
export function browserContent(
  placeholderId: string,
  webview: LazyWebview | null,
  tryAgain = () => webview?.reload(),
): TemplateResult {
  const { isLoading = false, trouble = null }: Partial<ViewState> = webview?.state ?? {}
  return html`
    <div class="browser-content">
      ${isLoading && !trouble ? html`<div class="browser-loading" role="status" aria-label=${i18n.t('common.loading')}></div>` : nothing}
      ${trouble ? siteTrouble(trouble, tryAgain) : nothing}
      <div id=${placeholderId}></div>
    </div>
  `
}

const troubles: Readonly<Record<ViewTrouble, { readonly title: string; readonly help: string }>> = {
  failed: { title: 'browser.failed', help: 'browser.failedHelp' },
  silent: { title: 'browser.silent', help: 'browser.silentHelp' },
  crashed: { title: 'browser.crashed', help: 'browser.crashedHelp' },
  unresponsive: { title: 'browser.unresponsive', help: 'browser.unresponsiveHelp' },
  closed: { title: 'browser.closed', help: 'browser.closedHelp' },
}

function siteTrouble(trouble: ViewTrouble, tryAgain: () => void): TemplateResult {
  const { title, help } = troubles[trouble]
  return html`
    <div class="empty-state is-error" role="alert">
      <img src="assets/spot-cloud.svg" alt="">
      <strong>${i18n.t(title)}</strong>
      <span>${i18n.t(help)}</span>
      <button class="btn" type="button" @click=${tryAgain}>${icon('refresh-cw', '↻')}${i18n.t('browser.refresh')}</button>
    </div>
  `
}
