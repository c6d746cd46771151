/*
 * Shows one web view with a toolbar and passes each address it opens through the website sign-in
 * service first. The first init creates the view and loads the home page; later navigation, popups
 * and restarts go through navigateTo, which also records whether the site was opened as a guest.
 * That flag and startOver are what followUserOnSites uses when the launcher's account changes.
 * Refresh and home ask for confirmation when chosen in the toolbar, because leaving the page can
 * lose a drawing.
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
import { showChoices } from '../../components/choice-dialog.ts'
import { icon } from '../../components/icon.ts'
import { addresses, isSet } from '../../config/addresses.ts'
import { i18n } from '../../services/i18n.ts'
import { websiteAuthService } from '../../services/website-auth.ts'
import type { LazyWebview } from '../../utils/lazy-webview.ts'
import { followUserOnSites } from '../account/site-accounts.ts'

/** Shows the marketplace's drawing site, where the user is signed in automatically. */
export class ArtworkPage {
  readonly homeUrl = `${addresses.shopWebOrigin}/ai/`
  webview: LazyWebview | null = null
  initialized = false
  /**
   * True when the last address came back from the sign-in service unchanged, so nothing was added
   * to sign the user in. It decides whether a later sign-in reloads the site.
   */
  isGuest = false

  /**
   * The flag is set before the view is created, so later calls return early even when showSite
   * gave no view.
   */
  init(): void {
    if (this.initialized) return
    this.initialized = true
    this.webview = showSite({
      page: 'artwork',
      address: this.homeUrl,
      placeholderId: 'artwork-webview',
      partition: 'persist:artwork',
      view: webview => this.#view(webview),
    })
    if (!this.webview) return
    // Popups open in this same view and take the same sign-in path as other addresses.
    this.webview.openPopup = address => void this.navigateTo(address)
    void this.goHome()
  }

  goHome(): Promise<void> {
    return this.navigateTo(this.homeUrl)
  }

  /** Opens the site's home page for the launcher's current user. Does nothing if the site was never opened. */
  async startOver(): Promise<void> {
    if (this.webview) await this.goHome()
  }

  /**
   * The guest flag is updated before loading. If the service returns an empty address, the plain
   * one is loaded instead.
   */
  async navigateTo(url: string): Promise<void> {
    const address = await websiteAuthService.resolveAuthenticatedWebsiteUrl(url, { purpose: 'webview_sso' })
    this.isGuest = address === url
    this.webview?.loadURL(address || url)
  }

  confirmRefresh(): void {
    this.showConfirmDialog(i18n.t('artwork.refresh'), this.#warning('artwork.refreshQuestion'), () => this.refresh())
  }

  /**
   * Reloads the site. The home page is opened with a new sign-in ticket, also in place of an address with a ticket,
   * which works only once.
   */
  refresh(): void {
    if (this.#isAtHome || websiteAuthService.holdsTicket(this.webview?.state.address ?? '')) void this.goHome()
    else this.webview?.reload()
  }

  confirmGoHome(): void {
    if (this.#isAtHome) return
    this.showConfirmDialog(i18n.t('artwork.home'), this.#warning('artwork.homeQuestion'), () => void this.goHome())
  }

  /**
   * A blank line in the message separates paragraphs, which is how #warning joins its two texts.
   * Unless the user agrees, onConfirm isn't called.
   */
  async showConfirmDialog(title: string, message: string, onConfirm: () => void): Promise<void> {
    const agreed = await showChoices<boolean>(() => ({
      art: 'spot-picture.svg',
      title,
      paragraphs: message.split('\n\n'),
      choices: [
        { answer: false, text: i18n.t('common.cancel'), look: 'btn-ghost' },
        { answer: true, text: i18n.t('artwork.agree'), look: 'btn-primary' },
      ],
    }))
    if (agreed) onConfirm()
  }

  /**
   * While the view has no address yet, the home address stands in for it and the page counts as
   * being at home. Then confirmGoHome does nothing and refresh opens the home page.
   */
  get #isAtHome(): boolean {
    return [this.homeUrl, `${this.homeUrl}/`].includes(this.webview?.state.address || this.homeUrl)
  }

  /** The site's address as shown to the user, without sign-in tickets. */
  get #address(): string {
    const { address = '' } = this.webview?.state ?? {}
    return address && !websiteAuthService.holdsTicket(address) ? address : this.homeUrl
  }

  /**
   * Reads `site`, which is declared below the class. That works because the method runs after the
   * module has loaded.
   */
  #warning(question: string): string {
    return `${i18n.t('artwork.warning', { site })}\n\n${i18n.t(question)}`
  }

  /**
   * The error or retry callback given to browserContent refreshes directly, without the question
   * that the toolbar's button asks.
   */
  #view(webview: LazyWebview | null): TemplateResult {
    return html`
      <div class="browser">
        <p class="browser-notice">
          ${icon('triangle-alert', '⚠️')}
          <span><strong>${i18n.t('artwork.noticeTitle')}</strong>${i18n.t('artwork.notice', { site })}</span>
        </p>
        <div class="browser-bar">
          ${historyButtons(webview)}
          ${browserButton({ icon: 'refresh-cw', emoji: '↻', title: i18n.t('browser.refresh'), onClick: () => this.confirmRefresh() })}
          ${browserButton({ icon: 'house', emoji: '🏠', title: i18n.t('browser.home'), onClick: () => this.confirmGoHome() })}
          ${browserAddress('artwork-url', this.#address)}
        </div>
        ${isSet(this.homeUrl) ? browserContent('artwork-webview', webview, () => this.refresh()) : missingAddress()}
      </div>
    `
  }
}

/** Short name of the site, such as `market.example/ai`. */
const site = `${new URL(addresses.shopWebOrigin).host}/ai`

export const artworkPage = new ArtworkPage()
// Subscribes as soon as the module loads, possibly long before init. Until a view exists,
// startOver has no effect.
followUserOnSites(artworkPage)
Object.assign(globalThis, { ArtworkPage, artworkPage })
