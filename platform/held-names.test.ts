/*
 * Lets a child process hold a name while the test asks for it from outside, then freezes and kills
 * the child to see each answer of `callHolder`.
 */
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import { once } from 'node:events'
import { afterEach, expect, test } from 'vitest'
import { callHolder, holderOf, holdName } from './held-names.ts'

const name = `held-names-test-${process.pid}`
const children: ChildProcessWithoutNullStreams[] = []
afterEach(() => {
  for (const child of children.splice(0)) child.kill('SIGKILL')
})

test('a name belongs to one process, until that has ended', async () => {
  const child = hold()
  // The child prints its line only after `holdName` has settled, so the name is taken from here
  // on.
  await once(child.stdout, 'data')
  expect(await holdName(name)).toBeNull()
  expect(await holderOf(name)).toMatchObject({ pid: child.pid })
  expect(await callHolder(name, 1000)).toBe('answered')

  // A stopped process keeps its socket: the system still accepts the connection, but nobody
  // answers within 100 ms.
  child.kill('SIGSTOP')
  expect(await callHolder(name, 100)).toBe('silent')
  child.kill('SIGKILL')
  await once(child, 'close')
  expect(await holderOf(name)).toBeNull()
  expect(await callHolder(name, 1000)).toBe('gone')
  await (await holdName(name))?.release()
})

test.skipIf(process.getuid?.() !== 0)('a holder of another user is none of ours', async () => {
  await once(hold({ uid: 65_534 }).stdout, 'data')
  expect(await holdName(name)).toBeNull()
  expect(await holderOf(name)).toBeNull()
})

function hold(as: { readonly uid?: number } = {}): ChildProcessWithoutNullStreams {
  const module = JSON.stringify(new URL('./held-names.ts', import.meta.url).href)
  // The interval keeps the child alive, since `holdName` unrefs its server.
  const script = `await (await import(${module})).holdName('${name}'); console.log(); setInterval(() => {}, 1000)`
  const child = spawn(process.execPath, ['--input-type=module', '-e', script], as)
  children.push(child)
  return child
}
