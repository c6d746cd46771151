import { isRecord, type UnknownRecord } from '../../../shared/records.ts'

export interface StoredRecordOptions {
  /** Names the record in the page's local storage and in the settings file of the main process. */
  readonly key: string
  /** The record of a new user. */
  readonly blank: () => UnknownRecord
  readonly isUsable: (value: UnknownRecord) => boolean
  /** Beginnings of the console lines. */
  readonly messages: Readonly<Record<'loadFailed' | 'saveFailed' | 'sharedReadFailed' | 'sharedWriteFailed', string>>
}

/**
 * What the settings file lacks. `record`: its record is older than ours. `news`: its record could not be read, so ours
 * holds nothing but what is new since then.
 */
type Unsent = 'nothing' | 'record' | 'news'

/**
 * One record kept in two places, local storage and the settings file. The file wins, except over what could not be
 * written to it yet; and nothing takes the place of a stored record that was neither read nor set aside.
 */
export class StoredRecord {
  readonly #options: StoredRecordOptions
  #unsent: Unsent = 'nothing'
  /** Stands in the settings file and would be lost with the next write. */
  #endangered: unknown = null

  constructor(options: StoredRecordOptions) {
    this.#options = options
  }

  get isUnsent(): boolean {
    return this.#unsent !== 'nothing'
  }

  /** Null when neither place holds a usable record. */
  load(): UnknownRecord | null {
    const shared = this.#readShared()
    const local = this.#readLocal()
    if (local) this.#unsent = this.#recallUnsent()
    else if (shared === 'unreadable') this.#unsent = 'news'
    if (!isRecord(shared)) return local
    if (!local || this.#unsent === 'nothing') return shared
    return this.#unsent === 'record' ? local : this.#layOver(shared, local)
  }

  /** What a change of single members starts from: the file's record, or ours where the file is behind. */
  latest(ours: UnknownRecord): UnknownRecord {
    if (this.isUnsent) return ours
    const shared = this.#readShared()
    return isRecord(shared) ? shared : ours
  }

  /** Writes both places. Gives the record back, completed by what only the file knew. */
  write(ours: UnknownRecord): { readonly record: UnknownRecord; readonly stored: boolean } {
    const record = this.#unsent === 'news' ? this.#catchUp(ours) : ours
    const kept = this.writeLocally(record)
    const sent = this.#unsent !== 'news' && this.#writeShared(record)
    if (sent) this.#unsent = 'nothing'
    else if (this.#unsent === 'nothing') this.#unsent = 'record'
    // A copy that has become old must not serve when the file cannot be read one day.
    if (sent && !kept) globalThis.localStorage?.removeItem(this.#options.key)
    if (kept || sent) this.#rememberUnsent()
    return { record, stored: kept || sent }
  }

  hasLocalCopy(): boolean {
    return Boolean(this.#localText(this.#options.key))
  }

  writeLocally(record: UnknownRecord): boolean {
    return this.#setLocalText(this.#options.key, () => JSON.stringify(record))
  }

  /** Tries once more to read the record that the file refused to give. */
  #catchUp(news: UnknownRecord): UnknownRecord {
    const shared = this.#readShared()
    if (isRecord(shared)) return this.#layOver(shared, news)
    if (shared === 'none') this.#unsent = 'record'
    return news
  }

  #layOver(shared: UnknownRecord, news: UnknownRecord): UnknownRecord {
    this.#endangered = shared
    this.#unsent = 'record'
    const blank = this.#options.blank()
    const joined = { ...shared }
    for (const [member, value] of Object.entries(news)) {
      if (JSON.stringify(value) === JSON.stringify(blank[member])) continue
      const theirs = shared[member]
      joined[member] = isRecord(theirs) && isRecord(value) ? { ...theirs, ...value } : value
    }
    return joined
  }

  #readShared(): UnknownRecord | 'none' | 'unreadable' {
    try {
      const value = globalThis.launcher?.readSharedStateSync(this.#options.key)
      if (isRecord(value) && this.#options.isUsable(value)) return value
      this.#endangered = value || null
      return 'none'
    } catch (error) {
      console.warn(this.#options.messages.sharedReadFailed, error)
      return 'unreadable'
    }
  }

  #writeShared(record: UnknownRecord): boolean {
    if (!globalThis.launcher) return false
    try {
      if (this.#endangered) this.#send(this.#backupKey, this.#endangered)
      this.#endangered = null
      this.#send(this.#options.key, record)
      return true
    } catch (error) {
      console.warn(this.#options.messages.sharedWriteFailed, error)
      return false
    }
  }

  #send(key: string, value: unknown): void {
    const answer = launcher.writeSharedStateSync(key, value)
    if (!answer.success) throw new Error(answer.error ?? 'The settings file was not written')
  }

  #readLocal(): UnknownRecord | null {
    const text = this.#localText(this.#options.key)
    if (!text) return null
    try {
      const value: unknown = JSON.parse(text)
      if (isRecord(value) && this.#options.isUsable(value)) return value
    } catch (error) {
      console.warn(this.#options.messages.loadFailed, error)
    }
    this.#setLocalText(this.#backupKey, () => text)
    return null
  }

  #recallUnsent(): Unsent {
    const remembered = this.#localText(this.#unsentKey)
    return remembered === 'record' || remembered === 'news' ? remembered : 'nothing'
  }

  #rememberUnsent(): void {
    if (this.#unsent === 'nothing') globalThis.localStorage?.removeItem(this.#unsentKey)
    else this.#setLocalText(this.#unsentKey, () => this.#unsent)
  }

  get #unsentKey(): string {
    return `${this.#options.key}.unsent`
  }

  get #backupKey(): string {
    return `${this.#options.key}.bak`
  }

  #localText(key: string): string | null {
    try {
      return globalThis.localStorage?.getItem(key) ?? null
    } catch (error) {
      console.warn(this.#options.messages.loadFailed, error)
      return null
    }
  }

  #setLocalText(key: string, text: () => string): boolean {
    try {
      globalThis.localStorage?.setItem(key, text())
      return true
    } catch (error) {
      console.error(this.#options.messages.saveFailed, error)
      return false
    }
  }
}
