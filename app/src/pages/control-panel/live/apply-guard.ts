import { isConnectionLost, type Result } from '../../../../../shared/results.ts'

/**
 * While VTube Studio loads the model anew or restarts for us, its silence is nothing to worry about: the model monitor
 * pauses, and a lost connection starts no recovery.
 */
export class ApplyGuard {
  /** One can begin while another still runs; the backend makes them wait for each other. */
  #running = 0
  #applyingUntil = 0
  #mutedUntil = 0

  get isApplying(): boolean {
    return Date.now() < this.#applyingUntil
  }

  /** Lapses by itself, a moment after the time that an apply may take. */
  begin(milliseconds = 60_000): void {
    const end = Date.now() + milliseconds
    this.#running += 1
    this.#applyingUntil = Math.max(this.#applyingUntil, end + 100)
    this.#mutedUntil = Math.max(this.#mutedUntil, end)
  }

  end(coolDown = 10_000): void {
    this.#running -= 1
    if (this.#running === 0) this.#applyingUntil = 0
    this.#mutedUntil = Math.max(this.#mutedUntil, Date.now() + coolDown)
  }

  mutes(failure: Result): boolean {
    return Date.now() < this.#mutedUntil && isConnectionLost(failure)
  }
}
