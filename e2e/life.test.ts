/*
 * Starts the launcher against a scripted backend, ends it or one of its processes in different
 * ways, and checks the exit code, the recorded backend commands and the processes that are left.
 * Each test has its own script folder, which also holds the user data; processes are recognized by
 * that folder in their command line. `open` starts a launcher and notes it for `afterEach`, which
 * closes whatever a test has left open. Calling `open` twice in a test uses the same user data, so
 * the second start meets the settings, and perhaps the running launcher, of the first.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { acquireInstanceLock } from '../platform/shell/instance-lock.ts'
import { type Launcher, startLauncher, userOf } from './launcher.ts'
import { eventually } from './panel.ts'
import { listProcesses } from './processes.ts'
import { BackendScript } from './script.ts'
import type { ScriptedAnswer } from './scripted-backend.ts'

/** How the launcher starts and ends, also when its processes are killed. */

let script: BackendScript
let vtsRoot: string
let launchers: Launcher[]

beforeEach(() => {
  script = new BackendScript()
  vtsRoot = script.makeVts('VTube Studio')
  launchers = []
})

afterEach(async () => {
  // Many tests have closed or killed their launcher by now. A repeated `close` ignores that its
  // request fails and just returns the known exit code.
  await Promise.all(launchers.map(launcher => launcher.close()))
  script.remove()
})

/**
 * A function, since each test gets a new script and thus a new folder.
 */
const userData = () => path.join(script.folder, 'user')

async function open(settings: Record<string, unknown> = {}, env: Record<string, string> = {}): Promise<Launcher> {
  // Settings must be on disk before the start. Without any, the file is left alone, so a second
  // `open()` keeps what the first launcher has saved.
  if (Object.keys(settings).length > 0) {
    mkdirSync(userData(), { recursive: true })
    writeFileSync(path.join(userData(), 'shared-renderer-state.json'), JSON.stringify({ vessarine_config: settings }))
  }
  const launcher = await startLauncher({
    userData: userData(),
    vtsRoot,
    backend: script.program,
    env: { ...script.env, ...env },
  })
  // A start that is refused throws before this, so only launchers that came up are closed later.
  launchers.push(launcher)
  return launcher
}

/** Returns the starts and ends of a command. */
function events(command: string): string[] {
  return script.starts.filter(start => start.command === command).map(({ event }) => event)
}

/** Waits until no process of this test is left. */
async function expectNothingLeft(): Promise<void> {
  // The folder shows up in the command line of the launcher, its browser or a backend command, for
  // example within `--vts` or `--user-data-dir`.
  const commandsLeft = async () => {
    const lines = (await listProcesses()).map(({ commandLine }) => commandLine.join(' '))
    return lines.filter(line => line.includes(script.folder))
  }
  // Polls, because processes may need a moment to disappear after the launcher's exit.
  await eventually(commandsLeft).toEqual([])
}

