/*
 * Runs the backend as a process of its own, since the exact text on its standard output matters
 * here, not only the parsed values.
 */
import { execFileSync } from 'node:child_process'
import os from 'node:os'
import path from 'node:path'
import { expect, test } from 'vitest'

test('a result is one line of JSON in which the uninstaller finds its success', () => {
  const main = path.join(import.meta.dirname, 'main.ts')
  // Keeps the run away from the user's own APPDATA folder.
  const env = { ...process.env, APPDATA: path.join(os.tmpdir(), 'nobody') }
  const output = execFileSync(process.execPath, [main, 'check-slow-mode'], { encoding: 'utf8', env })
  expect(output).toMatch(/^\{.*"success": true.*\}\n$/)
  expect(JSON.parse(output)).toMatchObject({ success: true, active_models: [] })
})
