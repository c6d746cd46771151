import { type Change, changesBetween, inside, withChanges } from '../../../shared/record-changes.ts'
import { isRecord, type UnknownRecord } from '../../../shared/records.ts'
import { LocalCopy, type LocalCopyMessages } from './local-copy.ts'
import { readRecordToChange, reportLostChanges, storeChanges } from './settings-file.ts'

export interface StoredRecordOptions<Content extends UnknownRecord> {
  /** Key of the record in the settings file and in local storage. */
  readonly key: string
  /** Returns the content for a new user. */
  readonly blank: () => Content
  /** Completes a stored record, perhaps that of an earlier version. Null when it is something else. */
  readonly complete: (stored: UnknownRecord) => Content | null
  /** First words of log messages, for records that have other names in the log. */
  readonly messages?: LocalCopyMessages
}

/** In characters. Longer changes are sent in portions, so that the page can draw a frame between them. */
const portionLength = 100_000

/**
 * One record of the user in the settings file. Its owner changes `content` and calls `save` as often as it likes: only
 * the differences are sent to the main process.
 */
export class StoredRecord<Content extends UnknownRecord> {
  readonly content: Content
  /** True when the settings file had no such record. */
  readonly isNew: boolean
  readonly #key: string
  readonly #messages: LocalCopyMessages
  readonly #copy: LocalCopy
  /**
   * The record as the settings file will have it once all sent changes have arrived. Never changed in place, only
   * replaced.
   */
  #sent: UnknownRecord
  /** Changes that must be sent before the record's first change. */
  #firstChanges: readonly Change[]
  /** Number of saves that still have portions to send. */
  #unfinished = 0

  constructor({ key, blank, complete, messages = messagesOf(key) }: StoredRecordOptions<Content>) {
    this.#key = key
    this.#messages = messages
    this.#copy = new LocalCopy(key, messages)
    const stored = readRecordToChange(key)
    const fromFile = isRecord(stored.content) ? complete(stored.content) : null
    this.isNew = fromFile === null
    this.content = fromFile ?? this.#copy.open(complete) ?? blank()
    this.#sent = fromFile ? (stored.original as UnknownRecord) : plainCopy(this.content)
    this.#firstChanges = fromFile ? [] : changesToCreate(key, stored.original, this.#sent)
    this.#copy.length = fromFile ? stored.length : JSON.stringify(this.#sent).length
    if (fromFile && !this.hadCopy) this.#copy.update(fromFile)
    // `beforeunload` is the last event in which the page can still send anything
    globalThis.addEventListener?.('beforeunload', () => this.#leave())
  }

  /** True when local storage had a copy at the page's start. */
  get hadCopy(): boolean {
    return this.#copy.text !== null
  }

  /** Stores the changes in the given members, or in all members. True when they are on disk. */
  async save(...members: readonly (keyof Content & string)[]): Promise<boolean> {
    try {
      const changes = changesBetween(partOf(this.#sent, members), partOf(this.content, members))
      const portion = firstPortion(changes)
      const isStored = this.#send(portion)
      if (portion.length === changes.length) return await isStored
      this.#unfinished += 1
      await isStored
      this.#unfinished -= 1
      return await this.save(...members)
    } catch (error) {
      console.error(this.#messages.saveFailed, error)
      reportLostChanges()
      return false
    }
  }

  #send(changes: readonly Change[]): Promise<boolean> {
    const opening = this.#firstChanges
    this.#firstChanges = []
    this.#sent = withChanges(this.#sent, changes)
    this.#copy.length += JSON.stringify(changes).length
    if (changes.length > 0) this.#copy.update(this.#sent)
    return storeChanges([...opening, ...inside(this.#key, changes)])
  }

  #leave(): void {
    if (this.#unfinished > 0) void this.#send(plainCopy(changesBetween(this.#sent, this.content)))
    this.#copy.finish()
  }
}

/** Returns the whole record when no members are named. */
function partOf(record: UnknownRecord, members: readonly string[]): UnknownRecord {
  return members.length === 0 ? record : Object.fromEntries(members.map(name => [name, record[name]]))
}

/** Copies the changes, since the record's owner may go on changing their values. */
function firstPortion(changes: readonly Change[]): readonly Change[] {
  const portion: Change[] = []
  let length = 0
  for (const change of changes) {
    if (length > portionLength) break
    const text = JSON.stringify(change)
    length += text.length
    portion.push(JSON.parse(text))
  }
  return portion
}

/** Returns the changes that create the record. A stored record that can't be used is kept under another key first. */
function changesToCreate(key: string, stored: unknown, record: UnknownRecord): readonly Change[] {
  if (stored === null) return [{ path: [key], initial: record }]
  return [
    { path: [`${key}.bak`], value: stored },
    { path: [key], value: record },
  ]
}

function messagesOf(key: string): LocalCopyMessages {
  return {
    loadFailed: `[${key}] load failed`,
    saveFailed: `[${key}] save failed`,
  }
}

export function plainCopy<Value>(value: Value): Value {
  return JSON.parse(JSON.stringify(value))
}
