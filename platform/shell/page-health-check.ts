import { Poll } from '../../shared/async/poll.ts'
import type { Browser } from './browser.ts'
import { isAnswering } from './evaluation.ts'

const intervalMs = 4000
const timeoutMs = 3500

/**
 * Detects that the launcher's page hangs, and reloads it. Otherwise the user couldn't even close the window, since the
 * page must agree first.
 */
export class PageHealthCheck {
  readonly #browser: Browser
  readonly #log: (text: string) => void
  readonly #poll = new Poll(intervalMs, () => this.#check())
  #isOn = false
  #missed = 0

  constructor(browser: Browser, log: (text: string) => void) {
    this.#browser = browser
    this.#log = log
    browser.pageClosed.then(() => this.stop())
  }

  /** Call it when the page has started. Before that it may be busy for long, for example with the settings of years. */
  start(): void {
    if (this.#isOn) return
    this.#isOn = true
    this.#missed = 0
    this.#poll.start()
  }

  stop(): void {
    this.#isOn = false
    this.#poll.stop()
  }

  /** Ends a page that hangs at once, because the user is waiting. */
  async endIfHanging(): Promise<void> {
    if (this.#isOn && !(await isAnswering(this.#browser.page, timeoutMs))) await this.#end()
  }

  async #check(): Promise<void> {
    const begun = Date.now()
    const isAlive = await isAnswering(this.#browser.page, timeoutMs)
    // The computer has slept, or is too busy to judge the page
    const wasSuspended = Date.now() - begun > timeoutMs + 500
    this.#missed = isAlive || wasSuspended ? 0 : this.#missed + 1
    if (this.#missed > 2) return this.#end()
    if (this.#missed < 2) return
    this.#log('The page hangs; ending what it does')
    this.#browser.page.sendAndForget('Runtime.terminateExecution')
  }

  /** Kills the page's process. The browser then reports a crash, and the page is loaded again. */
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
    // the process has just ended by itself
  }
}
