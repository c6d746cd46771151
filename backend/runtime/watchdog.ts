import { delay } from '../../shared/async/time-limit.ts'
import { errorText } from '../../shared/results.ts'
import { isDriveUp, startDrive } from './drive.ts'
import { pathsOf } from './projection.ts'
import { findRuntime, newSession, type RuntimeRecord, saveRuntime, withRuntime } from './record.ts'
import { forEachModel, releaseRuntime, saveModelChanges } from './release.ts'
import { tryLock, watchdogLock } from './runtime-lock.ts'
import { isUnpacked, lastChangeIn } from './unpacked-model.ts'
import { VtsPresence } from './watchdog-vts.ts'

export interface WatchdogOptions {
  readonly letter: string
  readonly vtsFolder: string
  /** Seconds between two checks of the drive and VTube Studio. */
  readonly poll: number
  /** Seconds between two saves of the user's changes. */
  readonly interval: number
  /** Seconds without a change after which a model is saved. */
  readonly settle: number
  log(text: string): void
}

/** Checks without VTube Studio after which the runtime is released. A restart of VTube Studio takes less time. */
const maxPollsWithoutVts = 15

/**
 * Guards a runtime until it is released: restarts a lost drive, saves changes regularly, and releases the runtime some
 * time after VTube Studio has closed. A second watchdog for the same runtime ends at once.
 */
export async function guardRuntime(options: WatchdogOptions): Promise<void> {
  const { letter, vtsFolder, log } = options
  const lock = await tryLock(watchdogLock(letter))
  if (!lock) return log('This runtime has its watchdog already')
  const vts = new VtsPresence()
  let savedAt = Date.now()
  for (;;) {
    await delay(options.poll * 1000)
    try {
      const runtime = await findRuntime(letter, vtsFolder)
      if (!runtime) break
      await vts.check(runtime)
      if (vts.missedChecks >= maxPollsWithoutVts && !runtime.resident) {
        await withRuntime(letter, vtsFolder, current => releaseUnlessVtsRuns(current, vts))
        continue
      }
      if (vts.missedChecks === maxPollsWithoutVts) await withRuntime(letter, vtsFolder, beginVtsSession)
      if (runtime.mode === 'drive' && !(await isDriveUp(runtime))) await withRuntime(letter, vtsFolder, reviveDrive)
      if (Date.now() - savedAt >= options.interval * 1000 || vts.missedChecks === 1) {
        savedAt = Date.now()
        await withRuntime(letter, vtsFolder, current => saveIdleModels(current, options.settle))
      }
    } catch (error) {
      log(`Will be tried again: ${errorText(error)}`)
    }
  }
  await lock.release()
}

/** Releases the runtime unless VTube Studio has started again while the watchdog waited for the lock. */
async function releaseUnlessVtsRuns(runtime: RuntimeRecord, vts: VtsPresence): Promise<void> {
  await vts.check(runtime)
  if (vts.missedChecks > 0) await releaseRuntime(runtime)
}

/**
 * Makes what the user changes from now on a new state, so that "Restore Previous" can go back to the last one. Light Mode
 * keeps its runtime for weeks on a computer that only sleeps.
 */
async function beginVtsSession(runtime: RuntimeRecord): Promise<void> {
  await forEachModel(runtime, async model => {
    if (isUnpacked(pathsOf(runtime, model))) await saveModelChanges(runtime, model)
  })
  await saveRuntime({ ...runtime, vtsSession: newSession() })
}

async function reviveDrive(runtime: RuntimeRecord): Promise<void> {
  if (!(await isDriveUp(runtime))) await startDrive(runtime)
}

/** Milliseconds after which Windows has surely written a file to the disk. */
const writtenAfterMs = 60_000

async function saveIdleModels(runtime: RuntimeRecord, settle: number): Promise<void> {
  const isOnDisk = Date.now() - runtime.preparedAt >= writtenAfterMs
  if (isOnDisk !== runtime.isOnDisk) await saveRuntime({ ...runtime, isOnDisk })
  await forEachModel(runtime, async model => {
    const paths = pathsOf(runtime, model)
    const isIdle = isUnpacked(paths) && Date.now() - lastChangeIn(paths) >= settle * 1000
    if (isIdle) await saveModelChanges(runtime, model)
  })
}
