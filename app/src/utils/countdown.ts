/** A timer that can be paused. After a pause, `run` continues with the remaining time. */
export class Countdown {
  #remaining: number
  readonly #onEnd: () => void
  #startedAt = 0
  #timer: ReturnType<typeof setTimeout> | undefined

  constructor(duration: number, onEnd: () => void) {
    this.#remaining = duration
    this.#onEnd = onEnd
  }

  run(): void {
    clearTimeout(this.#timer)
    this.#startedAt = performance.now()
    this.#timer = setTimeout(this.#onEnd, this.#remaining)
  }

  pause(): void {
    if (this.#timer === undefined) return
    clearTimeout(this.#timer)
    this.#timer = undefined
    this.#remaining = Math.max(0, this.#remaining - (performance.now() - this.#startedAt))
  }
}
