/** The browser ends timers of a longer time at once. */
const longestTimer = 2 ** 31 - 1

/** Windows counts long waits in steps of 16 ms; only short timers are exact. */
const exactTimer = 25

/** Tells one run that it is over. It never comes down again. */
export class StopSign {
  readonly #waiting = new Set<() => void>()
  #isUp = false

  get isUp(): boolean {
    return this.#isUp
  }

  raise(): void {
    this.#isUp = true
    for (const react of this.#waiting) react()
    this.#waiting.clear()
  }

  /** At once when it is up already. */
  whenUp(react: () => void): void {
    if (this.#isUp) react()
    else this.#waiting.add(react)
  }

  waitFor(milliseconds: number): Promise<void> {
    return this.waitUntil(performance.now() + milliseconds)
  }

  /** Waits until a moment of `performance.now()`, or until the sign goes up. */
  async waitUntil(moment: number): Promise<void> {
    for (let left = moment - performance.now(); left > 0 && !this.#isUp; left = moment - performance.now()) {
      const isShort = left <= 2 * exactTimer
      await this.#pause(Math.min(isShort ? left : left - exactTimer, longestTimer))
    }
  }

  #pause(milliseconds: number): Promise<void> {
    return new Promise(resolve => {
      const end = () => {
        clearTimeout(timer)
        this.#waiting.delete(end)
        resolve()
      }
      const timer = setTimeout(end, milliseconds)
      this.#waiting.add(end)
    })
  }
}
