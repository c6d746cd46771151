/*
 * Runs the model cache and its backups against real files in a temporary state folder. Most tests
 * save a look under one or two session names, damage, remove or swap the files on disk, then read
 * the look back. Looks are short strings such as 'blue hair', so a result shows which state was
 * loaded. Each test starts with empty folders and no pending warnings, because files, warnings and
 * the spied `rename` are shared by the whole module.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { rename } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import { delay } from '../../shared/async/time-limit.ts'
import { takeWarnings } from '../notices.ts'
import { backUpChanges, findUndoableResets, undoReset } from './model-backups.ts'
import { changedModels, exchangeStates, fallbackOf, forgetChanges, loadChanges, saveChanges } from './model-cache.ts'

// With `spy`, the real functions still run, and a test can replace single calls of `rename`.
vi.mock('node:fs/promises', { spy: true })

const home = mkdtempSync(path.join(os.tmpdir(), 'model-cache-'))
const cache = path.join(home, 'TavrinLauncher', 'encrypted_cache')
const backups = path.join(home, 'TavrinLauncher', 'recovery_backups')
// The imports have already run by now. The path takes effect because `cacheFolder` asks for the
// state folder on each call.
process.env.APPDATA = home
afterAll(() => rmSync(home, { recursive: true }))
beforeEach(() => {
  for (const folder of [cache, backups]) rmSync(folder, { recursive: true, force: true })
  takeWarnings()
})

// Monday's blue moves to `.bak` on the first save of Tuesday. The second one finds its own session
// in the file and leaves `.bak` alone, so the exchange brings back blue, not green.
test('the cache keeps a model’s state from before the session, however often the session is saved', async () => {
  await save('monday', 'blue hair')
  await save('tuesday', 'green hair')
  await save('tuesday', 'red hair')
  expect(saved()).toBe('red hair')
  expect(await exchangeStates('Mochi')).toBe(true)
  expect(saved()).toBe('blue hair')
  expect(await exchangeStates('Mochi')).toBe(true)
  expect(saved()).toBe('red hair')
})

test.each(['first', 'second'])('no state is lost when the disk refuses the %s file of an exchange', async refused => {
  await save('monday', 'blue hair')
  await save('tuesday', 'red hair')
  const moves = vi.mocked(rename)
  // Lets the first move succeed, so that the rejection hits the second. It uses `renameSync`,
  // since a call of the spied `rename` would use up the queued rejection.
  if (refused === 'second') moves.mockImplementationOnce(async (from, to) => renameSync(from, to))
  moves.mockRejectedValueOnce(Object.assign(new Error('full'), { code: 'ENOSPC' }))
  await expect(exchangeStates('Mochi')).rejects.toThrow('full')
  expect(saved()).toBe('red hair')
  // After a refused second file, this gives blue only because `exchangeStates` has put blue back
  // into `.bak`.
  await exchangeStates('Mochi')
  expect(saved()).toBe('blue hair')
})

test('a model without an earlier state goes back to its model file, and forward again', async () => {
  await save('monday', 'blue hair')
  // The first exchange moves blue to `.bak` and writes a state without files. That empty state is
  // then swapped like any other, but returns false since its list is empty.
  for (const look of [undefined, 'blue hair', undefined]) {
    expect(await exchangeStates('Mochi')).toBe(look !== undefined)
    expect(saved()).toBe(look)
  }
  await forgetChanges('Mochi')
  expect(saved()).toBeUndefined()
  expect(await changedModels()).toEqual([])
})

test('a damaged cache gives way to the one before, and tells what can still be used', async () => {
  expect(fallbackOf(['Mochi'])).toEqual({ state: 'absent' })
  await save('monday', 'blue hair')
  await save('tuesday', 'red hair')
  truncateSync(path.join(cache, 'Mochi.cache'), 200)
  expect(saved()).toBe('blue hair')
  expect(fallbackOf(['Mochi', 'Yuzu'])).toMatchObject({ state: 'verified', newestSavedAt: expect.stringMatching(/Z$/) })
  // Expecting 'invalid' below means that `Mochi.cache` is damaged too: after the fallback, both
  // names must lead to the same data on disk.
  truncateSync(path.join(cache, 'Mochi.cache.bak'), 200)
  expect(fallbackOf(['Mochi'])).toEqual({ state: 'invalid' })
  await saveChanges('Yuzu', 'tuesday', changesOf('blue hair'))
  expect(fallbackOf(['Mochi', 'Yuzu']).state).toBe('partial')
})

test('when the newest changes are gone, those before are used, and the user is told once', async () => {
  await save('monday', 'blue hair')
  await save('tuesday', 'red hair')
  rmSync(path.join(cache, 'Mochi.cache'))
  expect(saved()).toBe('blue hair')
  expect(takeWarnings().warning_en).toMatch(/^Mochi: .* missing.* Those of \d{4}-/)
  expect(saved()).toBe('blue hair')
  expect(takeWarnings()).toEqual({})
})

// On Linux, reading this file from its start fails with `EIO`, which counts as damage. Refused
// access would be thrown instead.
test('a cache on a bad sector counts as damaged, so that models can still start', async () => {
  await save('monday', 'blue hair')
  await save('tuesday', 'red hair')
  const file = path.join(cache, 'Mochi.cache')
  rmSync(file)
  // Can be opened, but reading it fails
  symlinkSync('/proc/self/mem', file)
  expect(saved()).toBe('blue hair')
})

// Wednesday's save sets the damaged red file aside instead of copying it over the intact blue
// `.bak`.
test('a damaged cache does not take the place of the whole one before it', async () => {
  await save('monday', 'blue hair')
  await save('tuesday', 'red hair')
  truncateSync(path.join(cache, 'Mochi.cache'), 200)
  await save('wednesday', 'green hair')
  expect(await exchangeStates('Mochi')).toBe(true)
  expect(saved()).toBe('blue hair')
})

test('a backup holds the files as they are', async () => {
  expect(await backUpChanges('reset', ['Mochi'])).toMatchObject({ folder: null, models: ['Mochi'] })
  await save('monday', 'blue hair')
  await save('tuesday', 'red hair')
  const { folder } = await backUpChanges('reset', ['Mochi', 'Yuzu'])
  expect(readdirSync(path.join(folder ?? '', 'encrypted_cache'))).toEqual(['Mochi.cache', 'Mochi.cache.bak'])
})

test('saved changes are neither replaced nor backed up for a reset while a copy of them cannot be written', async () => {
  await save('monday', 'blue hair')
  // A folder with the file's name makes the disk refuse the copy
  mkdirSync(path.join(cache, 'Mochi.cache.bak'))
  await expect(save('tuesday', 'red hair')).rejects.toThrow()
  expect(saved()).toBe('blue hair')
  await expect(backUpChanges('reset', ['Mochi'])).rejects.toThrow()
})

test('what another version has saved stays as it is, and ours lies beside it', async () => {
  const theirs = path.join(cache, 'Mochi.cache')
  mkdirSync(cache, { recursive: true })
  writeFileSync(theirs, 'TVRMDL99 and all that it holds')
  expect([saved(), fallbackOf(['Mochi']), await changedModels()]).toEqual([undefined, { state: 'absent' }, []])
  expect(takeWarnings().warning_en).toMatch(/^Mochi: what another version .* stays/)
  await save('monday', 'blue hair')
  await save('tuesday', 'red hair')
  expect(await exchangeStates('Mochi')).toBe(true)
  expect(saved()).toBe('blue hair')
  await backUpChanges('reset', await changedModels())
  // The names come from the files, so they contain the format signature. `cacheFile` must lead
  // from such a name to the same file as from 'Mochi'.
  for (const model of await changedModels()) await forgetChanges(model)
  expect(saved()).toBeUndefined()
  for (const [model, { backup }] of await findUndoableResets()) await undoReset(model, backup)
  expect(saved()).toBe('blue hair')
  expect(readFileSync(theirs, 'utf8')).toBe('TVRMDL99 and all that it holds')
})

// The child inherits `APPDATA` and so saves to the same folder. It reports after its second
// session, when `.bak` exists too, and the growing delay ends it at different points of a save.
test('a process that is ended while it saves leaves a whole state', async () => {
  const script = `
    const { saveChanges } = await import(${JSON.stringify(new URL('./model-cache.ts', import.meta.url).href)})
    for (let i = 0; ; i++) {
      await saveChanges('Mochi', 'session ' + i, { files: [{ path: 'look', content: Buffer.alloc(300_000, 'whole ' + i) }], expressions: [] })
      if (i === 1) console.log('saving')
    }`
  for (let round = 0; round < 4; round += 1) {
    const child = spawn(process.execPath, ['--input-type=module', '-e', script])
    await once(child.stdout, 'data')
    await delay(round * 7)
    child.kill('SIGKILL')
    await once(child, 'close')
    expect(saved()).toHaveLength(300_000)
    expect(await exchangeStates('Mochi')).toBe(true)
  }
})

function save(session: string, look: string) {
  return saveChanges('Mochi', session, changesOf(look))
}

function changesOf(look?: string) {
  return { files: look === undefined ? [] : [{ path: 'look', content: Buffer.from(look) }], expressions: [] }
}

/**
 * Loading can change the disk: a damaged file is renamed, and `.bak` takes its place. Undefined
 * means a state without files.
 */
function saved(model = 'Mochi'): string | undefined {
  return loadChanges(model).files[0]?.content?.toString()
}
