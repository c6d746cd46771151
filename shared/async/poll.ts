/** Calls a function repeatedly between `start` and `stop`. A call never begins before the previous one has ended. */
export class Poll {
  readonly #interval: number
  readonly #look: () => Promise<unknown>
  #timer: ReturnType<typeof setInterval> | undefined
  #isLooking = false
  /** True when `lookNow` was called during a call, whose result may already be out of date. */
  #mustLookAgain = false

  /** `interval` is in milliseconds, from the beginning of one call to the next. */
  constructor(interval: number, look: () => Promise<unknown>) {
    this.#interval = interval
    this.#look = look
  }

  /** Calls the function immediately, then at each interval. Does nothing when the poll is already running. */
  start(): void {
    if (this.#timer !== undefined) return
    this.#timer = setInterval(() => this.#lookOnce(), this.#interval)
    this.lookNow()
  }

  /** Calls the function immediately, or after the current call has ended. Does nothing when the poll is stopped. */
  lookNow(): void {
    if (this.#timer === undefined) return
    if (this.#isLooking) this.#mustLookAgain = true
    else void this.#lookOnce()
  }

  stop(): void {
    clearInterval(this.#timer)
    this.#timer = undefined
    this.#mustLookAgain = false
  }

  async #lookOnce(): Promise<void> {
    if (this.#isLooking) return
    this.#isLooking = true
    try {
      await this.#look()
    } catch (error) {
      // Continue after an error, since the next call may succeed
      console.error('[Poll]', error)
    }
    this.#isLooking = false
    if (!this.#mustLookAgain) return
    this.#mustLookAgain = false
    await this.#lookOnce()
  }
}