describe('when the window closes', () => {
  const status = (answer: object): ScriptedAnswer => ({ lines: [{ success: true, ...answer }] })
  const stopped = status({ runtimeWasActive: true, cacheCommitted: true, vfsUnmounted: true })

  // The columns are the name, the settings, the answer to `runtime-mount-status` and the commands
  // expected on closing. The runtime stays only if a successful status says that it is guarded, or
  // released without traces. A denied, broken or hanging status leads to a stop, even if its data
  // says `watchdog_active`. If the user wants the stop, the status is not even asked.
  test.each<[string, Record<string, unknown>, ScriptedAnswer, string[]]>([
    ['a guarded runtime stays', {}, status({ watchdog_active: true }), ['runtime-mount-status']],
    ['a released runtime stays', {}, status({ runtime_released: true }), ['runtime-mount-status']],
    [
      'a released runtime that left traces is stopped',
      {},
      status({ runtime_released: true, launcher_runtime_evidence: true }),
      ['runtime-mount-status', 'stop'],
    ],
    [
      'a status that the envelope denies: it is stopped',
      {},
      { lines: [{ success: false, data: { watchdog_active: true } }] },
      ['runtime-mount-status', 'stop'],
    ],
    ['no status: it is stopped', {}, { lines: [], errors: 'broken', exitCode: 1 }, ['runtime-mount-status', 'stop']],
    ['a hanging status: it is stopped after 20 s', {}, { hangs: true }, ['runtime-mount-status', 'stop']],
    ['the user wants it stopped', { stopModelOnLauncherExit: true }, status({ watchdog_active: true }), ['stop']],
  ])('%s', async (_, settings, mountStatus, commands) => {
    const launcher = await open(settings)
    await launcher.evaluate('launcher.getAppVersion()')
    // Set only after the start, so that a broken or hanging status meets the closing alone.
    script.answer({ 'runtime-mount-status': mountStatus, stop: stopped })
    const before = script.commands.length
    expect(await launcher.close()).toBe(0)
    const after = script.commands.slice(before)
    // Other commands may run during the closing; only these two and their order matter here.
    expect(after.filter(command => ['runtime-mount-status', 'stop'].includes(command))).toEqual(commands)
    const stop = script.starts.find(start => start.command === 'stop')
    // Skipped where no stop ran; whether one had to run is already checked above.
    if (stop) expect(stop.items).toEqual(['--vts', vtsRoot, '--mount', 'O', '--skip_vts'])
    await expectNothingLeft()
  })

  test('commands that hang are ended', async () => {
    const launcher = await open()
    // The guarded status keeps the closing from running a stop, so that only the hanging commands
    // are left to deal with.
    script.answer({
      'scan-catalog': { hangs: true },
      'vts-live-bridge': { hangs: true },
      'runtime-mount-status': status({ watchdog_active: true }),
    })
    await launcher.evaluate('void launcher.scanModelCatalog("", true), launcher.cpGetHotkeys()')
    // The first pair is the scan at the start of the page. The third event is the scan that hangs,
    // which has to be running before the window closes.
    await eventually(() => events('scan-catalog')).toEqual(['start', 'end', 'start'])
    expect(await launcher.close()).toBe(0)
    await expectNothingLeft()
  })

  test('a running restart of VTube Studio is finished', async () => {
    const restart = { delayMs: 1000, lines: [{ success: true }] }
    script.answer({ 'cp-sync-model-config': restart, 'runtime-mount-status': status({ watchdog_active: true }) })
    const launcher = await open()
    // Not awaited, and its failure is ignored: the launcher may end before the page has its
    // answer.
    const asked = launcher.evaluate('launcher.cpSyncModelConfig({})').catch(() => {})
    await eventually(() => events('cp-sync-model-config')).toContain('start')
    expect(await launcher.close()).toBe(0)
    await asked
    // The `end` shows that the command got through its second of work although the window was
    // closed in the meantime.
    await eventually(() => events('cp-sync-model-config')).toEqual(['start', 'end'])
  })

  test('at the end of the desktop session, the models are stopped', async () => {
    script.answer({ stop: stopped })
    const launcher = await open()
    process.kill(userOf(launcher).processId, 'SIGTERM')
    // The signal has already begun the end, so this mainly waits for the exit code.
    expect(await launcher.close()).toBe(0)
    // Read without polling: the stop has to be over by the time the main process has ended.
    expect(events('stop')).toEqual(['start', 'end'])
  })
})

