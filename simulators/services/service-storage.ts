import { existsSync, readFileSync } from 'node:fs'
import { replaceFileSync } from '../../platform/files.ts'
import type { UnknownRecord } from '../../shared/records.ts'

/** State of the services. With a file it survives restarts, so that the demo continues. */
export class ServiceStorage {
  readonly #file: string | null
  readonly #stored: UnknownRecord
  readonly #parts: UnknownRecord = {}

  constructor(file: string | null) {
    this.#file = file
    this.#stored = file && existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {}
  }

  /** Returns the state of one service, which the service changes directly. */
  part<State extends object>(name: string, initial: State): State {
    const state = { ...initial, ...(this.#stored[name] as Partial<State> | undefined) }
    this.#parts[name] = state
    return state
  }

  save(): void {
    if (this.#file) replaceFileSync(this.#file, JSON.stringify(this.#parts, null, 2))
  }
}
