/** Tells a long sequence whether it is still wanted. Check `current` after every wait. */
export interface Run {
  readonly current: boolean
}

/** Each new run, and each cancel, ends the claim of the runs before it. */
export class Generation {
  #number = 0

  begin(): Run {
    this.#number += 1
    const mine = this.#number
    const isCurrent = () => mine === this.#number
    return {
      get current() {
        return isCurrent()
      },
    }
  }

  cancel(): void {
    this.#number += 1
  }
}
