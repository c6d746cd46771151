import { replaceFileIf, replaceFileSync } from '../../platform/files.ts'
import { ExclusiveGate } from '../../shared/async/exclusive-gate.ts'
import { type Change, withChanges } from '../../shared/record-changes.ts'
import type { UnknownRecord } from '../../shared/records.ts'
import { errorText, type Result } from '../../shared/results.ts'
import type { Text } from '../../shared/text.ts'
import { ChangeJournal } from './change-journal.ts'
import { Checksum } from './checksum.ts'
import { indentedJson } from './indented-json.ts'
import { journalOf, journalOfCopy, keepCopy, readRecords, renewCopy } from './records-on-disk.ts'

/** Between two writings of the file lies so many times what the last one took, but never a long time. */
const rest = { times: 20, longestMs: 5000 }

/**
 * A file of records that change often. They are held here, and nobody else writes the file. What changed goes into a
 * journal at once, and into the file soon; a start after a crash brings both together.
 */
export class RecordFile {
  readonly #file: string
  readonly #journal: ChangeJournal
  readonly #writing = new ExclusiveGate()
  /** Missing until the file could be read. Never changed, only replaced. */
  #records: UnknownRecord | undefined
  /** What the file itself has of the records; missing while the copy stands in for it. */
  #written: UnknownRecord | undefined
  /** The journal lacks something, so only the file can make up for it. */
  #isBehind = false
  #nextWriting: NodeJS.Timeout | undefined
  #rest = 0
  /** What the user should know of the file that was found. */
  notice: Text | null = null

  constructor(file: string) {
    this.#file = file
    this.#journal = new ChangeJournal(journalOf(file))
  }

  /** Throws while the file cannot be read. */
  get records(): UnknownRecord {
    this.#records ??= this.#load()
    return this.#records
  }

  /** True when neither the file nor its journal has everything. */
  get hasUnsavedChanges(): boolean {
    return this.#isBehind && this.#records !== this.#written
  }

  /**
   * The changes hold from now on. The answer tells whether they and all before them are on disk. If not, the next call
   * tries again, also one without changes.
   */
  async change(changes: readonly Change[]): Promise<Result> {
    try {
      this.#records = withChanges(this.records, changes)
      if (this.#isBehind) await this.settle()
      else await this.#note(changes)
      return { success: true }
    } catch (error) {
      this.#isBehind = true
      return { success: false, code: (error as NodeJS.ErrnoException).code, error: reported(error) }
    }
  }

  /** For those who cannot wait: the record is on disk when this returns. After a failure all is as before. */
  replace(name: string, record: unknown): boolean {
    const changes = [{ path: [name], value: record }]
    try {
      const records = withChanges(this.records, changes)
      // The journal may have an older record of this name, which must not come after the file's
      const isNoted = attempt(() => this.#journal.append(changes))
      // What is being written now would put older records over these
      const isWritten = this.#writing.pending === 0 && this.#writeNow(records)
      if (!isNoted && !isWritten) return false
      this.#records = records
      if (isWritten) this.#finishWriting(records)
      else this.#settleSoon()
      return true
    } catch (error) {
      reported(error)
      return false
    }
  }

  /** Brings the file up to date. */
  settle(): Promise<void> {
    return this.#writing.run(async () => {
      const { records } = this
      if (records === this.#written) return
      const began = performance.now()
      const checksum = new Checksum()
      await replaceFileIf(this.#file, checksum.over(indentedJson(records)), async () => {
        this.#prepareFor(checksum.text)
        return true
      })
      this.#rest = Math.min(rest.times * (performance.now() - began), rest.longestMs)
      this.#finishWriting(records)
    })
  }

  /** False while another program holds the file, as those do that guard a computer. */
  #writeNow(records: UnknownRecord): boolean {
    try {
      const content = Buffer.concat([...indentedJson(records)])
      this.#prepareFor(Checksum.of(content))
      replaceFileSync(this.#file, content)
      return true
    } catch (error) {
      reported(error)
      return false
    }
  }

  async #note(changes: readonly Change[]): Promise<void> {
    if (changes.length > 0) {
      this.#journal.append(changes)
      this.#settleSoon()
    }
    await this.#journal.flushed()
  }

  /** New content is about to take the file's place. Whenever that is cut off, the next start finds everything. */
  #prepareFor(state: string): void {
    this.#journal.follow(state)
    // Neither must keep the file from being written
    attempt(() => this.#journal.append([]))
    if (this.#written) attempt(() => keepCopy(this.#file))
  }

  #finishWriting(records: UnknownRecord): void {
    this.#written = records
    if (records === this.#records) {
      attempt(() => this.#journal.endAs(journalOfCopy(this.#file)))
      this.#isBehind = false
    } else {
      this.#settleSoon()
    }
  }

  #settleSoon(): void {
    this.#nextWriting ??= setTimeout(() => {
      this.#nextWriting = undefined
      this.settle().catch(reported)
    }, this.#rest).unref()
  }

  #load(): UnknownRecord {
    const { records, state, notice = null } = readRecords(this.#file)
    const noted = this.#journal.read(state)
    // What goes with another state of the file must not join what comes now
    if (noted.length === 0) this.#journal.clear()
    const whole = withChanges(records, noted)
    if (state !== null) {
      this.#written = records
      this.#journal.follow(state)
    } else {
      attempt(() => this.#journal.follow(renewCopy(this.#file, whole)))
    }
    if (state === null || noted.length > 0) this.#settleSoon()
    this.notice = notice
    return whole
  }
}

function attempt(work: () => void): boolean {
  try {
    work()
    return true
  } catch (error) {
    reported(error)
    return false
  }
}

function reported(error: unknown): string {
  console.error('[SharedState] 保存失败:', errorText(error))
  return errorText(error)
}
