/*
 * Encrypts and reads texts with a temporary folder as `APPDATA`. Outside Windows, the second test
 * also looks at the key file that `protectText` creates on first use.
 */
import { mkdtempSync, readdirSync, rmSync, statSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { backendStateFolder } from './folders.ts'
import { protectText, readProtectedText } from './protected-text.ts'

const folder = mkdtempSync(path.join(os.tmpdir(), 'protected-'))
beforeAll(() => void vi.stubEnv('APPDATA', folder))
afterAll(() => rmSync(folder, { recursive: true }))

test('only this user of this computer reads what was protected', () => {
  const text = protectText('session 秘密')
  expect(Buffer.from(text, 'base64').toString('latin1')).not.toContain('session')
  expect(readProtectedText(text)).toBe('session 秘密')
  // Outside Windows the text ends with the authentication tag. When that is changed, `final`
  // throws and the result is null, not a garbled text.
  expect(readProtectedText(`${text.slice(0, -8)}AAAAAAA=`)).toBeNull()
  expect(readProtectedText('')).toBeNull()
})

test.skipIf(process.platform === 'win32')('the key is the user’s own, and another one opens nothing', () => {
  const text = protectText('session')
  expect(readdirSync(backendStateFolder())).toEqual(['protection.key'])
  const key = path.join(backendStateFolder(), 'protection.key')
  expect(statSync(key).mode & 0o077).toBe(0)
  // Reading now creates a new random key, which doesn't fit the old text.
  rmSync(key)
  expect(readProtectedText(text)).toBeNull()
})
