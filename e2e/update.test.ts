/*
 * Takes the launcher through an update against simulated release servers, with a signed installer
 * built for the purpose and a scripted backend that decides how the steps around it end. `start`
 * offers the release and waits for the question; the tests then answer by keyboard or click. What
 * the launcher hands to the system lands in the file `opened`, through a replaced `xdg-open`.
 * Services and script live for the whole file, while launcher, faults, speed and that record are
 * reset after each test.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { appendFile, chmod, mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { buildPage } from '../app/scripts/build-page.ts'
import { makeAuthority } from '../app/scripts/release/fixtures/certificates.ts'
import { makeStandIn } from '../app/scripts/release/fixtures/stand-in.ts'
import { signFile } from '../app/scripts/release/signatures.ts'
import { installDebianPackages } from '../app/scripts/setup.mjs'
import { signerOf } from '../platform/authenticode.ts'
import { type SimulatedServices, startServices } from '../simulators/services/index.ts'
import { type Launcher, startLauncher, userOf } from './launcher.ts'
import { eventually } from './panel.ts'
import { BackendScript } from './script.ts'

/** An update from the question to its installer, and the way back to the previous launcher. */

const script = new BackendScript()
const file = (...names: readonly string[]) => path.join(script.folder, ...names)
let services: SimulatedServices
let launcher: Launcher
let signer: string
let signed: Buffer

beforeAll(async () => {
  // Comes first because the installer is built and signed further down.
  installDebianPackages(['nsis', 'osslsigncode'])
  services = await startServices()
  await services.releases.ready()
  // Set for this process as well, since the launcher with the broken page is spawned with a copy
  // of `process.env`.
  process.env.LAUNCHER_ADDRESSES = services.environment.LAUNCHER_ADDRESSES
  const authority = await makeAuthority(script.folder)
  await makeStandIn(file('setup.exe'), '99.1.0.0')
  // Makes the file at least 614,400 bytes long, so a download at 100,000 bytes per second lasts
  // over six seconds. The bytes are added before signing, as a change afterwards would no longer
  // fit the signature.
  await appendFile(file('setup.exe'), Buffer.alloc(600 * 1024))
  await signFile(file('setup.exe'), 'Launcher', await authority.issue('Maker'))
  signer = (await signerOf(file('setup.exe'))) ?? ''
  signed = await readFile(file('setup.exe'))
  script.answerDialogs({})
  await writeFile(file('programs', 'xdg-open'), `#!/bin/sh\necho "$1" >> '${file('opened')}'\n`)
  await chmod(file('programs', 'xdg-open'), 0o755)
})

// Some tests have already closed their launcher or seen it end, so `close` must bear being called
// again. Emptying `opened` lets the next test compare the whole list.
afterEach(async () => {
  await launcher?.close()
  services.faults.clear()
  services.releases.bytesPerSecond = 0
  await writeFile(file('opened'), '')
})

afterAll(async () => {
  await services.stop()
  script.remove()
})

const page = (expression: string) => launcher.evaluate(expression)
/**
 * Gives one entry for each call of `xdg-open`, in order. A file that doesn't exist yet counts as
 * nothing opened, and the filter drops the empty piece after the last line break.
 */
const opened = async () => (await readFile(file('opened'), 'utf8').catch(() => '')).split('\n').filter(Boolean)
/** Title of the dialog that has the focus. */
const asked = () => page(`document.activeElement.closest('dialog')?.querySelector('.dialog-title')?.textContent`)
const press = (key: string) => userOf(launcher).press(key)
/** True once the launcher has ended by itself. */
const hasEnded = () =>
  page('1').then(
    () => false,
    () => true,
  )

