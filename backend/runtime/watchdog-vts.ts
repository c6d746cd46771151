import { isRunning, type ProcessIdentity } from '../../platform/processes.ts'
import { installationAt, runningProgram } from '../vts/installation.ts'
import type { RuntimeRecord } from './record.ts'

/** Counts how long VTube Studio has been away from a runtime that waits for it. */
export class VtsWatch {
  /** Looks in a row without VTube Studio. */
  missed = 0
  /** Asking for one that is known costs less than looking for it among all processes. */
  #known: ProcessIdentity | null = null
  #preparedAt = 0

  async look({ vtsFolder, preparedAt }: RuntimeRecord): Promise<void> {
    if (!this.#known || !(await isRunning(this.#known))) this.#known = await runningProgram(installationAt(vtsFolder))
    // After a preparation VTube Studio may take a while to follow.
    this.missed = this.#known || preparedAt !== this.#preparedAt ? 0 : this.missed + 1
    this.#preparedAt = preparedAt
  }
}
