import { isRecord, type UnknownRecord } from '../../../shared/records.ts'

export interface LocalCopyMessages {
  readonly loadFailed: string
  readonly saveFailed: string
}

/** Local storage takes a tenth of a second for megabytes. A longer record gets there only when the page goes. */
const quicklyWritten = 100_000
/** More has no room there at all. */
const longest = 5_000_000

/** A record's copy in the page's local storage, for the day on which the settings file is missing or damaged. */
export class LocalCopy {
  readonly #key: string
  readonly #messages: LocalCopyMessages
  /** Of the record as text; its owner knows. */
  length = 0
  #waiting: UnknownRecord | null = null
  /** As the page found it. */
  readonly text: string | null

  constructor(key: string, messages: LocalCopyMessages) {
    this.#key = key
    this.#messages = messages
    this.text = this.#read()
  }

  /** Null when there is none, or nothing that `complete` accepts; that is kept under another name. */
  open<Content>(complete: (record: UnknownRecord) => Content | null): Content | null {
    if (!this.text) return null
    try {
      const record: unknown = JSON.parse(this.text)
      const content = isRecord(record) ? complete(record) : null
      if (content) return content
    } catch (error) {
      console.warn(this.#messages.loadFailed, error)
    }
    this.#write(`${this.#key}.bak`, this.text)
    return null
  }

  update(record: UnknownRecord): void {
    this.#waiting = record
    if (this.length <= quicklyWritten) this.finish()
  }

  /** Writes what was too long to be written at once. */
  finish(): void {
    if (!this.#waiting || this.length > longest) return
    const text = JSON.stringify(this.#waiting)
    this.#write(this.#key, text)
    this.length = text.length
    this.#waiting = null
  }

  #read(): string | null {
    try {
      return globalThis.localStorage?.getItem(this.#key) ?? null
    } catch (error) {
      console.warn(this.#messages.loadFailed, error)
      return null
    }
  }

  #write(key: string, text: string): void {
    try {
      globalThis.localStorage?.setItem(key, text)
    } catch (error) {
      console.error(this.#messages.saveFailed, error)
    }
  }
}
