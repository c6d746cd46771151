/*
 * Launches models through the page while one thing after another is wrong, and checks that the
 * dialog or message shown leads the user to a working launch. Faults come from a file that the
 * backend is pointed to, from a used drive letter, from the answers of the simulated VTube Studio,
 * and from model files that are cut short. The launcher's user data is kept across the tests, so
 * their order matters: the drive letter P, chosen in the second test, is expected again later.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { makeSampleModels, writeModelFile } from '../simulators/models/index.ts'
import { startServices } from '../simulators/services/index.ts'
import type { SimulatedVts } from '../simulators/vts/index.ts'
import { type SampleModel, sampleModels } from '../simulators/vts/sample-models.ts'
import {
  forgetMessages,
  type Launcher,
  mayRestartVts,
  startLauncher,
  startSimulatedVts,
  userOf,
  withoutGuide,
} from './launcher.ts'

/** Each problem that can stop a model from loading happens for real, and the help for it must work. */

const userData = mkdtempSync(path.join(os.tmpdir(), 'launcher-help-'))
const faultFile = path.join(userData, 'drive-fault')
let vts: SimulatedVts
let launcher: Launcher
let user: ReturnType<typeof userOf>

beforeAll(async () => {
  // The fault file must exist before the backend starts; an empty one means no fault.
  setFault('')
  vts = await startSimulatedVts({ running: false, settings: { modelLoadPause: 0, modelLoadTime: 20 } })
  await makeSampleModels(vts.folder)
  await start()
  // Keeps the page on the models after a launch, where the tests look for dialogs and cards.
  await launcher.evaluate(`configService.setAutoEnterControlPanelAfterLaunch(false)`)
})

afterAll(async () => {
  await launcher?.close()
  // Either value may be unset if the setup failed, hence the question marks.
  await vts?.stop()
  rmSync(userData, { recursive: true, force: true, maxRetries: 5 })
})

async function start(): Promise<void> {
  const backend = path.join(import.meta.dirname, 'faulty-backend.ts')
  launcher = await startLauncher({ userData, vtsRoot: vts.folder, backend, env: { DRIVE_FAULT_FILE: faultFile } })
  // The user object belongs to one launcher, so it is made anew with each start.
  user = userOf(launcher)
  await launcher.evaluate(mayRestartVts)
}

test.each([
  [
    'dokan_not_installed',
    'Dokan is required',
    'Install Dokan',
    /could not be installed automatically.*DokanSetup\.exe$/s,
  ],
  ['dokan_incompatible', 'Incompatible Dokan version', 'Open Installed apps', /Installed apps/],
  ['dokan_reboot_required', 'Restart Windows', 'Later', null],
])('a launch that fails with %s explains how to mend the driver of the drive', async (fault, title, button, told) => {
  setFault(fault)
  await launch('Yuzu')
  await until(titleOfDialog, title)
  await press(button)
  // The third row has no pattern, as its button only closes the dialog.
  if (told) await expect.poll(() => launcher.evaluate(lastToast), patiently).toMatch(told)
  // The fault may be cleared only when the launch is over, or its last steps would run without it.
  await until(`modelsPage._launchPromise`, null)
  setFault('')
})

test('a launch on a used drive letter leads to the setting, and the next launch works', async () => {
  await launcher.evaluate(`configService.setVirtualDrive('O')`)
  // In this setup a drive is a folder below the user data. The file in it makes the letter O count
  // as used.
  const place = path.join(userData, 'AppData', 'drives', 'O')
  mkdirSync(place, { recursive: true })
  writeFileSync(path.join(place, 'holiday.jpg'), '')
  await launch('Yuzu')
  await until(titleOfDialog, 'VFS Virtual File System Failed to Start')
  await press('Settings')
  // The button must lead to the very control that solves the problem, not just to the settings
  // page.
  await until(`document.activeElement.id`, 'setting-virtual-drive')
  await choose('setting-virtual-drive', 'P')
  // P stays stored from here on, and later tests compare with it.
  await until(`configService.getVirtualDrive()`, 'P')

  await launcher.evaluate(`app.switchPage('models')`)
  await launch('Yuzu')
  await until(titleOfDialog, 'Expression shortcuts')
  expect((await vts.state()).model?.name).toBe('Yuzu')
})

