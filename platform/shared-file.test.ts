/*
 * Tests the file lock with real processes, since a lock within one process would prove little.
 * Children started by `run` import the same module and work on the same file as this process. The
 * last test writes into the folder that the changes of the first one created, so the order of the
 * tests matters.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { changeSharedFile, withFileLock } from './shared-file.ts'

const home = mkdtempSync(path.join(os.tmpdir(), 'shared-file-'))
const folder = path.join(home, 'files')
const file = path.join(folder, 'list.txt')
// Children inherit this variable because `spawn` passes the environment on.
process.env.APPDATA = path.join(home, 'data')
afterAll(() => rmSync(home, { recursive: true }))

const add = (line: string) =>
  changeSharedFile(file, content => ({ content: `${content ?? ''}${line}\n`, result: content === null }))

test('a file keeps all changes that several processes make at once', async () => {
  const children = ['a', 'b', 'c', 'd'].map(name =>
    run(
      `for (let i = 0; i < 10; i++) await changeSharedFile(file, text => ({ content: (text ?? '') + '${name}' + i + '\\n' }))`,
    ),
  )
  await Promise.all([
    ...children.map(child => once(child, 'close')),
    ...Array.from({ length: 10 }, (_, i) => add(`me${i}`)),
  ])
  const lines = readFileSync(file, 'utf8').trim().split('\n')
  // Four children with 10 lines each and 10 lines from here make 50; a lost change would leave
  // fewer.
  expect(new Set(lines).size).toBe(50)
  // changes of one process keep the order of their calls
  expect(lines.filter(line => line.startsWith('me'))).toEqual(Array.from({ length: 10 }, (_, i) => `me${i}`))
  // Replacing the file must leave no temporary file beside it.
  expect(readdirSync(folder)).toEqual(['list.txt'])
})

test('a process that is killed during a change leaves no lock behind', async () => {
  const child = run(
    'await withFileLock(file, async () => { console.log("claimed"); await new Promise(resolve => setTimeout(resolve, 20_000)) })',
  )
  // The child prints from inside the operation, so it holds the lock before this process asks for
  // it.
  await once(child.stdout, 'data')
  const waiting = withFileLock(file, async () => 'free')
  expect(await Promise.race([waiting, new Promise(resolve => setTimeout(resolve, 100, 'held'))])).toBe('held')
  child.kill('SIGKILL')
  expect(await waiting).toBe('free')
})

test('a change keeps what a program without locks has written meanwhile', async () => {
  writeFileSync(file, 'before\n')
  let looks = 0
  await changeSharedFile(file, content => {
    looks += 1
    // Written on the first look alone: a write on every look would make each attempt fail until
    // `changeSharedFile` gives up.
    if (looks === 1) writeFileSync(file, 'theirs\n')
    return { content: `${content}ours\n`, result: null }
  })
  expect(readFileSync(file, 'utf8')).toBe('theirs\nours\n')
})

function run(code: string) {
  const script = `
    const { changeSharedFile, withFileLock } = await import(${JSON.stringify(new URL('./shared-file.ts', import.meta.url).href)})
    const file = ${JSON.stringify(file)}
    ${code}`
  // Output is piped for the wait for "claimed"; errors of a child appear in the test's own output.
  return spawn(process.execPath, ['--input-type=module', '-e', script], { stdio: ['ignore', 'pipe', 'inherit'] })
}
