import { isRecord, type UnknownRecord } from '../../../shared/records.ts'

export interface LocalCopyMessages {
  readonly loadFailed: string
  readonly saveFailed: string
}

/**
 * Longest record, in characters, that is written to local storage at once. A longer one is written when the page
 * closes, since megabytes take a tenth of a second.
 */
const maxImmediateLength = 100_000
/** Longest record, in characters, that fits into local storage. */
const maxLength = 5_000_000

/** Copy of a record in the page's local storage, for the case that the settings file is missing or damaged. */
export class LocalCopy {
  readonly #key: string
  readonly #messages: LocalCopyMessages
  /** Length of the record as JSON, set by the record's owner. */
  length = 0
  #pendingRecord: UnknownRecord | null = null
  /** The copy as it was when the page started. */
  readonly text: string | null

  constructor(key: string, messages: LocalCopyMessages) {
    this.#key = key
    this.#messages = messages
    this.text = this.#read()
  }

  /**
   * Returns the copy's content. Null when there is no copy, or when `complete` rejects it; a rejected copy is kept
   * under another key.
   */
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
    this.#pendingRecord = record
    if (this.length <= maxImmediateLength) this.finish()
  }

  /** Writes a record that was too long to be written at once. */
  finish(): void {
    if (!this.#pendingRecord || this.length > maxLength) return
    const text = JSON.stringify(this.#pendingRecord)
    this.#write(this.#key, text)
    this.length = text.length
    this.#pendingRecord = null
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
