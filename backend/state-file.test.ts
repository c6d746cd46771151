/*
 * Damages, removes or blocks a state file on the real disk and checks what reading and changing it
 * then return. Each test starts from the same stored value and its copy, in a temporary state
 * folder. Warnings pile up until `takeWarnings` empties them, so the tests call it between steps
 * to tell new warnings from old ones.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import { takeWarnings } from './notices.ts'
import { changeStateFile, readStateFile, writeStateFile } from './state-file.ts'

// Calls still reach the real functions, but a single test can make `readFile` fail.
vi.mock('node:fs/promises', { spy: true })

const home = mkdtempSync(path.join(os.tmpdir(), 'state-file-'))
const file = path.join(home, 'TavrinLauncher', 'list.json')
process.env.APPDATA = home
afterAll(() => rmSync(home, { recursive: true }))

const whole = { names: ['one', 'two', '三'] }
// If the file already holds this text, `changeStateFile` writes nothing, and the copy isn't
// renewed either.
beforeEach(() => writeStateFile('list.json', whole))

// None of these texts parses as JSON. Cutting 8 characters takes `三`, its closing quote and the
// brackets with their line breaks and spaces, which leaves a string open.
test.each([
  ['empty', () => ''],
  ['cut off', (text: string) => text.slice(0, -8)],
  ['full of zeros', (text: string) => '\0'.repeat(text.length)],
])('a file that is %s is set aside and restored from its copy, and the user is told once', async (_name, damage) => {
  const broken = damage(readFileSync(file, 'utf8'))
  writeFileSync(file, broken)
  expect(await readStateFile('list.json')).toEqual(whole)
  expect(takeWarnings().warning_en).toContain('list.json.corrupt.bak')
  expect(readFileSync(`${file}.corrupt.bak`, 'utf8')).toBe(broken)
  // The first read also wrote the restored value to disk, so this one finds a whole file and has
  // nothing to report.
  expect(await readStateFile('list.json')).toEqual(whole)
  expect(takeWarnings()).toEqual({})
})

test('a file that was taken away comes back from its copy, and the user is told once', async () => {
  rmSync(file)
  expect(await readStateFile('list.json')).toEqual(whole)
  expect(takeWarnings().warning_en).toBe('list.json was missing and has been restored from its copy')
  rmSync(file)
  // The copy is restored inside the change, so `stored` is the old value here and not null.
  await changeStateFile('list.json', stored => ({ ...(stored as typeof whole), more: true }))
  takeWarnings()
  expect(await readStateFile('list.json')).toEqual({ ...whole, more: true })
  expect(takeWarnings()).toEqual({})
})

test('a change of a damaged file starts from its copy; without a copy it starts empty and the user is warned', async () => {
  writeFileSync(file, '{')
  await changeStateFile('list.json', stored => ({ ...(stored as typeof whole), more: true }))
  expect(await readStateFile('list.json')).toEqual({ ...whole, more: true })
  takeWarnings()
  writeFileSync(file, '{')
  rmSync(`${file}.bak`)
  expect(await readStateFile('list.json')).toBeNull()
  expect(takeWarnings().warning).toContain('没有可用的副本')
})

test('a folder in its place counts as damaged', async () => {
  rmSync(file)
  mkdirSync(path.join(file, 'mine'), { recursive: true })
  // Reading a folder fails with EISDIR. It is then renamed, and an empty file in its place counts
  // as damaged, which leads to the copy.
  expect(await readStateFile('list.json')).toEqual(whole)
  expect(takeWarnings().warning_en).toContain('list.json was damaged')
  await writeStateFile('list.json', { names: [] })
  expect(await readStateFile('list.json')).toEqual({ names: [] })
})

test('a file that another program holds begins no new one', async () => {
  const held = Object.assign(new Error('held'), { code: 'EBUSY' })
  vi.mocked(readFile).mockRejectedValue(held)
  // Skip the second in which a busy file is tried again
  let now = Date.now()
  // Each call moves the clock on by 600 ms, so 1200 ms seem to pass between the first and the
  // third.
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => (now += 600))
  await expect(readStateFile('list.json')).rejects.toThrow('list.json cannot be read now')
  // Even a deletion reads the file first, so it fails before it removes anything.
  await expect(writeStateFile('list.json', null)).rejects.toThrow('list.json cannot be read now')
  clock.mockRestore()
  vi.mocked(readFile).mockReset()
  expect(await readStateFile('list.json')).toEqual(whole)
  expect(takeWarnings()).toEqual({})
})

test('what was removed does not come back from its copy', async () => {
  await writeStateFile('list.json', null)
  expect(await readStateFile('list.json')).toBeNull()
  // An empty file counts as damaged and would be restored from a copy. Null shows that the copy
  // was deleted too.
  writeFileSync(file, '')
  expect(await readStateFile('list.json')).toBeNull()
  takeWarnings()
})
