import { delay } from '../../../../../shared/async/time-limit.ts'

/**
 * The stage is changed by one operation at a time. Clicks that come meanwhile change nothing; workflows wait until it is
 * free.
 */
export class StageTurn {
  /** The item or page that is at work, whose card shows it; empty when it is all of them. Null while the stage is free. */
  worksOn: string | null = null
  readonly #onChange: () => void
  #ended: Promise<unknown> = Promise.resolve()

  constructor(onChange: () => void) {
    this.#onChange = onChange
  }

  get isTaken(): boolean {
    return this.worksOn !== null
  }

  /** Waits until it is free. Who does not want to wait asks first. */
  async take<Result>(worksOn: string, work: () => Promise<Result>): Promise<Result> {
    while (this.isTaken) await this.#ended
    this.worksOn = worksOn
    // On its way before anything is drawn
    const running = work()
    this.#ended = running.catch(() => {})
    this.#onChange()
    try {
      return await running
    } finally {
      this.worksOn = null
      this.#onChange()
    }
  }

  /** False when somebody still has it after this time. */
  async isFreeWithin(milliseconds: number): Promise<boolean> {
    const deadline = Date.now() + milliseconds
    while (this.isTaken && Date.now() < deadline) {
      await Promise.race([this.#ended, delay(deadline - Date.now())])
    }
    return !this.isTaken
  }
}