test('the guide after a launch triggers a shortcut, and changes the keys of two with a single reload', async () => {
  const row = (name: string) =>
    `[...document.querySelectorAll('.hotkey')].find(row => row.textContent.includes('${name}'))`
  const click = (name: string, button: string) => launcher.evaluate(`${row(name)}.querySelector('${button}').click()`)
  const names = (await launcher.evaluate(
    `[...document.querySelectorAll('.hotkey-name')].map(name => name.textContent)`,
  )) as string[]
  // The first entry is the one that clears expressions, so the two after it are the shortcuts to
  // change. The empty defaults only satisfy the types.
  const [clear, first = '', second = ''] = names
  expect(clear).toBe('Clear all expressions')
  await click(first, '.btn-trigger')
  await until(`${row(first)}.querySelector('.btn-trigger').textContent.includes('Triggered')`, true)
  expect(Object.values((await vts.state()).model?.expressions ?? {})).toContain(true)

  // Taken before the keys change. The number must stay the same while the guide is open and rise
  // by exactly one after OK, although two shortcuts were changed.
  const reloads = countReloads()
  for (const [name, key] of [
    [first, 'F7'],
    [second, 'F8'],
  ] as const) {
    await click(name, '.btn-primary')
    await until(`document.querySelector('.cp-key-slots') !== null`, true)
    // Removes the old keys first, so that the shortcut ends up with the new key alone.
    await launcher.evaluate(`document.querySelectorAll('.cp-key-clear').forEach(button => button.click())`)
    await user.clickOn('#cp-key-1')
    await user.press(key)
    await launcher.evaluate(`document.querySelector('.cp-dialog .primary').click()`)
    await until(`${row(name)}.querySelector('.hotkey-keys').textContent.trim()`, key)
  }
  expect(countReloads()).toBe(reloads)
  await press('OK')
  await until(`document.querySelector('dialog.active')`, null)
  expect(countReloads()).toBe(reloads + 1)
  const keys = `apiService.cpGetHotkeys().then(({ hotkeys }) => hotkeys.flatMap(({ triggers }) => triggers.Trigger1))`
  // Asks VTube Studio through the launcher, which shows that the reload really brought in the new
  // keys.
  expect(await launcher.evaluate(keys)).toEqual(expect.arrayContaining(['F7', 'F8']))
})

test('a user who has said no to VTube Studio can say yes in the same launch', async () => {
  await vts.start()
  // Takes back the permission of earlier launches, so that the launcher has to ask again.
  await vts.user.withdrawPlugins()
  await vts.configure({ permission: 'refuse' })
  await launch('Inky')
  await until(titleOfDialog, 'VTube Studio has refused the launcher.')
  // launch() closes older messages, so an empty text means that the refusal was told in the dialog
  // alone.
  expect(await launcher.evaluate(lastToast)).toBe('')
  await vts.configure({ permission: 'leave open' })
  // Asks again within the running launch; there is no new click on the card.
  await press('Retry')
  await until(titleOfDialog, 'Click Allow in VTube Studio')
  // Quitting while the question is open must end the launch, or the next one could never begin.
  await vts.quit()
  const launchRuns = () => launcher.evaluate(`modelsPage._launchPromise !== null`)
  await expect.poll(launchRuns, patiently).toBe(false)
  await vts.start()
  await launch('Inky')
  await until(titleOfDialog, 'Click Allow in VTube Studio')
  await press('Continue in background')
  await until(`document.querySelector('.badge-launching')?.textContent`, 'Click Allow')
  // Tries to change the drive while a launch in the background uses it. A message names the model,
  // and the setting stays at P.
  await choose('setting-virtual-drive', 'Q')
  await expect.poll(() => launcher.evaluate(lastToast), patiently).toContain('Inky')
  expect(await launcher.evaluate(`configService.getVirtualDrive()`)).toBe('P')
  await vts.user.answerQuestion(true)
  await until(`document.querySelector('.is-live .model-name')?.textContent`, 'Inky')
})

test('a damaged model is named, and comes on stage once its file is whole', async () => {
  await launcher.evaluate(withoutGuide)
  const [sample] = sampleModels.filter(model => !model.isPlain)
  // A model ID of its own keeps this copy apart from the sample it is made from.
  const modelID = '9'.repeat(32)
  const file = await writeModelFile(vts.folder, {
    ...(sample as SampleModel),
    folderName: 'nova',
    name: 'Nova',
    modelID,
  })
  const whole = readFileSync(file)
  // Cuts off the last 50 bytes, which damages the file without removing it. The full content stays
  // in memory for the repair below.
  writeFileSync(file, whole.subarray(0, -50))
  await launcher.evaluate(`modelsPage.refreshModels()`)
  await launch('Nova')
  // The message spans several lines, which the s flag lets the dots match. It must name both the
  // model and the damaged file.
  await expect.poll(() => launcher.evaluate(lastToast), patiently).toMatch(/incomplete or corrupted.*• .*Nova.*\.dat/s)
  writeFileSync(file, whole)
  await launch('Nova')
  await until(`document.querySelector('.is-live .model-name')?.textContent`, 'Nova')
})

