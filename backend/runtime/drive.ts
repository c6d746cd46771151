import { mkdir, realpath } from 'node:fs/promises'
import { delay } from '../../app/shared/async/time-limit.ts'
import { driveExists, driveFault, mountedFolder, mountFolder, unmountFolder } from '../../platform/drives.ts'
import { endProcess, identityOf, isRunning, type ProcessIdentity, waitForEnd } from '../../platform/processes.ts'
import { isClaimed, tryClaim } from './claim.ts'
import { driveFailure } from './drive-failures.ts'
import { startOwnCommand } from './program.ts'
import { driveFolder, findRuntime, type RuntimeRecord, sameFolder } from './record.ts'

type Drive = Pick<RuntimeRecord, 'letter' | 'session'>

/** True when the drive's own process runs and its files can be reached. */
export async function isDriveUp(drive: Drive): Promise<boolean> {
  return (await isClaimed(claimName(drive))) && (await isMounted(drive))
}

/** Brings the letter up in a process of its own, which outlives this one. Throws a `RuntimeFailure`. */
export async function startDrive(drive: Drive): Promise<ProcessIdentity> {
  const { letter, session } = drive
  const fault = driveFault()
  if (fault) throw driveFailure(fault, letter)
  await mkdir(driveFolder(drive), { recursive: true })
  if ((await driveExists(letter)) && !(await isMounted(drive))) throw driveFailure('drive_letter_in_use', letter)
  // the installer knows the runtime's processes by one of the runtime's command names in their command line
  const pid = await startOwnCommand('runtime-drive', '--mount', letter, '--session', session, '--for', 'launch-all')
  const process = await identityOf(pid)
  while (process && (await isRunning(process))) {
    if (await isDriveUp(drive)) return process
    await delay(20)
  }
  throw driveFailure('drive_start_failed', letter)
}

/** Ends the drive and frees the letter. A foreign drive on it stays. */
export async function stopDrive(drive: Drive, process: ProcessIdentity | null): Promise<void> {
  if (process) {
    await endProcess(process)
    await waitForEnd(process, 5000)
  }
  // one that nobody remembers ends by itself
  const deadline = Date.now() + 5000
  while ((await isClaimed(claimName(drive))) && Date.now() < deadline) await delay(20)
  const behind = await mountedFolder(drive.letter)
  if (behind === null || (await isMounted(drive))) await unmountFolder(drive.letter)
}

/** The life of the drive's process: it ends when the runtime has been forgotten, or when somebody takes the letter. */
export async function serveDrive(drive: Drive): Promise<void> {
  const claim = await tryClaim(claimName(drive))
  if (!claim) return
  if (!(await isMounted(drive))) await mountFolder(drive.letter, driveFolder(drive))
  while ((await isMounted(drive)) && (await findRuntime(drive.letter))?.session === drive.session) await delay(2000)
  if (await isMounted(drive)) await unmountFolder(drive.letter)
  await claim.release()
}

export async function isMounted(drive: Drive): Promise<boolean> {
  const [behind, own] = await Promise.all([mountedFolder(drive.letter), realpath(driveFolder(drive)).catch(() => null)])
  return behind !== null && own !== null && sameFolder(behind, own)
}

function claimName({ letter }: Drive): string {
  return `drive-${letter}`
}
