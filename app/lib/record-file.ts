import { readdirSync, readFileSync, rmSync } from 'node:fs'
import path from 'node:path'
import { replaceFile, replaceFileSync, setAsideSync } from '../../platform/files.ts'
import { ExclusiveGate } from '../../shared/async/exclusive-gate.ts'
import { type Change, withChanges } from '../../shared/record-changes.ts'
import { isRecord, type UnknownRecord } from '../../shared/records.ts'
import { errorText, type Result } from '../../shared/results.ts'
import { ChangeJournal } from './change-journal.ts'
import { indentedJson } from './indented-json.ts'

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
  /** What was changed before the file could be read. */
  readonly #early: Change[] = []
  /** What the file itself has of the records. */
  #written: UnknownRecord | undefined
  /** The journal lacks something, so only the file can make up for it. */
  #isBehind = false
  #nextWriting: NodeJS.Timeout | undefined
  #rest = 0

  constructor(file: string) {
    this.#file = file
    this.#journal = new ChangeJournal(`${file}.changes`)
  }

  /** A damaged file counts as empty and is kept beside. One that cannot be read at this moment throws. */
  get records(): UnknownRecord {
    this.#records ??= this.#load()
    return this.#records
  }

  /**
   * The changes hold from now on. The answer tells whether they and all before them are on disk. If not, the next call
   * tries again, also one without changes.
   */
  async change(changes: readonly Change[]): Promise<Result> {
    if (this.#records) this.#records = withChanges(this.#records, changes)
    else this.#early.push(...changes)
    try {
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
      // What is being written now would put older records over these
      const isWritten = this.#writing.pending === 0 && this.#writeNow(records)
      if (!isWritten) this.#journal.append(changes)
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
      await replaceFile(this.#file, indentedJson(records))
      this.#rest = Math.min(rest.times * (performance.now() - began), rest.longestMs)
      this.#finishWriting(records)
    })
  }

  /** False while another program holds the file, as those do that guard a computer. */
  #writeNow(records: UnknownRecord): boolean {
    try {
      replaceFileSync(this.#file, Buffer.concat([...indentedJson(records)]))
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

  #finishWriting(records: UnknownRecord): void {
    this.#written = records
    if (records === this.#records) {
      this.#journal.clear()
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
    const text = readPatiently(this.#file)
    const noted = [...this.#journal.read(), ...this.#early]
    removeUnfinished(this.#file)
    this.#written = parsed(text) ?? this.#keepDamaged()
    if (noted.length === 0) return this.#written
    this.#settleSoon()
    return withChanges(this.#written, noted)
  }

  #keepDamaged(): UnknownRecord {
    try {
      console.error('[SharedState] 已备份损坏状态文件:', setAsideSync(this.#file))
    } catch (error) {
      console.error('[SharedState] 备份损坏状态文件失败:', errorText(error))
    }
    return {}
  }
}

/** Null when the text is damaged. */
function parsed(text: string): UnknownRecord | null {
  try {
    const value: unknown = text ? JSON.parse(text) : {}
    return isRecord(value) ? value : {}
  } catch (error) {
    console.error('[SharedState] 读取失败:', errorText(error))
    return null
  }
}

/** Empty when there is no file. Another program may hold it for a moment, so one more look before giving up. */
function readPatiently(file: string): string {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return readFileSync(file, 'utf8')
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return ''
      if (attempt === 3) {
        console.error('[SharedState] 读取失败:', errorText(error))
        throw error
      }
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 20)
    }
  }
}

/** Whoever was writing them has been killed. */
function removeUnfinished(file: string): void {
  const folder = path.dirname(file)
  const beginning = `${path.basename(file)}.tmp_`
  for (const name of namesIn(folder)) {
    if (name.startsWith(beginning)) rmSync(path.join(folder, name), { force: true })
  }
}

function namesIn(folder: string): readonly string[] {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}

function reported(error: unknown): string {
  console.error('[SharedState] 保存失败:', errorText(error))
  return errorText(error)
}
