import { existsIfReadable } from '../../platform/file-lookup.ts'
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
import { log } from './shared.ts'

/** Pause between two writes of the file: 20 times as long as the last write took, at most 5 s. */
const writePause = { times: 20, maxMs: 5000 }

/**
 * Keeps records that change often in memory; no other process writes their file. Changes go into a journal at once and
 * into the file soon. After a crash, the next start applies the journal to the file.
 */
export class RecordFile {
  readonly #file: string
  readonly #journal: ChangeJournal
  readonly #writing = new ExclusiveGate()
  /** The current records. Undefined until the file has been read. Never changed in place, only replaced. */
  #records: UnknownRecord | undefined
  /** The records as the file has them. Undefined while the file is damaged or missing and its copy is used. */
  #written: UnknownRecord | undefined
  /** True after a failed write to the journal: only writing the whole file can save all changes then. */
  #isBehind = false
  #nextWriting: NodeJS.Timeout | undefined
  #writePauseMs = 0
  /** Message for the user about a damaged or missing file. */
  notice: Text | null = null

  constructor(file: string) {
    this.#file = file
    this.#journal = new ChangeJournal(journalOf(file))
  }

  /** Throws while the file with the records can't be read. */
  get records(): UnknownRecord {
    this.#records ??= this.#load()
    return this.#records
  }

  /** True when the last changes are neither in the file nor in its journal. */
  get hasUnsavedChanges(): boolean {
    return this.#isBehind && this.#records !== this.#written
  }

  /**
   * Applies the changes at once. The result says whether they and all earlier ones are on disk. If not, the next call
   * tries again, even with an empty list.
   */
  async change(changes: readonly Change[]): Promise<Result> {
    try {
      this.#records = withChanges(this.records, changes)
      this.#journal.add(changes)
      if (this.#isBehind) await this.settle()
      else await this.#writeJournal()
      return { success: true }
    } catch (error) {
      this.#isBehind = true
      return { success: false, code: (error as NodeJS.ErrnoException).code, error: logFailure(error) }
    }
  }

  /** Replaces one record synchronously. True when it is on disk; false when nothing was changed. */
  replace(name: string, record: unknown): boolean {
    const changes = [{ path: [name], value: record }]
    try {
      const records = withChanges(this.records, changes)
      this.#journal.add(changes)
      attempt(() => this.#journal.write())
      // A write that is still running would overwrite these records with older ones
      const isWritten = this.#writing.pending === 0 && this.#writeNow(records)
      if (!isWritten && this.#journal.removePending(changes)) return false
      this.#records = records
      if (isWritten) this.#finishWriting(records)
      else this.#settleSoon()
      return true
    } catch (error) {
      logFailure(error)
      return false
    }
  }

  settle(): Promise<void> {
    return this.#writing.run(async () => {
      const { records } = this
      if (records === this.#written) return
      const began = performance.now()
      const checksum = new Checksum()
      await replaceFileIf(this.#file, checksum.passThrough(indentedJson(records)), async () => {
        this.#prepareFor(checksum.text)
        return true
      })
      this.#writePauseMs = Math.min(writePause.times * (performance.now() - began), writePause.maxMs)
      this.#finishWriting(records)
    })
  }

  /** Replaces the file at once. False when that fails, such as while a virus scanner has the file open. */
  #writeNow(records: UnknownRecord): boolean {
    try {
      const content = Buffer.concat([...indentedJson(records)])
      this.#prepareFor(Checksum.of(content))
      replaceFileSync(this.#file, content)
      return true
    } catch (error) {
      logFailure(error)
      return false
    }
  }

  async #writeJournal(): Promise<void> {
    if (this.#records !== this.#written) {
      this.#journal.write()
      this.#settleSoon()
    }
    await this.#journal.flushed()
  }

  /**
   * Prepares the journal and the backup copy before the file is replaced, so that the next start finds all records even
   * if the write is cut off.
   */
  #prepareFor(state: string): void {
    // A copy or journal that can't be written must not keep the file from being written
    attempt(() => this.#keepCopy())
    this.#journal.noteState(state)
    attempt(() => this.#journal.write())
  }

  /**
   * Copies the file before it is replaced. If another program has removed or locked it, the copy is made from memory:
   * this thread may not wait for the file.
   */
  #keepCopy(): void {
    if (!this.#written) return
    if (existsIfReadable(this.#file)) keepCopy(this.#file)
    else this.#journal.noteState(renewCopy(this.#file, this.#written))
  }

  #finishWriting(records: UnknownRecord): void {
    this.#written = records
    if (records === this.#records) {
      attempt(() => this.#journal.moveTo(journalOfCopy(this.#file)))
      this.#isBehind = false
    } else {
      this.#settleSoon()
    }
  }

  #settleSoon(): void {
    this.#nextWriting ??= setTimeout(() => {
      this.#nextWriting = undefined
      this.settle().catch(logFailure)
    }, this.#writePauseMs).unref()
  }

  #load(): UnknownRecord {
    const { records, state, notice = null } = readRecords(this.#file)
    const journaled = this.#journal.read(state)
    // The journal holds only changes for another state of the file. New changes must not join them
    if (journaled.length === 0) this.#journal.clear()
    const currentRecords = withChanges(records, journaled)
    if (state !== null) {
      this.#written = records
      this.#journal.noteState(state)
    } else {
      attempt(() => this.#journal.noteState(renewCopy(this.#file, currentRecords)))
    }
    if (state === null || journaled.length > 0) this.#settleSoon()
    this.notice = notice
    return currentRecords
  }
}

function attempt(work: () => void): boolean {
  try {
    work()
    return true
  } catch (error) {
    logFailure(error)
    return false
  }
}

function logFailure(error: unknown): string {
  log().error('[SharedState] 保存失败:', errorText(error))
  return errorText(error)
}
