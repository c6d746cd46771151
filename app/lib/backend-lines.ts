/**
 * Cuts text into lines as it comes. Only a line feed ends a line: `readline` would also cut at the Unicode separators that
 * may stand inside a JSON text.
 */
export class Lines {
  readonly #longest: number
  readonly #receive: (line: string) => void
  #begun = ''

  /** Of a line that is longer than `longest` only the end arrives. */
  constructor(longest: number, receive: (line: string) => void) {
    this.#longest = longest
    this.#receive = receive
  }

  add(text: string): void {
    const [end = '', ...next] = text.split('\n')
    this.#begun = bounded(this.#begun + end, this.#longest)
    for (const start of next) {
      this.end()
      this.#begun = start
    }
  }

  /** The last line may lack its line break. */
  end(): void {
    const line = this.#begun
    this.#begun = ''
    this.#receive(line)
  }
}

/** Begins a text anew that grows too long. The mark keeps the rest of a line from passing for a whole one. */
export function bounded(text: string, longest: number): string {
  return text.length > longest ? '…' : text
}

/** Some readers, Node's own among them, also end a line at the Unicode separators, so these travel escaped. */
export function jsonLine(value: object): string {
  return `${JSON.stringify(value).replaceAll('\u2028', '\\u2028').replaceAll('\u2029', '\\u2029')}\n`
}
