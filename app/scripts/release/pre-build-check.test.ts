/*
 * Checks that tokens pass only when they follow their environment settings, and that missing files
 * are reported together. Each token case writes a small library into a shared temporary folder,
 * and messages are collected in an array instead of printed.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { checkFiles, checkTokens } from './pre-build-check.ts'

const home = mkdtempSync(path.join(os.tmpdir(), 'pre-build-'))
afterAll(() => rmSync(home, { recursive: true }))

const setting = 'process.env.QUOREL_GITHUB_TOKEN.trim()'

// The second case fails for its Gitee token alone: with an empty setting, `||` falls back to
// 'built-in'.
test.each([
  [true, [setting, "(process.env['QUOREL_GITEE_TOKEN'] ?? '').trim()"], '✅'],
  [false, [setting, "process.env.QUOREL_GITEE_TOKEN || 'built-in'"], 'GITEE_TOKEN'],
  [false, ["'built-in'", 'undefined'], 'GITHUB_TOKEN, GITEE_TOKEN'],
])('%s for tokens read as %j', async (expected, [github, gitee], told) => {
  const library = path.join(home, `${Math.random()}.mjs`)
  writeFileSync(library, `export const GITHUB_TOKEN = ${github}\nexport const GITEE_TOKEN = ${gitee}\n`)
  const lines: string[] = []
  expect(await checkTokens(library, line => lines.push(line))).toBe(expected)
  expect(lines.join()).toContain(told)
  // A token found in the library must not reach the output either.
  expect(lines.join()).not.toContain('built-in')
})

test('tells every missing file, not only the first', async () => {
  const lines: string[] = []
  const files = ['one', 'two'].map(label => ({ label, file: path.join(home, label), tip: `get ${label}` }))
  expect(await checkFiles(files, line => lines.push(line))).toBe(false)
  expect(lines.join()).toMatch(/get one[\s\S]*get two/)
})
