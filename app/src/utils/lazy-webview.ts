import { LatestWins } from '../../../shared/async/latest-wins.ts'
import { Poll } from '../../../shared/async/poll.ts'
import type { ViewPlace, ViewState, WebViewNews } from '../../bridge/web-views.ts'
import { apiService } from '../services/api-service.ts'
import { placeOfSite, seeWebview } from './lazy-webview-place.ts'
import { whileSeen } from './while-seen.ts'

export interface WebviewOptions {
  /** The store that keeps the site's cookies and data between starts, apart from all others. */
  readonly partition: `persist:${string}`
  /** Whether the site may ask for new windows; only the boolean true counts. */
  readonly allowpopups: boolean
  readonly src: string
}

/**
 * Puts a foreign site in the place of the element with this id. It needs processes of its own, so each page asks for it
 * at its first visit; every later call gives the view that is there.
 */
export function ensureLazyWebview(id: string, options: WebviewOptions): LazyWebview | null {
  const place = document.getElementById(id)
  if (!place || place instanceof LazyWebview) return place
  const webview = new LazyWebview(options)
  webview.id = id
  place.replaceWith(webview)
  return webview
}

const nothingYet: ViewState = {
  address: '',
  title: '',
  isLoading: true,
  hasPage: false,
  canGoBack: false,
  canGoForward: false,
  trouble: null,
}

/**
 * The place of a foreign site in the page. The site has a window of its own, which the main process lays over this
 * element; where that cannot be, a picture of the site stands here. Each change of `state` sends `statechange`.
 */
export class LazyWebview extends HTMLElement {
  state = nothingYet
  /** What becomes of a new window that the site wants. */
  openPopup = (address: string): void => this.loadURL(address)
  readonly #options: WebviewOptions
  readonly #picture = new Image()
  readonly #pictures = new LatestWins({ run: () => this.#showPicture(), superseded: () => {} })
  readonly #follow = new Poll(100, async () => this.#lookAround())
  #contentsId = 0
  #isOpening = false
  #wanted: string
  #place: ViewPlace | null = null

  constructor(options: WebviewOptions) {
    super()
    this.#options = options
    this.#wanted = options.src
  }

  connectedCallback(): void {
    if (this.#picture.isConnected) return
    this.#picture.alt = ''
    this.append(this.#picture)
    this.dataset.eachClick = ''
    this.addEventListener('click', event => this.#passOn(event))
    // whatever covers the site next, the user is on the way there
    document.documentElement.addEventListener('mouseenter', () => void this.#pictures.submit(null))
    whileSeen(this, { start: () => this.#follow.start(), stop: () => this.#leave() }, 'window')
    void this.#open()
  }

  /** The number by which the main process knows the site; 0 until it is there. */
  getWebContentsId(): number {
    return this.#contentsId
  }

  loadURL(address: string): void {
    this.#wanted = address
    if (this.#contentsId) void apiService.webViewLoad(this.#contentsId, address)
    else void this.#open()
  }

  /** Also brings back a site that failed, crashed or was closed. */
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

  hear(news: WebViewNews): void {
    if ('popup' in news) {
      this.openPopup(news.popup)
    } else {
      if (news.state.trouble === 'closed') this.#forget()
      this.#change(news.state)
    }
  }

  async #open(): Promise<void> {
    if (this.#isOpening) return
    this.#isOpening = true
    this.#change(nothingYet)
    const { partition, allowpopups } = this.#options
    const address = this.#wanted
    const answer = await apiService.webViewOpen({ partition, address, popups: allowpopups === true })
    this.#isOpening = false
    if (!answer.id || !answer.state) return this.#change({ ...nothingYet, isLoading: false, trouble: 'failed' })
    this.#contentsId = answer.id
    opened.set(answer.id, this)
    this.#change(answer.state)
    if (this.#wanted !== address) this.loadURL(this.#wanted)
  }

  #forget(): void {
    opened.delete(this.#contentsId)
    this.#contentsId = 0
    this.#place = null
  }

  #change(state: ViewState): void {
    const hasLoaded = this.state.isLoading && !state.isLoading
    this.state = state
    this.hidden = state.trouble !== null
    this.#picture.hidden = !state.hasPage
    this.dispatchEvent(new Event('statechange'))
    if (hasLoaded) void this.#pictures.submit(null)
  }

  #lookAround(): void {
    this.#lay(this.state.hasPage ? placeOfSite(seeWebview(this)) : null)
  }

  #leave(): void {
    this.#follow.stop()
    this.#lay(null)
  }

  async #lay(place: ViewPlace | null): Promise<void> {
    if (!this.#contentsId || JSON.stringify(place) === JSON.stringify(this.#place)) return
    this.#place = place
    await apiService.webViewPlace(this.#contentsId, place)
    if (place) await this.#pictures.submit(null)
  }

  async #showPicture(): Promise<void> {
    if (!this.#place) return
    const { picture } = await apiService.webViewPicture(this.#contentsId)
    if (picture) this.#picture.src = picture
  }

  /** Only a picture can be clicked here: the site comes to the front and gets the click. */
  async #passOn({ offsetX, offsetY }: MouseEvent): Promise<void> {
    await apiService.webViewClick(this.#contentsId, offsetX, offsetY)
    await this.#pictures.submit(null)
  }
}

const opened = new Map<number, LazyWebview>()
customElements.define('lazy-webview', LazyWebview)
apiService.onWebView(news => opened.get(news.id)?.hear(news))
