import { delay, withTimeLimit } from '../../../../shared/async/time-limit.ts'
import type { ViewTrouble } from '../../../bridge/web-views.ts'
import { ensureLazyWebview, type LazyWebview } from '../../utils/lazy-webview.ts'

/** The filing page in its view. Both, and the user's sign-in there, outlast the panel. */
export class FilingWebview {
  /** There from the first opening on. */
  element: LazyWebview | null = null
  readonly #address: string
  readonly #onChange: (trouble: ViewTrouble | null) => void

  constructor(address: string, onChange: (trouble: ViewTrouble | null) => void) {
    this.#address = address
    this.#onChange = onChange
  }

  /** Needs its place in the page. */
  ensure(): void {
    if (this.element) return
    const options = { partition: 'persist:douyin', src: this.#address, allowpopups: false } as const
    const element = ensureLazyWebview('douyin-report-webview', options)
    this.element = element
    element?.addEventListener('statechange', () => this.#onChange(element.state.trouble))
  }

  /** A view that was just made has no number yet. */
  async getWebContentsId(): Promise<number> {
    const deadline = Date.now() + 20_000
    for (;;) {
      if (!this.element) throw new Error('内嵌浏览器不可用，请刷新启动器')
      const id = this.element.getWebContentsId()
      if (id) return id
      if (Date.now() > deadline) throw new Error('内嵌浏览器还没准备好，请稍后重试')
      await delay(400)
    }
  }

  /** Settles when the page is there, or cannot be had. */
  async loadAnew(): Promise<void> {
    const { element } = this
    if (!element) return
    const loaded = new Promise<void>(resolve => {
      let hasBegun = false
      element.addEventListener('statechange', function follow() {
        hasBegun ||= element.state.isLoading
        if (!hasBegun || element.state.isLoading) return
        element.removeEventListener('statechange', follow)
        resolve()
      })
    })
    element.loadURL(this.#address)
    await withTimeLimit(loaded, { milliseconds: 20_000, error: () => new Error('No page') }).catch(() => {})
  }
}
