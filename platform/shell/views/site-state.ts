import type { Protocol } from 'devtools-protocol'
import { type Browser, emptyPage } from '../browser.ts'
import type { ViewState } from '../types.ts'

/** Time after which a site that shows nothing counts as `silent`. */
const blankTimeoutMs = 30_000

const nothingYet: ViewState = {
  address: '',
  title: '',
  isLoading: false,
  hasPage: false,
  canGoBack: false,
  canGoForward: false,
  trouble: null,
}

/** State of a view, updated by events of the browser. */
export class SiteState {
  current = nothingYet
  readonly #browser: Browser
  readonly #onChange: (state: ViewState, before: ViewState) => void
  /** True while the history contains the empty page with which the browser started. */
  #isBlankInHistory = true
  #blankTimer: NodeJS.Timeout | undefined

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

  /** The browser also retries a failed page by itself. The failure stays in the state until a page is shown. */
  #begin(): void {
    clearTimeout(this.#blankTimer)
    this.change({ isLoading: true })
    if (this.current.hasPage || this.current.trouble) return
    this.#blankTimer = setTimeout(() => this.change({ trouble: 'silent' }), blankTimeoutMs).unref()
  }

  #arrive({ url, urlFragment = '', unreachableUrl }: Protocol.Page.Frame): void {
    if (url === emptyPage) return
    clearTimeout(this.#blankTimer)
    if (unreachableUrl) this.change({ address: unreachableUrl, hasPage: false, trouble: 'failed' })
    else this.change({ address: url + urlFragment, hasPage: true, trouble: null })
  }

  #end(): void {
    clearTimeout(this.#blankTimer)
    this.change({ isLoading: false })
    // fails only when the site's view has been closed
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
