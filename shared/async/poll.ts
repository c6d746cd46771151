/** Looks at something again and again, but never twice at once. It runs from `start` to `stop`. */
export class Poll {
  readonly #interval: number
  readonly #look: () => Promise<unknown>
  #timer: ReturnType<typeof setInterval> | undefined
  #isLooking = false
  /** Asked while a look was on its way: what that one sees may be out of date already. */
  #mustLookAgain = false

  /** The interval is in milliseconds, from the beginning of one look to the next. */
  constructor(interval: number, look: () => Promise<unknown>) {
    this.#interval = interval
    this.#look = look
  }

  /** Looks at once. A poll that runs already goes on as it is. */
  start(): void {
    if (this.#timer !== undefined) return
    this.#timer = setInterval(() => this.#lookOnce(), this.#interval)
    this.lookNow()
  }

  /** There is something new to be seen. A poll that rests goes on resting. */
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
      // The next look may do better
      console.error('[Poll]', error)
    }
    this.#isLooking = false
    if (!this.#mustLookAgain) return
    this.#mustLookAgain = false
    await this.#lookOnce()
  }
}
