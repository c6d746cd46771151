/*
 * Opens the guide in the user's browser and draws a page in its place, with a browser-like bar and
 * a notice. `init` sets up the view and opens the guide once by itself; the buttons, and a
 * language change in the global edition, open it again. These paths meet in
 * `openExternalTutorial`, which chooses the address, notes whether opening failed and redraws.
 */
import { html, type TemplateResult } from 'lit-html'
import { browserAddress, browserButton, historyButtons, missingAddress } from '../../components/browser/browser.ts'
import { icon } from '../../components/icon.ts'
import { showView } from '../../components/show-view.ts'
import { addresses, isSet } from '../../config/addresses.ts'
import { features, type Language } from '../../config/features.ts'
import { pageContainer } from '../../js/page-containers.ts'
import { i18n } from '../../services/i18n.ts'
import { openExternalUrl } from '../../utils/open-external-url.ts'

/** Opens the guide in the user's browser, which is faster than a web view in the launcher. */
export class TutorialPage {
  readonly cnHomeUrl = `${addresses.shopWebOrigin}/help`
  readonly globalHomeUrls: Readonly<Partial<Record<Language, string>>> = {
    'en-US': addresses.englishGuide,
    'ja-JP': addresses.japaneseGuide,
  }
  initialized = false
  openedExternalOnce = false
  /** True when no browser has opened the guide. */
  #isRefused = false
  #redraw = () => {}

  init(): void {
    if (this.initialized) return
    this.initialized = true
    // Comes before the opening, whose result is drawn through `#redraw`.
    this.#redraw = showView(pageContainer('tutorial'), () => this.#view(), 'window')
    void this.openExternalTutorial({ once: true })
    // Open the guide in the new language
    if (features.isGlobal()) window.addEventListener('languageChanged', () => this.goHome())
  }

  getHomeUrl(): string {
    if (features.isCN()) return this.cnHomeUrl
    // A language other than the two with an entry gets the English guide.
    return this.globalHomeUrls[i18n.getLanguage()] ?? addresses.englishGuide
  }

  /** Opens the guide in the user's browser. With `once`, does nothing if the guide was opened before. */
  async openExternalTutorial({ once }: { readonly once: boolean }): Promise<void> {
    const address = this.getHomeUrl()
    // Without an address, `openedExternalOnce` stays false, so a later call with `once` may still
    // open the guide.
    if (!isSet(address) || (once && this.openedExternalOnce)) return
    // Set before waiting, so that a second call with `once` in the meantime doesn't open the guide
    // twice. It stays true when opening fails: after that, only calls without `once` try again.
    this.openedExternalOnce = true
    this.#isRefused = !(await openExternalUrl(address))
    this.#redraw()
  }

  goHome(): void {
    void this.openExternalTutorial({ once: false })
  }

  /**
   * Does the same as `goHome`: the page can't know what the user's browser is showing, so it opens
   * the start address anew.
   */
  refresh(): void {
    void this.openExternalTutorial({ once: false })
  }

  #view(): TemplateResult {
    const openInBrowser = i18n.t('tutorial.openInBrowser')
    // Shared by the refresh button and the button at the end of the bar.
    const refresh = () => this.refresh()
    return html`
      <div class="browser">
        <div class="browser-bar">
          ${historyButtons(null)}
          ${browserButton({ icon: 'refresh-cw', emoji: '↻', title: i18n.t('browser.refresh'), onClick: refresh })}
          ${browserButton({ icon: 'house', emoji: '🏠', title: i18n.t('browser.home'), onClick: () => this.goHome() })}
          ${browserAddress('tutorial-url', this.getHomeUrl())}
          ${browserButton({ icon: 'external-link', emoji: '↗', title: openInBrowser, onClick: refresh })}
        </div>
        ${isSet(this.getHomeUrl()) ? this.#notice(openInBrowser) : missingAddress()}
      </div>
    `
  }

  /**
   * After a failed opening, the heading asks the user to open the guide instead of saying that it
   * is open elsewhere. The button tries again in both cases.
   */
  #notice(openInBrowser: string): TemplateResult {
    return html`
      <div class="browser-content">
        <div class="empty-state">
          <img src="assets/tutorial.svg" alt="" />
          <strong>${this.#isRefused ? openInBrowser : i18n.t('tutorial.externalTitle')}</strong>
          <span>${i18n.t('tutorial.externalDesc')}</span>
          <button class="btn btn-primary" type="button" @click=${() => this.refresh()}>
            ${icon('external-link', '↗')}${openInBrowser}
          </button>
        </div>
      </div>
    `
  }
}

export const tutorialPage = new TutorialPage()
// Makes the class and its single instance reachable for code that doesn't import this module.
Object.assign(globalThis, { TutorialPage, tutorialPage })
