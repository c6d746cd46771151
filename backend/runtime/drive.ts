import { mkdir, realpath } from 'node:fs/promises'
import { driveExists, driveFault, mountedFolder, mountFolder, unmountFolder } from '../../platform/drives.ts'
import { isInside, isSamePath } from '../../platform/files.ts'
import { endProcess, identityOf, isRunning } from '../../platform/processes.ts'
import { delay } from '../../shared/async/time-limit.ts'
import { driveClaim, endHolder, isClaimed, tryClaim } from './claim.ts'
import { driveFailure } from './drive-failures.ts'
import { startDriveProgram } from './program.ts'
import { driveFolder, type RuntimeRecord, runtimeFolder } from './record.ts'

type Drive = Pick<RuntimeRecord, 'letter' | 'session'>

/** True when the drive's own process runs and its files can be reached. */
export async function isDriveUp(drive: Drive): Promise<boolean> {
  return (await isClaimed(driveClaim(drive.letter))) && (await isMounted(drive))
}

/** Brings the letter up in a process of its own, which outlives this one. Throws a `RuntimeFailure`. */
export async function startDrive(drive: Drive): Promise<void> {
  const { letter, session } = drive
  const fault = driveFault()
  if (fault) throw driveFailure(fault, letter)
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
  await endHolder(driveClaim(letter))
  await freeLetter(letter)
}

/** The life of the drive's process: it ends when somebody takes the letter or the files away. */
export async function serveDrive(drive: Drive): Promise<void> {
  const claim = await tryClaim(driveClaim(drive.letter))
  if (!claim) return
  if (!(await isMounted(drive))) await mountFolder(drive.letter, await realpath(driveFolder(drive)))
  while (await isMounted(drive)) await delay(1000)
  await freeLetter(drive.letter)
}

/** A foreign drive on the letter stays. */
async function freeLetter(letter: string): Promise<void> {
  const behind = await mountedFolder(letter)
  const ours = await realpath(runtimeFolder(letter)).catch(() => runtimeFolder(letter))
  if (behind === null || isInside(ours, behind)) await unmountFolder(letter)
}

async function isMounted(drive: Drive): Promise<boolean> {
  const [behind, own] = await Promise.all([mountedFolder(drive.letter), realpath(driveFolder(drive)).catch(() => null)])
  return behind !== null && own !== null && isSamePath(behind, own)
}
