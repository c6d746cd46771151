import { appendFileSync, mkdirSync, readFileSync, renameSync, rmSync, truncateSync } from 'node:fs'
import { open } from 'node:fs/promises'
import path from 'node:path'
import { isMissing } from '../../platform/file-lookup.ts'
import { SingleFlight } from '../../shared/async/single-flight.ts'
import type { Change } from '../../shared/record-changes.ts'
import { isRecord } from '../../shared/records.ts'

interface FileState {
  readonly state: string
}

/**
 * Journal of changes to a file that takes long to write. Each line holds changes, or a checksum (`state`) of the file
 * version that they belong to. So changes never apply to an older file that was restored meanwhile.
 */
export class ChangeJournal {
  readonly #file: string
  readonly #flush = new SingleFlight<void>()
  /** Lines that are not on disk yet. They are written in order or not at all: a gap would restore older values. */
  #pendingLines: (readonly Change[] | FileState)[] = []
  #newest: FileState = { state: '' }

  constructor(file: string) {
    this.#file = file
  }

  /**
   * Returns the changes for the file in this state; null means any state. Journals of earlier versions name no state,
   * so their changes always count.
   */
  read(state: string | null): readonly Change[] {
    const lines = (readTextFile(this.#file) ?? '').split('\n').map(parsed)
    const states = lines.flatMap(line => (isRecord(line) ? [line.state] : []))
    if (state !== null && states.length > 0 && !states.includes(state)) return []
    return lines.filter(Array.isArray).flat()
  }

  /** Notes a state of the file that the journal's changes belong to. The file may reach it only in a moment. */
  noteState(state: string): void {
    this.#newest = { state }
    this.#pendingLines.push(this.#newest)
  }

  /** Keeps changes in memory until `write` is called. */
  add(changes: readonly Change[]): void {
    if (changes.length > 0) this.#pendingLines.push(changes)
  }

  /** Writes all pending lines. When this returns, they survive a crash of the launcher. */
  write(): void {
    mkdirSync(path.dirname(this.#file), { recursive: true })
    // Begin with the line break: if the last write was cut off, its half line must not join this one
    appendFileSync(this.#file, this.#pendingLines.map(line => `\n${JSON.stringify(line)}`).join(''))
    this.#pendingLines = []
  }

  /** Removes changes that are not written yet. False when they are already on disk. */
  removePending(changes: readonly Change[]): boolean {
    const isWaiting = this.#pendingLines.includes(changes)
    this.#pendingLines = this.#pendingLines.filter(line => line !== changes)
    return isWaiting
  }

  /** Resolves when the written changes would survive a power cut. */
  async flushed(): Promise<void> {
    await this.#flush.current?.catch(() => {})
    await this.#flush.run(() => flush(this.#file))
  }

  /**
   * Renames the journal, since the file now has all its changes. The next changes go into a new journal for the file's
   * newest state. A journal that can't be renamed is emptied.
   */
  moveTo(file: string): void {
    try {
      renameSync(this.#file, file)
    } catch (error) {
      if (!isMissing(error)) truncateSync(this.#file)
    }
    this.#pendingLines = [this.#newest]
  }

  clear(): void {
    rmSync(this.#file, { force: true })
  }
}

/**
 * Parses a line of the journal. Null for a line that was cut off: the page was never told that its changes are saved.
 */
function parsed(line: string): unknown {
  try {
    return JSON.parse(line)
  } catch {
    return null
  }
}

function readTextFile(file: string): string | null {
  try {
    return readFileSync(file, 'utf8')
  } catch (error) {
    if (isMissing(error)) return null
    throw error
  }
}

async function flush(file: string): Promise<void> {
  try {
    const journal = await open(file, 'r+')
    await journal.datasync().finally(() => journal.close())
  } catch (error) {
    // The journal was deleted meanwhile, since the file has its changes
    if (!isMissing(error)) throw error
  }
}
