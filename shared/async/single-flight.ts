/** Runs an operation once at a time. Callers that come while it is running share its result. */
export class SingleFlight<Result> {
  #running: Promise<Result> | undefined

  get running(): boolean {
    return this.#running !== undefined
  }

  /** Promise of the running operation, for callers that only wait for it. */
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

/** Like `SingleFlight`, but with one running operation for each key. */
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
