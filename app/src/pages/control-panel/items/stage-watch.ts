/** What decides when the stage is looked at next. */
interface StageSituation {
  /** The user has the items tab open. */
  readonly isWatched: boolean
  readonly hasFailed: boolean
  /** VTube Studio has still to confirm a change. */
  readonly isInDoubt: boolean
  /** Some items must not be pinned to the model. */
  readonly hasGuarded: boolean
}

/** In milliseconds; null when nobody needs another look. */
function pauseBeforeLook({ isWatched, hasFailed, isInDoubt, hasGuarded }: StageSituation): number | null {
  if (hasGuarded) return 1500
  if (hasFailed) return isWatched ? 1800 : null
  if (isInDoubt) return 1200
  return isWatched ? 10_000 : null
}

/** Looks at the stage again and again, never twice at once. What happens there by itself shows in time. */
export class StageWatch {
  readonly #look: () => Promise<unknown>
  readonly #situation: () => StageSituation
  #timer: ReturnType<typeof setTimeout> | undefined
  #isLooking = false

  constructor(look: () => Promise<unknown>, situation: () => StageSituation) {
    this.#look = look
    this.#situation = situation
  }

  /** Something has changed: the next look comes when its time has come, counted from now. */
  plan(pause = pauseBeforeLook(this.#situation())): void {
    this.stop()
    if (pause !== null) this.#timer = setTimeout(() => void this.#lookOnce(), pause)
  }

  stop(): void {
    clearTimeout(this.#timer)
    this.#timer = undefined
  }

  async #lookOnce(): Promise<void> {
    if (!this.#isLooking) {
      this.#isLooking = true
      await this.#look().catch(error => console.error('[CP-Items]', error))
      this.#isLooking = false
    }
    this.plan()
  }
}
