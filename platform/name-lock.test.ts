/*
 * Tests the lock between two processes: a child started by `hold` takes the name, and this process
 * then tries to take it, looks up its holder and calls it. Every test uses the same name, so each
 * must leave it free: children are killed after each test, and locks taken here are released.
 */
import type { ChildProcessWithoutNullStreams } from 'node:child_process'
import { once } from 'node:events'
import { connect } from 'node:net'
import { afterEach, expect, test } from 'vitest'
import { startLockProcess } from './fixtures/lock-process.ts'
import { acquireNameLock, callLockHolder, lockHolder } from './name-lock.ts'

const name = `name-lock-test-${process.pid}`
const children: ChildProcessWithoutNullStreams[] = []
afterEach(() => {
  for (const child of children.splice(0)) child.kill('SIGKILL')
})

test('a name belongs to one process, until that has ended', async () => {
  const child = await hold()
  expect(await acquireNameLock(name)).toBeNull()
  expect(await lockHolder(name)).toMatchObject({ pid: child.pid })
  expect(await callLockHolder(name, 1000)).toBe('answered')

  // A stopped process keeps its listening socket. The kernel still completes the connection, but
  // no answer follows, so the call ends by its 100 ms timeout.
  child.kill('SIGSTOP')
  expect(await callLockHolder(name, 100)).toBe('silent')
  child.kill('SIGKILL')
  await once(child, 'close')
  expect(await lockHolder(name)).toBeNull()
  expect(await callLockHolder(name, 1000)).toBe('gone')
  await (await acquireNameLock(name))?.release()
})

test('a released name is free at once, even if a process is still connected to it', async () => {
  const held = await acquireNameLock(name)
  const stranger = connect(`\0${name}`)
  const gone = once(stranger, 'close')
  await once(stranger, 'connect')
  // Connections are accepted in order, so once this later call is answered, the server knows the
  // stranger too and `release` has it to disconnect.
  await callLockHolder(name, 1000)
  await held?.release()
  await gone
  await (await acquireNameLock(name))?.release()
})

// Only root can start a process as another user.
test.skipIf(process.getuid?.() !== 0)('a holder of another user is none of ours', async () => {
  await hold({ asOtherUser: true })
  expect(await acquireNameLock(name)).toBeNull()
  expect(await lockHolder(name)).toBeNull()
})

async function hold(options = {}): Promise<ChildProcessWithoutNullStreams> {
  const module = new URL('./name-lock.ts', import.meta.url)
  const child = await startLockProcess(module, `acquireNameLock('${name}')`, options)
  children.push(child)
  return child
}
