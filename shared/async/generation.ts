/** Tells a sequence of steps whether a newer one has replaced it. Check `current` after every `await`. */
export interface Run {
  readonly current: boolean
}

/** Makes sure that only the newest run of a task continues. `begin` and `cancel` end all earlier runs. */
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