/** Starts a launcher for which an update exists. */
async function start(env: Readonly<Record<string, string>>, backend?: string): Promise<void> {
  // Set anew for each start, so that no test depends on the releases another one has left.
  services.releases.files.set('setup.exe', signed)
  services.releases.releases = [{ tag_name: 'v99.1.0', name: 'New', body: '', assets: ['setup.exe'] }]
  await mkdir(file('temp'), { recursive: true })
  // Spread last below, so these two win over the same names in `env`. The launcher gets the signer
  // that was read from the installer, and a temporary folder that the tests can look into.
  const own = { TMPDIR: file('temp'), QUOREL_UPDATE_SIGNER: signer }
  launcher = await startLauncher({ env: { ...services.environment, ...env, ...own }, ...(backend ? { backend } : {}) })
  // From here on the question has the focus, so a key press by the test answers it.
  await eventually(asked).toBe('New version v99.1.0 is available')
}

async function checkByHand(): Promise<void> {
  await page(`document.querySelector('#version-info').click()`)
  await eventually(asked).toBe('New version v99.1.0 is available')
}

test('an installer that was changed on its way never starts; a whole one does, once the user knows what may be lost', async () => {
  const fallbackCache = { state: 'verified', newestSavedAt: '2025-05-14T20:42:00Z' }
  const recovered = { success: true, runtimeRecovered: true, vfsUnmounted: true, fallbackCache }
  // Spoils one download only: the last attempt in this test gets a whole file although the fault
  // is never cleared.
  services.faults.add('packages', { kind: 'damage' })
  await start(script.answerDialogs({}), script.program)
  await press('Enter')
  await eventually(asked).toBe('Auto update failed')
  const installer = `${services.origin}/download/v99.1.0/setup.exe`
  const releases = `${services.origin}/github/launcher/launcher/releases`
  // The spoiled file has been deleted, not just left unused.
  expect(await readdir(file('temp', 'vessarine-update'))).toEqual([])
  await press('Enter')
  await eventually(opened).toEqual([releases, installer])

  // This time the backend can't stop its work. The dialog shows `error_en`, as the page is in
  // English.
  script.answer({ stop: { lines: [{ success: false, error: '磁盘空间不足', error_en: 'The disk is full' }] } })
  await checkByHand()
  await press('Enter')
  await eventually(asked).toBe('Auto update failed')
  expect(await page(`document.activeElement.closest('dialog').textContent`)).toContain('The disk is full')
  await press('Escape')

  // The stop succeeds, but only after a recovery, so the user is warned before the installer may
  // start.
  script.answer({ stop: { lines: [recovered] } })
  await checkByHand()
  await press('Enter')
  await eventually(asked).toBe('Recent model changes may not be fully saved')
  // This dialog has only one button
  await press('Escape')
  // Escape has not closed the dialog, or this click would find nothing. The installer starts only
  // after it.
  await page(`document.activeElement.closest('dialog').querySelector('.btn-primary').click()`)
  // The two addresses from the first attempt are still in the list, so only its last entry counts.
  await eventually(async () => (await opened()).at(-1)).toBe(file('temp', 'vessarine-update', 'update-setup.exe'))
  await eventually(hasEnded).toBe(true)
})

test('closing the launcher ends a download, but not an installation that has begun', async () => {
  services.releases.bytesPerSecond = 100_000
  await start(script.answerDialogs({}), script.program)
  await press('Enter')
  const progress = () => page(`document.querySelector('.loading-overlay [role=status]')?.textContent ?? ''`)
  // A percentage on the screen shows that the download is under way, so the close falls into the
  // middle of it.
  await eventually(async () => /\d%/.test(String(await progress()))).toBe(true)
  await launcher.close()
  expect([await opened(), await readdir(file('temp', 'vessarine-update'))]).toEqual([[], []])

  services.releases.bytesPerSecond = 0
  // The script keeps the starts of all tests so far, hence the comparison with the count from
  // before.
  const stops = () => script.starts.filter(({ command }) => command === 'stop').length
  // The delay keeps the stop running for 1.5 seconds, long enough to close the launcher in
  // between.
  script.answer({ stop: { delayMs: 1500, lines: [{ success: true, runtimeWasActive: false }] } })
  const before = stops()
  await start(script.answerDialogs({}), script.program)
  await press('Enter')
  await eventually(stops).toBe(before + 1)
  await launcher.close()
  // Read once right after closing: `close` may return only when the installer has been handed
  // over.
  expect(await opened()).toEqual([file('temp', 'vessarine-update', 'update-setup.exe')])
})

