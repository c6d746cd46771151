import { chunkLength } from './chunk-length.ts'

type Send = (text: string) => void

/**
 * Length of a part in characters. The page stands still while it sends one: for some milliseconds, but for seconds if
 * it sent 20 MB at once.
 */
const maxPartLength = 64 * 1024

/**
 * Sends texts from the page to the main process, in order. Long texts are sent in parts, so that the page can draw
 * frames and play a show in between.
 */
export class Outbox {
  readonly #sendText: Send
  readonly #sendPart: Send
  readonly #waiting: (() => void)[] = []
  #pause: ReturnType<typeof setTimeout> | undefined
  #isLeaving = false

  /** An empty part tells the main process that a text is complete. */
  constructor(sendText: Send, sendPart: Send) {
    this.#sendText = sendText
    this.#sendPart = sendPart
    addEventListener('beforeunload', () => this.#leave())
  }

  post(text: string): void {
    if (text.length <= maxPartLength) this.#waiting.push(() => this.#sendText(text))
    else this.#addParts(text)
    if (this.#isLeaving) this.flush()
    else if (this.#pause === undefined) this.#sendNext()
  }

  /** Sends everything that is still waiting. Blocks the page meanwhile. */
  flush(): void {
    for (const send of this.#waiting.splice(0)) send()
  }

  #addParts(text: string): void {
    for (let rest = text; rest !== ''; ) {
      const length = chunkLength(rest, maxPartLength)
      const part = rest.slice(0, length)
      this.#waiting.push(() => this.#sendPart(part))
      rest = rest.slice(length)
    }
    this.#waiting.push(() => this.#sendPart(''))
  }

  #sendNext(): void {
    this.#pause = undefined
    this.#waiting.shift()?.()
    if (this.#waiting.length > 0) this.#pause = setTimeout(() => this.#sendNext())
  }

  /** The page can't send anything after `beforeunload`. Its other listeners still post texts. */
  #leave(): void {
    this.flush()
    this.#isLeaving = true
    setTimeout(() => {
      this.#isLeaving = false
    })
  }
}
