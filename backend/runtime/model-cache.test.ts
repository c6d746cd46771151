import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import { delay } from '../../shared/async/time-limit.ts'
import { takeWarnings } from '../notices.ts'
import {
  backUpChanges,
  changedModels,
  fallbackOf,
  forgetChanges,
  loadChanges,
  restoreBefore,
  saveChanges,
  undoReset,
} from './model-cache.ts'

const home = mkdtempSync(path.join(os.tmpdir(), 'model-cache-'))
const cache = path.join(home, 'TavrinLauncher', 'encrypted_cache')
process.env.APPDATA = home
afterAll(() => rmSync(home, { recursive: true }))
beforeEach(() => {
  rmSync(cache, { recursive: true, force: true })
  takeWarnings()
})

test('keeps the state before the session, however often the session is saved', async () => {
  await save('monday', 'blue hair')
  await save('tuesday', 'green hair')
  await save('tuesday', 'red hair')
  expect(saved()).toBe('red hair')
  expect(await restoreBefore('Mochi')).toBe(true)
  expect(saved()).toBe('blue hair')
  expect(await restoreBefore('Mochi')).toBe(true)
  expect(saved()).toBe('red hair')
})

test('a model without an earlier state cannot go back', async () => {
  await save('monday', 'blue hair')
  expect(await restoreBefore('Mochi')).toBe(false)
  expect(saved()).toBe('blue hair')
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
  truncateSync(path.join(cache, 'Mochi.cache.bak'), 200)
  expect(fallbackOf(['Mochi'])).toEqual({ state: 'invalid' })
  await saveChanges('Yuzu', 'tuesday', [])
  expect(fallbackOf(['Mochi', 'Yuzu']).state).toBe('partial')
})

test('a damaged cache does not take the place of the whole one before it', async () => {
  await save('monday', 'blue hair')
  await save('tuesday', 'red hair')
  truncateSync(path.join(cache, 'Mochi.cache'), 200)
  await save('wednesday', 'green hair')
  expect(await restoreBefore('Mochi')).toBe(true)
  expect(saved()).toBe('blue hair')
})

test('a backup holds the files as they are', async () => {
  expect(await backUpChanges('reset', ['Mochi'])).toBeNull()
  await save('monday', 'blue hair')
  await save('tuesday', 'red hair')
  const backup = await backUpChanges('reset', ['Mochi', 'Yuzu'])
  expect(readdirSync(path.join(backup ?? '', 'encrypted_cache'))).toEqual(['Mochi.cache', 'Mochi.cache.bak'])
})

test('a reset can be undone, except for a model that was changed since', async () => {
  await save('monday', 'blue hair')
  await saveChanges('Yuzu', 'monday', [])
  await backUpChanges('reset', ['Mochi', 'Yuzu'])
  for (const model of ['Mochi', 'Yuzu']) await forgetChanges(model)
  await saveChanges('Yuzu', 'tuesday', [])
  expect(await undoReset()).toBe(1)
  expect(saved()).toBe('blue hair')
  expect(await undoReset()).toBe(0)
})

test('the last reset is the one that is undone, whatever the clock said before', async () => {
  const clock = vi.spyOn(Date, 'now')
  for (const [look, year, reason] of [
    ['blue hair', 2035, 'reset'],
    ['red hair', 2027, 'reset'],
    ['green hair', 2027, 'reset-model'],
  ] as const) {
    clock.mockReturnValue(Date.UTC(year, 0))
    await save(look, look)
    await backUpChanges(reason, ['Mochi'])
    await forgetChanges('Mochi')
  }
  clock.mockRestore()
  expect(await undoReset()).toBe(1)
  expect(saved()).toBe('green hair')
})

test('what another version has saved stays as it is, and ours lies beside it', async () => {
  const theirs = path.join(cache, 'Mochi.cache')
  mkdirSync(cache, { recursive: true })
  writeFileSync(theirs, 'TVRMDL99 and all that it holds')
  expect([saved(), fallbackOf(['Mochi']), await changedModels()]).toEqual([undefined, { state: 'absent' }, []])
  expect(takeWarnings().warning_en).toMatch(/^Mochi: what another version .* stays/)
  await save('monday', 'blue hair')
  await save('tuesday', 'red hair')
  expect(await restoreBefore('Mochi')).toBe(true)
  expect(saved()).toBe('blue hair')
  await backUpChanges('reset', await changedModels())
  for (const model of await changedModels()) await forgetChanges(model)
  expect(saved()).toBeUndefined()
  expect(await undoReset()).toBe(1)
  expect(saved()).toBe('blue hair')
  expect(readFileSync(theirs, 'utf8')).toBe('TVRMDL99 and all that it holds')
})

test('a process that is ended while it saves leaves a whole state', async () => {
  const script = `
    const { saveChanges } = await import(${JSON.stringify(new URL('./model-cache.ts', import.meta.url).href)})
    for (let i = 0; ; i++) {
      await saveChanges('Mochi', 'session ' + i, [{ path: 'look', content: Buffer.alloc(300_000, 'whole') }])
      if (i === 1) console.log('saving')
    }`
  for (let round = 0; round < 4; round += 1) {
    const child = spawn(process.execPath, ['--input-type=module', '-e', script])
    await once(child.stdout, 'data')
    await delay(round * 7)
    child.kill('SIGKILL')
    await once(child, 'close')
    expect(saved()).toHaveLength(300_000)
    expect(await restoreBefore('Mochi')).toBe(true)
  }
})

function save(session: string, look: string) {
  return saveChanges('Mochi', session, [{ path: 'look', content: Buffer.from(look) }])
}

function saved(): string | undefined {
  return loadChanges('Mochi')[0]?.content?.toString()
}
