/*
 * Starts the launcher once against a scripted backend and compares the commands that this backend
 * records, and the message on the page, with what each situation calls for. A test sets the
 * answers with `script.answer`, remembers how long `script.starts` is, launches through the page's
 * `modelsPage` and looks only at what was added since. All tests share the launcher and the
 * script, so each sets its answers anew. The last test leaves a launch that hangs; a test placed
 * after it would find that launch still going on.
 */
import path from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { type Launcher, startLauncher, userOf, withoutGuide } from './launcher.ts'
import { BackendScript } from './script.ts'
import type { ScriptedAnswer } from './scripted-backend.ts'

/** Which backend commands a click on a model's card runs, in which order, and which message the user gets. */

const script = new BackendScript()
/**
 * Set before the models below, whose paths are built from it while the module loads.
 */
const vtsRoot = script.makeVts('VTube Studio')
let launcher: Launcher

const inky = modelFile('Inky', 'plain')
/**
 * The two names differ so that the cases can tell them apart: `load-model` is expected with 糯米兔
 * first and with Mochi only as a second try, while the messages say Mochi.
 */
const mochi = { ...modelFile('Mochi', 'encrypted'), product_name: '糯米兔' }

const closed = answer({ success: true, vts_running: false })
const broken = answer({ success: false, error: 'broken' })
const notListed = answer({ success: false, code: 'MODEL_NOT_AVAILABLE_IN_VTS', error: 'unknown model' })
/**
 * The base that tests spread first, so that a later entry for the same command replaces it.
 */
const working = {
  'scan-catalog': answer({ success: true, data: [mochi, inky] }),
  'check-vts': answer({ success: true, vts_running: true }),
  'encrypted-runtime-status': answer({ success: true, ready: false }),
}

beforeAll(async () => {
  // Has to come before the start, during which the page already scans for models.
  script.answer(working)
  launcher = await startLauncher({ vtsRoot, backend: script.program, env: script.env })
  await vi.waitUntil(() => launcher.evaluate(`modelsPage.models.length === 2`), slowly)
  // After the first launch, the control panel would cover the page and send requests of its own
  await launcher.evaluate(`configService.setAutoEnterControlPanelAfterLaunch(false)`)
  await launcher.evaluate(withoutGuide)
})

afterAll(async () => {
  // Closing still runs backend commands, so the script goes last. `launcher` is undefined if the
  // start failed.
  await launcher?.close()
  script.remove()
})

interface Case {
  readonly name: string
  readonly model: typeof inky
  /** The command that starts VTube Studio. Missing if it already runs. */
  readonly opens?: string
  readonly answers?: Readonly<Record<string, ScriptedAnswer>>
  /**
   * The exact sequence as `launchCommands` writes it, with the product behind `load-model`.
   */
  readonly commands: readonly string[]
  readonly told: string
}

// A `check-vts` that fails counts as running and leads to the same commands. If `load-model` finds
// neither name, the launch tries one restart: launch, two names, stop, launch, two names make
// seven commands before it gives up. The case that cannot be started has no `opens`, because its
// `launch-all` fails and `check-vts` has to say closed to the end.
test.each<Case>([
  {
    name: 'a plain model in a running VTube Studio',
    model: inky,
    commands: ['ensure-vts-ready', 'load-model Inky', 'prepare-encrypted-runtime'],
    told: 'Switched to model: Inky',
  },
  {
    name: 'a plain model in a closed VTube Studio',
    model: inky,
    opens: 'ensure-vts-ready',
    commands: ['prepare-encrypted-runtime', 'ensure-vts-ready', 'load-model Inky'],
    told: 'Switched to model: Inky',
  },
  {
    name: 'a plain model without VTube Studio',
    model: inky,
    answers: { 'ensure-vts-ready': broken },
    commands: ['ensure-vts-ready'],
    told: 'VTube Studio is not ready: broken',
  },
  {
    name: 'an encrypted model in a running VTube Studio',
    model: mochi,
    commands: ['ensure-vts-ready', 'load-model 糯米兔'],
    told: 'Switched to model: Mochi',
  },
  {
    name: 'an encrypted model in a VTube Studio that may run: nobody can say',
    model: mochi,
    answers: { 'check-vts': broken },
    commands: ['ensure-vts-ready', 'load-model 糯米兔'],
    told: 'Switched to model: Mochi',
  },
  {
    name: 'an encrypted model in a closed VTube Studio',
    model: mochi,
    opens: 'launch-all',
    commands: ['launch-all', 'load-model 糯米兔'],
    told: 'Model started and switched to Mochi',
  },
  {
    name: 'an encrypted model that VTube Studio does not take up',
    model: mochi,
    opens: 'launch-all',
    answers: { 'load-model': notListed },
    commands: [
      ...['launch-all', 'load-model 糯米兔', 'load-model Mochi'],
      ...['stop', 'launch-all', 'load-model 糯米兔', 'load-model Mochi'],
    ],
    told: 'VTS started, but model switching failed: unknown model',
  },
  {
    name: 'an encrypted model that cannot be started',
    model: mochi,
    answers: { 'check-vts': closed, 'launch-all': broken },
    commands: ['launch-all'],
    told: 'The launch failed: broken',
  },
])('a launch runs these commands for $name', async ({ model, opens, answers = {}, commands, told }) => {
  // Later spreads win: the case's answers replace the base, and `opens` replaces both. Without
  // `opens`, the last spread adds nothing.
  script.answer({
    ...working,
    ...answers,
    // Let VTube Studio start before the command has ended
    ...(opens && { 'check-vts': closed, [opens]: { delayMs: 1500 } }),
  })
  // The check at the end reads the first message on the page, which could otherwise be that of the
  // previous case.
  await launcher.evaluate(`document.querySelector('.toast-container')?.replaceChildren()`)
  const before = script.starts.length
  // Not awaited yet, since the answers have to change while the launch is under way.
  const launched = launcher.evaluate(`modelsPage.launchModel(${JSON.stringify(model.path)})`)
  if (opens) {
    // If `check-vts` said running before the opening command has begun, the launch could take the
    // path for a running VTube Studio. Polling every 10 ms notices the start well within the
    // command's delay of 1500 ms.
    await vi.waitUntil(() => script.starts.slice(before).some(({ command }) => command === opens), slowly)
    script.answer({ ...working, ...answers })
  }
  await launched
  expect(launchCommands(before)).toEqual(commands)
  expect(await launcher.evaluate(`document.querySelector('.toast').textContent`)).toContain(told)
})

