import { appendFileSync, mkdirSync, readFileSync, rmSync } from 'node:fs'
import { open } from 'node:fs/promises'
import path from 'node:path'
import { SingleFlight } from '../../shared/async/single-flight.ts'
import type { Change } from '../../shared/record-changes.ts'

/** Changes on their way into a file that takes long to write. Each line has some; together they are in order. */
export class ChangeJournal {
  readonly #file: string
  readonly #flush = new SingleFlight<void>()

  constructor(file: string) {
    this.#file = file
  }

  read(): readonly Change[] {
    return (textOf(this.#file) ?? '').split('\n').flatMap(changesIn)
  }

  /** When this returns, the changes outlive this process. */
  append(changes: readonly Change[]): void {
    mkdirSync(path.dirname(this.#file), { recursive: true })
    // The line break comes first, so that a line which was cut off spoils no other
    appendFileSync(this.#file, `\n${JSON.stringify(changes)}`)
  }

  /** Settles when what was appended outlives a power cut too. */
  async flushed(): Promise<void> {
    await this.#flush.current?.catch(() => {})
    await this.#flush.run(() => flush(this.#file))
  }

  clear(): void {
    rmSync(this.#file, { force: true })
  }
}

/** A line that was cut off had not been confirmed to anybody. */
function changesIn(line: string): readonly Change[] {
  try {
    const changes: unknown = JSON.parse(line)
    return Array.isArray(changes) ? changes : []
  } catch {
    return []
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
