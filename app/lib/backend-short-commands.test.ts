import type { ChildProcess } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { makeSampleModels } from '../../simulators/models/index.ts'
import { type SimulatedVts, startSimulatedVts } from '../../simulators/vts/index.ts'

/** Runs short commands in the real backend program. */

const started: ChildProcess[] = []
vi.mock('node:child_process', async original => {
  const module = await original<typeof import('node:child_process')>()
  const spawn = (...given: Parameters<typeof module.spawn>) => {
    const child = module.spawn(...given)
    started.push(child)
    return child
  }
  return { ...module, spawn }
})

const data = mkdtempSync(path.join(os.tmpdir(), 'short-commands-'))
let vts: SimulatedVts
let bridge: typeof import('./python-bridge.ts')
let short: typeof import('./backend-short-commands.ts')

beforeAll(async () => {
  vi.stubEnv('APPDATA', data)
  bridge = await import('./python-bridge.ts')
  short = await import('./backend-short-commands.ts')
  vts = await startSimulatedVts({ running: false })
  await makeSampleModels(vts.folder)
})

beforeEach(async () => {
  await short.endResidentBackend()
  started.length = 0
})

afterAll(async () => {
  await short.endResidentBackend()
  await vts.stop()
  rmSync(data, { recursive: true })
})

const place = () => ({ vts: vts.folder, mount: 'O' })
const scan = () => bridge.callPython('scan-catalog', place())
const models = { success: true, data: expect.objectContaining({ length: 12 }) }

test('short commands share one process, each with its own answer, and others have their own', async () => {
  const commands = [
    () => bridge.callPython('check-vts', { vts: vts.folder }),
    scan,
    () => bridge.callPython('check-slow-mode'),
  ]
  const answers = [{ success: true, vts_running: false }, models, { success: true, enabled: false, active_models: [] }]
  for (const [index, run] of commands.entries()) expect(await run()).toEqual(answers[index])
  expect(started).toHaveLength(1)
  expect(await Promise.all(commands.map(run => run()))).toEqual(answers)
  started.length = 0
  await bridge.callPython('cleanup-temp')
  expect(started).toHaveLength(1)
})

test('a command is answered even if its process is killed while it runs', async () => {
  await scan()
  const [lasting] = started
  const answer = scan()
  setTimeout(() => lasting?.kill('SIGKILL'), 2)
  expect(await answer).toEqual(models)
  expect(await scan()).toEqual(models)
})

test('a waiting command does not delay others, and is ended at its timeout', async () => {
  await scan()
  await vts.configure({ startTime: 60_000 })
  const waiting = bridge.invokePythonSafe('ensure-vts-ready', place(), { timeoutMs: 5000 })
  expect(await scan()).toEqual(models)
  expect(started[0]?.killed).toBe(false)
  expect(await waiting).toMatchObject({ success: false, error: expect.stringContaining('5000ms') })
  expect(started[0]?.killed).toBe(true)
})

test('what the streamer enters never appears in the command line of a process', async () => {
  const args = bridge.withOptsJson({ mail: 'SECRET', password: 'SECRET' })
  expect(await bridge.callPython('account-login', args)).toMatchObject({ code: 'SERVICE_NOT_SET' })
  await bridge.callPython('load-model', { ...place(), product: 'SECRET' })
  await bridge.callPython('reset-model', { ...place(), model: 'SECRET' })
  expect(started).toHaveLength(3)
  expect(started.flatMap(({ spawnargs }) => spawnargs).join(' ')).not.toContain('SECRET')
})
