/*
 * Shows the Booth shop in a browser inside the launcher and sends Etsy to the external browser.
 * The page is built once by init, and showSite then supplies the webview that the view, the
 * refresh button and the address field work with. Until then the methods can be called without
 * harm, as reloading does nothing without a webview.
 */
import { html, type TemplateResult } from 'lit-html'
import {
  browserAddress,
  browserButton,
  browserContent,
  historyButtons,
  missingAddress,
} from '../../components/browser/browser.ts'
import { showSite } from '../../components/browser/show-site.ts'
import { icon } from '../../components/icon.ts'
import { addresses, isSet } from '../../config/addresses.ts'
import { features } from '../../config/features.ts'
import { pageObjects } from '../../js/page-objects.ts'
import { i18n } from '../../services/i18n.ts'
import type { LazyWebview } from '../../utils/lazy-webview.ts'
import { openExternalUrl } from '../../utils/open-external-url.ts'

/** The maker's shops outside China. Booth opens inside the launcher, Etsy in the user's browser. */
export class GlobalShopPage {
  readonly boothUrl = addresses.boothShop
  readonly etsyUrl = addresses.etsyShop
  /**
   * Never changes, since Etsy opens outside and leaves this page as it was.
   */
  readonly currentTab = 'booth'
  webview: LazyWebview | null = null
  initialized = false

  init(): void {
    // Returns before the flag is set when the feature is off, so a later call can still build the
    // page once it is on.
    if (this.initialized || !features.isGlobal()) return
    this.initialized = true
    this.webview = showSite({
      page: 'global-shop',
      address: this.boothUrl,
      placeholderId: 'global-shop-webview',
      partition: 'persist:globalshop',
      // The view must cope with null, because it can be rendered without a webview.
      view: webview => this.#view(webview),
    })
  }

  /** Opens Etsy in the user's browser. Booth stays the selected tab. */
  switchTab(tab: 'booth' | 'etsy'): void {
    // Choosing Booth needs no action, as it is the tab already shown.
    if (tab === 'etsy') this.openExternal(this.etsyUrl)
  }

  refresh(): void {
    // Reloads the page that the webview is on, which may be another than the start page of the
    // shop.
    this.webview?.reload()
  }

  openInBrowser(): void {
    // Opens the start page of the shop, even if the user has moved on to another page in the
    // webview.
    this.openExternal(this.boothUrl)
  }

  openExternal(address: string): void {
    // An empty address is ignored, so a shop that isn't configured opens nothing.
    if (address) void openExternalUrl(address)
  }

  #view(webview: LazyWebview | null): TemplateResult {
    // Follows the user through the shop. Falls back to the start page while there is no webview or
    // it has no address yet.
    const address = webview?.state.address || this.boothUrl
    return html`
      <div class="browser">
        <div class="browser-bar">
          <div class="tabs" role="tablist">
            <button class="global-shop-tab active" type="button" role="tab" aria-selected="true" data-tab="booth"
              @click=${() => this.switchTab('booth')}>Booth</button>
            <button class="global-shop-tab" type="button" role="tab" aria-selected="false" data-tab="etsy"
              @click=${() => this.switchTab('etsy')}>Etsy${icon('arrow-up-right')}</button>
          </div>
          ${historyButtons(webview, 'btn-global-shop')}
          ${browserButton({
            id: 'btn-global-shop-refresh',
            icon: 'refresh-cw',
            emoji: '↻',
            title: i18n.t('browser.refresh'),
            onClick: () => this.refresh(),
          })}
          ${browserAddress('global-shop-url', address)}
          ${browserButton({
            id: 'btn-global-shop-open',
            icon: 'external-link',
            emoji: '↗',
            title: i18n.t('browser.openOutside'),
            onClick: () => this.openInBrowser(),
          })}
        </div>
        ${isSet(this.boothUrl) ? browserContent('global-shop-webview', webview) : missingAddress()}
      </div>
    `
  }
}

export const globalShopPage = new GlobalShopPage()

/** Updates the sidebar, which decides whether the shop is shown. */
export function updateGlobalShopNavVisibility(): void {
  // Looks up the app at the time of the call, so this module can load before the app exists.
  pageObjects.app.renderLauncherNav()
}

// Makes the page and the update function reachable by name for code that doesn't import this
// module.
Object.assign(globalThis, { GlobalShopPage, globalShopPage, updateGlobalShopNavVisibility })
