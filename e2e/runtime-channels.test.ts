import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { type Launcher, type LauncherOptions, startLauncher } from './launcher.ts'
import { BackendScript } from './script.ts'
import type { DialogAnswers } from './scripted-dialogs.ts'

/** The page's requests about VTube Studio and the runtime, as the backend program and the user meet them. */

let script: BackendScript
let launcher: Launcher | undefined
let vtsRoot: string

beforeEach(() => {
  script = new BackendScript()
  vtsRoot = script.makeVts('VTube Studio')
})

afterEach(async () => {
  await launcher?.close()
  launcher = undefined
  script.remove()
})

async function open(edition: LauncherOptions['edition'] = 'global', dialogs: DialogAnswers = {}): Promise<void> {
  const userData = path.join(script.folder, 'user')
  const env = script.answerDialogs(dialogs)
  launcher = await startLauncher({ edition, userData, vtsRoot, backend: script.program, env })
}

/** Asks as the page does. */
async function ask(operation: string, ...args: unknown[]): Promise<unknown> {
  return launcher?.evaluate(`launcher.${operation}(...${JSON.stringify(args)})`)
}

/** Arguments of each start of a command. */
function started(command: string): (readonly string[])[] {
  return script.starts.filter(start => start.command === command && start.event === 'start').map(({ items }) => items)
}

test('every request reaches the backend as one command, in the order and form that it reads', async () => {
  const settings = { vtsPath: vtsRoot, virtualDrive: 'x:', plainTextureFiles: false }
  mkdirSync(path.join(script.folder, 'user'))
  const file = path.join(script.folder, 'user', 'shared-renderer-state.json')
  writeFileSync(file, JSON.stringify({ vessarine_config: settings }))
  await open()
  const place = ['--vts', vtsRoot, '--mount', 'X']
  const global = '--global_edition'
  const textures = '--disable_plain_textures'
  const requests: [string, unknown[], string, string[]][] = [
    ['checkVtsRunning', [], 'check-vts', []],
    ['checkSlowModeStatus', [], 'check-slow-mode', []],
    ['scanModelCatalog', [vtsRoot, true], 'scan-catalog', [...place, global]],
    ['encryptedRuntimeStatus', [vtsRoot], 'encrypted-runtime-status', place],
    ['repairCorruptedModel', ['宵.dat', vtsRoot, false], 'repair-model', [...place, '--dat', '宵.dat']],
    ['ensureVtsReady', [vtsRoot, true, true], 'ensure-vts-ready', [...place, '--use_steam', global]],
    [
      'prepareEncryptedRuntime',
      [vtsRoot, true, true, true],
      'prepare-encrypted-runtime',
      [...place, global, '--use_steam', '--use_slow_mode', textures],
    ],
    ['launchAllModels', [vtsRoot, false, false, false], 'launch-all', [...place, textures]],
    ['loadModelViaApi', ['Mochi', vtsRoot, true], 'load-model', [...place, '--product', 'Mochi', global]],
    ['launchModel', ['a.dat', vtsRoot, true], 'launch', [...place, '--dat', 'a.dat', global, textures]],
    ['stopModel', [vtsRoot, true], 'stop', [...place, global]],
    ['resetAll', [vtsRoot, true, true], 'reset', [...place, '--clean_vtube_hotkeys', global]],
    ['restorePreviousModels', [vtsRoot, false], 'restore-previous', place],
    ['resetModel', ['Mochi', vtsRoot, true], 'reset-model', [...place, '--model', 'Mochi', global]],
  ]
  for (const [operation, args, command, items] of requests) {
    const before = started(command).length
    await ask(operation, ...args)
    expect(started(command).slice(before), operation).toEqual([items])
  }
})

test('a catalogue that cannot be read is an empty list, and the log says why', async () => {
  script.answer({
    'scan-catalog': { lines: [{ success: false, error: 'folder is locked', data: [{ name: 'half' }] }] },
  })
  await open()
  expect(await ask('scanModelCatalog', vtsRoot, true)).toEqual([])
  expect(await launcher?.log()).toContain('[ERROR] [scan-catalog] folder is locked')
})

