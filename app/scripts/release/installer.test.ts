/*
 * Runs silent installers and uninstallers in Wine, and checks their exit codes, the calls they
 * made, and the files and registry values they leave. `beforeAll` packs four installers once. A
 * case writes its answers to `answers.ini` in `home`, runs an installer and reads the calls back
 * from `calls.txt`. All cases share `home`, one Wine and mostly one installation folder, so they
 * must run one after another. `beforeEach` resets the installation, its registry keys and the
 * driver.
 */
import {
  cpSync,
  existsSync,
  lstatSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { installDebianPackages } from '../setup.mjs'
import { makeStandIn } from './fixtures/stand-in.ts'
import { makeTinyApplication } from './fixtures/tiny-application.ts'
import { Wine } from './fixtures/wine.ts'
import { filesIn, writeAt } from './fixtures/write-at.ts'
import { buildInstaller, buildUninstaller } from './installer.ts'
import { products } from './products.ts'
import { pathsIn, workshopFrom } from './workshop.ts'

/**
 * Tests the installer with tiny programs instead of the real ones. They log their calls and answer as each case says,
 * so that a case takes a second.
 */

const home = mkdtempSync(path.join(os.tmpdir(), 'installer-'))
const { productName, launcherKey, appId } = products.global
const vtsKey = String.raw`SOFTWARE\Tavrin\VTubeStudio`
const uninstallKey = String.raw`Software\Microsoft\Windows\CurrentVersion\Uninstall`
/**
 * Wine shows the root of the Unix file system as drive `Z:`, so `/tmp/installer-x` becomes
 * `Z:\tmp\installer-x`.
 */
const wine = new Wine({ STAND_IN: `Z:${home.replaceAll('/', '\\')}` })
const installation = path.join(wine.programs, productName)
/**
 * Installers for the cases. The `agreeing` ones answer messages with OK or Retry, where a silent installer would answer
 * Cancel.
 * Those `withDriver` contain a driver setup.
 */
let installers: Readonly<Record<'usual' | 'agreeing' | 'withDriver' | 'agreeingWithDriver', string>>

beforeAll(async () => {
  installDebianPackages(['wine', 'wine64', 'nsis', 'osslsigncode'])
  // Wine starts while the installers are built, and is awaited at the end.
  const starting = wine.start()
  await Promise.all(['2.3.1.1000', '2.2.9.0'].map(version => makeStandIn(standIn(version), version)))
  const agrees = { TVR_SILENT_ANSWER: 'IDOK', TVR_SILENT_RETRY: 'IDRETRY' }
  const [usual, agreeing, withDriver, agreeingWithDriver] = await Promise.all([
    pack('usual', {}),
    pack('agreeing', agrees),
    pack('with-driver', {}, 'driver'),
    pack('agreeing-with-driver', agrees, 'driver'),
  ])
  installers = { usual, agreeing, withDriver, agreeingWithDriver }
  await starting
}, 300_000)

afterAll(async () => {
  await wine.stop()
  rmSync(home, { recursive: true, force: true })
})

/** Sets up VTube Studio and a driver before each case, and removes the installation. */
beforeEach(async () => {
  rmSync(installation, { recursive: true, force: true })
  rmSync(path.join(wine.applicationData, 'TavrinLauncher'), { recursive: true, force: true })
  // The key of the `cn` edition is cleared as well, since the case of a moved program writes it.
  const keys = [launcherKey, products.cn.launcherKey, `Software\\${appId}`, `${uninstallKey}\\${appId}`]
  await wine.writeRegistry(Object.fromEntries([...keys.map(key => [key, null]), [vtsKey, { Path: 'D:\\' }]]))
  // Both files in the current version make a complete driver, so that cases about other things
  // don't meet a driver problem.
  setDriver({ library: '2.3.1.1000', driver: '2.3.1.1000' })
})

/**
 * The calls with which each log in the table below begins, in the form that `readCalls` gives
 * them: an action, then its kinds.
 */
const looks = ['resolve-mount', 'check-runtime backend,vfs']
const isLive = { 'check-runtime': 10 }

// Columns: what happens, the answers, the installer's exit code, and the expected calls. After a
// `checkpoint` of 51 the installation goes on. After 50 the installer calls `cache-state`, and 30
// from that ends it with 2 before anything is stopped. A `stop` of 20 ends it while the runtime is
// live, but not in the last case, where `check-runtime` has found none.
test.each<[string, Answers, number, string[]]>([
  ['nothing runs', {}, 0, [...looks, 'stop launcher']],
  [
    'a runtime is saved',
    isLive,
    0,
    [...looks, 'checkpoint', 'stop launcher', 'stop backend,vfs', 'check backend,vfs', 'stop launcher'],
  ],
  [
    'the newest changes are lost',
    { ...isLive, checkpoint: 51 },
    0,
    [...looks, 'checkpoint', 'stop launcher', 'stop vts,backend,vfs', 'stop launcher'],
  ],
  [
    'a runtime cannot be saved, but nothing was changed',
    { ...isLive, checkpoint: 50 },
    0,
    [...looks, 'checkpoint', 'cache-state', 'stop launcher', 'stop vts,backend,vfs', 'stop launcher'],
  ],
  [
    'nobody knows what would be lost',
    { ...isLive, checkpoint: 50, 'cache-state': 30 },
    2,
    [...looks, 'checkpoint', 'cache-state'],
  ],
  ['a runtime does not end', { ...isLive, stop: 20 }, 2, [...looks, 'checkpoint', 'stop launcher']],
  ['the launcher seems to run on and does not', { stop: 20 }, 0, [...looks, 'stop launcher']],
])('before installing: %s', async (_, answers, exitCode, calls) => {
  // Puts a backend program into the folder before the installer runs, though `beforeEach` has
  // removed the registry entries of any version.
  place('resources/backend/backend.exe')
  expect(await install(installers.usual, answers)).toEqual({ exitCode, calls })
  // The launcher wasn't there before, so its presence shows whether the files were installed.
  expect(existsSync(path.join(installation, `${productName}.exe`))).toBe(exitCode === 0)
})

test('an installation asks nobody to close a program that has never run, even if its checks fail', async () => {
  const refused = { 'resolve-mount': 1, 'check-runtime': 1, 'cache-state': 1, stop: 1 }
  expect(await install(installers.usual, refused)).toMatchObject({ exitCode: 0 })
  // The second run finds the program of the first one, so it tests an update with the same failing
  // checks.
  expect(await install(installers.usual, refused)).toMatchObject({ exitCode: 0 })
})

test('an update never minds programs of others that have the same names', async () => {
  await install(installers.usual, {})
  const stranger = path.join(wine.drive, 'Audio', 'backend.exe')
  cpSync(standIn('2.3.1.1000'), stranger)
  // The stranger runs on until `letGo` is called. `install` clears the log that it has begun, so
  // `calls` below holds only what came later.
  const letGo = await keepRunning(stranger)
  const { exitCode, calls } = await install(installers.usual, { 'check-runtime': 30 })
  expect([exitCode, calls.includes('checkpoint')]).toEqual([0, false])
  await letGo()
})

test('the installer stops the runtime by force when the user agrees', async () => {
  place('resources/backend/backend.exe')
  // A `checkpoint` of 50 and a `cache-state` of 30 end the usual installer with 2 in the table
  // above. This installer has its messages answered with OK, so it goes on, even after the failed
  // `stop`.
  const answers = { ...isLive, checkpoint: 50, 'cache-state': 30, stop: 20 }
  const calls = [...looks, 'checkpoint', 'cache-state', 'stop launcher']
  expect(await install(installers.agreeing, answers)).toEqual({ exitCode: 0, calls })
})

// Columns: the state of the driver, its files before the installation, the answers of its setup,
// the marks left in the registry, and the arguments of each setup call. The setup first runs with
// `/quiet`. After 1603 it runs again without arguments, which is answered under `none`, while 3010
// asks for a restart and brings no second run. An incompatible driver is left alone: no setup is
// called at all.
test.each<[string, Driver, Answers, Answers, string[]]>([
  ['missing, then installed', {}, { '/quiet': 'whole' }, { DokanReady: 1 }, ['/quiet /norestart']],
  [
    'missing, and waiting for a restart',
    {},
    { '/quiet': 3010 },
    { DokanReady: 0, DokanLastInstallExit: 3010 },
    ['/quiet /norestart'],
  ],
  [
    'missing, then installed by hand',
    {},
    { '/quiet': 1603, none: 'whole' },
    { DokanReady: 1 },
    ['/quiet /norestart', ''],
  ],
  [
    'missing for good',
    {},
    { '/quiet': 1603, none: 1602 },
    { DokanReady: 0, DokanLastInstallExit: 1602 },
    ['/quiet /norestart', ''],
  ],
  [
    'half of another version',
    { library: '2.3.1.1000' },
    {},
    { DokanReady: 0, DokanLastInstallExit: 'incompatible_manual_repair' },
    [],
  ],
  [
    'old',
    { library: '2.2.9.0', driver: '2.3.1.1000' },
    {},
    { DokanReady: 0, DokanLastInstallExit: 'incompatible_manual_repair' },
    [],
  ],
])('the installer handles a driver that is %s', async (_, driver, answers, marks, setups) => {
  // Replaces the complete driver from `beforeEach`.
  setDriver(driver)
  const { exitCode, calls } = await install(installers.agreeingWithDriver, answers)
  // A setup without arguments is logged by its bare name, so the blank after the name is trimmed
  // here as well.
  expect([exitCode, calls.filter(call => call.startsWith('DokanSetup'))]).toEqual([
    0,
    setups.map(items => `DokanSetup.exe ${items}`.trim()),
  ])
  expect(await marksOfLauncher()).toEqual({ ...marks, ExePath: expect.any(String), Version: '1.2.3' })
})

test('a missing driver ends a silent installer that brings one before it leaves its marks, and is nothing to others', async () => {
  setDriver({})
  // Nobody can answer a silent installer's messages, so the missing driver ends it with 2, and the
  // empty marks show that it hadn't registered the launcher yet.
  expect((await install(installers.withDriver, {})).exitCode).toBe(2)
  expect(await marksOfLauncher()).toEqual({})
  // This installer contains no driver setup, so it succeeds and leaves no `DokanReady` mark.
  expect((await install(installers.usual, {})).exitCode).toBe(0)
  expect(await marksOfLauncher()).toEqual({ ExePath: expect.any(String), Version: '1.2.3' })
})

test('an update replaces the program and keeps what is the user’s', async () => {
  expect((await install(installers.usual, {})).exitCode).toBe(0)
  // `place` only creates the file, so it counts as the user's and must stay. `layDown` also puts
  // its file on the list of installed files, so the update must remove that one.
  place('TavrinLivePresets/show.zip')
  layDown('resources/old.js')
  const shortcut = path.join(wine.desktop, `${productName}.lnk`)
  // A user who has deleted the shortcut must not get it back with an update.
  rmSync(shortcut)
  const updated = await install(installers.usual, {})
  expect(updated).toEqual({
    exitCode: 0,
    calls: [...looks, 'stop launcher', 'replace-uninstaller', 'stop launcher', 'stop backend,vfs'],
  })
  const entries = [
    `${productName}.exe`,
    'TavrinLivePresets',
    `Uninstall ${productName}.exe`,
    'node_modules',
    'resources',
  ]
  expect(readdirSync(installation).sort()).toEqual(entries.sort())
  expect([path.join(installation, 'resources/old.js'), shortcut].filter(existsSync)).toEqual([])
})

test('a file in use keeps the whole earlier version in its place', async () => {
  await install(installers.usual, {})
  layDown('resources/of-earlier-version.exe')
  layDown('zz-of-earlier-version.exe')
  place('TavrinLivePresets/show.zip')
  const entries = () => readdirSync(installation, { recursive: true }).sort()
  const before = entries()
  // While this listed file is open, the update can't replace it and ends with 2. The whole tree is
  // compared, so a file that was moved away and not put back would be noticed.
  const letGo = await hold('zz-of-earlier-version.exe')
  expect((await install(installers.usual, {})).exitCode).toBe(2)
  expect(entries()).toEqual(before)

  await letGo()
  // The same update works once the file is free, and now removes both listed files.
  expect((await install(installers.usual, {})).exitCode).toBe(0)
  expect(entries().filter(name => name.includes('earlier'))).toEqual([])
  expect(entries()).toContain('TavrinLivePresets/show.zip')
})

test('an update works while another program has one of its folders open', async () => {
  await install(installers.usual, {})
  layDown('resources/backend/of-earlier-version.exe')
  // Holds the folder, not a file in it, so the files inside can still be replaced, unlike in the
  // case before.
  const letGo = await hold('resources')
  expect((await install(installers.usual, {})).exitCode).toBe(0)
  expect(readdirSync(path.join(installation, 'resources', 'backend'))).toEqual(['backend.exe'])
  await letGo()
})

test('installing, updating and uninstalling leave the user’s own files where they are', async () => {
  // Some of these lie in folders that the program uses too, and two have names outside ASCII.
  const own = ['Licenses.txt', 'models/狐.json', 'resources/own.png', 'resources/app/own.css', '.old/models/狐.json']
  for (const name of own) writeAt(path.join(installation, name), 'own')
  expect((await install(installers.usual, {})).exitCode).toBe(0)
  // The uninstaller goes on only when the startup entry is reported as removed.
  answer({ 'runtime-unregister-autostart': '{"success": true}' })
  expect(await wine.uninstall(installation)).toBe(0)
  expect(filesIn(installation)).toEqual(own.toSorted())
})

// Each function spoils the list in its own way: it deletes the file, empties it, or fills it with
// zero bytes.
test.each<[string, (list: string) => void]>([
  ['an earlier version has left none', rmSync],
  ['a power cut has emptied it', list => writeFileSync(list, '')],
  ['a power cut has left zeros', list => writeFileSync(list, Buffer.alloc(500))],
])('an update knows the files of the last version without their list: %s', async (_why, lose) => {
  await install(installers.usual, {})
  lose(path.join(installation, 'resources', 'installed-files.txt'))
  // `main.js` is a file of the program and must go, while `own.js` is the user's and must stay.
  // Without the list, the update has to tell them apart in another way.
  for (const name of ['resources/app/main.js', 'resources/app/own.js']) place(name)
  expect((await install(installers.usual, {})).exitCode).toBe(0)
  expect(readdirSync(path.join(installation, 'resources', 'app'))).toEqual(['own.js'])
})

test('a runtime is saved too where the program moves to another folder', async () => {
  await install(installers.usual, {})
  const { exitCode, calls } = await install(installers.usual, isLive, String.raw`/D=C:\Elsewhere`)
  expect([exitCode, calls.filter(call => call === 'checkpoint')]).toEqual([0, ['checkpoint']])
  // The installer adds a folder with the product's name to the chosen one, and removes the program
  // from its former place.
  expect(readdirSync(path.join(wine.drive, 'Elsewhere'))).toEqual([productName])
  expect(existsSync(installation)).toBe(false)
})

test.each([
  ['moved', `Moved/${productName}`],
  ['renamed', 'My launcher'],
])('an update follows a program that its user has %s', async (_, folder) => {
  await install(installers.usual, {})
  const moved = path.join(wine.drive, folder)
  // The entries that the installer wrote still name the old folder. The one written below names
  // the new one, and the update must follow it.
  cpSync(installation, moved, { recursive: true })
  rmSync(installation, { recursive: true })
  // Removed so that its return proves that the update went to the moved folder.
  rmSync(path.join(moved, 'node_modules', 'native.node'))
  // The launcher registers itself at each start
  await wine.writeRegistry({
    [products.cn.launcherKey]: { ExePath: wine.pathOf(path.join(moved, `${productName}.exe`)) },
  })
  expect((await install(installers.usual, {})).exitCode).toBe(0)
  expect([existsSync(installation), existsSync(path.join(moved, 'node_modules', 'native.node'))]).toEqual([false, true])
  answer({ 'runtime-unregister-autostart': '{"success": true}' })
  expect([await wine.uninstall(moved), existsSync(moved)]).toEqual([0, false])
})

test('an update works in a folder that is a link to another disk, and keeps the link', async () => {
  await install(installers.usual, {})
  const target = path.join(wine.drive, 'Other disk')
  // The program now lies elsewhere, and the link takes its old place. An update that replaced the
  // folder itself, not its content, would destroy the link.
  renameSync(installation, target)
  symlinkSync(target, installation)
  layDown('resources/of-earlier-version.exe')
  expect((await install(installers.usual, {})).exitCode).toBe(0)
  expect([lstatSync(installation).isSymbolicLink(), readdirSync(path.join(target, 'resources'))]).toEqual([
    true,
    expect.not.arrayContaining(['of-earlier-version.exe']),
  ])
})

test('a Windows that is too old for the program hears so before anything is installed', async () => {
  await wine.writeRegistry({ 'Software\\Wine': { Version: 'win81' } })
  // Runs even when the case fails. `beforeEach` doesn't reset this key, so the old version would
  // otherwise stop the installers of all later cases.
  onTestFinished(() => wine.writeRegistry({ 'Software\\Wine': { Version: 'win10' } }))
  // The empty log shows that the installer gave up before its first check.
  expect(await install(installers.usual, {})).toEqual({ exitCode: 2, calls: [] })
  expect(existsSync(installation)).toBe(false)
})

test('one installer works at a time', async () => {
  answer({})
  writeFileSync(path.join(home, 'resolve-mount'), '')
  const first = wine.run(installers.usual, '/S')
  // Makes sure that the first installer is at work before the second starts. `install` can't be
  // used for the second, since it would clear the log and the answers of the first.
  await vi.waitUntil(() => readCalls().length > 0, 60_000)
  expect((await wine.run(installers.usual, '/S')).exitCode).toBe(2)
  rmSync(path.join(home, 'resolve-mount'))
  expect((await first).exitCode).toBe(0)
})

test('an uninstaller that cannot be replaced is never run', async () => {
  expect((await install(installers.usual, {})).exitCode).toBe(0)
  expect((await install(installers.usual, { 'replace-uninstaller': 40 })).exitCode).toBe(2)
  // In a usual update, `stop` calls follow `replace-uninstaller`. Here it is the last call, though
  // the user has agreed to go on, so the old uninstaller didn't run.
  const { exitCode, calls } = await install(installers.agreeing, { 'replace-uninstaller': 40 })
  expect([exitCode, calls.at(-1)]).toEqual([0, 'replace-uninstaller'])
})

test('a registered version counts as deleted only when its disk is there', async () => {
  const cannotBeReplaced = { 'replace-uninstaller': 40 }
  const register = (UninstallString: string) =>
    wine.writeRegistry({ [`${uninstallKey}\\${appId}`]: { UninstallString } })
  // Neither uninstaller exists. On a disk that isn't there, as `D:` here, the program may still be
  // installed, so the silent installer ends with 2. On `C:` it is certainly gone, and the
  // installation goes on.
  await register(String.raw`"D:\Quorel Launcher\Uninstall.exe"`)
  expect((await install(installers.usual, cannotBeReplaced)).exitCode).toBe(2)
  await register(String.raw`"C:\Quorel Launcher\Uninstall.exe"`)
  expect((await install(installers.usual, cannotBeReplaced)).exitCode).toBe(0)
})

test('the installer backs up the model cache, and keeps the older backup when that fails', async () => {
  const state = path.join(wine.applicationData, 'TavrinLauncher')
  const copy = path.join(state, 'recovery_backups', 'before-installer-update')
  // The cache and its `.bak` file belong in the backup, the temporary file doesn't.
  for (const name of ['a.cache', 'a.cache.bak', 'b.tmp']) writeAt(path.join(state, 'encrypted_cache', name), 'one')
  await install(installers.usual, {})
  expect(readdirSync(copy).sort()).toEqual(['a.cache', 'a.cache.bak'])

  writeFileSync(path.join(state, 'encrypted_cache', 'a.cache'), 'two')
  // A file in the place of the new copy's folder makes the backup fail. The earlier backup, with
  // `one`, must survive this, and the installation goes on.
  writeFileSync(`${copy}.new`, 'no folder can be made here')
  await install(installers.usual, {})
  expect(readFileSync(path.join(copy, 'a.cache'), 'utf8')).toBe('one')
  rmSync(`${copy}.new`)
  await install(installers.usual, {})
  expect(readFileSync(path.join(copy, 'a.cache'), 'utf8')).toBe('two')
})

test('the installer installs and uninstalls only in a folder of its own', async () => {
  // As `C:\Apps` may hold other programs, the installer must add a folder of its own to it.
  await install(installers.usual, {}, String.raw`/D=C:\Apps`)
  expect(readdirSync(path.join(wine.drive, 'Apps'))).toEqual([productName])
  const uninstaller = path.join(wine.drive, 'Apps', productName, `Uninstall ${productName}.exe`)
  // `_?=` tells an NSIS uninstaller which folder to work in. It must refuse one that isn't the
  // program's own, and leave everything there.
  expect((await wine.run(uninstaller, '/S', String.raw`_?=C:\Apps`)).exitCode).toBe(2)
  expect(existsSync(uninstaller)).toBe(true)
})

test('the uninstaller first removes the startup entry, and keeps the files of the user', async () => {
  await install(installers.usual, {})
  place('TavrinLivePresets/show.zip')
  // When the startup entry can't be removed, the uninstaller must stop before it deletes anything,
  // or Windows would go on starting a missing program.
  answer({ 'runtime-unregister-autostart': '{"success": false}' })
  expect(await wine.uninstall(installation)).toBe(2)
  expect(existsSync(path.join(installation, `${productName}.exe`))).toBe(true)

  answer({ 'runtime-unregister-autostart': '{"success": true}' })
  expect(await wine.uninstall(installation)).toBe(0)
  expect(readdirSync(installation)).toEqual(['TavrinLivePresets'])
  expect(await marksOfLauncher()).toEqual({})
  // This key belongs to another program and must outlast the uninstallation.
  expect(await wine.readRegistry(vtsKey)).toContain('"Path"')
})

test('a damaged program can be uninstalled after a retry, once none of it runs', async () => {
  await install(installers.agreeing, {})
  // Any link will do as the startup entry, so the desktop's is copied.
  const entry = path.join(wine.startup, 'QuorelModelRuntime.lnk')
  cpSync(path.join(wine.desktop, `${productName}.lnk`), entry)
  const letGo = await keepRunning(path.join(installation, 'resources', 'backend', 'backend.exe'))
  // Must come after `keepRunning`, which writes answers of its own.
  answer({ 'runtime-unregister-autostart': '{"success": false}' })
  // Not awaited yet: it retries for as long as the backend runs, since this installation answers
  // its messages with Retry.
  const uninstalling = wine.uninstall(installation)
  const tries = () => readCalls().filter(call => call.includes('runtime-unregister-autostart')).length
  // More than two tries show that it is really repeating. Only then does the backend end, and the
  // uninstaller finishes although the answer is still `false`.
  await vi.waitUntil(() => tries() > 2, 60_000)
  await letGo()
  expect([await uninstalling, existsSync(installation), existsSync(entry)]).toEqual([0, false, false])
})

test('removing a copy leaves the registered program alone, and Windows starts neither once both are gone', async () => {
  await install(installers.usual, {})
  const entry = path.join(wine.startup, 'QuorelModelRuntime.lnk')
  cpSync(path.join(wine.desktop, `${productName}.lnk`), entry)
  // Without the backend program, the uninstaller has to remove the autostart entry
  rmSync(path.join(installation, 'resources', 'backend'), { recursive: true })
  const copy = path.join(wine.drive, 'Backup', productName)
  cpSync(installation, copy, { recursive: true })
  // Tells whether the startup entry and the uninstall entry in the registry are still there.
  const traces = async () => [existsSync(entry), (await wine.readRegistry(`${uninstallKey}\\${appId}`)) !== null]
  // Only the copy disappears. Both traces belong to the registered program, and go with it in the
  // next step.
  expect([await wine.uninstall(copy), existsSync(copy), ...(await traces())]).toEqual([0, false, true, true])
  expect([await wine.uninstall(installation), ...(await traces())]).toEqual([0, false, false])
})

test('a program that still runs can be uninstalled later', async () => {
  await install(installers.usual, {})
  answer({ 'runtime-unregister-autostart': '{"success": true}' })
  // Keeps the launcher running until the file is deleted, as its first argument is `busy`.
  writeFileSync(path.join(home, 'busy'), '')
  const program = wine.run(path.join(installation, `${productName}.exe`), 'busy')
  await vi.waitUntil(() => readCalls().length > 0, 60_000)
  expect(await wine.uninstall(installation)).toBe(2)
  // The entry must survive the failed attempt, or Windows couldn't offer to uninstall the program
  // later.
  expect(await wine.readRegistry(`${uninstallKey}\\${appId}`)).toContain('"UninstallString"')

  rmSync(path.join(home, 'busy'))
  await program
  expect(await wine.uninstall(installation)).toBe(0)
  expect([existsSync(installation), await wine.readRegistry(`${uninstallKey}\\${appId}`)]).toEqual([false, null])
})

/** Answers by action or first argument: an exit code, a text to print, or `whole` to install a driver. */
type Answers = Readonly<Record<string, number | string>>
/**
 * Versions of the driver's two files. One that is left out is missing from the system, so `{}`
 * means no driver.
 */
interface Driver {
  readonly library?: string
  readonly driver?: string
}

/**
 * Runs an installer silently and returns its exit code with the calls of this run alone, because
 * `answer` clears the log first. Further items follow `/S`, since NSIS wants `/D=` as the last
 * argument.
 */
async function install(installer: string, answers: Answers, ...items: readonly string[]) {
  answer(answers)
  const { exitCode } = await wine.run(installer, '/S', ...items)
  return { exitCode, calls: readCalls() }
}

/**
 * Writes the answers as an INI file with one section for each. `{ stop: 20 }` becomes `[stop]`
 * with `exitCode=20`, `whole` is written as `driver=whole`, and any other text as `output=`.
 * Earlier answers are lost, and so is the log.
 */
function answer(answers: Answers): void {
  rmSync(path.join(home, 'calls.txt'), { force: true })
  const sections = Object.entries(answers).map(([name, value]) => {
    const member = typeof value === 'number' ? 'exitCode' : value === 'whole' ? 'driver' : 'output'
    return `[${name}]\r\n${member}=${value}\r\n`
  })
  writeFileSync(path.join(home, 'answers.ini'), sections.join(''))
}

/** Returns the logged calls: those of `cleanup.exe` by action and kinds, others with all arguments. */
function readCalls(): string[] {
  const file = path.join(home, 'calls.txt')
  if (!existsSync(file)) return []
  return readFileSync(file, 'utf8')
    .trim()
    .split('\n')
    .map(line => {
      // A line with `-Action stop` and then `-Kinds "backend,vfs"` gives `stop backend,vfs`.
      // Without kinds only the action is left, and a line without an action is kept whole.
      const [, action, , kinds = ''] = /-Action (\S+)(.*-Kinds "([^"]*)")?/.exec(line) ?? []
      return action ? `${action} ${kinds}`.trim() : line.trim()
    })
}

