/** Runs operations one at a time, in the order in which they were asked for. A failed one does not stop the next. */
export class ExclusiveGate {
  #tail: Promise<unknown> = Promise.resolve()
  #pending = 0

  /** Operations waiting or running. */
  get pending(): number {
    return this.#pending
  }

  /** Settles when nothing waits or runs any more. */
  async idle(): Promise<void> {
    while (this.#pending > 0) await this.#tail
  }

  run<Result>(operation: () => Promise<Result>): Promise<Result> {
    this.#pending += 1
    const result = this.#tail.then(operation).finally(() => {
      this.#pending -= 1
    })
    this.#tail = result.catch(() => {})
    return result
  }
}