describe('commands that share VTube Studio', () => {
  test('two stops of the page run one after the other, and a launch waits for both', async () => {
    script.answer({ stop: { delayMs: 200 } })
    await open()
    await Promise.all([ask('stopModel', vtsRoot), ask('stopModel', vtsRoot), ask('launchModel', 'a.dat')])
    const events = script.starts.filter(({ command }) => ['stop', 'launch'].includes(command))
    expect(events.map(({ command, event }) => `${command} ${event}`)).toEqual([
      'stop start',
      'stop end',
      'stop start',
      'stop end',
      'launch start',
      'launch end',
    ])
  })

  test('everybody who starts all models meanwhile shares one start', async () => {
    script.answer({ 'launch-all': { delayMs: 200, lines: [{ success: true, slow_mode: false }] } })
    await open()
    const answers = await Promise.all([ask('launchAllModels', vtsRoot, true), ask('launchAllModels', '/other', false)])
    expect(answers).toEqual([{ success: true, slow_mode: false }, answers[0]])
    expect(started('launch-all')).toHaveLength(1)
  })

  test('the quit joins the stop that the page has asked for', async () => {
    script.answer({ stop: { delayMs: 700, lines: [{ success: true, runtimeWasActive: false }] } })
    await open()
    await ask('setStopModelOnLauncherExit', true)
    const asked = ask('stopModel', vtsRoot, true).catch(() => {})
    await expect.poll(() => started('stop')).toHaveLength(1)
    expect(await launcher?.close()).toBe(0)
    await asked
    const stops = script.starts.filter(({ command }) => command === 'stop')
    expect(stops.map(({ event }) => event)).toEqual(['start', 'end'])
  })
})

describe('models of the previous launcher', () => {
  const names = ['宵', 'Inky', 'Nimbus', 'Mochi']
  const found = { lines: [{ success: false, code: 'OLD_MODELS_DETECTED', old_models: names }] }

  test('are cleaned away when the user agrees, and the user is asked once', async () => {
    script.answer({ 'launch-all': found })
    await open('cn', { 检测到旧版本模型配置: '是' })
    expect(await ask('launchAllModels', vtsRoot, false)).toMatchObject({ code: 'OLD_MODELS_DETECTED' })
    const place = ['--vts', vtsRoot, '--mount', 'O']
    expect(started('launch-all')).toEqual([place, [...place, '--confirm_cleanup']])
    expect(script.dialogs).toEqual([
      expect.objectContaining({
        text: expect.stringContaining('检测到以下 V1 启动器模型配置：\n宵, Inky, Nimbus 等4个模型\n\n'),
      }),
    ])
  })

  test('stay when the user closes the question', async () => {
    script.answer({ 'prepare-encrypted-runtime': found })
    await open()
    const answer = await ask('prepareEncryptedRuntime', vtsRoot, true, false, true)
    expect(answer).toEqual({ success: false, cancelled: true, error: 'User cancelled' })
    expect(started('prepare-encrypted-runtime')).toHaveLength(1)
    expect(script.dialogs).toEqual([
      expect.objectContaining({
        text: expect.stringContaining('\n宵, Inky, Nimbus and 1 more\n\n'),
        buttons: ['Yes', 'No'],
      }),
    ])
  })
})

describe('the folder of VTube Studio', () => {
  /** Another VTube Studio may run on this machine, so either question can come first. */
  const byHand = { 'VTS Path Invalid': 'Select Manually', 'VTS Not Found': 'Select VTS Directory' }
  const choice = 'Select VTube Studio Installation Directory'

  test('a good one stays, without a question', async () => {
    await open()
    expect(await ask('validateAndFixVtsPath', vtsRoot, true)).toEqual({ valid: true, path: vtsRoot })
    expect(script.dialogs).toEqual([])
  })

  test('the folder above the right one will do, and is remembered', async () => {
    const chosen = script.makeVts('steamapps', 'common', 'VTube Studio')
    await open('global', { ...byHand, [choice]: path.dirname(chosen) })
    expect(await ask('validateAndFixVtsPath', '', true)).toEqual({ valid: true, path: chosen, fixed: true })
    expect(script.dialogs[0]?.text).toMatch(/^The current VTS path is invalid:\n\(not set\)\n\n/)
    expect(await ask('detectVts')).toMatchObject({ vts_root: chosen })
  })

  test('one that only the backend finds is kept', async () => {
    const found = { success: true, code: 'OK', message: '', data: { vts_root: vtsRoot } }
    script.answer({ detect: { lines: [found] } })
    vtsRoot = ''
    await open()
    await ask('detectVts')
    expect(await ask('detectVts')).toEqual({ success: true, vts_root: found.data.vts_root, method: 'command_line' })
  })

  test('three wrong ones end the search', async () => {
    const wrong = path.join(script.folder, 'user')
    await open('global', { ...byHand, [choice]: wrong, 'Invalid Directory': 'Select Again' })
    expect(await ask('validateAndFixVtsPath', '/gone', true)).toEqual({ valid: false, cancelled: true })
    expect(script.dialogs.slice(1).map(({ title }) => title)).toEqual([
      choice,
      'Invalid Directory',
      choice,
      'Invalid Directory',
      choice,
      'Invalid Directory',
    ])
  })

  test('a button takes what the user chose, or nothing', async () => {
    const chosen = path.join(script.folder, 'user')
    await open('cn', { '选择VTube Studio安装目录': [chosen] })
    expect(await ask('selectVtsDir', false)).toBe(chosen)
    expect(await ask('selectVtsDir', false)).toBeNull()
  })
})