/**
 * Reads the values under the launcher's key, or none when the key is missing. A `dword:00000001`
 * gives 1. Text that is a number becomes one, so `"3010"` gives 3010, while `1.2.3` stays a text.
 */
async function marksOfLauncher(): Promise<Record<string, unknown>> {
  const text = (await wine.readRegistry(launcherKey)) ?? ''
  const values = [...text.matchAll(/^"(\w+)"=(?:dword:(\w+)|"(.*)")/gm)]
  return Object.fromEntries(
    values.map(([, name, number, value = '']) => [name, number ? Number(number) : Number(value) || value]),
  )
}

/** Has a program keep a file or folder of the installation open. Returns a function that ends it. */
function hold(name: string): Promise<() => Promise<unknown>> {
  return keepRunning(standIn('2.3.1.1000'), `holds=${wine.pathOf(path.join(installation, name))}`)
}

/** Starts a program. Returns a function that ends it. */
async function keepRunning(file: string, answerOfProgram = ''): Promise<() => Promise<unknown>> {
  // Clears the log, so that the wait below ends with the call of this program and not with an
  // older one.
  answer({})
  writeFileSync(path.join(home, 'answers.ini'), `[hold]\r\n${answerOfProgram}\r\n`)
  // Must exist before the program starts, which would otherwise end at once.
  writeFileSync(path.join(home, 'hold'), '')
  const program = wine.run(file, 'hold')
  await vi.waitUntil(() => readCalls().length > 0, 60_000)
  // Deleting the file lets the program end, and the returned promise waits until it has.
  return () => {
    rmSync(path.join(home, 'hold'))
    return program
  }
}

