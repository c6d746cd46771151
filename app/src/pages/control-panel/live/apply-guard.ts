import { isConnectionLost, type Result } from '../../../../../shared/results.ts'

/**
 * Tells the panel that VTube Studio is reloading the model or restarting on the launcher's request. Meanwhile the model
 * monitor pauses, and a lost connection starts no recovery.
 */
export class ApplyGuard {
  /** Changes that are being applied. They can overlap; the backend runs them one after the other. */
  #running = 0
  #applyingUntil = 0
  #mutedUntil = 0

  get isApplying(): boolean {
    return Date.now() < this.#applyingUntil
  }

  /** Marks the start of a change. The mark expires shortly after `milliseconds` if `end` isn't called. */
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
