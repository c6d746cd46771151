import { installationAt, runningProgram } from '../vts/installation.ts'
import type { RuntimeRecord } from './record.ts'

/** Counts for how many checks in a row VTube Studio has been closed. */
export class VtsPresence {
  /** Checks in a row that have not found VTube Studio. */
  missedChecks = 0
  #preparedAt = 0

  async check({ vtsFolder, preparedAt }: RuntimeRecord): Promise<void> {
    const vts = await runningProgram(installationAt(vtsFolder))
    // A preparation resets the count, since VTube Studio may start a while later.
    this.missedChecks = vts || preparedAt !== this.#preparedAt ? 0 : this.missedChecks + 1
    this.#preparedAt = preparedAt
  }
}
