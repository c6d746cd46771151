import { createHash } from 'node:crypto'
import { mkdirSync, realpathSync } from 'node:fs'
import { delay } from '../../shared/async/time-limit.ts'
import { acquireNameLock, callLockHolder, isNameLocked, type NameLock } from '../name-lock.ts'
import { windowsCalls } from './windows-calls.ts'

/**
 * Returns the lock that one launcher at a time can have for a user-data folder. Null when another launcher has it and
 * was told of this start. Throws when neither launcher can show itself to the user.
 */
export async function acquireInstanceLock(folder: string, onSecondStart: () => void): Promise<NameLock | null> {
  const name = lockName(folder)
  const deadline = Date.now() + 10_000
  for (let tries = 1; ; tries++) {
    const lock = await acquireNameLock(name, onSecondStart)
    if (lock) return lock
    const running = (await isNameLocked(name)) ? await notifyRunningLauncher(name) : 'gone'
    if (running === 'answered') return null
    // A launcher that has hung for long doesn't even accept connections
    if (running === 'silent' || Date.now() > deadline) throw new Error(lockProblems.silent)
    if (tries === 10) throw new Error(lockProblems.foreign)
    await delay(50)
  }
}

export const lockProblems = {
  silent: 'The launcher runs already, but does not answer. End it and start again.',
  foreign: 'The launcher runs already, for another user or as administrator',
} as const

/** Returns a name of fixed length, however deep the folder is. */
export function lockName(folder: string): string {
  mkdirSync(folder, { recursive: true })
  const realFolder = realpathSync.native(folder)
  const text = process.platform === 'win32' ? realFolder.toLowerCase() : realFolder
  return `launcher-${createHash('sha256').update(text).digest('hex').slice(0, 24)}`
}

function notifyRunningLauncher(name: string) {
  if (process.platform === 'win32') windowsCalls().allowOthersToFront()
  return callLockHolder(name, 5000)
}
