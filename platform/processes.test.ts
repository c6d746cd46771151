/*
 * Starts Node with a script that never ends by itself, then finds, identifies and ends that
 * process. The other test splits Windows command lines as plain text and needs no process.
 */
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { endProcess, findProcesses, identityOf, isRunning, startDetached, waitForEnd } from './processes.ts'
import { joinCommandLine, splitCommandLine } from './windows-processes.ts'

const home = mkdtempSync(path.join(os.tmpdir(), 'platform-'))
afterAll(() => rmSync(home, { recursive: true }))

test('a process is ended only if its start time matches, too', async () => {
  const script = path.join(home, 'a program.mjs')
  writeFileSync(script, 'setInterval(() => {}, 1000)')
  const pid = await startDetached(process.execPath, [script], { folder: home, hasWindow: false })
  const identity = await identityOf(pid)
  if (!identity) throw new Error('The process is not there')
  expect((await findProcesses(script)).map(found => found.pid)).toEqual([pid])
  // The process was started with the real path, so a search through the link succeeds only because
  // the resolved path is compared as well.
  const linked = `${home}-linked`
  symlinkSync(home, linked, 'junction')
  expect(await findProcesses(path.join(linked, 'a program.mjs'))).toHaveLength(1)
  rmSync(linked)

  // A start time that is off by a second is like an id that now belongs to another process, which
  // must stay alive.
  await endProcess({ pid, startedAt: identity.startedAt - 1000 })
  expect(await isRunning(identity)).toBe(true)
  await endProcess(identity)
  expect(await waitForEnd(identity, 5000)).toBe(true)
  expect(await findProcesses(script)).toEqual([])
})

test.each<[string, string[]]>([
  [String.raw`"C:\VTube Studio\VTube Studio.exe" -nosteam`, [String.raw`C:\VTube Studio\VTube Studio.exe`, '-nosteam']],
  [String.raw`backend.exe stop --vts "D:\琥珀 x\\" ""`, ['backend.exe', 'stop', '--vts', 'D:\\琥珀 x\\', '']],
  [String.raw`a  "say \"hi\"" b\c`, ['a', 'say "hi"', String.raw`b\c`]],
  [String.raw`"a \\\"b" c\\`, [String.raw`a \"b`, String.raw`c\\`]],
])('the command line %s is split into its arguments', (line, items) => {
  expect(splitCommandLine(line)).toEqual(items)
  // Joining need not restore the original text: the two spaces after `a` are already lost. Only
  // the arguments have to survive the round trip.
  expect(splitCommandLine(joinCommandLine(items))).toEqual(items)
})
