/**
 * Splits a stream of text into lines. Only a line feed ends a line: `readline` would also split at the Unicode
 * separators that JSON text may contain.
 */
export class LineSplitter {
  readonly #maxLength: number
  readonly #receive: (line: string) => void
  #partialLine = ''

  /** A line longer than `maxLength` arrives without its beginning. */
  constructor(maxLength: number, receive: (line: string) => void) {
    this.#maxLength = maxLength
    this.#receive = receive
  }

  add(text: string): void {
    const [end = '', ...next] = text.split('\n')
    this.#partialLine = withMaxLength(this.#partialLine + end, this.#maxLength)
    for (const start of next) {
      this.end()
      this.#partialLine = start
    }
  }

  /** Ends the last line of the output, which may lack its line break. */
  end(): void {
    const line = this.#partialLine
    this.#partialLine = ''
    this.#receive(line)
  }
}

/** Replaces a text that has grown too long with "…", so that the rest of a line can't pass for a complete one. */
export function withMaxLength(text: string, maxLength: number): string {
  return text.length > maxLength ? '…' : text
}

/**
 * Writes a value as one line of JSON. Unicode line separators are escaped, since some readers, such as Node's
 * `readline`, end a line there.
 */
export function jsonLine(value: object): string {
  return `${JSON.stringify(value).replaceAll('\u2028', '\\u2028').replaceAll('\u2029', '\\u2029')}\n`
}
