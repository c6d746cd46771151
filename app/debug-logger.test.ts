/*
 * Provokes three real failures and then reads the log file that they leave: a settings file that
 * can't be read, a rejected service request and a crashing child process. They share the logger in
 * `state`, so it has to be replaced before the first failure.
 */
import { spawn } from 'node:child_process'
import { mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { DebugLogger } from './debug-logger.ts'
import { VtsLiveBridgeClient } from './lib/live-bridge/client.ts'
import { RecordFile } from './lib/record-file.ts'
import { orRefusal } from './lib/service-answer.ts'
import { state } from './lib/shared.ts'

test('a failure on a user’s computer can be found in the log, without secrets', async () => {
  const folder = mkdtempSync(path.join(os.tmpdir(), 'debug-log-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  state.logger = new DebugLogger(folder)

  // A folder in the place of the file makes reading fail with EISDIR on any user's rights.
  const unreadable = path.join(folder, 'settings.json')
  mkdirSync(unreadable)
  new RecordFile(unreadable).replace('theme', 'dark')
  // The address must stay readable in the log while the token's value becomes `***`.
  const refused = new Error('GET https://shop.example/orders?access_token=SECRET failed')
  await orRefusal('shop-list', () => Promise.reject(refused), {})
  // Users read "the log says why" when a live action fails like this
  const bug = 'console.error("TypeError in an action"); process.exit(3)'
  // A real process, so that its error output has to travel through the client into the log.
  const spawnProcess = () => spawn(process.execPath, ['-e', bug])
  await new VtsLiveBridgeClient('control', { spawnProcess, maxRequestRetries: 0 }).request('call')

  const log = readFileSync(state.logger.getLogPath(), 'utf8')
  expect(log).toMatch(/^\[\S+Z\] \[ERROR\] \[SharedState\] .*EISDIR/m)
  expect(log).toMatch(
    /^\[\S+Z\] \[ERROR\] \[shop-list\] GET https:\/\/shop\.example\/orders\?access_token=\*\*\* failed$/m,
  )
  expect(log).toContain('TypeError in an action')
})