/** Creates a file, and adds it to the list of installed files. */
function layDown(name: string): void {
  // Needs an installed program, whose list it extends. The name goes right after the heading,
  // which keeps the byte order mark in front, and gets backslashes like the names that `listOf`
  // writes.
  place(name)
  const list = path.join(installation, 'resources', 'installed-files.txt')
  const [heading, ...names] = readFileSync(list, 'utf16le').split('\r\n')
  writeFileSync(list, [heading, name.replaceAll('/', '\\'), ...names].join('\r\n'), 'utf16le')
}

function place(name: string): void {
  cpSync(standIn('2.3.1.1000'), path.join(installation, name))
}

function setDriver({ library, driver }: Driver): void {
  const system = path.join(wine.drive, 'windows', 'system32')
  // Removes both files first, so that nothing of an earlier driver stays, and then adds those that
  // have a version.
  for (const [name, version] of [
    ['dokan2.dll', library],
    ['drivers/dokan2.sys', driver],
  ] as const) {
    rmSync(path.join(system, name), { force: true })
    if (version) cpSync(standIn(version), path.join(system, name))
  }
}

const standIn = (version: string) => path.join(home, `stand-in-${version}.exe`)

/**
 * Each installer gets a folder of its own, so that all four can be built at the same time. The
 * driver setup must be in place before the installer is packed, and the uninstaller is built
 * first.
 */
async function pack(name: string, definitions: Readonly<Record<string, string>>, driver?: 'driver'): Promise<string> {
  const root = path.join(home, name)
  await makeTinyApplication(root, products.global, standIn('2.3.1.1000'))
  if (driver) cpSync(standIn('2.3.1.1000'), pathsIn(root).packedDriverSetup)
  const workshop = { ...workshopFrom({}), root, compression: 'none' } as const
  await buildUninstaller(products.global, workshop, definitions)
  return buildInstaller(products.global, workshop, definitions)
}
