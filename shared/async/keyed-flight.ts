/** As `SingleFlight`, with one flight for each key. */
export class KeyedFlight<Result> {
  readonly #running = new Map<string, Promise<Result>>()

  run(key: string, operation: () => Promise<Result>): Promise<Result> {
    const running = this.#running.get(key)
    if (running) return running
    // Starting from a resolved promise turns a synchronous throw into a rejection, and runs the
    // operation only after its entry is set.
    const begun = Promise.resolve()
      .then(operation)
      .finally(() => this.#running.delete(key))
    this.#running.set(key, begun)
    return begun
  }
}