test('every setting is there after a restart', async () => {
  await until(`modelsPage._launchPromise`, null)
  await launcher.evaluate(`app.switchPage('settings')`)
  // The autostart switch is left out, so it is still false in the list below.
  const switches = (await launcher.evaluate(`[...document.querySelectorAll('#page-settings .switch')]
    .filter(({ id }) => id !== 'setting-runtime-autostart').map(({ id }) => id)`)) as string[]
  expect(switches).toHaveLength(5)
  for (const id of switches) await user.clickOn(`#${id}`)
  // These values are not usable as they are: 50 ends up as 30, the empty text as 3, and -1 as 1.
  for (const [id, value] of Object.entries({ 'vts-wait-time': '50', 'retry-count': '', 'retry-interval': '-1' })) {
    await choose(`setting-${id}`, value)
  }
  expect(await launcher.evaluate(`document.querySelector('[data-page=global-shop]')`)).toBeNull()
  const shown = `[...document.querySelectorAll('#page-settings :is(.switch, select, input[type=number])')].map(control =>
    control.id.replace('setting-', '') + ' ' + (control.type === 'checkbox' ? control.checked : control.value))`
  // The same user data folder is used again, so the values below can only come from what was
  // stored.
  await launcher.close()
  await start()
  await launcher.evaluate(`app.switchPage('settings')`)
  expect(await launcher.evaluate(shown)).toEqual([
    'settings-language en-US',
    'virtual-drive P',
    'steam-launch false',
    'enter-control-panel true',
    'runtime-autostart false',
    'stop-model-on-exit true',
    'plain-textures false',
    'hide-global-shop true',
    'vts-wait-time 30',
    'retry-count 3',
    'retry-interval 1',
  ])
})

test('the Chinese edition fetches a whole copy of a damaged model, which then comes on stage', async () => {
  // Ends the shared launcher first, since the variable is about to hold another one, which
  // afterAll then closes.
  await launcher.close()
  await vts.configure({ permission: 'allow' })
  const services = await startServices()
  const [sample] = sampleModels.filter(model => !model.isPlain)
  const sold = { folderName: 'nimbus', name: 'Nimbus the Cloud', modelID: '8'.repeat(32) }
  const file = await writeModelFile(vts.folder, { ...(sample as SampleModel), ...sold }, '云朵绵羊')
  // Shortens the file on disk by 50 bytes; the whole copy has to come from the simulated services.
  writeFileSync(file, readFileSync(file).subarray(0, -50))
  launcher = await startLauncher({ edition: 'cn', vtsRoot: vts.folder, env: services.environment })
  try {
    // This launcher is not given the earlier user data folder, so both settings are made again.
    await launcher.evaluate(withoutGuide)
    await launcher.evaluate(`configService.setAutoEnterControlPanelAfterLaunch(false)`)
    await launch('云朵绵羊')
    await until(titleOfDialog, '修复模型文件')
    await press('下载并修复')
    // The repair does not continue the launch: the message asks for another click, which the next
    // step makes.
    await until(lastToast, '模型文件已修复，请重新点击启动。')
    await launch('云朵绵羊')
    await until(`document.querySelector('.is-live .model-name')?.textContent`, '云朵绵羊')
  } finally {
    // Runs even when a check above fails, so that the services do not outlive the test.
    await services.stop()
  }
})

/** A launch with this backend starts dozens of processes, one after the other. */
const patiently = { timeout: 120_000, interval: 50 }
const titleOfDialog = `document.querySelector('dialog.active .dialog-title')?.textContent`
/**
 * Gives an empty text when no message is open.
 */
const lastToast = `[...document.querySelectorAll('.toast')].at(-1)?.textContent ?? ''`

function setFault(reason: string): void {
  writeFileSync(faultFile, reason)
}

async function until(expression: string, value: unknown): Promise<void> {
  // Evaluates the expression again until it gives exactly this value, which also allows waiting
  // for null.
  await expect.poll(() => launcher.evaluate(expression), patiently).toBe(value)
}

async function launch(name: string): Promise<void> {
  const card = `[...document.querySelectorAll('.model-card')].find(card => card.querySelector('.model-name')?.textContent === '${name}')`
  // The card may appear late, for instance after a refresh, so wait for it before the click.
  await until(`${card} !== undefined`, true)
  await until(`modelsPage._launchPromise`, null)
  // Old messages are closed so that lastToast can only find one from this launch. The function
  // returns right after the click and does not wait for the launch to end.
  await launcher.evaluate(forgetMessages)
  await launcher.evaluate(`${card}.querySelector('.btn-launch').click()`)
}

/** Clicks a button or link of the open dialog. */
async function press(label: string): Promise<void> {
  // Takes the last button with exactly this label and throws if there is none, so the dialog must
  // already be open.
  await launcher.evaluate(`[...document.querySelectorAll('dialog.active button')]
    .findLast(button => button.textContent.trim() === '${label}').click()`)
}

async function choose(id: string, value: string): Promise<void> {
  // Sends the change event itself, since setting a value from code fires none.
  await launcher.evaluate(`(control => {
    control.value = '${value}'
    control.dispatchEvent(new Event('change'))
  })(document.getElementById('${id}'))`)
}

/** Counts reloads: each first unloads the model, so that VTube Studio reads its file again. */
function countReloads(): number {
  // Loading an empty model ID is how a model is unloaded, so only these requests count, and the
  // load that follows does not.
  return vts.requests('ModelLoadRequest').filter(({ data }) => data.modelID === '').length
}
