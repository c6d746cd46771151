import { Poll } from '../../../shared/async/poll.ts'
import { runsHeadless } from '../browser.ts'
import { isAnswering } from '../evaluation.ts'
import type { ProtocolSession } from '../protocol.ts'
import type { SiteState } from './site-state.ts'

/** Checks whether the site's page still reacts while the user can see it. */
export class SiteHealthCheck {
  readonly #page: ProtocolSession
  readonly #state: SiteState
  readonly #poll = new Poll(4000, () => this.#check())
  /** True while the page waits for the user's answer to a dialog, and can't react to anything else. */
  #hasQuestion = false

  constructor(page: ProtocolSession, state: SiteState) {
    this.#page = page
    this.#state = state
    page.on('Page.javascriptDialogOpening', () => {
      this.#hasQuestion = true
      // Nobody can see or answer a dialog of a headless browser
      if (runsHeadless()) page.sendAndForget('Page.handleJavaScriptDialog', { accept: true })
    })
    page.on('Page.javascriptDialogClosed', () => {
      this.#hasQuestion = false
    })
  }

  start(): void {
    this.#poll.start()
  }

  stop(): void {
    this.#poll.stop()
  }

  async #check(): Promise<void> {
    const isAlive = await isAnswering(this.#page, 8000)
    const { trouble } = this.#state.current
    if (isAlive && trouble === 'unresponsive') this.#state.change({ trouble: null })
    if (!isAlive && !trouble && !this.#hasQuestion) this.#state.change({ trouble: 'unresponsive' })
  }
}