describe('when the page hangs', () => {
  /** Blocks the page with an endless loop. */
  const hang = (launcher: Launcher) => launcher.evaluate('void setTimeout(() => { for (;;) {} })')

  test.each<[string, (launcher: Launcher) => unknown]>([
    ['its user', () => {}],
    ['a desktop session that ends', launcher => process.kill(userOf(launcher).processId, 'SIGTERM')],
  ])('%s closes the window all the same', async (_, end) => {
    const launcher = await open()
    await hang(launcher)
    // Does nothing for the user's case, where `close` below is the whole request.
    end(launcher)
    expect(await launcher.close()).toBe(0)
  })

  test('the page comes back by itself with all that it had', async () => {
    const launcher = await open()
    await launcher.evaluate('void (window.mark = 1)')
    await hang(launcher)
    // A reloaded page would have lost the mark. The value 1 means that the loop was broken off and
    // the same page went on.
    expect(await launcher.evaluate('window.mark')).toBe(1)
  })

  test('a second start of the launcher brings the page back', async () => {
    const launcher = await open()
    await hang(launcher)
    // The second program finds the first one running and exits with code 0 before it is ready,
    // which `startLauncher` reports as an error.
    await expect(open()).rejects.toThrow('ended with code 0')
    // Evaluations can fail while the page is being brought back, so a failure counts as one more
    // try.
    await eventually(() => launcher.evaluate('1 + 1').catch(() => 'crashed')).toBe(2)
  })
})

describe('when a process is killed', () => {
  test('settings survive the main process, and nothing of it goes on', async () => {
    const earlier = { 'HKCU\\SOFTWARE\\Tavrin\\VTubeStudio': { VirtualDrive: 'R' } }
    mkdirSync(userData())
    writeFileSync(path.join(userData(), 'registry.json'), JSON.stringify(earlier))
    const launcher = await open()
    expect(await launcher.evaluate('configService.getVirtualDrive()')).toBe('R')
    await launcher.evaluate('configService.setVirtualDrive("X")')
    // SIGKILL leaves no time to save anything, so the new drive must have been stored by the time
    // `setVirtualDrive` was done.
    process.kill(userOf(launcher).processId, 'SIGKILL')
    // Also makes sure that the next start does not meet remains of this one.
    await expectNothingLeft()
    const again = await open()
    expect(await again.evaluate('configService.getVirtualDrive()')).toBe('X')
  })

  test('a stop saves the model cache to the end without the main process', async () => {
    script.answer({ stop: { delayMs: 500, lines: [{ type: 'progress', percent: 50 }, { success: true }] } })
    const launcher = await open()
    const asked = launcher.evaluate('launcher.stopModel("", true)').catch(() => {})
    // The kill must hit a stop that is already running; its delay of 500 ms leaves time for that.
    await eventually(() => events('stop')).toContain('start')
    process.kill(userOf(launcher).processId, 'SIGKILL')
    await asked
    // The `end` can only come from a backend command that outlives the main process.
    await eventually(() => events('stop')).toEqual(['start', 'end'])
    await expectNothingLeft()
  })

  test('a browser that is soon gone ends the launcher with a word, and leaves the model on stage whatever its user has set', async () => {
    script.answer({ 'runtime-mount-status': { lines: [{ success: true, watchdog_active: true }] } })
    // The setting asks for a stop on exit, yet none may run below, since it was not the user who
    // ended the launcher.
    const launcher = await open({ stopModelOnLauncherExit: true }, script.answerDialogs({}))
    const browser = (await listProcesses()).find(({ commandLine }) =>
      commandLine.some(item => item.startsWith('--user-data-dir=') && item.includes(userData())),
    )
    // If no browser was found, `NaN` makes `process.kill` throw, whereas 0 would signal the test's
    // own process group.
    process.kill(browser?.pid ?? Number.NaN, 'SIGKILL')
    expect(await launcher.close()).toBe(0)
    expect(script.commands).toContain('runtime-mount-status')
    expect(script.commands).not.toContain('stop')
    expect(script.dialogs).toEqual([expect.objectContaining({ text: expect.stringContaining('浏览器刚启动就退出了') })])
    await expectNothingLeft()
  })
})

test('a second start leaves the first one alone and ends at once', async () => {
  const first = await open()
  const started = Date.now()
  await expect(open()).rejects.toThrow('ended with code 0')
  expect(Date.now() - started).toBeLessThan(10_000)
  expect(await first.evaluate('1 + 1')).toBe(2)
})

