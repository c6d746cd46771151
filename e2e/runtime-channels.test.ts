/*
 * Starts the launcher with a scripted backend that records its commands and gives prepared
 * answers, then calls the launcher's operations from the page and compares the commands and
 * dialogs that follow. A request goes through ask, and during cuts out what was recorded
 * meanwhile. Each edition has one launcher for all its tests, so settings, remembered folders and
 * the order of the tests matter: the last test of the global edition closes the launcher and must
 * stay last. Prepared answers are set before the request that needs them.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { type Launcher, type LauncherOptions, startLauncher } from './launcher.ts'
import { eventually } from './panel.ts'
import { BackendScript } from './script.ts'

/** The page's requests for VTube Studio and the runtime: the backend's commands and the questions to the user. */

let script: BackendScript
let launcher: Launcher
let vtsRoot: string

/** Starts one launcher for all tests of an edition. The first start is slow on a busy computer. */
function useLauncher(edition: LauncherOptions['edition'], knownVts: () => string): void {
  // The known folder is passed as a function because vtsRoot gets its value only inside this hook,
  // after the describe block has already been read.
  beforeAll(async () => {
    script = new BackendScript()
    vtsRoot = script.makeVts('VTube Studio')
    const userData = path.join(script.folder, 'user')
    mkdirSync(userData)
    // These settings have to be on disk before the launcher starts. They come back in the expected
    // commands: the drive x: as --mount X, and the plain textures that are turned off as
    // --disable_plain_textures.
    const settings = { vtsPath: vtsRoot, virtualDrive: 'x:', plainTextureFiles: false }
    writeFileSync(path.join(userData, 'shared-renderer-state.json'), JSON.stringify({ vessarine_config: settings }))
    const env = script.answerDialogs({})
    launcher = await startLauncher({ edition, userData, vtsRoot: knownVts(), backend: script.program, env })
  })
  afterAll(async () => {
    await launcher.close()
    script.remove()
  })
}

/** Sends a request as the page does. */
async function ask(operation: string, ...args: unknown[]): Promise<unknown> {
  // The arguments travel as a JSON array that the page spreads, so launchModel with a.dat becomes
  // launcher.launchModel(...["a.dat"]). Only values that JSON can carry arrive unchanged;
  // undefined, for example, would become null.
  return launcher.evaluate(`launcher.${operation}(...${JSON.stringify(args)})`)
}

/** Returns the backend commands and dialogs that `work` has caused. */
async function during(work: () => Promise<unknown>) {
  // Remembers how long both records are, so that entries of earlier tests on the same launcher are
  // left out. The work has to await its requests, because whatever is recorded after it ends is
  // not included.
  const [starts, dialogs] = [script.starts.length, script.dialogs.length]
  const result = await work()
  const started = script.starts.slice(starts)
  return {
    result,
    dialogs: script.dialogs.slice(dialogs),
    /** Arguments of each start of a command. */
    started: (command: string) =>
      started.filter(start => start.command === command && start.event === 'start').map(({ items }) => items),
    /** Starts and ends of these commands, in their order. */
    events: (...commands: string[]) =>
      started.filter(({ command }) => commands.includes(command)).map(({ command, event }) => `${command} ${event}`),
  }
}

/**
 * A function, since the folder is not known before the hook has run. The lists below repeat this
 * order because the comparison is strict.
 */
const place = () => ['--vts', vtsRoot, '--mount', 'X']
/**
 * Four names are one more than the question spells out. The English text ends in "and 1 more",
 * while the Chinese one gives the total of 4.
 */
const found = {
  lines: [{ success: false, code: 'OLD_MODELS_DETECTED', old_models: ['宵', 'Inky', 'Nimbus', 'Mochi'] }],
}

