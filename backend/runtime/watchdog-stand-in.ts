import { entriesIn } from '../../platform/file-lookup.ts'
import { identityOf, isRunning } from '../../platform/processes.ts'
import { delay } from '../../shared/async/time-limit.ts'
import { startOwnCommand } from './program.ts'
import { findRuntime, forgetRuntime, type RuntimeRecord, runtimeFolder } from './record.ts'
import { isLockHeld, runtimeLock, standInLock, tryLock, watchdogLock, withLock } from './runtime-lock.ts'

/**
 * Starts a temporary watchdog. The launcher starts the real one only after a successful launch, and it may be killed
 * before.
 */
export async function startStandIn({ vtsFolder, letter }: RuntimeRecord): Promise<void> {
  if (!process.env.LAUNCHER_PROCESS || (await isLockHeld(standInLock(letter)))) return
  await startOwnCommand('runtime-watchdog', '--stand_in', 'true', '--vts', vtsFolder, '--mount', letter)
}

/**
 * Waits until the launcher ends or the real watchdog starts. True when the launcher has left a runtime without a
 * watchdog.
 */
export async function waitForLauncherEnd(letter: string): Promise<boolean> {
  if (!(await tryLock(standInLock(letter)))) return false
  const launcher = await identityOf(Number(process.env.LAUNCHER_PROCESS))
  while (launcher && (await isRunning(launcher))) {
    await delay(500)
    if ((await isLockHeld(watchdogLock(letter))) || !(await mayRuntimeExist(letter))) return false
  }
  return mayRuntimeExist(letter)
}

/** True also when the runtime's files can't be read: the watchdog tries again later. */
function mayRuntimeExist(letter: string): Promise<boolean> {
  return runtimeExists(letter).catch(() => true)
}

/** True when a runtime exists. Waits for a preparation that is under way, which may not have written the record yet. */
async function runtimeExists(letter: string): Promise<boolean> {
  if (await findRuntime(letter)) return true
  return withLock(runtimeLock, async () => {
    if (await findRuntime(letter)) return true
    const entries = await entriesIn(runtimeFolder(letter))
    // Unpacked models are folders. Files alone come from an interrupted save
    if (entries.every(entry => entry.isFile())) await forgetRuntime(letter)
    return false
  })
}
