/*
 * Checks that `withLock` gives up on a lock that another user's process holds, and gets it once
 * that process has ended.
 */
import { once } from 'node:events'
import { chmodSync, mkdtempSync, rmSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { expect, test } from 'vitest'
import { startLockProcess } from '../../platform/fixtures/lock-process.ts'
import { runtimeLock, tryLock, withLock } from './runtime-lock.ts'

// Only root can start a process as another user.
test.skipIf(process.getuid?.() !== 0)('waiting for a lock that another user holds ends with a failure', async () => {
  const home = mkdtempSync(path.join(os.tmpdir(), 'claim-'))
  chmodSync(home, 0o755)
  process.env.APPDATA = home
  const module = new URL('./runtime-lock.ts', import.meta.url)
  const stranger = await startLockProcess(module, `${tryLock.name}('${runtimeLock}')`, { asOtherUser: true })
  const reason = { result: { code: 'RUNTIME_CLAIMED_BY_OTHERS' } }
  // Takes about 5 seconds: five checks, one every 20 tries, with 50 ms between tries.
  await expect(withLock(runtimeLock, async () => {})).rejects.toMatchObject(reason)
  stranger.kill()
  await once(stranger, 'close')
  expect(await withLock(runtimeLock, async () => 'done')).toBe('done')
  rmSync(home, { recursive: true })
})
