import { Poll } from '../../shared/async/poll.ts'
import type { Browser } from './browser.ts'
import { isAnswering } from './evaluation.ts'

const beatMs = 4000
const patienceMs = 3500

/**
 * Notices when the launcher's own page hangs, and brings it back: the cross of its window does nothing before the page
 * has agreed.
 */
export class PagePulse {
  readonly #browser: Browser
  readonly #log: (text: string) => void
  readonly #poll = new Poll(beatMs, () => this.#feel())
  #missed = 0

  constructor(browser: Browser, log: (text: string) => void) {
    this.#browser = browser
    this.#log = log
    // A page that has only begun to load has better things to do
    const start = setTimeout(() => this.#poll.start(), beatMs).unref()
    browser.pageClosed.then(() => {
      clearTimeout(start)
      this.#poll.stop()
    })
  }

  /** For a user who waits: a page that hangs is ended at once. */
  async hurry(): Promise<void> {
    if (!(await isAnswering(this.#browser.page, patienceMs))) await this.#end()
  }

  async #feel(): Promise<void> {
    const begun = Date.now()
    const isAlive = await isAnswering(this.#browser.page, patienceMs)
    // The computer has slept, or is too busy for anybody
    const wasHeldUp = Date.now() - begun > patienceMs + 500
    this.#missed = isAlive || wasHeldUp ? 0 : this.#missed + 1
    if (this.#missed > 2) return this.#end()
    if (this.#missed < 2) return
    this.#log('The page hangs; ending what it does')
    this.#browser.page.tell('Runtime.terminateExecution')
  }

  /** The browser tells of a crash then, and the page is loaded again. */
  async #end(): Promise<void> {
    this.#missed = 0
    this.#log('The page hangs; ending it')
    const { processInfo } = await this.#browser.session.send('SystemInfo.getProcessInfo')
    for (const { type, id } of processInfo) if (type === 'renderer') endIfThere(id)
  }
}

function endIfThere(processId: number): void {
  try {
    process.kill(processId, 'SIGKILL')
  } catch {
    // it has just ended by itself
  }
}