describe('the global edition', () => {
  useLauncher('global', () => vtsRoot)

  test('every request reaches the backend as one command, in the order and form that it reads', async () => {
    const global = '--global_edition'
    const textures = '--disable_plain_textures'
    // Each row holds the page's operation, its arguments, the backend command and the exact
    // arguments expected. A switch set to false leaves its flag out: restorePreviousModels with
    // false ends after the mount, while stopModel with true adds the edition's flag.
    const requests: [string, unknown[], string, string[]][] = [
      ['checkVtsRunning', [], 'check-vts', []],
      ['checkSlowModeStatus', [], 'check-slow-mode', []],
      ['scanModelCatalog', [vtsRoot, true], 'scan-catalog', [...place(), global]],
      ['encryptedRuntimeStatus', [vtsRoot], 'encrypted-runtime-status', place()],
      ['repairCorruptedModel', ['宵.dat', vtsRoot, false], 'repair-model', [...place(), '--dat', '宵.dat']],
      ['ensureVtsReady', [vtsRoot, true, true], 'ensure-vts-ready', [...place(), '--use_steam', global]],
      [
        'prepareEncryptedRuntime',
        [vtsRoot, true, true, true],
        'prepare-encrypted-runtime',
        [...place(), global, '--use_steam', '--use_slow_mode', textures],
      ],
      ['launchAllModels', [vtsRoot, false, false, false], 'launch-all', [...place(), textures]],
      ['loadModelViaApi', ['Mochi', vtsRoot, true], 'load-model', [...place(), '--product', 'Mochi', global]],
      ['launchModel', ['a.dat', vtsRoot, true], 'launch', [...place(), '--dat', 'a.dat', global, textures]],
      ['stopModel', [vtsRoot, true], 'stop', [...place(), global]],
      ['resetAll', [vtsRoot, true, true], 'reset', [...place(), '--clean_vtube_hotkeys', global]],
      ['restorePreviousModels', [vtsRoot, false], 'restore-previous', place()],
      ['resetModel', ['Mochi', vtsRoot, true], 'reset-model', [...place(), '--model', 'Mochi', global]],
    ]
    // The requests run one at a time, so that each recorded start belongs to its row. The
    // comparison with a list of one entry also fails if a command is started twice.
    for (const [operation, args, command, items] of requests) {
      const { started } = await during(() => ask(operation, ...args))
      expect(started(command), operation).toEqual([items])
    }
  })

  test('a catalogue that cannot be read is no empty list, and the log says why', async () => {
    // The answer reports a failure and still carries part of a list. The page must get the error
    // and not the half list, which would look like a complete catalogue.
    script.answer({
      'scan-catalog': { lines: [{ success: false, error: 'folder is locked', data: [{ name: 'half' }] }] },
    })
    await expect(ask('scanModelCatalog', vtsRoot, true)).rejects.toThrow('folder is locked')
    expect(await launcher.log()).toContain('[ERROR] [scan-catalog] folder is locked')
  })

  test('two stops of the page run one after the other, and a launch waits for both', async () => {
    // The delay gives the three simultaneous requests time to overlap. If they did, two starts
    // would stand next to each other in the events.
    script.answer({ stop: { delayMs: 200 } })
    const { events } = await during(() =>
      Promise.all([ask('stopModel', vtsRoot), ask('stopModel', vtsRoot), ask('launchModel', 'a.dat')]),
    )
    const stop = ['stop start', 'stop end']
    expect(events('stop', 'launch')).toEqual([...stop, ...stop, 'launch start', 'launch end'])
  })

  test('several simultaneous requests to start all models share one start', async () => {
    script.answer({ 'launch-all': { delayMs: 200, lines: [{ success: true, slow_mode: false }] } })
    // The second request names another folder and another option, but joins the start that is
    // already running and gets its result.
    const { result, started } = await during(() =>
      Promise.all([ask('launchAllModels', vtsRoot, true), ask('launchAllModels', '/other', false)]),
    )
    expect(result).toEqual(Array(2).fill({ success: true, slow_mode: false }))
    expect(started('launch-all')).toHaveLength(1)
  })

  test('models of the previous launcher stay when the user closes the question', async () => {
    script.answer({ 'prepare-encrypted-runtime': found })
    // No answer is prepared for this question, which counts as closing it. A single start then
    // proves that the backend was not told to clean up.
    const { result, started, dialogs } = await during(() => ask('prepareEncryptedRuntime', vtsRoot, true, false, true))
    expect(result).toEqual({ success: false, cancelled: true, error: 'User cancelled' })
    expect(started('prepare-encrypted-runtime')).toHaveLength(1)
    expect(dialogs).toEqual([
      expect.objectContaining({
        text: expect.stringContaining('\n宵, Inky, Nimbus and 1 more\n\n'),
        buttons: ['Yes', 'No'],
      }),
    ])
  })

  describe('the folder of VTube Studio', () => {
    /** Another VTube Studio may run on this computer, so either question can come first. */
    const byHand = { 'VTS Path Invalid': 'Select Manually', 'VTS Not Found': 'Select VTS Directory' }
    const choice = 'Select VTube Studio Installation Directory'

    test('stays without a question when it is right', async () => {
      const { result, dialogs } = await during(() => ask('validateAndFixVtsPath', vtsRoot, true))
      expect([result, dialogs]).toEqual([{ valid: true, path: vtsRoot }, []])
    })

    test('is no longer asked for after three wrong choices', async () => {
      const wrong = path.join(script.folder, 'user')
      // The user's folder exists but holds no VTube Studio. Each round shows the folder dialog and
      // then the complaint, so three rounds give six titles.
      script.answerDialogs({ ...byHand, [choice]: wrong, 'Invalid Directory': 'Select Again' })
      const { result, dialogs } = await during(() => ask('validateAndFixVtsPath', '/gone', true))
      expect(result).toEqual({ valid: false, cancelled: true })
      const tries = Array(3).fill([choice, 'Invalid Directory']).flat()
      // The first dialog is left out because its title depends on the computer, as either of the
      // two questions may open the sequence.
      expect(dialogs.slice(1).map(({ title }) => title)).toEqual(tries)
    })

    test('may also be chosen by the folder above it', async () => {
      const chosen = script.makeVts('steamapps', 'common', 'VTube Studio')
      // Chooses the parent, common, while the result must name the folder of VTube Studio inside
      // it. The last check asks again to see that the corrected folder has been kept.
      script.answerDialogs({ ...byHand, [choice]: path.dirname(chosen) })
      const { result, dialogs } = await during(() => ask('validateAndFixVtsPath', '', true))
      expect(result).toEqual({ valid: true, path: chosen, fixed: true })
      expect(dialogs[0]?.text).toMatch(/^The current VTS path is invalid:\n\(not set\)\n\n/)
      expect(await ask('detectVts')).toMatchObject({ vts_root: chosen })
    })
  })

  test('quitting the launcher waits for the stop that the page has requested', async () => {
    // The stop takes 5 s, long enough for the launcher to be closed while it is still running.
    script.answer({ stop: { delayMs: 5000, lines: [{ success: true, runtimeWasActive: false }] } })
    // With this setting the launcher also wants a stop on leaving. The single pair of events at
    // the end shows that the page's stop serves for both.
    await ask('setStopModelOnLauncherExit', true)
    const { events } = await during(async () => {
      const before = script.commands.length
      // The page disappears with the launcher, so this request may be rejected. Catching that
      // keeps it from failing the test, which judges by the exit code and the events.
      const asked = ask('stopModel', vtsRoot, true).catch(() => {})
      // Waits until the backend has really received the stop, looking only at commands recorded
      // after the count was taken. Closing earlier would test a stop that had not begun.
      await eventually(() => script.commands.slice(before)).toContain('stop')
      expect(await launcher.close()).toBe(0)
      await asked
    })
    expect(events('stop')).toEqual(['stop start', 'stop end'])
  })
})

