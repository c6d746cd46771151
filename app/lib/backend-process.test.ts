import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { json } from 'node:stream/consumers'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'

/**
 * Runs the real backend program, as our own and as an external one. Its requests to the maker's services show which
 * arguments it received.
 */

const data = mkdtempSync(path.join(os.tmpdir(), 'backend-process-'))
let heard: unknown
const service = createServer(async (request, response) => {
  heard = await json(request)
  response.end('{}')
})
let bridge: typeof import('./python-bridge.ts')
let shared: typeof import('./shared.ts')

beforeAll(async () => {
  await new Promise<void>(resolve => service.listen(0, '127.0.0.1', resolve))
  const address = `http://127.0.0.1:${(service.address() as AddressInfo).port}`
  vi.stubEnv('APPDATA', data)
  vi.stubEnv('QUOREL_LETTER_SERVICE', address)
  vi.stubEnv('QUOREL_ACCOUNT_SERVICE', address)
  bridge = await import('./python-bridge.ts')
  shared = await import('./shared.ts')
})
afterAll(() => {
  service.close()
  rmSync(data, { recursive: true })
})

const texts = { order_id: '--use_steam', character: '', platform: 'null', streamer_name: '--vts', mail: 'true' }
const paths = { streamer_id: 'C:\\A "B"\\', party_name: '@/no/file', wherebuy: '两\n行' }
const account = { mail: '--mail', password: '"\\', remember: false, nothing: null, tries: 1.5, list: ['--x', {}] }

test.each([
  ['our own', true],
  ['one from outside', false],
])('every value reaches %s as it was', async (_, isOwnBackend) => {
  shared.CONFIG.isOwnBackend = isOwnBackend
  await bridge.callPython('apply-douyin-auth', { vts: null, ...texts, ...paths })
  expect(heard).toEqual({ ...texts, ...paths })
  await bridge.callPython('verify-douyin-streamer-id', { streamer_id: 88, license_id: null, order_id: undefined })
  expect(heard).toEqual({ streamer_id: '88' })
  await bridge.callPython('account-login', bridge.withOptsJson(account))
  expect(heard).toEqual(account)
  const long = { ...account, note: '猫 "'.repeat(20_000) }
  await bridge.callPython('account-login', bridge.withOptsJson(long))
  expect(heard).toEqual(long)
})
