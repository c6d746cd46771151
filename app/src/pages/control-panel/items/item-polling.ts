/** Determines when the loaded items are read again. */
interface PollingState {
  /** Whether the items tab is open. */
  readonly isWatched: boolean
  readonly hasFailed: boolean
  /** Whether a change isn't in VTube Studio's list yet. */
  readonly isInDoubt: boolean
  /** Whether some loaded items must not be pinned to the model. */
  readonly hasGuarded: boolean
}

/** Returns the milliseconds until the next read. Null if none is needed. */
function pollDelayMs({ isWatched, hasFailed, isInDoubt, hasGuarded }: PollingState): number | null {
  if (hasGuarded) return 1500
  if (hasFailed) return isWatched ? 1800 : null
  if (isInDoubt) return 1200
  return isWatched ? 10_000 : null
}

/** Changes seldom come alone: several of them share one read. */
const changePauseMs = 100

/** Reads the loaded items regularly, to show changes made in VTube Studio. Never reads twice at once. */
export class ItemPolling {
  readonly #refresh: () => Promise<unknown>
  readonly #situation: () => PollingState
  #timer: ReturnType<typeof setTimeout> | undefined
  #isRefreshing = false
  #hasChanged = false

  constructor(look: () => Promise<unknown>, situation: () => PollingState) {
    this.#refresh = look
    this.#situation = situation
  }

  /** Schedules the next read from now on. Called after each change. */
  plan(pause = this.#hasChanged ? changePauseMs : pollDelayMs(this.#situation())): void {
    this.stop()
    if (pause !== null) this.#timer = setTimeout(() => void this.#refreshOnce(), pause)
  }

  /** Reads the items soon, since VTube Studio has reported a change. */
  noteChange(): void {
    if (this.#hasChanged) return
    this.#hasChanged = true
    this.plan()
  }

  stop(): void {
    clearTimeout(this.#timer)
    this.#timer = undefined
  }

  async #refreshOnce(): Promise<void> {
    if (!this.#isRefreshing) {
      this.#isRefreshing = true
      this.#hasChanged = false
      await this.#refresh().catch(error => console.error('[CP-Items]', error))
      this.#isRefreshing = false
    }
    this.plan()
  }
}
