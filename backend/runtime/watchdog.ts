import { delay } from '../../shared/async/time-limit.ts'
import { errorText } from '../../shared/results.ts'
import { tryClaim, watchdogClaim } from './claim.ts'
import { isDriveUp, startDrive } from './drive.ts'
import { isLaidOut, lastChangeIn } from './live-model.ts'
import { livePlaceOf } from './projection.ts'
import { findRuntime, type RuntimeRecord, saveRuntime, withRuntime } from './record.ts'
import { keepModel, releaseRuntime } from './release.ts'
import { VtsWatch } from './watchdog-vts.ts'

export interface WatchdogOptions {
  readonly letter: string
  readonly vtsFolder: string
  /** Seconds between two looks at the drive and at VTube Studio. */
  readonly poll: number
  /** Seconds between two saves of the users' changes. */
  readonly interval: number
  /** Seconds for which a model must be left alone before it is saved. */
  readonly settle: number
  log(text: string): void
}

/** A restart of VTube Studio, by the user or by the launcher, must not take the models away. */
const pollsWithoutVts = 15

/**
 * Guards a runtime until it has been released: brings a lost drive back, saves changes now and then, and takes the
 * runtime away some time after VTube Studio has been closed. A second one for the same runtime ends at once.
 */
export async function guardRuntime(options: WatchdogOptions): Promise<void> {
  const { letter, vtsFolder, log } = options
  const claim = await tryClaim(watchdogClaim(letter))
  if (!claim) return log('This runtime has its watchdog already')
  const vts = new VtsWatch()
  let savedAt = Date.now()
  for (;;) {
    await delay(options.poll * 1000)
    try {
      const runtime = await findRuntime(letter, vtsFolder)
      if (!runtime) break
      await vts.look(runtime)
      if (vts.missed >= pollsWithoutVts && !runtime.resident) {
        await withRuntime(letter, vtsFolder, current => releaseAbandoned(current, vts))
        continue
      }
      if (runtime.mode === 'drive' && !(await isDriveUp(runtime))) await withRuntime(letter, vtsFolder, reviveDrive)
      if (Date.now() - savedAt >= options.interval * 1000 || vts.missed === 1) {
        savedAt = Date.now()
        await withRuntime(letter, vtsFolder, current => keepQuietModels(current, options.settle))
      }
    } catch (error) {
      log(`Will be tried again: ${errorText(error)}`)
    }
  }
  await claim.release()
}

/** A launch may have prepared it anew while the watchdog waited for its turn. */
async function releaseAbandoned(runtime: RuntimeRecord, vts: VtsWatch): Promise<void> {
  await vts.look(runtime)
  if (vts.missed > 0) await releaseRuntime(runtime)
}

async function reviveDrive(runtime: RuntimeRecord): Promise<void> {
  if (!(await isDriveUp(runtime))) await startDrive(runtime)
}

/** No system holds back longer what it has to write. */
const writtenAfter = 60_000

async function keepQuietModels(runtime: RuntimeRecord, settle: number): Promise<void> {
  const isOnDisk = Date.now() - runtime.preparedAt >= writtenAfter
  if (isOnDisk !== runtime.isOnDisk) await saveRuntime({ ...runtime, isOnDisk })
  for (const model of runtime.models) {
    const place = livePlaceOf(runtime, model)
    const isQuiet = isLaidOut(place) && Date.now() - lastChangeIn(place) >= settle * 1000
    if (isQuiet) await keepModel(runtime, model)
  }
}
