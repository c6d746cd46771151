/*
 * Checks what reading and writing page records return, and compares it with the files that are on
 * disk afterwards. The cases are an ordinary file, a damaged one and one that can't be read.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  readSharedRendererStateKey,
  SHARED_RENDERER_STATE_FILE,
  writeSharedRendererStateKey,
} from './renderer-state.ts'

let folder: string
let file: string

beforeEach(() => {
  folder = mkdtempSync(path.join(os.tmpdir(), 'launcher-state-'))
  // The `user` folder isn't created here, so in the first test the write itself has to create it.
  file = path.join(folder, 'user', SHARED_RENDERER_STATE_FILE)
  vi.stubEnv('LAUNCHER_USER_DATA', path.join(folder, 'user'))
  vi.spyOn(console, 'error').mockImplementation(() => {})
})

afterEach(() => {
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
  rmSync(folder, { recursive: true })
})

test('keys are kept beside each other, false is no null, and nothing else is left behind', () => {
  expect(readSharedRendererStateKey('a')).toBeNull()
  expect(writeSharedRendererStateKey('a', false)).toBe(true)
  expect(writeSharedRendererStateKey('b', { 名: 1 })).toBe(true)
  expect(writeSharedRendererStateKey('', 1)).toBe(false)
  expect(readSharedRendererStateKey('a')).toBe(false)
  // Every object inherits `toString`; a plain member lookup would return that function instead of
  // null.
  expect(readSharedRendererStateKey('toString')).toBeNull()
  expect(readFileSync(file, 'utf8')).toBe(JSON.stringify({ a: false, b: { 名: 1 } }, null, 2))
  // A temporary file left over from writing would show up in this list.
  expect(readdirSync(path.dirname(file))).toEqual([SHARED_RENDERER_STATE_FILE])
})

test('a damaged file counts as empty and survives as a copy', () => {
  mkdirSync(path.dirname(file))
  // The text breaks off in the middle of a string, so it can't be parsed as JSON.
  writeFileSync(file, '{"vessarine_config": {"vtsPa')
  expect(readSharedRendererStateKey('vessarine_config')).toBeNull()
  expect(writeSharedRendererStateKey('b', 1)).toBe(true)
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({ b: 1 })
  expect(readFileSync(`${file}.corrupt.bak`, 'utf8')).toBe('{"vessarine_config": {"vtsPa')
})

test('a file that cannot be read is no empty file', () => {
  // A folder in the file's place makes reading fail although the path exists, which differs from a
  // missing file.
  mkdirSync(file, { recursive: true })
  expect(() => readSharedRendererStateKey('a')).toThrow()
  expect(writeSharedRendererStateKey('a', 1)).toBe(false)
  expect(readdirSync(path.dirname(file))).toEqual([SHARED_RENDERER_STATE_FILE])
})
