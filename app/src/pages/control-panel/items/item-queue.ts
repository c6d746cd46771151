import { delay } from '../../../../../shared/async/time-limit.ts'

/** Runs one operation on VTube Studio's items at a time. Meanwhile clicks are ignored, and workflows wait. */
export class ItemQueue {
  /**
   * File name of the item that the running operation changes, whose card shows it. Empty if it changes all items, null
   * if no operation is running.
   */
  busyItem: string | null = null
  readonly #onChange: () => void
  #ended: Promise<unknown> = Promise.resolve()

  constructor(onChange: () => void) {
    this.#onChange = onChange
  }

  get isBusy(): boolean {
    return this.busyItem !== null
  }

  /** Runs an operation after the current one. Callers that don't want to wait check `isBusy` first. */
  async run<Result>(busyItem: string, work: () => Promise<Result>): Promise<Result> {
    while (this.isBusy) await this.#ended
    this.busyItem = busyItem
    // Send the request before redrawing
    const running = work()
    this.#ended = running.catch(() => {})
    this.#onChange()
    try {
      return await running
    } finally {
      this.busyItem = null
      this.#onChange()
    }
  }

  /** Waits until no operation is running. False if one still is after this time. */
  async isIdleWithin(milliseconds: number): Promise<boolean> {
    const deadline = Date.now() + milliseconds
    while (this.isBusy && Date.now() < deadline) {
      await Promise.race([this.#ended, delay(deadline - Date.now())])
    }
    return !this.isBusy
  }
}
