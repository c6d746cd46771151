import { mkdir, realpath } from 'node:fs/promises'
import { driveExists, driveProblem, mountedFolder, mountFolder, unmountFolder } from '../../platform/drives.ts'
import { realpathIfThere } from '../../platform/file-lookup.ts'
import { isInside, isSamePath } from '../../platform/files.ts'
import { endProcess, identityOf, isRunning } from '../../platform/processes.ts'
import { delay } from '../../shared/async/time-limit.ts'
import { driveFailure } from './drive-failures.ts'
import { startDriveProgram } from './program.ts'
import { driveFolder, type RuntimeRecord, runtimeFolder } from './record.ts'
import { driveLock, endLockHolder, isLockHeld, tryLock } from './runtime-lock.ts'

type Drive = Pick<RuntimeRecord, 'letter' | 'session'>

/** True when the drive's process runs and its files are reachable. */
export async function isDriveUp(drive: Drive): Promise<boolean> {
  return (await isLockHeld(driveLock(drive.letter))) && (await isMounted(drive))
}

/** Starts the virtual drive in a process that outlives this one. Throws an `ActionFailure`. */
export async function startDrive(drive: Drive): Promise<void> {
  const { letter, session } = drive
  const reason = driveProblem()
  if (reason) throw driveFailure(reason, letter)
  await mkdir(driveFolder(drive), { recursive: true })
  if ((await driveExists(letter)) && !(await isMounted(drive))) throw driveFailure('drive_letter_in_use', letter)
  const pid = await startDriveProgram('--mount', letter, '--session', session)
  const process = await identityOf(pid)
  const deadline = Date.now() + 30_000
  while (process && (await isRunning(process)) && Date.now() < deadline) {
    if (await isDriveUp(drive)) return
    await delay(20)
  }
  if (process) await endProcess(process)
  throw driveFailure('drive_start_failed', letter)
}

export async function stopDrive(letter: string): Promise<void> {
  await endLockHolder(driveLock(letter))
  await freeLetter(letter)
}

/**
 * Serves the virtual drive until another program takes its letter or its files are removed. Goes on when a check fails,
 * since the models may be on air.
 */
export async function serveDrive(drive: Drive): Promise<void> {
  const lock = await tryLock(driveLock(drive.letter))
  if (!lock) return
  if (!(await isMounted(drive))) await mountFolder(drive.letter, await realpath(driveFolder(drive)))
  while (await isMounted(drive).catch(() => true)) await delay(1000)
  await freeLetter(drive.letter)
}

/** Unmounts the virtual drive, but no other drive on its letter. */
async function freeLetter(letter: string): Promise<void> {
  const mounted = await mountedFolder(letter)
  const launcherFolder = (await realpathIfThere(runtimeFolder(letter))) ?? runtimeFolder(letter)
  if (mounted === null || isInside(launcherFolder, mounted)) await unmountFolder(letter)
}

async function isMounted(drive: Drive): Promise<boolean> {
  const [mounted, ownFolder] = await Promise.all([mountedFolder(drive.letter), realpathIfThere(driveFolder(drive))])
  return mounted !== null && ownFolder !== null && isSamePath(mounted, ownFolder)
}
