interface Waiting<Value, Result> {
  readonly value: Value
  readonly settle: (result: Result | PromiseLike<Result>) => void
}

export interface LatestWinsOptions<Value, Result> {
  readonly run: (value: Value) => Promise<Result>
  /** Returns the result for a caller whose value was replaced by a newer one before it was sent. */
  readonly superseded: () => Result
  /** Combines a replaced value with the newer one, if parts of it must not be lost. */
  readonly merge?: (overtaken: Value, newest: Value) => Value
}

/** Sends one value at a time. If several values arrive meanwhile, only the newest is sent next. */
export class LatestWins<Value, Result> {
  readonly #options: LatestWinsOptions<Value, Result>
  #waiting: Waiting<Value, Result> | undefined
  #busy = false

  constructor(options: LatestWinsOptions<Value, Result>) {
    this.#options = options
  }

  get idle(): boolean {
    return !this.#busy
  }

  submit(value: Value): Promise<Result> {
    if (!this.#busy) return this.#send(value)
    return new Promise(settle => {
      const overtaken = this.#waiting
      const merged = overtaken && this.#options.merge ? this.#options.merge(overtaken.value, value) : value
      this.#waiting = { value: merged, settle }
      overtaken?.settle(this.#options.superseded())
    })
  }

  async #send(value: Value): Promise<Result> {
    this.#busy = true
    try {
      return await this.#options.run(value)
    } finally {
      const next = this.#waiting
      this.#waiting = undefined
      if (next) next.settle(this.#send(next.value))
      else this.#busy = false
    }
  }
}
