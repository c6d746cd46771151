import { createHash } from 'node:crypto'
import { backendStateFolder } from '../../platform/folders.ts'
import { acquireNameLock, isNameLocked, lockHolder, type NameLock } from '../../platform/name-lock.ts'
import { endProcess, waitForEnd } from '../../platform/processes.ts'
import { delay } from '../../shared/async/time-limit.ts'
import { type ActionFailure, failureWithCode } from '../failures.ts'

/** Lock for every change to the runtime's record, models and saved changes. */
export const runtimeLock = 'runtime'
export const driveLock = (letter: string) => `drive-${letter}`
export const watchdogLock = (letter: string) => `watchdog-${letter}`
export const standInLock = (letter: string) => `stand-in-${letter}`

/** Takes a lock, or returns null when another process has it. */
export function tryLock(lock: string): Promise<NameLock | null> {
  return acquireNameLock(systemNameOf(lock))
}

export function isLockHeld(lock: string): Promise<boolean> {
  return isNameLocked(systemNameOf(lock))
}

/** True while a process serves or guards the runtime on a drive letter. */
export async function isServed(letter: string): Promise<boolean> {
  const locks = [driveLock, watchdogLock, standInLock].map(lockOf => isLockHeld(lockOf(letter)))
  return (await Promise.all(locks)).includes(true)
}

/** Ends the process that holds a lock, unless it is this one. */
export async function endLockHolder(lock: string): Promise<void> {
  const holder = await lockHolder(systemNameOf(lock))
  if (!holder || holder.pid === process.pid) return
  await endProcess(holder)
  await waitForEnd(holder, 5000)
}

/** Waits for a lock, and keeps it while the operation runs. */
export async function withLock<Result>(lock: string, operation: () => Promise<Result>): Promise<Result> {
  const heldLock = await waitForLock(lock)
  try {
    return await operation()
  } finally {
    await heldLock.release()
  }
}

/** Waits for a lock. Throws when another Windows user has it for some seconds, since their process might never end. */
async function waitForLock(lock: string): Promise<NameLock> {
  let otherUserChecks = 0
  for (let tries = 1; ; tries += 1) {
    const heldLock = await tryLock(lock)
    if (heldLock) return heldLock
    if (tries % 20 === 0) otherUserChecks = (await isLockHeld(lock)) ? 0 : otherUserChecks + 1
    if (otherUserChecks === 5) throw lockedByOtherUser()
    await delay(50)
  }
}

function lockedByOtherUser(): ActionFailure {
  return failureWithCode('RUNTIME_CLAIMED_BY_OTHERS', {
    zh: '另一个用户或以管理员身份运行的程序占用了启动器所需的资源，请结束该程序或注销该用户后重试',
    en: 'A program of another user, or one that runs as administrator, is in the way. End it or sign that user out, then try again',
    ja: '別のユーザーのプログラム、または管理者として実行中のプログラムが妨げています。終了するか、そのユーザーをサインアウトしてから、もう一度お試しください',
  })
}

/** Returns a name for the system's lock that differs for each state folder. */
function systemNameOf(lock: string): string {
  const owner = createHash('sha256').update(backendStateFolder()).digest('hex').slice(0, 16)
  return `quorel-${owner}-${lock}`
}
