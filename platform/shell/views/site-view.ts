/*
 * Opens a foreign website in a browser process of its own and drives it over the DevTools
 * protocol. `openSite` starts the browser, sets up `keepInside` and only then loads the first
 * address. `SiteState` holds what is known of the page, and its changes leave the view as
 * `changed` and `navigated` events. The trouble in that state decides how loading, reloading and
 * the health check behave. Places for the window pass through `LatestWins`. When the page closes,
 * the view reports it and ends the browser.
 */
import { EventEmitter, once } from 'node:events'
import { LatestWins } from '../../../shared/async/latest-wins.ts'
import { type Browser, startBrowser } from '../browser.ts'
import { evaluate } from '../evaluation.ts'
import { systemWindow } from '../system-window.ts'
import type { Cookie, ViewOptions, ViewPlace, ViewState, WebView } from '../types.ts'
import { keepInside } from './keep-inside.ts'
import { isWebAddress } from './navigation-rules.ts'
import { simulateClick } from './simulated-click.ts'
import { SiteHealthCheck } from './site-health-check.ts'
import { SiteState } from './site-state.ts'
import { SiteWindow } from './site-window.ts'

interface Events {
  changed: [state: ViewState]
  navigated: [address: string]
  popup: [address: string]
  closed: []
}

/** Id of the newest view. 1 stands for the launcher's own page. */
let lastId = 1

export interface SiteSurroundings {
  /** Folder for the browser's profile, with everything that the site stores. */
  readonly folder: string
  /** Browser of the launcher's page, which shows the site. */
  readonly launcher: Browser
  readonly log: (text: string) => void
}

/**
 * Resolves once the first navigation has been started, not when the site has loaded. Progress
 * shows in `state` and in the `changed` events.
 */
export async function openSite(options: ViewOptions, surroundings: SiteSurroundings): Promise<WebView> {
  const { launcher, log } = surroundings
  const browser = await startBrowser(surroundings)
  const view = new SiteView(browser, new SiteWindow(browser, launcher, log))
  // Must be finished before `load`, so that it already applies to the first page. `shown` is a
  // function because the address changes with each navigation.
  await keepInside(browser, options, {
    shown: () => view.state.address,
    onPopup: address => view.emit('popup', address),
  })
  view.load(options.address)
  return view
}

/** A foreign website in a browser of its own, so that neither its cookies nor its crashes reach the launcher's page. */
class SiteView extends EventEmitter<Events> implements WebView {
  /**
   * Increments before reading, so the first site gets 2 and never the launcher's 1.
   */
  readonly id = ++lastId
  readonly #browser: Browser
  readonly #state: SiteState
  readonly #healthCheck: SiteHealthCheck
  readonly #positions: LatestWins<ViewPlace | null, void>
  /**
   * Last address that `load` accepted. `reload` needs it while the state has no address yet.
   */
  #requestedAddress = ''

