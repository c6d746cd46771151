import { type Answer, isConnectionLost, type Success } from '../../../../../shared/results.ts'
import { reasonOf } from '../../../services/user-language.ts'

export interface ListParts<Members extends object> {
  readonly ask: () => Promise<Answer<Members>>
  readonly take: (answer: Members & Success) => void
  readonly redraw: () => void
}

export interface ReadingOptions {
  /** Asks anew, also while an earlier question is on its way. */
  readonly force?: boolean
  /** The cards show no sign of it. */
  readonly silent?: boolean
}

const askAgainMs = 2000

/** Reads the cards of a tab. A failure leaves the last list to workflows and live presets. */
export class ListReader<Members extends object> {
  readonly #parts: ListParts<Members>
  #reading: Promise<void> | null = null
  #asked = 0
  #answered = 0
  #isWatched = false
  #nextTry: ReturnType<typeof setTimeout> | undefined
  /** Whether the user waits for it. */
  isAwaited = false
  failure = ''

  constructor(parts: ListParts<Members>) {
    this.#parts = parts
  }

  /** What is on its way, for somebody who waits for it. */
  get current(): Promise<void> | null {
    return this.#reading
  }

  get isReading(): boolean {
    return this.#reading !== null
  }

  /** The user has the cards before him: a VTube Studio that does not answer is asked until it does. */
  watch(): void {
    this.#isWatched = true
  }

  rest(): void {
    this.#isWatched = false
    clearTimeout(this.#nextTry)
  }

  /** Never rejects. */
  read({ force = false, silent = false }: ReadingOptions = {}): Promise<void> {
    if (this.#reading && !force) return this.#reading
    const reading = this.#read(silent).finally(() => {
      if (this.#reading === reading) this.#reading = null
    })
    this.#reading = reading
    return reading
  }

  async #read(isUnseen: boolean): Promise<void> {
    const { ask, take, redraw } = this.#parts
    this.#asked += 1
    const number = this.#asked
    this.isAwaited = !isUnseen
    const asked = ask()
    redraw()
    const answer = await asked
    // What an older answer says is out of date
    if (number < this.#answered) return
    this.#answered = number
    this.isAwaited = false
    this.failure = answer.success ? '' : reasonOf(answer) || 'Unknown error'
    if (answer.success) take(answer)
    redraw()
    clearTimeout(this.#nextTry)
    if (isConnectionLost(answer) && this.#isWatched)
      this.#nextTry = setTimeout(() => void this.read({ silent: true }), askAgainMs)
  }
}
