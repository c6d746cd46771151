import { createHash } from 'node:crypto'
import { mkdirSync, realpathSync } from 'node:fs'
import { delay } from '../../shared/async/time-limit.ts'
import { callHolder, type HeldName, holderOf, holdName } from '../held-names.ts'
import { windowsCalls } from './windows-calls.ts'

/**
 * Gives the one running launcher of a user-data folder its lock. Null when another one holds it: that one has been told
 * of this start. Throws the reason when nobody can show the user a launcher.
 */
export async function acquireInstanceLock(folder: string, onSecondStart: () => void): Promise<HeldName | null> {
  const name = lockName(folder)
  const deadline = Date.now() + 10_000
  for (let tries = 1; ; tries++) {
    const lock = await holdName(name, onSecondStart)
    if (lock) return lock
    const running = (await holderOf(name)) ? await tellRunningLauncher(name) : 'gone'
    if (running === 'answered') return null
    // One that has hung for long does not even take calls
    if (running === 'silent' || Date.now() > deadline) throw new Error(lockTroubles.silent)
    if (tries === 10) throw new Error(lockTroubles.foreign)
    await delay(50)
  }
}

export const lockTroubles = {
  silent: 'The launcher runs already, but does not answer. End it and start again.',
  foreign: 'The launcher runs already, for another user or as administrator',
} as const

/** A hash has no length that a deep folder could exceed. */
export function lockName(folder: string): string {
  mkdirSync(folder, { recursive: true })
  const place = realpathSync.native(folder)
  const text = process.platform === 'win32' ? place.toLowerCase() : place
  return `launcher-${createHash('sha256').update(text).digest('hex').slice(0, 24)}`
}

function tellRunningLauncher(name: string) {
  if (process.platform === 'win32') windowsCalls().letOthersComeForward()
  return callHolder(name, 5000)
}
