import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { BackendScript } from '../../../e2e/script.ts'
import { endProcess, identityOf, isRunning, type ProcessIdentity } from '../../../platform/processes.ts'
import type { ExclusiveCommand } from '../../bridge/events.ts'

const script = new BackendScript()
const told: (ExclusiveCommand | null)[] = []
let bridge: typeof import('../python-bridge.ts')
let commands: typeof import('./exclusive-commands.ts')

beforeAll(async () => {
  vi.stubEnv('LAUNCHER_BACKEND', script.program)
  vi.stubEnv('SCRIPT_FOLDER', script.folder)
  bridge = await import('../python-bridge.ts')
  commands = await import('./exclusive-commands.ts')
  const { state } = await import('../shared.ts')
  const post = (text: string) => {
    const { event, data } = JSON.parse(text)
    if (event === 'exclusive-command') told.push(data)
  }
  state.mainWindow = { destroyed: false, post } as unknown as typeof state.mainWindow
})
beforeEach(() => told.splice(0))
afterAll(() => script.remove())

function processOf(command: string): Promise<ProcessIdentity | null> {
  const start = script.starts.findLast(candidate => candidate.command === command)
  return start ? identityOf(start.pid) : Promise.resolve(null)
}

test('the user learns which command hangs, and the next one runs once they have ended it', async () => {
  const { VtsLiveBridgeClient } = await import('./client.ts')
  const client = new VtsLiveBridgeClient('test')
  script.answer({ 'launch-all': { hangs: true } })
  const launch = client.runExclusiveOneShot(() => bridge.callPython('launch-all'))
  const stop = client.runExclusiveOneShot(() => bridge.callPython('stop'))
  await expect.poll(() => processOf('launch-all')).not.toBeNull()
  const [hanging] = told
  expect(hanging).toMatchObject({ name: 'launch-all' })

  expect(commands.endExclusiveCommand(hanging?.id ?? 0)).toEqual({ success: true })
  expect(await launch).toMatchObject({ success: false, cancelled: true })
  expect(await processOf('launch-all')).toBeNull()
  expect(await stop).toEqual({ success: true })
  expect(told).toMatchObject([hanging, null, { name: 'stop' }, null])
  expect(commands.endExclusiveCommand(hanging?.id ?? 0)).toMatchObject({ success: false })
})

test('a stop that the user no longer waits for keeps running: it must save their changes', async () => {
  script.answer({ stop: { hangs: true } })
  const stop = commands.runExclusively(() => bridge.callPython('stop'))
  const saving = await vi.waitFor(async () => (await processOf('stop')) ?? expect.unreachable(), 15_000)
  commands.endExclusiveCommand(told[0]?.id ?? 0)
  expect(await stop).toMatchObject({ cancelled: true })
  expect(await isRunning(saving)).toBe(true)
  await endProcess(saving)
})

test('the user does not hear of commands that block no others', async () => {
  expect(await bridge.callPython('check-vts')).toEqual({ success: true })
  expect(told).toEqual([])
})
