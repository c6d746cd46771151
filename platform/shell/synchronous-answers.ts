import { errorText } from '../../shared/results.ts'
import { type Answer, refusal, textAnswer } from './page-files.ts'
import { linkNames } from './page-link.ts'

/** Whatever else is said to the browser waits behind a piece; a much longer one would end the connection. */
const longestPiece = 8 * 1024 * 1024

/** Answers the page while it stands still, piece by piece, however long the answer is. */
export class SynchronousAnswers {
  readonly #answerTo: (text: string) => string
  #rest = ''

  constructor(answerTo: (text: string) => string) {
    this.#answerTo = answerTo
  }

  next(request: string): Answer {
    try {
      const text = request === linkNames.nextPiece ? this.#rest : this.#answerTo(request)
      const end = endOfPiece(text)
      this.#rest = text.slice(end)
      return { ...textAnswer(text.slice(0, end)), status: this.#rest === '' ? 200 : linkNames.moreToCome }
    } catch (error) {
      return refusal(500, errorText(error))
    }
  }
}

/** Never between the two halves of one sign. */
function endOfPiece(text: string): number {
  const isHalf = /[\ud800-\udbff]/.test(text[longestPiece - 1] ?? '')
  return isHalf ? longestPiece - 1 : longestPiece
}
