/** Callers that ask while the operation runs share its outcome; the next call after it settles starts a new run. */
export class SingleFlight<Result> {
  #running: Promise<Result> | undefined

  get running(): boolean {
    return this.#running !== undefined
  }

  /** The running operation, for somebody who only waits for it. */
  get current(): Promise<Result> | undefined {
    return this.#running
  }

  run(operation: () => Promise<Result>): Promise<Result> {
    this.#running ??= Promise.resolve()
      .then(operation)
      .finally(() => {
        this.#running = undefined
      })
    return this.#running
  }
}

/** The same for many things at a time: calls with one key share an outcome. */
export class SingleFlightByKey<Result> {
  readonly #flights = new Map<string, Promise<Result>>()

  run(key: string, operation: () => Promise<Result>): Promise<Result> {
    const running = this.#flights.get(key)
    if (running) return running
    const flight = Promise.resolve()
      .then(operation)
      .finally(() => this.#flights.delete(key))
    this.#flights.set(key, flight)
    return flight
  }
}
