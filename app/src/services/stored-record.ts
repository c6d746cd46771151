import { type Change, changesBetween, inside, withChanges } from '../../../shared/record-changes.ts'
import { isRecord, type UnknownRecord } from '../../../shared/records.ts'
import { LocalCopy, type LocalCopyMessages } from './local-copy.ts'
import { readStoredRecord, storeChanges, tellLostChanges } from './settings-file.ts'

export interface StoredRecordOptions<Content extends UnknownRecord> {
  /** Names the record in the settings file and in the page's local storage. */
  readonly key: string
  /** What a new user has. */
  readonly blank: () => Content
  /** Completes what was stored, perhaps by an earlier version. Null when it is something else. */
  readonly complete: (stored: UnknownRecord) => Content | null
  /** Beginnings of the console lines, for records that are known by other names there. */
  readonly messages?: LocalCopyMessages
}

/** More characters than this are sent in portions, with time for a frame between them. */
const portionLength = 100_000

/**
 * One record of the user in the settings file, which the main process holds. The owner changes `content` and calls
 * `save`, as often as it likes: only what differs is sent.
 */
export class StoredRecord<Content extends UnknownRecord> {
  readonly content: Content
  /** The settings file had none. */
  readonly isNew: boolean
  readonly #key: string
  readonly #messages: LocalCopyMessages
  readonly #copy: LocalCopy
  /** The record as the settings file will have it when all that was sent has arrived. Never changed, only replaced. */
  #sent: UnknownRecord
  /** What must come before the record's first change. */
  #opening: readonly Change[]
  /** How many saves still have something to send. */
  #unfinished = 0

  constructor({ key, blank, complete, messages = messagesOf(key) }: StoredRecordOptions<Content>) {
    this.#key = key
    this.#messages = messages
    this.#copy = new LocalCopy(key, messages)
    const shared = readStoredRecord(key)
    const stored = JSON.stringify(shared)
    const fromFile = isRecord(shared) ? complete(shared) : null
    this.isNew = fromFile === null
    this.content = fromFile ?? this.#copy.open(complete) ?? blank()
    const text = fromFile ? stored : JSON.stringify(this.content)
    this.#sent = JSON.parse(text)
    this.#opening = fromFile ? [] : openingOf(key, shared, this.#sent)
    this.#copy.length = text.length
    if (fromFile && !this.hadCopy) this.#copy.update(fromFile)
    // Later events of a page that goes are too late to send anything
    globalThis.addEventListener?.('beforeunload', () => this.#leave())
  }

  /** Whether local storage had a copy when the page began. */
  get hadCopy(): boolean {
    return this.#copy.text !== null
  }

  /** Stores what has changed in the given members, or in all of them. True when it is on disk. */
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
      tellLostChanges()
      return false
    }
  }

  #send(changes: readonly Change[]): Promise<boolean> {
    const opening = this.#opening
    this.#opening = []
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

/** The whole record when no members are named. */
function partOf(record: UnknownRecord, members: readonly string[]): UnknownRecord {
  return members.length === 0 ? record : Object.fromEntries(members.map(name => [name, record[name]]))
}

/** Copies, for the owner may go on changing what it has saved. */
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

/** A stored record that is of no use to us is set aside before ours takes its place. */
function openingOf(key: string, stored: unknown, record: UnknownRecord): readonly Change[] {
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
