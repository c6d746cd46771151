import { errorText } from '../../shared/results.ts'
import { chunkLength } from './chunk-length.ts'
import { type Answer, refusal, textAnswer } from './page-files.ts'
import { linkNames } from './page-link.ts'

/**
 * Length of a chunk in characters. Everything else that is sent to the browser waits behind a chunk, and a much longer
 * one would end the connection.
 */
const maxChunkLength = 8 * 1024 * 1024

/** Answers synchronous requests of the page, in chunks when the answer is long. */
export class SynchronousAnswers {
  readonly #answerTo: (text: string) => string
  #rest = ''

  constructor(answerTo: (text: string) => string) {
    this.#answerTo = answerTo
  }

  next(request: string): Answer {
    try {
      const text = request === linkNames.nextChunk ? this.#rest : this.#answerTo(request)
      const end = chunkLength(text, maxChunkLength)
      this.#rest = text.slice(end)
      return { ...textAnswer(text.slice(0, end)), status: this.#rest === '' ? 200 : linkNames.partialStatus }
    } catch (error) {
      return refusal(500, errorText(error))
    }
  }
}
