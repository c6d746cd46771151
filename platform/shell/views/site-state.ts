import type { Protocol } from 'devtools-protocol'
import { type Browser, emptyPage } from '../browser.ts'
import type { ViewState } from '../types.ts'

/** How long a site may leave the user with nothing to look at. */
const patienceMs = 30_000

const nothingYet: ViewState = {
  address: '',
  title: '',
  isLoading: false,
  hasPage: false,
  canGoBack: false,
  canGoForward: false,
  trouble: null,
}

/** What a view shows and how it fares, followed by the browser's events. */
export class SiteState {
  current = nothingYet
  readonly #browser: Browser
  readonly #onChange: (state: ViewState, before: ViewState) => void
  /** The empty page with which the browser started. */
  #isBlankInHistory = true
  #patience: NodeJS.Timeout | undefined

  constructor(browser: Browser, onChange: (state: ViewState, before: ViewState) => void) {
    this.#browser = browser
    this.#onChange = onChange
    const { page, pageId } = browser
    const isSite = ({ frameId }: { readonly frameId: string }) => frameId === pageId
    page.on('Page.frameStartedLoading', event => isSite(event) && this.#begin())
    page.on('Page.frameStoppedLoading', event => isSite(event) && this.#end())
    page.on('Page.navigatedWithinDocument', event => isSite(event) && this.change({ address: event.url }))
    page.on('Page.frameNavigated', ({ frame }) => frame.id === pageId && this.#arrive(frame))
    page.on('Inspector.targetCrashed', () => this.change({ trouble: 'crashed', isLoading: false, hasPage: false }))
  }

  change(change: Partial<ViewState>): void {
    const isNew = Object.entries(change).some(([name, value]) => this.current[name as keyof ViewState] !== value)
    if (!isNew) return
    const before = this.current
    this.current = { ...before, ...change }
    this.#onChange(this.current, before)
  }

  /** The browser also tries a failed page again by itself; until that has worked, nothing new is to be told. */
  #begin(): void {
    clearTimeout(this.#patience)
    this.change({ isLoading: true })
    if (this.current.hasPage || this.current.trouble) return
    this.#patience = setTimeout(() => this.change({ trouble: 'silent' }), patienceMs).unref()
  }

  #arrive({ url, urlFragment = '', unreachableUrl }: Protocol.Page.Frame): void {
    if (url === emptyPage) return
    clearTimeout(this.#patience)
    if (unreachableUrl) this.change({ address: unreachableUrl, hasPage: false, trouble: 'failed' })
    else this.change({ address: url + urlFragment, hasPage: true, trouble: null })
  }

  #end(): void {
    clearTimeout(this.#patience)
    this.change({ isLoading: false })
    // fails only when the view is gone
    this.#readHistory().catch(() => {})
  }

  async #readHistory(): Promise<void> {
    const { page } = this.#browser
    if (this.current.address && this.#isBlankInHistory) {
      this.#isBlankInHistory = false
      await page.send('Page.resetNavigationHistory')
    }
    const { currentIndex, entries } = await page.send('Page.getNavigationHistory')
    this.change({
      title: entries[currentIndex]?.title ?? '',
      canGoBack: currentIndex > 0,
      canGoForward: currentIndex < entries.length - 1,
    })
  }
}
