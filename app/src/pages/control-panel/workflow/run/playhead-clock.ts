const tickMs = 33

/** Where a show stands, in milliseconds. It reads the time instead of counting ticks, so that it never drifts. */
export class PlayheadClock {
  readonly #onTick: (playheadMs: number) => void
  #playheadMs = 0
  #running: { readonly timer: ReturnType<typeof setInterval>; readonly since: number } | null = null

  constructor(onTick: (playheadMs: number) => void) {
    this.#onTick = onTick
  }

  get isRunning(): boolean {
    return this.#running !== null
  }

  get playheadMs(): number {
    return this.#playheadMs + (this.#running ? performance.now() - this.#running.since : 0)
  }

  start(playheadMs: number): void {
    this.stop()
    this.#playheadMs = playheadMs
    const timer = setInterval(() => this.#onTick(this.playheadMs), tickMs)
    this.#running = { timer, since: performance.now() }
  }

  stop(): void {
    if (!this.#running) return
    clearInterval(this.#running.timer)
    this.#playheadMs = this.playheadMs
    this.#running = null
  }
}
