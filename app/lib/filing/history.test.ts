/*
 * Tests the history of filings on real files, with a new data folder for each test. It covers the
 * limits on entries as well as two kinds of unusable file: damaged content is replaced, but a file
 * that can't be read is left alone.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { readHistory, recordReport } from './history.ts'

let folder: string
let file: string

beforeEach(() => {
  folder = mkdtempSync(path.join(os.tmpdir(), 'filing-history-'))
  file = path.join(folder, 'douyin-report-history.json')
  // `history.ts` is already loaded by now, so this works only because it looks up the folder at
  // each call.
  vi.stubEnv('LAUNCHER_USER_DATA', folder)
})
afterEach(() => rmSync(folder, { recursive: true }))

test('the history of filings keeps the last fifty, the newest first, even if they are added at once', async () => {
  // Entries 0 to 51 are added without waiting in between. Writes that overlapped would lose some.
  // The two oldest, 0 and 1, drop out.
  await Promise.all(Array.from({ length: 52 }, (_, index) => recordReport({ characterName: `${index}` })))
  const names = (await readHistory()).map(({ characterName }) => characterName)
  expect([names.length, names[0], names.at(-1)]).toEqual([50, '51', '2'])
})

test('an entry in the history of filings is shortened, and completed where members are missing', async () => {
  const images = Array.from({ length: 15 }, (_, index) => `${index}.png`)
  const entry = await recordReport({ characterName: 'x'.repeat(100), images, note: '提交成功' })
  expect(entry).toMatchObject({ orderId: '', status: 'submitted', note: '提交成功', images: images.slice(0, 12) })
  expect(entry.characterName).toHaveLength(80)
})

test('a damaged history of filings is set aside, and a new one begins', async () => {
  writeFileSync(file, '{"entries": [')
  expect(await readHistory()).toEqual([])
  await recordReport({ characterName: '琥珀狐' })
  expect(await readHistory()).toHaveLength(1)
  // The damaged text is kept unchanged beside the new file.
  expect(readFileSync(`${file}.corrupt.bak`, 'utf8')).toBe('{"entries": [')
})

test('a history of filings that cannot be read now is not overwritten', async () => {
  // A folder can't be read as a file, like a file that another program has locked
  mkdirSync(file)
  // Treating this failure like a missing or damaged file would replace a history that may be
  // intact.
  await expect(recordReport({ characterName: '琥珀狐' })).rejects.toThrow()
  expect(existsSync(file)).toBe(true)
})
