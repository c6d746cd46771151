import { type Answer, isConnectionLost, type Success } from '../../../../../shared/results.ts'
import { i18n } from '../../../services/i18n.ts'
import { reasonOf } from '../../../services/user-language.ts'

export interface ListParts<Members extends object> {
  readonly request: () => Promise<Answer<Members>>
  readonly onAnswer: (answer: Members & Success) => void
  readonly redraw: () => void
}

export interface ReadingOptions {
  /** Sends a new request even if one is still running. */
  readonly force?: boolean
  /** Shows no loading state. */
  readonly silent?: boolean
}

const askAgainMs = 2000

/** Loads the cards of a tab. After a failure the last list stays available to workflows and live presets. */
export class ListReader<Members extends object> {
  readonly #parts: ListParts<Members>
  #reading: Promise<void> | null = null
  #requestCount = 0
  #lastAnswered = 0
  #isWatched = false
  #nextTry: ReturnType<typeof setTimeout> | undefined
  /** Whether the loading state is shown. */
  isLoading = false
  failure = ''

  constructor(parts: ListParts<Members>) {
    this.#parts = parts
  }

  /** The running request, if any. */
  get current(): Promise<void> | null {
    return this.#reading
  }

  get isReading(): boolean {
    return this.#reading !== null
  }

  /**
   * Called when the user opens the tab. While VTube Studio doesn't answer, the list is requested again every 2 seconds.
   */
  watch(): void {
    this.#isWatched = true
  }

  unwatch(): void {
    this.#isWatched = false
    clearTimeout(this.#nextTry)
  }

  /** Requests the list and gives it to the tab. Never rejects. */
  read({ force = false, silent = false }: ReadingOptions = {}): Promise<void> {
    if (this.#reading && !force) return this.#reading
    const reading = this.#read(silent).finally(() => {
      if (this.#reading === reading) this.#reading = null
    })
    this.#reading = reading
    return reading
  }

  async #read(isUnseen: boolean): Promise<void> {
    const { request, onAnswer, redraw } = this.#parts
    this.#requestCount += 1
    const number = this.#requestCount
    this.isLoading = !isUnseen
    const asked = request()
    redraw()
    const answer = await asked
    // Ignore answers that arrive after the answer to a newer request
    if (number < this.#lastAnswered) return
    this.#lastAnswered = number
    this.isLoading = false
    this.failure = answer.success ? '' : reasonOf(answer) || i18n.t('models.unknownError')
    if (answer.success) onAnswer(answer)
    redraw()
    clearTimeout(this.#nextTry)
    if (isConnectionLost(answer) && this.#isWatched)
      this.#nextTry = setTimeout(() => void this.read({ silent: true }), askAgainMs)
  }
}