describe('the Chinese edition, which does not know VTube Studio yet', () => {
  useLauncher('cn', () => '')

  test('a folder of VTube Studio that only the backend finds is remembered', async () => {
    // The backend nests the folder under data, while the page gets vts_root at the top level of
    // the result.
    const detected = { success: true, code: 'OK', message: '', data: { vts_root: vtsRoot } }
    script.answer({ detect: { lines: [detected] } })
    await ask('detectVts')
    expect(await ask('detectVts')).toEqual({ success: true, vts_root: vtsRoot, method: 'command_line' })
  })

  test('models of the previous launcher are cleaned away when the user agrees, and the user is asked once', async () => {
    // The backend gives the same answer to every start, even after the cleanup was confirmed. The
    // second answer must therefore go back to the page as it is, since asking again would never
    // end.
    script.answer({ 'launch-all': found })
    script.answerDialogs({ 检测到旧版本模型配置: '是' })
    const { result, started, dialogs } = await during(() => ask('launchAllModels', vtsRoot, false))
    expect(result).toMatchObject({ code: 'OLD_MODELS_DETECTED' })
    const items = [...place(), '--disable_plain_textures']
    // The first start is repeated with the same arguments and the confirmation added at the end.
    expect(started('launch-all')).toEqual([items, [...items, '--confirm_cleanup']])
    expect(dialogs).toEqual([
      expect.objectContaining({
        text: expect.stringContaining('检测到以下 V1 启动器模型配置：\n宵, Inky, Nimbus 等4个模型\n\n'),
      }),
    ])
  })

  test('the button for the folder of VTube Studio returns the user’s choice, or nothing', async () => {
    const chosen = path.join(script.folder, 'user')
    // The list holds one answer. Both clicks receive it, so they share one dialog, and the later
    // call finds no answer left and returns null.
    script.answerDialogs({ '选择VTube Studio安装目录': [chosen] })
    const twoClicks = [ask('selectVtsDir', false), ask('selectVtsDir', false)]
    expect(await Promise.all(twoClicks)).toEqual([chosen, chosen])
    expect(await ask('selectVtsDir', false)).toBeNull()
  })
})
