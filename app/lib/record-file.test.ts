import { cpSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { open } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { RecordFile } from './record-file.ts'

let folder: string
let file: string

beforeEach(() => {
  folder = path.join(mkdtempSync(path.join(os.tmpdir(), 'launcher-records-')), 'user')
  file = path.join(folder, 'records.json')
  // With real timers, a delayed write could run after its test and create the folder again
  vi.useFakeTimers({ toFake: ['setTimeout'] })
})

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  rmSync(path.dirname(folder), { recursive: true })
})

const content = () => JSON.parse(readFileSync(file, 'utf8'))
const set = (name: string, value: unknown) => [{ path: ['settings', name], value }]

/** Reads what the next launcher would find if this one crashed now. */
const afterCrash = () => {
  const copies = `${folder}-after-crash`
  rmSync(copies, { recursive: true, force: true })
  cpSync(folder, copies, { recursive: true })
  const found = new RecordFile(path.join(copies, path.basename(file)))
  return { records: found.records, notice: found.notice }
}

function write(text: string): void {
  mkdirSync(folder, { recursive: true })
  writeFileSync(file, text)
}

test('the settings file has all records in the form that other programs read', async () => {
  const records = new RecordFile(file)
  const panel = { schema: 'panel', tabs: { items: { 名: [1, { id: 'a', empty: {}, list: [] }] } }, ui: { off: false } }
  expect(records.replace('panel', panel)).toBe(true)
  expect(await records.change([{ path: ['settings'], initial: { language: null } }])).toEqual({ success: true })
  expect(await records.change(set('language', 'ja'))).toEqual({ success: true })
  const text = JSON.stringify({ panel, settings: { language: 'ja' } }, null, 2)
  await vi.waitFor(() => expect(readFileSync(file, 'utf8'), 'by itself, and soon').toBe(text), 5000)
  await records.settle()
  expect(readdirSync(folder), 'nothing else is left behind').toEqual([
    'records.json',
    'records.json.bak',
    'records.json.bak.changes',
  ])
})

test('changed settings outlive a launcher that is killed at once, even in the middle of a line', () => {
  write('{"settings":{"theme":"dark"}}')
  writeFileSync(`${file}.tmp_77_0a1b2c3d`, 'half of a fi')
  const killed = new RecordFile(file)
  expect(killed.records).toEqual({ settings: { theme: 'dark' } })
  void killed.change(set('first', 1))
  void killed.change(set('second', 2))
  writeFileSync(`${file}.changes`, `${readFileSync(`${file}.changes`, 'utf8')}\n[{"path":["settings","thi`)

  const next = new RecordFile(file)
  expect(next.records).toEqual({ settings: { theme: 'dark', first: 1, second: 2 } })
  expect(readdirSync(folder)).not.toContain('records.json.tmp_77_0a1b2c3d')
  expect(next.replace('other', true)).toBe(true)
  expect(new RecordFile(file).records).toEqual({ settings: { theme: 'dark', first: 1, second: 2 }, other: true })
})

test('a setting that changes while the file is being written is stored, too', async () => {
  const records = new RecordFile(file)
  records.replace('settings', {})
  void records.change(set('first', 1))
  const writing = records.settle()
  await Promise.resolve()
  void records.change(set('second', 2))
  expect(records.replace('other', 3)).toBe(true)
  await writing
  expect(new RecordFile(file).records).toEqual({ settings: { first: 1, second: 2 }, other: 3 })
  await records.settle()
  expect(content()).toEqual({ settings: { first: 1, second: 2 }, other: 3 })
})

test('a change fails while the disk refuses it, and is stored with the next one that succeeds', async () => {
  const records = new RecordFile(file)
  records.replace('settings', {})
  mkdirSync(`${file}.changes`)
  expect(await records.change(set('first', 1))).toMatchObject({ success: false, code: 'EISDIR' })
  rmSync(`${file}.changes`, { recursive: true })
  expect(await records.change([])).toEqual({ success: true })
  expect(content()).toEqual({ settings: { first: 1 } })
})

test('an urgent change is on disk even while another program holds the settings file', async () => {
  const records = new RecordFile(file)
  records.replace('settings', {})
  const aside = `${file}.aside`
  renameSync(file, aside)
  mkdirSync(file)
  expect(records.replace('other', 1)).toBe(true)
  rmSync(file, { recursive: true })
  renameSync(aside, file)
  expect(afterCrash().records).toEqual({ settings: {}, other: 1 })
  await records.settle()
  expect(content()).toEqual({ settings: {}, other: 1 })
})

test('a record that could not be stored does not turn up later', () => {
  const records = new RecordFile(file)
  records.replace('settings', {})
  const aside = `${file}.aside`
  renameSync(file, aside)
  for (const place of [file, `${file}.changes`]) mkdirSync(place)
  expect(records.replace('settings', 'refused')).toBe(false)
  for (const place of [file, `${file}.changes`]) rmSync(place, { recursive: true })
  renameSync(aside, file)
  void records.change(set('language', 'ja'))
  expect(afterCrash().records).toEqual({ settings: { language: 'ja' } })
})

test('an older record never comes back, also when its journal cannot be put away', () => {
  const records = new RecordFile(file)
  void records.change([{ path: ['settings'], value: 'older' }])
  mkdirSync(`${file}.bak.changes`)
  expect(records.replace('settings', 'newer')).toBe(true)
  expect(afterCrash().records).toEqual({ settings: 'newer' })
})

