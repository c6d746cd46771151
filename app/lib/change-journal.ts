import { appendFileSync, mkdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { open } from 'node:fs/promises'
import path from 'node:path'
import { SingleFlight } from '../../shared/async/single-flight.ts'
import type { Change } from '../../shared/record-changes.ts'
import { isRecord } from '../../shared/records.ts'

/**
 * Changes on their way into a file that takes long to write. Each line has some; together they are in order. Other lines
 * name the states of the file that they go with, so that nothing old is laid over a file that was put back meanwhile.
 */
export class ChangeJournal {
  readonly #file: string
  readonly #flush = new SingleFlight<void>()
  /** States of the file that are still to be named, the newest last. */
  #states: string[] = []
  #newest = ''

  constructor(file: string) {
    this.#file = file
  }

  /** Those for the file in this state, or in any. Journals of earlier versions name none. */
  read(state: string | null): readonly Change[] {
    const lines = (textOf(this.#file) ?? '').split('\n').map(parsed)
    const states = lines.flatMap(line => (isRecord(line) ? [line.state] : []))
    if (state !== null && states.length > 0 && !states.includes(state)) return []
    return lines.filter(Array.isArray).flat()
  }

  /** The file is in this state, or soon will be. */
  follow(state: string): void {
    this.#states.push(state)
    this.#newest = state
  }

  /** When this returns, the changes outlive this process. */
  append(changes: readonly Change[]): void {
    const lines = [...this.#states.map(state => ({ state })), changes]
    mkdirSync(path.dirname(this.#file), { recursive: true })
    // The line break comes first, so that a line which was cut off spoils no other
    appendFileSync(this.#file, lines.map(line => `\n${JSON.stringify(line)}`).join(''))
    this.#states = []
  }

  /** Settles when what was appended outlives a power cut too. */
  async flushed(): Promise<void> {
    await this.#flush.current?.catch(() => {})
    await this.#flush.run(() => flush(this.#file))
  }

  /** The file has everything; what comes next goes with its newest state. */
  endAs(file: string): void {
    renameSync(this.#file, file)
    this.#states = [this.#newest]
  }

  clear(): void {
    rmSync(this.#file, { force: true })
  }
}

/** Null for a line that was cut off: it had not been confirmed to anybody. */
function parsed(line: string): unknown {
  try {
    return JSON.parse(line)
  } catch {
    return null
  }
}

function textOf(file: string): string | null {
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
    // Cleared meanwhile: the changes stand where they belong
    if (!isMissing(error)) throw error
  }
}

function isMissing(error: unknown): boolean {
  return (error as NodeJS.ErrnoException).code === 'ENOENT'
}
