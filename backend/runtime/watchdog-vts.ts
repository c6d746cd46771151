import { installationAt, runningProgram } from '../vts/installation.ts'
import type { RuntimeRecord } from './record.ts'

/** Counts how long VTube Studio has been away from a runtime that waits for it. */
export class VtsWatch {
  /** Looks in a row without VTube Studio. */
  missed = 0
  #preparedAt = 0

  async look({ vtsFolder, preparedAt }: RuntimeRecord): Promise<void> {
    const vts = await runningProgram(installationAt(vtsFolder))
    // After a preparation VTube Studio may take a while to follow.
    this.missed = vts || preparedAt !== this.#preparedAt ? 0 : this.missed + 1
    this.#preparedAt = preparedAt
  }
}
