import { existsSync, readFileSync } from 'node:fs'
import { replaceFileSync } from '../../platform/files.ts'
import type { UnknownRecord } from '../../shared/records.ts'

/** What the services remember. With a file it outlives the process, so that the demo goes on where it was left. */
export class Memory {
  readonly #file: string | null
  readonly #stored: UnknownRecord
  readonly #parts: UnknownRecord = {}

  constructor(file: string | null) {
    this.#file = file
    this.#stored = file && existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {}
  }

  /** A service changes its part in place. */
  part<State extends object>(name: string, initial: State): State {
    const state = { ...initial, ...(this.#stored[name] as Partial<State> | undefined) }
    this.#parts[name] = state
    return state
  }

  save(): void {
    if (this.#file) replaceFileSync(this.#file, JSON.stringify(this.#parts, null, 2))
  }
}
