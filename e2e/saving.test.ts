/*
 * These tests run a real launcher on a temporary folder of user data, change settings through
 * expressions evaluated in its page, and then read the state file or start the launcher again on
 * the same folder. `userData` and `launcher` are shared with the hooks. A test that restarts the
 * launcher has to assign the new one to `launcher`, so that `afterEach` closes the one that is
 * running. Failures are made with ordinary file operations: a folder where a file belongs, a
 * cut-off file or a killed process.
 */
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type Launcher, startLauncher, userOf } from './launcher.ts'
import { eventually } from './panel.ts'
import { BackendScript } from './script.ts'

/** How the user's settings and workflows are written to disk, also when writing fails. */

let userData: string
let launcher: Launcher
const file = () => path.join(userData, 'shared-renderer-state.json')

beforeEach(async () => {
  userData = mkdtempSync(path.join(os.tmpdir(), 'launcher-saving-'))
  launcher = await startLauncher({ userData })
})

// Some tests have already closed the launcher themselves, so `close` has to bear a second call.
// The folder goes last, because a running launcher could still write into it.
afterEach(async () => {
  await launcher.close()
  rmSync(userData, { recursive: true, force: true, maxRetries: 5 })
})

test('two quick changes of settings survive a killed main process, and no temporary file is left', async () => {
  // Both changes are made in one expression, so the second arrives with no pause after the first.
  // The final `null` keeps the setter's own result out of the answer.
  await launcher.evaluate('configService.setLanguage("ja-JP"), cpStateStore.setUi("sidebarCollapsed", true), null')
  // A process cannot catch SIGKILL, so nothing that the launcher does on an orderly exit can save
  // these changes.
  process.kill(userOf(launcher).processId, 'SIGKILL')
  await launcher.close()
  launcher = await startLauncher({ userData })
  expect(await launcher.evaluate('[configService.getLanguage(), cpStateStore.getUi("sidebarCollapsed")]')).toEqual([
    'ja-JP',
    true,
  ])
  await launcher.close()
  const copies = ['.bak', '.bak.changes']
  // Expects exactly the state file, its `.bak` and its `.bak.changes`. A remaining `.changes` file
  // beside the state file would fail this too.
  expect(readdirSync(userData).filter(name => name.startsWith('shared-'))).toEqual(
    ['', ...copies].map(ending => `${path.basename(file())}${ending}`),
  )
})

test('a page that closes while megabytes are being saved loses none of them', async () => {
  // 40 notes of 20,000 characters, at three bytes each in UTF-8, make about 2.4 MB. The close
  // follows at once, without waiting for a save to finish.
  const count = await launcher.evaluate(`(() => {
    const scripts = Array.from({ length: 40 }, (_, index) => ({ id: 'w' + index, notes: '宵'.repeat(20_000) }))
    cpStateStore.setWorkflowState({ scripts, activeScriptId: null, order: [], folders: [] })
    return scripts.length
  })()`)
  await launcher.close()
  const { workflows } = JSON.parse(readFileSync(file(), 'utf8')).cp_control_panel_state
  expect(workflows.scripts).toHaveLength(Number(count))
})

test('the user hears of changes that cannot be saved, and when they are', async () => {
  // Both paths have to be blocked. If one of them stayed writable, the change could still reach
  // the disk and `save` would have no reason to return false.
  const places = [file(), `${file()}.changes`]
  for (const place of places) await eventually(() => isInTheWay(place)).toBe(true)
  expect(await launcher.evaluate('configService.setHideTutorial(true), configService.save()')).toBe(false)
  const toasts = () => launcher.evaluate('[...document.querySelectorAll(".toast")].map(toast => toast.textContent)')
  await eventually(toasts).toContainEqual(expect.stringContaining('not saved yet'))
  for (const place of places) clearTheWay(place)
  // Nothing calls `save` again after the way is clear, so the launcher has to retry by itself. The
  // exact list also demands that the earlier warning is gone.
  await eventually(toasts).toEqual(['Your changes are saved now.'])
  expect(JSON.parse(readFileSync(file(), 'utf8'))).toMatchObject({ vessarine_config: { hideTutorial: true } })
})

test('a change that cannot be saved when the launcher closes holds it open until there is room', async () => {
  const script = new BackendScript()
  try {
    // The launcher from `beforeEach` was started without the scripted dialogs. Their environment
    // has to be given at the start, hence the new one.
    await launcher.close()
    // A list gives one answer per dialog with this title, so the launcher can ask up to 1000 times
    // before a dialog counts as cancelled.
    const env = script.answerDialogs({ 'Your last changes are not saved': Array(1000).fill('Try again') })
    launcher = await startLauncher({ userData, env })
    const places = [file(), `${file()}.changes`]
    for (const place of places) await eventually(() => isInTheWay(place)).toBe(true)
    await launcher.evaluate('configService.setHideTutorial(true), null')
    // Not awaited here, because closing can't finish until the paths are cleared below. The first
    // recorded dialog shows that the launcher has reached the failing save.
    const closed = launcher.close()
    await eventually(() => script.dialogs.length).toBeGreaterThan(0)
    for (const place of places) clearTheWay(place)
    expect(await closed).toBe(0)
    expect(JSON.parse(readFileSync(file(), 'utf8'))).toMatchObject({ vessarine_config: { hideTutorial: true } })
  } finally {
    script.remove()
  }
})