test('an older value never comes back when the disk was full between two changes', async () => {
  const records = new RecordFile(file)
  records.replace('settings', {})
  void records.change(set('theme', 'older'))
  const [journal, aside] = [`${file}.changes`, `${file}.aside`]
  renameSync(journal, aside)
  mkdirSync(journal)
  expect(await records.change(set('theme', 'newer'))).toMatchObject({ success: false })
  rmSync(journal, { recursive: true })
  renameSync(aside, journal)

  rmSync(`${file}.bak.changes`)
  mkdirSync(`${file}.bak.changes`)
  expect(await records.change([])).toEqual({ success: true })
  expect(readFileSync(journal, 'utf8'), 'emptied where it is').toBe('')
  void records.change(set('language', 'ja'))
  expect(afterCrash().records).toEqual({ settings: { theme: 'newer', language: 'ja' } })
})

test('a change is confirmed only when it is on disk', async () => {
  const records = new RecordFile(file)
  records.replace('settings', {})
  const onDisk = Promise.withResolvers<void>()
  const handle = await open(file)
  await handle.close()
  const flush = vi.spyOn(Object.getPrototypeOf(handle), 'datasync').mockReturnValue(onDisk.promise)
  const confirmed = vi.fn()
  const change = records.change(set('language', 'ja')).then(confirmed)
  await vi.waitFor(() => expect(flush).toHaveBeenCalled(), 15_000)
  expect(confirmed).not.toHaveBeenCalled()
  onDisk.resolve()
  await change
  expect(confirmed).toHaveBeenCalledWith({ success: true })
})

test('a settings file that cannot be read is not overwritten', async () => {
  mkdirSync(file, { recursive: true })
  const records = new RecordFile(file)
  expect(() => records.records).toThrow()
  expect(records.replace('settings', {})).toBe(false)
  expect(await records.change(set('language', 'ja'))).toMatchObject({ success: false })
  rmSync(file, { recursive: true })
  write('{"settings":{"theme":"dark"}}')
  expect(records.records).toEqual({ settings: { theme: 'dark' } })
})

const inCodePage = (text: string) => Buffer.from(text, 'latin1')

test.each([
  ['cut off', '{"settings": {"first', 'damaged'],
  ['empty after a power cut', '', 'damaged'],
  ['saved by an editor as "ANSI"', inCodePage('{"settings": {"first": "Café"}}'), 'damaged'],
  ['taken away by another program', null, 'missing'],
])('a settings file that is %s is restored, and the user hears of it', async (_case, found, reason) => {
  const harm = () => (found === null ? rmSync(file) : writeFileSync(file, found))
  const records = new RecordFile(file)
  for (const name of ['first', 'second', 'third']) {
    await records.change([{ path: ['settings'], initial: {} }, ...set(name, 1)])
    await records.settle()
  }
  void records.change(set('fourth', 1))
  harm()

  const next = new RecordFile(file)
  expect(next.records).toEqual({ settings: { first: 1, second: 1, third: 1, fourth: 1 } })
  expect(next.notice?.en).toMatch(new RegExp(`was ${reason} .* restored from its copy of \\w+ \\d+, 20\\d\\d`))
  if (found !== null) expect(readFileSync(`${file}.corrupt.bak`)).toEqual(Buffer.from(found))
  await next.settle()
  expect(afterCrash()).toMatchObject({ records: next.records, notice: null })
  harm()
  expect(new RecordFile(file).records, 'a second time, too').toEqual(next.records)
})

test('the copy of the settings is complete even if another program deletes the file meanwhile', async () => {
  const records = new RecordFile(file)
  for (const name of ['first', 'second', 'third']) {
    if (name === 'third') rmSync(file)
    await records.change([{ path: ['settings'], initial: {} }, ...set(name, 1)])
    await records.settle()
  }
  rmSync(file)
  expect(afterCrash().records).toEqual(records.records)
})

test('a settings file in a code page, without a copy, loses only the letters that cannot be read', () => {
  mkdirSync(folder, { recursive: true })
  writeFileSync(file, inCodePage('{"settings": {"scene": "Café", "theme": "dark"}}'))
  const records = new RecordFile(file)
  expect(records.records).toMatchObject({ settings: { theme: 'dark' } })
  expect(records.notice?.en).toContain('there is no copy')
})

test('a damaged settings file without a copy counts as empty, is kept, and the user hears of it', () => {
  write('{"settings": {"vtsPa')
  const records = new RecordFile(file)
  expect(records.records).toEqual({})
  expect(records.notice?.en).toContain('there is no copy')
  expect(records.replace('b', 1)).toBe(true)
  expect(content()).toEqual({ b: 1 })
  expect(readFileSync(`${file}.corrupt.bak`, 'utf8')).toBe('{"settings": {"vtsPa')
})

const settings = (theme: string) => JSON.stringify({ settings: { theme } })

test.each([
  ['of a launcher that was killed', settings('dark'), 'newest'],
  ['that an earlier version has written since', settings('from an earlier version'), 'from an earlier version'],
  ['that comes from a backup', settings('from a backup'), 'from a backup'],
  ['that a text editor has saved', `\uFEFF${settings('edited')}`, 'edited'],
])('the journal is applied to a settings file %s only if it belongs to it', (_case, text, theme) => {
  write(settings('dark'))
  void new RecordFile(file).change(set('theme', 'newest'))
  writeFileSync(file, text)
  const records = new RecordFile(file)
  expect(records.records).toEqual({ settings: { theme } })
  void records.change(set('language', 'ja'))
  expect(afterCrash().records).toEqual({ settings: { theme, language: 'ja' } })
})

test('the journal of an earlier version, which names no state of the file, is applied', () => {
  write(settings('dark'))
  writeFileSync(`${file}.changes`, `\n${JSON.stringify(set('theme', 'newest'))}`)
  void new RecordFile(file).change(set('language', 'ja'))
  expect(afterCrash().records).toEqual({ settings: { theme: 'newest', language: 'ja' } })
})