test('a launcher that is started while it still ends comes back, and nothing that waited begins meanwhile', async () => {
  const launcher = await open()
  // The hanging `load-model` keeps `launch-all` waiting behind it, and the stop of 3 s leaves time
  // to ask for a new start while the launcher is ending.
  script.answer({ 'load-model': { hangs: true }, stop: { delayMs: 3000, lines: [{ success: true }] } })
  await launcher.evaluate(`void launcher.loadModelViaApi('Mochi', '', true), void launcher.launchAllModels('', true)`)
  await eventually(() => events('load-model')).toEqual(['start'])
  const closing = launcher.close()
  await eventually(() => events('stop')).toEqual(['start'])
  // Asks for the lock as a second start would. `null` means that the ending launcher still holds
  // it; the request is what makes it come back.
  expect(await acquireInstanceLock(userData(), () => {})).toBeNull()
  await closing
  // The waiting launch must be dropped, not begun once `load-model` is out of the way.
  expect(events('launch-all')).toEqual([])
  // `cleanup-temp` is the last command of a start
  const starts = () => script.commands.filter(command => command === 'cleanup-temp').length
  // One start is that of the first launcher, the other that of its successor.
  await eventually(starts).toBe(2)
  // The successor was not started by `open`, so `afterEach` does not know it. The test has to find
  // it by its command line and end it.
  const [successor] = (await listProcesses()).filter(({ commandLine }) => commandLine[2] === `--vts=${vtsRoot}`)
  process.kill(successor?.pid ?? Number.NaN, 'SIGTERM')
  await expectNothingLeft()
})

test('each start tells Windows where the program lies now that brings up the models after the sign-in', async () => {
  await open({ vtsPath: vtsRoot, runtimeAutostartEnabled: true })
  await eventually(() => events('runtime-register-autostart')).toEqual(['start', 'end'])
  const { items } = script.starts.find(({ command }) => command === 'runtime-register-autostart') ?? {}
  // `arrayContaining` ignores order and further items. If the command was not recorded, `items` is
  // undefined and the check fails.
  expect(items).toEqual(expect.arrayContaining(['--vts', vtsRoot, '--launcher_exe', process.execPath]))
})

test('a start that fails says why', async () => {
  const dialogs = script.answerDialogs({})
  // Code 1 tells a failed start from a second start that gives way, which ends with code 0.
  await expect(open({}, { ...dialogs, LAUNCHER_BROWSER: '/missing' })).rejects.toThrow('ended with code 1')
  expect(script.dialogs).toEqual([
    expect.objectContaining({
      title: '启动失败 / Startup Failed',
      text: expect.stringContaining(
        '\n发现的问题:\n- LAUNCHER_BROWSER names a program that does not exist: /missing\n',
      ),
    }),
  ])
})

test('a big answer crosses the bridge whole, and only the page reaches the bridge', async () => {
  const launcher = await open()
  const entry = { path: '/模型', name: '宵'.repeat(50) }
  // The names alone make 20,000 × 50 = 1,000,000 characters, or about 3 MB in UTF-8, where each 宵
  // takes three bytes.
  const data = Array.from({ length: 20_000 }, (_, index) => ({ ...entry, id: String(index) }))
  script.answer({ 'scan-catalog': { lines: [{ success: true, data }] } })
  // Only the length and the last entry come back to the test; the whole list has to cross just the
  // bridge between backend and page.
  const [length, last] = (await launcher.evaluate(
    'launcher.scanModelCatalog("", true).then(list => [JSON.stringify(list).length, list.at(-1)])',
  )) as [number, unknown]
  expect(length).toBe(JSON.stringify(data).length)
  expect(last).toEqual(data.at(-1))
  // A `srcdoc` frame has the origin of its page, so the page may look into it. `undefined`
  // therefore means that the frame has no bridge, not that the look was denied.
  const reach = await launcher.evaluate(`new Promise(resolve => {
    const frame = document.createElement('iframe')
    frame.srcdoc = '<p>foreign</p>'
    frame.onload = () => resolve(typeof frame.contentWindow.launcher)
    document.body.append(frame)
  })`)
  expect(reach).toBe('undefined')
})
