/*
 * Checks that a user-data folder has one lock holder at a time, with real locks in a temporary
 * folder. Several tests use that same folder and therefore the same lock name, so each has to
 * release its lock before the next one starts.
 */
import { chmod, mkdtemp, rm } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { startLockProcess } from '../fixtures/lock-process.ts'
import { startAsUser } from './administrator.ts'
import { acquireInstanceLock } from './instance-lock.ts'

let folder: string

beforeAll(async () => {
  folder = await mkdtemp(path.join(os.tmpdir(), 'lock-test-'))
})
afterAll(() => rm(folder, { recursive: true }))

test('one launcher runs per folder, however long its path, and hears of later starts', async () => {
  // The folder name has 60 characters, or 180 bytes in UTF-8. The lock's name stays short, because
  // it holds a hash of the path.
  const userData = path.join(folder, '很长的文件夹'.repeat(10), 'data')
  const onSecondStart = vi.fn()
  const first = await acquireInstanceLock(userData, onSecondStart)
  expect(first).not.toBeNull()
  expect(await acquireInstanceLock(userData, () => {})).toBeNull()
  expect(onSecondStart).toHaveBeenCalledOnce()

  // Another folder gives another lock name, so this succeeds while the first lock is still held.
  const elsewhere = await acquireInstanceLock(path.join(folder, 'other'), () => {})
  expect(elsewhere).not.toBeNull()
  await elsewhere?.release()

  await first?.release()
  const next = await acquireInstanceLock(userData, () => {})
  expect(next).not.toBeNull()
  await next?.release()
})

test('the desktop starts no second launcher while one runs', async () => {
  const lock = await acquireInstanceLock(folder, () => {})
  expect(await startAsUser(folder, [])).toBe(false)
  await lock?.release()
})

test('only one of several launchers that start together gets the lock', async () => {
  const onSecondStart = vi.fn()
  const starts = Array.from({ length: 8 }, () => acquireInstanceLock(folder, onSecondStart))
  const locks = (await Promise.all(starts)).filter(lock => lock !== null)
  expect(locks).toHaveLength(1)
  // All starts share one callback, so the count is 8 - 1 = 7 whichever of them wins.
  expect(onSecondStart).toHaveBeenCalledTimes(7)
  await locks[0]?.release()
})

// Only root can start a process as another user. Windows has no `getuid`, so the test is skipped
// there too.
test.skipIf(process.getuid?.() !== 0)(
  'a launcher says why it cannot start when another user holds its lock',
  async () => {
    // `mkdtemp` creates a folder that only its owner can enter.
    await chmod(folder, 0o755)
    const module = new URL('./instance-lock.ts', import.meta.url)
    const call = `acquireInstanceLock(${JSON.stringify(folder)})`
    const stranger = await startLockProcess(module, call, { asOtherUser: true })
    // This message comes after ten tries with pauses of 50 ms, so the rejection takes about half a
    // second.
    await expect(acquireInstanceLock(folder, () => {})).rejects.toThrow('another user')
    stranger.kill()
  },
)