test('a second click on another card starts nothing and gets the same end', async () => {
  script.answer(working)
  const before = script.starts.length
  // Both calls are made in one expression, so the second comes while the first is still pending.
  const both = (await launcher.evaluate(
    `Promise.all(${JSON.stringify([inky.path, mochi.path])}.map(path => modelsPage.launchModel(path)))`,
  )) as unknown[]
  expect(launchCommands(before).filter(command => command.startsWith('load-model'))).toEqual(['load-model Inky'])
  expect(both[1]).toEqual(both[0])
})

test('the user can leave the progress of a launch; its card brings it back, every other one names it', async () => {
  const line = { type: 'progress', scope: 'vfs', message: '创建符号链接...', percent: 42 }
  // The hanging command keeps the launch open for the whole test. Meanwhile, `check-slow-mode`
  // supplies a progress line to show, followed by an empty result.
  script.answer({ ...working, 'ensure-vts-ready': { hangs: true }, 'check-slow-mode': { lines: [line, {}] } })
  const card = (model: typeof inky) => `.model-card[data-path=${JSON.stringify(model.path)}]`
  // Gives the focus a known place, to which it has to return when Escape closes the box.
  await launcher.evaluate(`document.querySelector('.btn-launch').focus()`)
  // `void` lets the evaluation return at once; waiting for this launch would block the test.
  await launcher.evaluate(`void modelsPage.launchModel(${JSON.stringify(inky.path)})`)
  await boxShows(`${await textOf('progress.checkingVtsApi')} 10%`)
  await launcher.evaluate(`apiService.checkSlowModeStatus()`)
  await boxShows(`${await textOf('progress.creatingSymlinks')} 42%`)
  await userOf(launcher).press('Escape')
  await boxShows('')
  expect(await launcher.evaluate(`document.activeElement.matches('.btn-launch')`)).toBe(true)
  expect(await launcher.evaluate(`document.querySelector('.badge-launching').textContent`)).toBe('Launching…')

  await launcher.evaluate(`document.querySelector('.toast-container')?.replaceChildren()`)
  // Launch and reset on the other card are each refused with one message, hence the two equal
  // texts below.
  for (const button of ['.btn-launch', '.btn-reset']) await userOf(launcher).clickOn(`${card(mochi)} ${button}`)
  await boxShows('')
  const told = `[...document.querySelectorAll('.toast')].map(toast => toast.textContent)`
  expect(await launcher.evaluate(told)).toEqual(Array(2).fill('Inky is still loading. One moment, please.'))
  await userOf(launcher).clickOn(`${card(inky)} .btn-launch`)
  // The 42% was reported before the box was closed, so the progress has to outlive its being
  // hidden.
  await boxShows(`${await textOf('progress.creatingSymlinks')} 42%`)
})

const slowly = { timeout: 60_000, interval: 10 }

function textOf(key: string): Promise<unknown> {
  return launcher.evaluate(`i18n.t('${key}')`)
}

async function boxShows(expected: string): Promise<void> {
  // Text and bar width make one string that ends in, say, `42%`. A closed box yields an empty
  // string, whatever it last held.
  const shown = `(({ modalProgress, progressText, progressFill }) =>
    modalProgress.classList.contains('active') ? progressText.textContent + ' ' + progressFill.style.width : ''
  )(modelsPage.elements)`
  await expect.poll(() => launcher.evaluate(shown), slowly).toBe(expected)
}

/** Leaves out status checks, and commands that the launcher runs by itself. */
function launchCommands(from: number): string[] {
  const questions = ['check-vts', 'encrypted-runtime-status', 'scan-catalog']
  const own = ['runtime-mount-status', 'runtime-watchdog', 'vts-live-bridge']
  // The record holds ends as well as starts, so a command is counted by its start. For
  // `load-model`, the item after `--product` is added: `--product Mochi` gives `load-model Mochi`.
  return script.starts
    .slice(from)
    .filter(
      ({ command, event }) =>
        event === 'start' && ![...questions, ...own].includes(command) && !command.startsWith('official-'),
    )
    .map(({ command, items }) =>
      command === 'load-model' ? `${command} ${items[items.indexOf('--product') + 1]}` : command,
    )
}

function modelFile(name: string, source_type: string) {
  const place = path.join(vtsRoot, name)
  return { path: place, id: place, name, product_name: name, model_name: name, author: '', size: 0, source_type }
}

function answer(result: object) {
  return { lines: [result] }
}