/** The launcher may be writing to this path at the same time. */
function isInTheWay(place: string): boolean {
  // Retry this until it returns true, and then stop. Once the folder stands, `rmSync` without
  // `recursive` throws on it, and a further call returns false. It also returns false if the
  // launcher creates the file again between the two steps.
  try {
    rmSync(place, { force: true })
    mkdirSync(path.join(place, 'in the way'), { recursive: true })
    return true
  } catch {
    return false
  }
}

/** Renames the folder in one step. Deleting file by file could delete what the launcher has just written. */
function clearTheWay(place: string): void {
  renameSync(place, `${place}.aside`)
  rmSync(`${place}.aside`, { recursive: true })
}

const somethingOfTheUser = `cpUserData.getAlias('items', 'hat.png')`

/** Closes the launcher, runs `change`, and starts the launcher again. */
async function whileItIsClosed(change: () => void): Promise<void> {
  // The alias is the mark by which the tests recognise the user's own settings after the restart.
  // `change` runs after the close, so the launcher can't overwrite what it does.
  await launcher.evaluate(`cpUserData.setAlias('items', 'hat.png', 'My hat')`)
  await launcher.close()
  change()
  launcher = await startLauncher({ userData })
}

test('while another program holds the settings at the start, the page waits, says so, and then has them all', async () => {
  const aside = `${file()}.held`
  await whileItIsClosed(() => {
    renameSync(file(), aside)
    // A folder at this path makes reading fail with an error other than "no such file", so the
    // launcher can't take the settings for missing and begin with empty ones.
    mkdirSync(file())
  })
  await eventually(() => launcher.evaluate('document.body.innerText')).toContain('Waiting for your settings')
  rmSync(file(), { recursive: true })
  renameSync(aside, file())
  // `cpUserData` may not exist while the page waits. The guard then gives undefined instead of an
  // error, and `eventually` asks again.
  await eventually(() => launcher.evaluate(`globalThis.cpUserData && ${somethingOfTheUser}`)).toBe('My hat')
})

test('workflows that are too long for one answer reach the page whole, and stay so', async () => {
  const scripts = [1, 2, 3].map(index => ({ id: `w${index}`, notes: 'x'.repeat(2_000_000) }))
  await whileItIsClosed(() => {
    const content = JSON.parse(readFileSync(file(), 'utf8'))
    content.cp_control_panel_state.workflows.scripts = scripts
    writeFileSync(file(), JSON.stringify(content))
  })
  const found = () =>
    launcher.evaluate(`globalThis.cpUserData && [cpStateStore.getWorkflowState().scripts.length,
    ${somethingOfTheUser}]`)
  await eventually(found).toEqual([3, 'My hat'])
  // Changes the middle workflow alone. If the page held a shortened copy of the other two, this
  // save would write the loss to disk, and the comparison with all 2,000,000 characters of each
  // would fail.
  await launcher.evaluate('cpStateStore.getWorkflowState().scripts[1].notes = "short", cpStateStore.save()')
  await launcher.close()
  const { workflows } = JSON.parse(readFileSync(file(), 'utf8')).cp_control_panel_state
  expect(workflows.scripts).toEqual([scripts[0], { id: 'w2', notes: 'short' }, scripts[2]])
})

test('settings that were cut off come back from their copy, and the user hears of it', async () => {
  // The first 100 bytes are not complete JSON. Since the alias was set just before the close, the
  // copy must be as recent as the file it replaces.
  await whileItIsClosed(() => truncateSync(file(), 100))
  expect(await launcher.evaluate(somethingOfTheUser)).toBe('My hat')
  const toasts = () => launcher.evaluate('[...document.querySelectorAll(".toast")].map(toast => toast.textContent)')
  await eventually(toasts).toContainEqual(expect.stringContaining('has been restored from its copy'))
})

test('another browser, which has nothing of its own, shows what the user has set', async () => {
  await launcher.evaluate(`document.querySelector('[data-theme-choice=dark]').click()`)
  // Without the `browser` folder, the page has no stored data of its own, so the dark theme has to
  // come from the launcher's settings.
  await whileItIsClosed(() => rmSync(path.join(userData, 'browser'), { recursive: true }))
  expect(await launcher.evaluate('document.documentElement.dataset.theme')).toBe('dark')
})