test('who has a model on stage is asked before the download, and hears when it left for nothing', async () => {
  const onAir = { 'check-vts': { lines: [{ success: true, vts_running: true }] } }
  script.answer(onAir)
  await start(script.answerDialogs({}), script.program)
  await press('Enter')
  await eventually(asked).toBe('Close VTube Studio for the update?')
  await press('Escape')
  await checkByHand()
  // Added before the user agrees, so that the download fails after VTube Studio was closed for it.
  services.faults.add('packages', { kind: 'damage' })
  await press('Enter')
  await eventually(asked).toBe('Close VTube Studio for the update?')
  script.answer({ 'check-vts': { lines: [{ success: true, vts_running: false }] } })
  await page(`document.activeElement.closest('dialog').querySelector('.btn-primary').click()`)
  await eventually(asked).toBe('Auto update failed')
  expect(await page(`document.activeElement.closest('dialog').textContent`)).toContain('VTube Studio was closed')
})

test('a release whose page fails at its first line leads its user to another one', async () => {
  const folder = file('page')
  await buildPage('global', folder)
  // The build is complete except for its script, which throws before it can show anything.
  await writeFile(path.join(folder, 'main.js'), 'throw new Error("a broken release")')
  const own = {
    LANG: 'en',
    HOME: file('home'),
    LAUNCHER_USER_DATA: file('user'),
    LAUNCHER_HEADLESS: '1',
    LAUNCHER_PAGE: folder,
  }
  const env = { ...process.env, ...script.answerDialogs({ 'Startup Failed': 'Open the download page' }), ...own }
  // `start` can't be used here, because it waits for a dialog of a page that works. The `ipc`
  // channel gives the test a way to end the launcher: it exits once the channel is cut.
  const broken = spawn(process.execPath, ['app/main.ts'], { env, stdio: ['ignore', 'ignore', 'ignore', 'ipc'] })
  await eventually(opened).toEqual([`${services.origin}/github/launcher/launcher/releases`])
  expect(script.dialogs.at(-1)?.text).toContain('This version may be broken')
  expect(await readFile(file('home', 'Desktop', 'launcher_crash_log.txt'), 'utf8')).toContain('a broken release')
  broken.disconnect()
  await once(broken, 'exit')
})

test('the previous launcher comes into the VTube Studio folder and takes over', async () => {
  services.v1Hosts.program = signed
  await start(script.answerDialogs({ 切り替えました: 'OK' }))
  await press('Escape')
  await page(`i18n.setLanguage('ja-JP')`)
  // `void` keeps the evaluation from waiting for the switch, which can't finish before the dialog
  // below is answered.
  await page(`void modelsFailures.switchToV1({ vtsPath: configService.getVtsPath() }, true)`)
  await eventually(asked).toBe('V1 予備ランチャーへ切り替え')
  const folder = await page(`configService.getVtsPath()`)
  // Creates the shortcut that the switch has to remove, while its path can still be asked for.
  await page(`globalModelOnboarding.setRuntimeAutostart(true)`)
  const entry = String(await page(`launcher.getRuntimeAutostart().then(({ command }) => command)`))
  await page(`document.querySelector('dialog.active .btn-primary').click()`)
  await eventually(opened).toEqual([`${folder}/launcher.exe`])
  await eventually(hasEnded).toBe(true)
  expect(script.dialogs.at(-1)?.text).toContain(`${folder}/launcher.exe`)
  const shortcut = entry.replace('[startup-shortcut] ', '')
  // The first check gives the second its meaning: a text that is no path wouldn't exist as a file
  // either.
  expect([path.isAbsolute(shortcut), existsSync(shortcut)]).toEqual([true, false])
})
