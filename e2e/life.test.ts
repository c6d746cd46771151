import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { findProcesses, listProcesses } from '../platform/processes.ts'
import { type Launcher, startLauncher, userOf } from './launcher.ts'
import { BackendScript } from './script.ts'
import type { ScriptedAnswer } from './scripted-backend.ts'

let script: BackendScript
let launchers: Launcher[]

beforeEach(() => {
  script = new BackendScript()
  launchers = []
})

afterEach(async () => {
  await Promise.all(launchers.map(launcher => launcher.close()))
  script.remove()
})

const vtsRoot = () => path.join(script.folder, 'VTube Studio')
const userData = () => path.join(script.folder, 'user')

async function open(settings: Record<string, unknown> = {}): Promise<Launcher> {
  mkdirSync(path.join(vtsRoot(), 'VTube Studio_Data'), { recursive: true })
  writeFileSync(path.join(vtsRoot(), 'VTube Studio.exe'), '')
  if (Object.keys(settings).length > 0) {
    mkdirSync(userData(), { recursive: true })
    writeFileSync(path.join(userData(), 'shared-renderer-state.json'), JSON.stringify({ vessarine_config: settings }))
  }
  const launcher = await startLauncher({
    userData: userData(),
    vtsRoot: vtsRoot(),
    backend: script.program,
    env: script.env,
  })
  launchers.push(launcher)
  return launcher
}

/** Processes whose command line names this test's folders. */
async function processesOfThisTest(): Promise<string[]> {
  const running = await listProcesses()
  return running.map(({ commandLine }) => commandLine.join(' ')).filter(line => line.includes(script.folder))
}

async function settle(check: () => Promise<unknown>, expected: unknown, milliseconds = 5000): Promise<void> {
  const deadline = Date.now() + milliseconds
  while (Date.now() < deadline && JSON.stringify(await check()) !== JSON.stringify(expected)) {
    await new Promise(resolve => setTimeout(resolve, 50))
  }
  expect(await check()).toEqual(expected)
}

describe('the window closes', () => {
  const status = (answer: object): ScriptedAnswer => ({ lines: [{ success: true, ...answer }] })
  const stopped = status({ runtimeWasActive: true, cacheCommitted: true, vfsUnmounted: true })

  test.each<[string, Record<string, unknown>, ScriptedAnswer, string[]]>([
    ['a guarded runtime stays', {}, status({ watchdog_active: true }), ['runtime-mount-status']],
    ['a released runtime stays', {}, status({ runtime_released: true }), ['runtime-mount-status']],
    [
      'a released runtime that left traces is stopped',
      {},
      status({ runtime_released: true, launcher_runtime_evidence: true }),
      ['runtime-mount-status', 'stop'],
    ],
    ['no status: it is stopped', {}, { lines: [], errors: 'broken', exitCode: 1 }, ['runtime-mount-status', 'stop']],
    ['a hanging status: it is stopped after 8 s', {}, { hangs: true }, ['runtime-mount-status', 'stop']],
    ['the user wants it stopped', { stopModelOnLauncherExit: true }, status({ watchdog_active: true }), ['stop']],
  ])('%s', async (_, settings, mountStatus, commands) => {
    const launcher = await open(settings)
    await launcher.evaluate('launcher.getAppVersion()')
    script.answer({ 'runtime-mount-status': mountStatus, stop: stopped })
    const before = script.commands.length
    expect(await launcher.close()).toBe(0)
    const after = script.commands.slice(before)
    expect(after.filter(command => ['runtime-mount-status', 'stop'].includes(command))).toEqual(commands)
    const stop = script.starts.find(start => start.command === 'stop')
    if (stop) expect(stop.items).toEqual(['--vts', vtsRoot(), '--skip_vts', '--mount', 'O'])
    await settle(processesOfThisTest, [])
  })
})

test('a second start shows the first window and ends at once', async () => {
  const first = await open()
  const before = await findProcesses(path.join(import.meta.dirname, '..', 'app', 'main.ts'))
  const started = Date.now()
  await expect(open()).rejects.toThrow('ended with code 0')
  expect(Date.now() - started).toBeLessThan(3000)
  const after = await findProcesses(path.join(import.meta.dirname, '..', 'app', 'main.ts'))
  expect(after.filter(({ pid }) => pid === userOf(first).processId)).toHaveLength(1)
  expect(before.some(({ pid }) => pid === userOf(first).processId)).toBe(true)
  expect(await first.evaluate('1 + 1')).toBe(2)
})

test('settings survive a killed main process, and nothing of it goes on', async () => {
  const launcher = await open()
  await launcher.evaluate('configService.setVirtualDrive("X")')
  process.kill(userOf(launcher).processId, 'SIGKILL')
  launchers = []
  await settle(processesOfThisTest, [])
  const again = await open()
  expect(await again.evaluate('configService.getVirtualDrive()')).toBe('X')
})

test('a killed browser counts as a closed window', async () => {
  const launcher = await open()
  const browser = (await listProcesses()).find(({ commandLine }) =>
    commandLine.some(item => item.startsWith('--user-data-dir=') && item.includes(userData())),
  )
  process.kill(browser?.pid ?? 0, 'SIGKILL')
  expect(await launcher.close()).toBe(0)
  expect(script.commands).toContain('runtime-mount-status')
  await settle(processesOfThisTest, [])
})

test('a big answer crosses the bridge whole, and only the page reaches the bridge', async () => {
  const launcher = await open()
  const entry = { path: '/模型', name: '宵'.repeat(50) }
  const data = Array.from({ length: 20_000 }, (_, index) => ({ ...entry, id: String(index) }))
  script.answer({ 'scan-catalog': { lines: [{ success: true, data }] } })
  const [length, last] = (await launcher.evaluate(
    'launcher.scanModelCatalog("", true).then(list => [JSON.stringify(list).length, list.at(-1)])',
  )) as [number, unknown]
  expect(length).toBe(JSON.stringify(data).length)
  expect(last).toEqual(data.at(-1))
  const reach = await launcher.evaluate(`new Promise(resolve => {
    const frame = document.createElement('iframe')
    frame.srcdoc = '<p>foreign</p>'
    frame.onload = () => resolve(typeof frame.contentWindow.launcher)
    document.body.append(frame)
  })`)
  expect(reach).toBe('undefined')
})
