/** Runs operations one at a time, in the order of the calls. After a failed operation the next one still runs. */
export class ExclusiveGate {
  #tail: Promise<unknown> = Promise.resolve()
  #pending = 0

  /** Number of operations that are waiting or running. */
  get pending(): number {
    return this.#pending
  }

  /** Resolves when no operation is waiting or running. */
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
