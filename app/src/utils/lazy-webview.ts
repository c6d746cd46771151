import { LatestWins } from '../../../shared/async/latest-wins.ts'
import { Poll } from '../../../shared/async/poll.ts'
import type { ViewPlace, ViewState, WebViewEvent } from '../../bridge/web-views.ts'
import { apiService } from '../services/api-service.ts'
import { measureWebview, siteWindowBounds } from './webview-layout.ts'
import { whileSeen } from './while-seen.ts'

export interface WebviewOptions {
  /** Browser storage for the site's cookies and data. Other sites use other partitions. */
  readonly partition: `persist:${string}`
  /** True when the site may open new windows. Other truthy values don't count. */
  readonly allowpopups: boolean
  readonly src: string
}

/**
 * Replaces the element with this id by a web site, or returns the view if that was done before. Call it when the page
 * is first visited, since each site needs processes of its own.
 */
export function ensureLazyWebview(id: string, options: WebviewOptions): LazyWebview | null {
  const placeholder = document.getElementById(id)
  if (!placeholder || placeholder instanceof LazyWebview) return placeholder
  const webview = new LazyWebview(options)
  webview.id = id
  placeholder.replaceWith(webview)
  return webview
}

const initialState: ViewState = {
  address: '',
  title: '',
  isLoading: true,
  hasPage: false,
  canGoBack: false,
  canGoForward: false,
  trouble: null,
}

/**
 * Shows a web site in a page. The main process puts the site's own window over this element. While something covers the
 * site, the element shows a screenshot instead. Sends `statechange` whenever `state` has changed.
 */
export class LazyWebview extends HTMLElement {
  state = initialState
  /** Called when the site wants to open a new window. */
  openPopup = (address: string): void => this.loadURL(address)
  readonly #options: WebviewOptions
  readonly #screenshot = new Image()
  readonly #screenshots = new LatestWins({ run: () => this.#updateScreenshot(), superseded: () => {} })
  readonly #boundsPoll = new Poll(100, async () => this.#updateBounds())
  #contentsId = 0
  #isOpening = false
  #wantedAddress: string
  #bounds: ViewPlace | null = null

  constructor(options: WebviewOptions) {
    super()
    this.#options = options
    this.#wantedAddress = options.src
  }

  connectedCallback(): void {
    if (this.#screenshot.isConnected) return
    this.#screenshot.alt = ''
    this.append(this.#screenshot)
    this.dataset.eachClick = ''
    this.addEventListener('click', event => this.#forwardClick(event))
    // Take a new screenshot when the pointer enters the launcher's page: a menu or dialog may cover the site next
    document.documentElement.addEventListener('mouseenter', () => void this.#screenshots.submit(null))
    whileSeen(this, { start: () => this.#boundsPoll.start(), stop: () => this.#hideSite() }, 'window')
    void this.#open()
  }

  /** Id of the site in the main process, or 0 until the site is open. */
  getWebContentsId(): number {
    return this.#contentsId
  }

  loadURL(address: string): void {
    this.#wantedAddress = address
    if (this.#contentsId) void apiService.webViewLoad(this.#contentsId, address)
    else void this.#open()
  }

  /** Reloads the site, or opens it again after it was closed. */
  reload(): void {
    if (this.#contentsId) void apiService.webViewGo(this.#contentsId, 'reload')
    else void this.#open()
  }

  goBack(): void {
    void apiService.webViewGo(this.#contentsId, 'back')
  }

  goForward(): void {
    void apiService.webViewGo(this.#contentsId, 'forward')
  }

  handleNews(news: WebViewEvent): void {
    if ('popup' in news) {
      this.openPopup(news.popup)
    } else {
      if (news.state.trouble === 'closed') this.#forgetSite()
      this.#change(news.state)
    }
  }

  async #open(): Promise<void> {
    if (this.#isOpening) return
    this.#isOpening = true
    this.#change(initialState)
    const { partition, allowpopups } = this.#options
    const address = this.#wantedAddress
    const answer = await apiService.webViewOpen({ partition, address, popups: allowpopups === true })
    this.#isOpening = false
    if (!answer.id || !answer.state) return this.#change({ ...initialState, isLoading: false, trouble: 'failed' })
    this.#contentsId = answer.id
    openWebviews.set(answer.id, this)
    this.#change(answer.state)
    if (this.#wantedAddress !== address) this.loadURL(this.#wantedAddress)
  }

  #forgetSite(): void {
    openWebviews.delete(this.#contentsId)
    this.#contentsId = 0
    this.#bounds = null
  }

  #change(state: ViewState): void {
    const hasLoaded = this.state.isLoading && !state.isLoading
    this.state = state
    this.hidden = state.trouble !== null
    this.#screenshot.hidden = !state.hasPage
    this.dispatchEvent(new Event('statechange'))
    if (hasLoaded) void this.#screenshots.submit(null)
  }

  #updateBounds(): void {
    this.#moveSite(this.state.hasPage ? siteWindowBounds(measureWebview(this)) : null)
  }

  #hideSite(): void {
    this.#boundsPoll.stop()
    this.#moveSite(null)
  }

  async #moveSite(bounds: ViewPlace | null): Promise<void> {
    if (!this.#contentsId || JSON.stringify(bounds) === JSON.stringify(this.#bounds)) return
    this.#bounds = bounds
    await apiService.webViewPlace(this.#contentsId, bounds)
    if (bounds) await this.#screenshots.submit(null)
  }

  async #updateScreenshot(): Promise<void> {
    if (!this.#bounds) return
    const { picture } = await apiService.webViewPicture(this.#contentsId)
    if (picture) this.#screenshot.src = picture
  }

  /** Sends a click on the screenshot to the site, whose window then comes to the front. */
  async #forwardClick({ offsetX, offsetY }: MouseEvent): Promise<void> {
    await apiService.webViewClick(this.#contentsId, offsetX, offsetY)
    await this.#screenshots.submit(null)
  }
}

const openWebviews = new Map<number, LazyWebview>()
customElements.define('lazy-webview', LazyWebview)
apiService.onWebView(news => openWebviews.get(news.id)?.handleNews(news))