  constructor(browser: Browser, window: SiteWindow) {
    super()
    this.#browser = browser
    // A change of `isLoading` alone emits just `changed`. A new address emits `changed` first and
    // then `navigated`.
    this.#state = new SiteState(browser, (state, before) => {
      this.emit('changed', state)
      if (state.address !== before.address) this.emit('navigated', state.address)
    })
    this.#healthCheck = new SiteHealthCheck(browser.page, this.#state)
    this.#positions = new LatestWins({
      run: place => (place ? window.show(place) : window.hide()),
      superseded: () => {},
    })
    // Also runs when the page closes without a call of `close`. The state changes before `closed`
    // is emitted, so listeners already read the trouble 'closed'.
    browser.pageClosed.then(() => {
      this.#healthCheck.stop()
      this.#state.change({ trouble: 'closed', isLoading: false })
      this.emit('closed')
      browser.end()
    })
  }

  get state(): ViewState {
    return this.#state.current
  }

  load(address: string): void {
    // Throws before anything is stored, so a refused address doesn't replace the one that `reload`
    // may use.
    if (!isWebAddress(address) && address !== 'about:blank') throw new Error(`Not the address of a site: ${address}`)
    this.#requestedAddress = address
    void this.#navigate(address)
  }

  async #navigate(address: string): Promise<void> {
    const { page } = this.#browser
    if (this.state.trouble === 'unresponsive') {
      // a page that hangs would block the next one, which runs in the same process
      const end = once(this, 'changed')
      // Sent without waiting for an answer, as the page hangs. The listener above is registered
      // first, so that the `changed` event can't be missed.
      page.sendAndForget('Page.crash')
      await end
    }
    // Clears the old trouble before the request. If the request is rejected, the state takes over
    // the requested address, so a later `reload` tries that one again.
    this.#state.change({ trouble: null, isLoading: true })
    // An unreachable site also counts as shown. Only an invalid address is rejected
    await page
      .send('Page.navigate', { url: address })
      .catch(() => this.#state.change({ address, trouble: 'failed', isLoading: false }))
  }

  reload(): void {
    const { trouble, address } = this.state
    // With trouble, a plain reload isn't enough: `load` also gets rid of a page that hangs and
    // resets the state.
    if (trouble) this.load(address || this.#requestedAddress)
    else this.#browser.page.sendAndForget('Page.reload')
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
    // The nearest entry comes first in both directions. With the addresses a, b, b, c and index 2,
    // going back looks at b, then a, and picks a. Without a different address nothing happens.
    const onTheWay = direction < 0 ? entries.slice(0, currentIndex).reverse() : entries.slice(currentIndex + 1)
    // Skip the entries of hidden frames, which show the same page
    const entry = onTheWay.find(({ url }) => url !== entries[currentIndex]?.url)
    if (entry) await page.send('Page.navigateToHistoryEntry', { entryId: entry.id })
  }

  async place(place: ViewPlace | null): Promise<void> {
    if (place) this.#healthCheck.start()
    // Go on checking a page that hangs: it is hidden, but may recover
    else if (this.state.trouble !== 'unresponsive') this.#healthCheck.stop()
    await this.#positions.submit(place)
  }

  async focus(): Promise<void> {
    // Raises the window among those of the system. The next call activates the page within its
    // browser.
    await systemWindow(this.#browser.processId).bringToFront()
    await this.#browser.page.send('Page.bringToFront')
  }

  async screenshot(): Promise<Uint8Array> {
    const { data } = await this.#browser.page.send('Page.captureScreenshot', { format: 'jpeg', quality: 85 })
    return Buffer.from(data, 'base64')
  }

  evaluate(expression: string): Promise<unknown> {
    return evaluate(this.#browser.page, expression)
  }

  click(x: number, y: number): Promise<boolean> {
    // Remembers the address at the time of the call, so that a click meant for this page is no
    // longer wanted once the site shows another one.
    const { address } = this.state
    return simulateClick(this.#browser.page, { x, y, isStillWanted: () => this.state.address === address })
  }

  async setFiles(selector: string, files: readonly string[]): Promise<boolean> {
    const { page } = this.#browser
    // `JSON.stringify` quotes the selector, so quotes and backslashes in it can't break the
    // expression. The result is a handle to the element, and has no `objectId` when nothing
    // matches.
    const { result } = await page.send('Runtime.evaluate', {
      expression: `document.querySelector(${JSON.stringify(selector)})`,
    })
    if (!result.objectId) return false
    await page.send('DOM.setFileInputFiles', { objectId: result.objectId, files: [...files] })
    // The handle would keep the element in the page's memory. Nothing depends on the answer.
    page.sendAndForget('Runtime.releaseObject', { objectId: result.objectId })
    return true
  }

  async cookies(): Promise<readonly Cookie[]> {
    // Asks the browser's session instead of the page's, so the cookies aren't limited to the site
    // shown.
    const { cookies } = await this.#browser.session.send('Storage.getCookies')
    return cookies.map(({ name, value, domain }) => ({ name, value, domain }))
  }

  async clearCookies(): Promise<void> {
    await this.#browser.session.send('Storage.clearCookies')
  }

  close(): Promise<void> {
    // The `closed` event comes from the handler in the constructor, once the page is gone.
    return this.#browser.end()
  }
}
