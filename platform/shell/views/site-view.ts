import { EventEmitter, once } from 'node:events'
import { LatestWins } from '../../../shared/async/latest-wins.ts'
import { type Browser, startBrowser } from '../browser.ts'
import { evaluate } from '../evaluation.ts'
import { systemWindow } from '../system-window.ts'
import type { Cookie, ViewOptions, ViewPlace, ViewState, WebView } from '../types.ts'
import { handClick } from './hand-click.ts'
import { keepInside } from './keep-inside.ts'
import { SitePulse } from './site-pulse.ts'
import { SiteState } from './site-state.ts'
import { SiteWindow } from './site-window.ts'

interface Events {
  changed: [state: ViewState]
  navigated: [address: string]
  popup: [address: string]
  closed: []
}

/** 1 stands for the launcher's own page. */
let lastId = 1

export interface SiteSurroundings {
  /** For the browser and all that the site stores. */
  readonly folder: string
  /** Whose page shows the site. */
  readonly launcher: Browser
  readonly log: (text: string) => void
}

export async function openSite(options: ViewOptions, surroundings: SiteSurroundings): Promise<WebView> {
  const { launcher, log } = surroundings
  const browser = await startBrowser(surroundings)
  const view = new SiteView(browser, new SiteWindow(browser, launcher, log))
  await keepInside(browser, options, {
    shown: () => view.state.address,
    onPopup: address => view.emit('popup', address),
  })
  view.load(options.address)
  return view
}

/** A foreign site in a browser of its own, so that neither its cookies nor its crashes reach the launcher's page. */
class SiteView extends EventEmitter<Events> implements WebView {
  readonly id = ++lastId
  readonly #browser: Browser
  readonly #state: SiteState
  readonly #pulse: SitePulse
  readonly #places: LatestWins<ViewPlace | null, void>
  #wanted = ''

  constructor(browser: Browser, window: SiteWindow) {
    super()
    this.#browser = browser
    this.#state = new SiteState(browser, (state, before) => {
      this.emit('changed', state)
      if (state.address !== before.address) this.emit('navigated', state.address)
    })
    this.#pulse = new SitePulse(browser.page, this.#state)
    this.#places = new LatestWins({
      run: place => (place ? window.show(place) : window.hide()),
      superseded: () => {},
    })
    browser.pageClosed.then(() => {
      this.#pulse.stop()
      this.#state.change({ trouble: 'closed', isLoading: false })
      this.emit('closed')
      browser.end()
    })
  }

  get state(): ViewState {
    return this.#state.current
  }

  load(address: string): void {
    if (!/^https?:/i.test(address) && address !== 'about:blank')
      throw new Error(`Not the address of a site: ${address}`)
    this.#wanted = address
    void this.#navigate(address)
  }

  async #navigate(address: string): Promise<void> {
    const { page } = this.#browser
    if (this.state.trouble === 'unresponsive') {
      // a page that hangs would let no other into its process
      const end = once(this, 'changed')
      page.tell('Page.crash')
      await end
    }
    this.#state.change({ trouble: null, isLoading: true })
    // a site that cannot be reached counts as shown, too; what fails here is no address at all
    await page
      .send('Page.navigate', { url: address })
      .catch(() => this.#state.change({ address, trouble: 'failed', isLoading: false }))
  }

  reload(): void {
    const { trouble, address } = this.state
    if (trouble) this.load(address || this.#wanted)
    else this.#browser.page.tell('Page.reload')
  }

  goBack(): Promise<void> {
    return this.#step(-1)
  }

  goForward(): Promise<void> {
    return this.#step(1)
  }

  async #step(direction: 1 | -1): Promise<void> {
    const { page } = this.#browser
    const { currentIndex, entries } = await page.send('Page.getNavigationHistory')
    const onTheWay = direction < 0 ? entries.slice(0, currentIndex).reverse() : entries.slice(currentIndex + 1)
    // hidden frames leave entries of their own, which show the same page
    const entry = onTheWay.find(({ url }) => url !== entries[currentIndex]?.url)
    if (entry) await page.send('Page.navigateToHistoryEntry', { entryId: entry.id })
  }

  async place(place: ViewPlace | null): Promise<void> {
    if (place) this.#pulse.start()
    // a page that hangs is out of sight, and may come back
    else if (this.state.trouble !== 'unresponsive') this.#pulse.stop()
    await this.#places.submit(place)
  }

  async focus(): Promise<void> {
    await systemWindow(this.#browser.processId).bringForward()
    await this.#browser.page.send('Page.bringToFront')
  }

  async picture(): Promise<Uint8Array> {
    const { data } = await this.#browser.page.send('Page.captureScreenshot', { format: 'jpeg', quality: 85 })
    return Buffer.from(data, 'base64')
  }

  evaluate(expression: string): Promise<unknown> {
    return evaluate(this.#browser.page, expression)
  }

  click(x: number, y: number): Promise<boolean> {
    const { address } = this.state
    return handClick(this.#browser.page, { x, y, isStillWanted: () => this.state.address === address })
  }

  async setFiles(selector: string, files: readonly string[]): Promise<boolean> {
    const { page } = this.#browser
    const { result } = await page.send('Runtime.evaluate', {
      expression: `document.querySelector(${JSON.stringify(selector)})`,
    })
    if (!result.objectId) return false
    await page.send('DOM.setFileInputFiles', { objectId: result.objectId, files: [...files] })
    page.tell('Runtime.releaseObject', { objectId: result.objectId })
    return true
  }

  async cookies(): Promise<readonly Cookie[]> {
    const { cookies } = await this.#browser.session.send('Storage.getCookies')
    return cookies.map(({ name, value, domain }) => ({ name, value, domain }))
  }

  async clearCookies(): Promise<void> {
    await this.#browser.session.send('Storage.clearCookies')
  }

  close(): Promise<void> {
    return this.#browser.end()
  }
}
