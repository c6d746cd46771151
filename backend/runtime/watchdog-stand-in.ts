import { readdir } from 'node:fs/promises'
import { identityOf, isRunning } from '../../platform/processes.ts'
import { delay } from '../../shared/async/time-limit.ts'
import { isClaimed, runtimeClaim, standInClaim, tryClaim, watchdogClaim, withClaim } from './claim.ts'
import { startOwnCommand } from './program.ts'
import { findRuntime, forgetRuntime, type RuntimeRecord, runtimeFolder } from './record.ts'

/**
 * The launcher starts the watchdog when a launch has succeeded, and stops a runtime without one when it quits. In between
 * it may be killed, so a stand-in watches over it from the first change on.
 */
export async function startStandIn({ vtsFolder, letter }: RuntimeRecord): Promise<void> {
  if (!process.env.LAUNCHER_PROCESS || (await isClaimed(standInClaim(letter)))) return
  await startOwnCommand('runtime-watchdog', '--stand_in', 'true', '--vts', vtsFolder, '--mount', letter)
}

/** True when the launcher has ended and left a runtime behind that nobody guards. */
export async function outliveLauncher(letter: string): Promise<boolean> {
  if (!(await tryClaim(standInClaim(letter)))) return false
  const launcher = await identityOf(Number(process.env.LAUNCHER_PROCESS))
  while (launcher && (await isRunning(launcher))) {
    await delay(500)
    if ((await isClaimed(watchdogClaim(letter))) || !(await isAnythingLeft(letter))) return false
  }
  return isAnythingLeft(letter)
}

/** A preparation that has just begun may still have to write the record, so its end is waited for. */
async function isAnythingLeft(letter: string): Promise<boolean> {
  if (await findRuntime(letter)) return true
  return withClaim(runtimeClaim, async () => {
    if (await findRuntime(letter)) return true
    const entries = await readdir(runtimeFolder(letter), { withFileTypes: true }).catch(() => [])
    // The users' models lie in folders; files alone are what an interrupted save has left.
    if (entries.every(entry => entry.isFile())) await forgetRuntime(letter)
    return false
  })
}
