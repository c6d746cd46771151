import { delay, withTimeLimit } from '../../../../shared/async/time-limit.ts'
import type { ViewProblem } from '../../../bridge/web-views.ts'
import { ensureLazyWebview, type LazyWebview } from '../../utils/lazy-webview.ts'

/** The web view with the filing page. When the panel is closed, the page stays loaded and the user signed in. */
export class FilingWebview {
  /** Null until the panel is opened for the first time. */
  element: LazyWebview | null = null
  readonly #address: string
  readonly #onChange: (problem: ViewProblem | null) => void

  constructor(address: string, onChange: (problem: ViewProblem | null) => void) {
    this.#address = address
    this.#onChange = onChange
  }

  /** Creates the web view the first time. Its container must be in the document. */
  ensure(): void {
    if (this.element) return
    const options = { partition: 'persist:douyin', src: this.#address, allowpopups: false } as const
    const element = ensureLazyWebview('douyin-report-webview', options)
    this.element = element
    element?.addEventListener('statechange', () => this.#onChange(element.state.trouble))
  }

  /** Returns the id of the web view, which it gets some time after it was created. */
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

  /** Loads the filing page again. Resolves when it is loaded, has failed, or takes longer than 20 seconds. */
  async loadAgain(): Promise<void> {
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
