import { copyFileSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { RecordFile } from './record-file.ts'

let folder: string
let file: string

beforeEach(() => {
  folder = path.join(mkdtempSync(path.join(os.tmpdir(), 'launcher-records-')), 'user')
  file = path.join(folder, 'records.json')
  vi.spyOn(console, 'error').mockImplementation(() => {})
})

afterEach(() => {
  vi.restoreAllMocks()
  rmSync(path.dirname(folder), { recursive: true })
})

const content = () => JSON.parse(readFileSync(file, 'utf8'))
const set = (name: string, value: unknown) => [{ path: ['settings', name], value }]

function write(text: string): void {
  mkdirSync(folder, { recursive: true })
  writeFileSync(file, text)
}

test('records stand beside each other in the form that other programs read', async () => {
  const records = new RecordFile(file)
  const panel = { schema: 'panel', tabs: { items: { 名: [1, { id: 'a', empty: {}, list: [] }] } }, ui: { off: false } }
  expect(records.replace('panel', panel)).toBe(true)
  expect(await records.change([{ path: ['settings'], initial: { language: null } }])).toEqual({ success: true })
  expect(await records.change(set('language', 'ja'))).toEqual({ success: true })
  await records.settle()
  expect(readFileSync(file, 'utf8')).toBe(JSON.stringify({ panel, settings: { language: 'ja' } }, null, 2))
  expect(readdirSync(folder), 'nothing else is left behind').toEqual(['records.json'])
})

test('changes outlive a process that is killed at once, also in the middle of a line', () => {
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

test('what is changed while the file is being written gets there too', async () => {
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

test('a disk that takes nothing: the answers say so, and the first that can be written has everything', async () => {
  const records = new RecordFile(file)
  records.replace('settings', {})
  mkdirSync(`${file}.changes`)
  expect(await records.change(set('first', 1))).toMatchObject({ success: false, code: 'EISDIR' })
  rmSync(`${file}.changes`, { recursive: true })
  expect(await records.change([])).toEqual({ success: true })
  expect(content()).toEqual({ settings: { first: 1 } })
})

test('a file that another program holds: what cannot wait is on disk all the same', async () => {
  const records = new RecordFile(file)
  records.replace('settings', {})
  rmSync(file)
  mkdirSync(file)
  expect(records.replace('other', 1)).toBe(true)
  rmSync(file, { recursive: true })
  // What a launcher finds that starts after a crash, without writing anything here
  const found = `${file}.found`
  copyFileSync(`${file}.changes`, `${found}.changes`)
  expect(new RecordFile(found).records).toEqual({ other: 1 })
  await records.settle()
  expect(content()).toEqual({ settings: {}, other: 1 })
})

test('a damaged file counts as empty and survives as a copy', () => {
  write('{"settings": {"vtsPa')
  const records = new RecordFile(file)
  expect(records.records).toEqual({})
  expect(records.replace('b', 1)).toBe(true)
  expect(content()).toEqual({ b: 1 })
  expect(readFileSync(`${file}.corrupt.bak`, 'utf8')).toBe('{"settings": {"vtsPa')
})

test('a file that cannot be read is no empty file, and what is changed meanwhile joins it later', async () => {
  mkdirSync(file, { recursive: true })
  const records = new RecordFile(file)
  expect(() => records.records).toThrow()
  expect(records.replace('settings', {})).toBe(false)
  expect(await records.change(set('language', 'ja'))).toEqual({ success: true })
  rmSync(file, { recursive: true })
  write('{"settings":{"theme":"dark"}}')
  expect(records.records).toEqual({ settings: { theme: 'dark', language: 'ja' } })
})
