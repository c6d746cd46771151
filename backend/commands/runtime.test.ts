/*
 * Runs the runtime commands from start to stop against a simulated VTube Studio and checks their
 * answers, the model folders and what is kept between sessions. `run` calls a command in this
 * process; `start` spawns it where a test must kill it or let it work beside others. The tests
 * share the VTube Studio folder, the temporary APPDATA and drive letter O. The cleanup after each
 * test stops the runtime and deletes saved changes and backups, but a test that alters model
 * files, simulator settings or the autostart has to put them back itself.
 */
import { type ChildProcess, spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { driveExists, driveRoot } from '../../platform/drives.ts'
import { readRegistryText, writeRegistryText } from '../../platform/registry.ts'
import { startupFile } from '../../platform/startup-entry.ts'
import { delay } from '../../shared/async/time-limit.ts'
import type { UnknownRecord } from '../../shared/records.ts'
import type { AnyAnswer } from '../../shared/results.ts'
import { makeSampleModels } from '../../simulators/models/index.ts'
import { type SimulatedVts, startSimulatedVts } from '../../simulators/vts/index.ts'
import { type SampleModel, sampleModels, writeSampleModel } from '../../simulators/vts/sample-models.ts'
import { argumentsIn } from '../command-line.ts'
import { readProduct, writeEncryptedModel } from '../models/encrypted-models.ts'
import { scanModels } from '../models/scan-models.ts'
import { takeWarnings } from '../notices.ts'
import { sealedPayload } from '../protected/sealed-payload.ts'
import { projectedFolders } from '../runtime/record.ts'
import { driveLock, endLockHolder, isLockHeld } from '../runtime/runtime-lock.ts'
import { launcherHotkeyID } from '../vts/hotkey-marks.ts'
import { hotkeysOf } from '../vts/hotkey-plan.ts'
import { type CommandName, commands } from './index.ts'

const home = mkdtempSync(path.join(os.tmpdir(), 'runtime-'))
// Set before the first command runs; spawned processes inherit it, so both kinds of command work
// on the same data.
process.env.APPDATA = home
// Halves the start time of the processes that the commands start
process.env.NODE_COMPILE_CACHE = path.join(home, 'compiled')
let vts: SimulatedVts
/**
 * Holds what `start` has spawned, so that a test that fails halfway leaves no process to the next
 * one.
 */
const children: ChildProcess[] = []

beforeAll(async () => {
  vts = await startSimulatedVts({ running: false, settings: { modelLoadPause: 0, modelLoadTime: 20 } })
  await makeSampleModels(vts.folder)
})
afterEach(async () => {
  // `splice(0)` empties the list while it hands the processes over. They end before the stop,
  // because a watchdog that still ran could revive the drive.
  for (const child of children.splice(0)) child.kill('SIGKILL')
  await run('stop')
  // Otherwise changes that one test has saved would turn up in the models of the next, and its
  // backups could be restored there.
  for (const folder of ['encrypted_cache', 'recovery_backups']) {
    rmSync(path.join(home, 'TavrinLauncher', folder), { recursive: true, force: true })
  }
})
afterAll(async () => {
  await vts.stop()
  rmSync(home, { recursive: true, force: true })
})

test('models start with VTube Studio, and what is changed there is kept', async () => {
  expect(await run('load-model', '--product', 'Mochi')).toMatchObject({ code: 'ENCRYPTED_RUNTIME_NOT_READY' })
  expect(await run('launch-all')).toMatchObject({ success: true, slow_mode: false })
  expect(await run('encrypted-runtime-status')).toMatchObject({ ready: true, has_encrypted_models: true })
  expect(await run('load-model', '--product', '糯米兔')).toMatchObject({ success: true })
  // 77 stands for the user's value and 50 for the one in the model file, so the later reads show
  // which of the two has won.
  await vts.user.changeModelSettings({ PhysicsSettings: { Use: true, PhysicsStrength: 77 } })

  // Without `--skip_vts` a stop closes VTube Studio too, as the next check shows.
  expect(await run('stop')).toMatchObject({ runtimeWasActive: true, cacheCommitted: true, vfsUnmounted: true })
  expect(await vts.isRunning()).toBe(false)
  expect(existsSync(modelFolder('Mochi'))).toBe(false)
  expect(await run('runtime-mount-status')).toMatchObject({ active: false, runtime_released: true })

  // The folder was gone after the stop, so the 77 must come from the saved changes, laid over the
  // content of the model file.
  await run('prepare-encrypted-runtime')
  expect(readFileSync(path.join(modelFolder('Mochi'), 'Mochi.vtube.json'), 'utf8')).toContain('"PhysicsStrength": 77')
  expect(await run('reset-model', '--model', '糯米兔')).toMatchObject({
    success: true,
    recovery_backup: expect.any(String),
  })
  await run('prepare-encrypted-runtime')
  expect(readFileSync(path.join(modelFolder('Mochi'), 'Mochi.vtube.json'), 'utf8')).toContain('"PhysicsStrength": 50')
})

test('a running VTube Studio is not restarted by a preparation, even for a model that the user is waiting for', async () => {
  await vts.start()
  // Forgets the start just made, so that `runs` counts what the commands do from here on.
  vts.clearLists()
  await run('prepare-encrypted-runtime')
  expect(await run('load-model', '--product', 'Yuzu')).toMatchObject({ code: 'MODEL_NOT_AVAILABLE_IN_VTS' })
  // The failed load above is the user's sign of waiting for Yuzu, and even then this preparation
  // must not restart anything.
  await run('prepare-encrypted-runtime')
  expect(vts.runs().starts).toHaveLength(0)
  await run('launch-all', '--restart_vts')
  expect(vts.runs().starts).toHaveLength(1)
  expect(await run('load-model', '--product', 'Yuzu')).toMatchObject({ success: true })
})

test('a VTube Studio that is too busy to answer is restarted all the same when the user asks for it', async () => {
  await vts.start()
  vts.clearLists()
  await vts.addFault('AuthenticationRequest', {})
  await vts.addFault('AuthenticationRequest', { answer: 'none', times: 3 })
  expect(await run('launch-all', '--restart_vts')).toMatchObject({ success: true })
  expect(vts.runs().starts).toHaveLength(1)
})

test('VTube Studio comes back from a restart even if the command that restarts it is killed', async () => {
  await vts.start()
  vts.clearLists()
  const restart = start('launch-all', '--restart_vts')
  // Kills the command in the worst moment: VTube Studio has closed and is not yet back.
  await until(async () => !(await vts.isRunning()))
  restart.kill('SIGKILL')
  await until(() => vts.isRunning())
  // Exactly one end and one start: the restart was completed without the killed command, and not
  // done twice.
  expect(vts.runs()).toMatchObject({ starts: [{}], ends: [{}] })
})

test('VTube Studio stays open when the launcher quits, without the encrypted model, however busy it is', async () => {
  await run('launch-all')
  await run('load-model', '--product', 'Yuzu')
  await vts.addFault('AuthenticationRequest', { answer: 'none', times: 2 })
  // `--skip_vts` becomes `keepVts`: the runtime goes while VTube Studio stays open, so Yuzu has to
  // leave the stage before its files do.
  const stopped = await run('stop', '--skip_vts')
  expect(stopped).toMatchObject({ success: true, cacheCommitted: true, cacheCommit: { saved: ['Yuzu'] } })
  expect((await vts.state()).model).toBeNull()
})

// Each row holds the delay of the save, words for the test name, and how the model leaves the
// stage before the stop. In the first two rows nothing happens before it, so the stop itself has
// to get the model unloaded.
test.each([
  [200, 'the launcher quits', () => Promise.resolve()],
  [1000, 'the launcher quits', () => Promise.resolve()],
  [1000, 'the user has switched to a plain one', () => vts.user.loadModel('Inky')],
  [1000, 'the user has taken it from the stage', () => vts.user.loadModel(null)],
])(
  'no settings are lost at quit when VTube Studio saves a model %i ms after %s',
  async (delayMs, _what, leaveStage) => {
    await run('launch-all')
    await run('load-model', '--product', 'Yuzu')
    await vts.configure({ modelSaveDelay: delayMs })
    // VTube Studio keeps in memory which expressions are active until it unloads the model
    await vts.user.pressHotkey('Blush')
    await leaveStage()
    // The settings reach the disk up to a second after the model is unloaded. A stop that read the
    // files sooner would find nothing changed and lose the expression.
    expect(await run('stop', '--skip_vts')).toMatchObject({ cacheCommit: { saved: ['Yuzu'] } })
    // All tests share this simulator, so the delay must not stay on for the next ones.
    await vts.configure({ modelSaveDelay: 0 })
    await run('prepare-encrypted-runtime')
    // The line break right after the quote counts: a mention of the file that a comma follows,
    // such as a member in the middle of a hotkey, doesn't match.
    expect(readFileSync(path.join(modelFolder('Yuzu'), 'Yuzu.vtube.json'), 'utf8')).toContain(
      '"blush_soft.exp3.json"\n',
    )
  },
)

test('a model that VTube Studio cannot unload keeps its files when the launcher quits', async () => {
  await run('launch-all')
  await run('load-model', '--product', 'Yuzu')
  // While this window is open, the simulator doesn't let the model go.
  await vts.user.openWindow()
  // The stop gives up as a whole: it neither saves nor releases, since VTube Studio still uses the
  // files.
  expect(await run('stop', '--skip_vts')).toMatchObject({ success: false, cacheCommitted: false })
  expect(await run('runtime-mount-status')).toMatchObject({ active: true })
  expect((await vts.state()).model).not.toBeNull()
})

test('a stop saves the cache after its caller has gone, and two at once do no harm', async () => {
  await run('prepare-encrypted-runtime')
  change('Mochi', 'note.txt', 'new')
  const orphan = start('stop')
  // Closes this end of both pipes, as when the caller has quit. Output that the command writes
  // from now on can fail, and it must save all the same.
  orphan.stdout?.destroy()
  orphan.stderr?.destroy()
  // Runs in this process while the spawned stop is still at work, so the two compete for the same
  // runtime.
  expect(await run('stop')).toMatchObject({ success: true })
  // Without this wait the spawned stop could still release the runtime that the next line
  // prepares.
  await endOf(orphan)
  await run('prepare-encrypted-runtime')
  expect(readFileSync(path.join(modelFolder('Mochi'), 'note.txt'), 'utf8')).toBe('new')
})

test('what a preparation leaves behind that is ended in the middle goes with the next stop', async () => {
  const before = readdirSync(vts.folders.models)
  // Four delays catch the preparation at different stages. Which stage each one hits depends on
  // the speed of the machine, so the checks below have to hold for any of them.
  for (const milliseconds of [100, 150, 200, 250]) {
    const preparation = start('prepare-encrypted-runtime')
    await delay(milliseconds)
    preparation.kill('SIGKILL')
    await endOf(preparation)
    expect(await run('stop')).toMatchObject({ success: true, vfsUnmounted: true })
    // A drive process that was just starting finds no runtime and ends
    await until(async () => !(await isLockHeld(driveLock('O'))))
    expect(await driveExists('O')).toBe(false)
    // Compares the whole listing, so a link or folder left over from the killed preparation would
    // be noticed.
    expect(readdirSync(vts.folders.models)).toEqual(before)
  }
})

test.each([
  ['', []],
  [' in slow mode', ['--use_slow_mode']],
])(
  'a preparation that is ended%s as soon as VTube Studio could see a model leaves none after a stop',
  async (_, items) => {
    const before = readdirSync(vts.folders.models)
    const preparation = start('prepare-encrypted-runtime', ...items)
    // One more entry in the folder is the first sign of a model. The pause of 2 ms keeps the time
    // between that sign and the kill short.
    while (readdirSync(vts.folders.models).length === before.length) await delay(2)
    preparation.kill('SIGKILL')
    await endOf(preparation)
    expect(await run('stop')).toMatchObject({ success: true, vfsUnmounted: true })
    expect(readdirSync(vts.folders.models)).toEqual(before)
  },
)

test('a drive that drops is seen, and comes back with everything that was changed', async () => {
  await run('prepare-encrypted-runtime')
  change('Mochi', 'note.txt', 'before the drop')
  await dropDrive()
  expect(await driveExists('O')).toBe(false)
  // The process that served the drive is gone but the record of the runtime is still there, which
  // is how a drop differs from a proper stop.
  expect(await run('runtime-mount-status')).toMatchObject({
    active: false,
    owned_vfs_process: false,
    launcher_runtime_evidence: true,
  })
  expect(await run('load-model', '--product', 'Mochi')).toMatchObject({ code: 'ENCRYPTED_RUNTIME_NOT_READY' })
  await run('prepare-encrypted-runtime')
  // No stop has run since the change, so the note comes from what the runtime itself keeps, not
  // from a save at the end of a session.
  expect(readFileSync(path.join(modelFolder('Mochi'), 'note.txt'), 'utf8')).toBe('before the drop')
})

test('one watchdog guards a runtime: it revives the drive, saves changes, and releases it after VTube Studio', async () => {
  await run('launch-all')
  const watchdog = start('runtime-watchdog', ...quickly)
  await until(async () => (await run('runtime-mount-status')).watchdog_active === true)
  // The second watchdog must end by itself, as nothing here kills it; this line would wait in vain
  // if it began to guard, too.
  await once(start('runtime-watchdog', ...quickly), 'close')
  // An exit code of null means that the first watchdog is still running.
  expect(watchdog.exitCode).toBeNull()

  await dropDrive()
  // No command is run to bring the drive back, so its return is the work of the watchdog.
  await until(() => driveExists('O'))
  change('Mochi', 'note.txt', 'seen by the watchdog')
  // No stop has run yet either: the cache file appears because the watchdog saves changes while
  // the runtime is up.
  await until(async () => existsSync(path.join(home, 'TavrinLauncher', 'encrypted_cache', 'Mochi.cache')))

  await vts.quit()
  // The watchdog releases the runtime before it ends, so its end is the moment from which the
  // status can be checked.
  await endOf(watchdog)
  expect(await run('runtime-mount-status')).toMatchObject({ active: false, launcher_runtime_evidence: false })
})

test('a model whose live files are destroyed falls back to what was kept before', async () => {
  await run('prepare-encrypted-runtime')
  change('Mochi', 'note.txt', 'good')
  await run('stop')
  await run('prepare-encrypted-runtime')
  // The first 100 bytes of the file are no complete JSON, so this state can't pass for something
  // the user has changed.
  truncateSync(path.join(modelFolder('Mochi'), 'Mochi.vtube.json'), 100)
  // The stop still succeeds and releases the drive, but it saves nothing, so that the damaged
  // state doesn't replace the good one from the first session.
  expect(await run('stop')).toMatchObject({
    success: true,
    runtimeRecovered: true,
    cacheCommitted: false,
    vfsUnmounted: true,
    fallbackCache: { state: 'verified' },
  })
  await run('prepare-encrypted-runtime')
  expect(readFileSync(path.join(modelFolder('Mochi'), 'note.txt'), 'utf8')).toBe('good')
})

test('slow mode lays real folders out and needs no drive', async () => {
  // Makes the drive fail as if Dokan were missing. The commands run in this process, so setting
  // the variable here is enough.
  process.env.QUOREL_DRIVE_FAULT = 'dokan_not_installed'
  expect(await run('prepare-encrypted-runtime')).toMatchObject({
    code: 'DOKAN_RUNTIME_NOT_READY',
    reason: 'dokan_not_installed',
    dokan_setup: expect.stringContaining('DokanSetup.exe'),
  })
  // The fault is still switched on, so success shows that slow mode gets by without the drive.
  expect(await run('prepare-encrypted-runtime', '--use_slow_mode')).toMatchObject({ success: true, slow_mode: true })
  // Has to be deleted: Node turns an assigned undefined into the text "undefined", and the
  // variable would still be set.
  delete process.env.QUOREL_DRIVE_FAULT
  expect(await run('check-slow-mode')).toMatchObject({
    enabled: true,
    active_models: expect.arrayContaining(['Mochi']),
  })
  expect(await run('runtime-mount-status')).toMatchObject({ active: true, slow_runtime_present: true })
  // In slow mode Mochi exists twice on disk, as an encrypted file and as a real folder. The scan
  // is told which folders are projected, so that it lists the model once.
  const listed = scanModels(vts.folder, await projectedFolders(vts.folder))
  expect(listed.filter(({ name }) => name === 'Mochi')).toHaveLength(1)

  const editor = await openInEditor('Mochi')
  // Leaving slow mode means removing the real folders, which fails while a program in one of them
  // is running.
  expect(await run('prepare-encrypted-runtime')).toMatchObject({ code: 'PROJECTION_FILE_IN_USE' })
  await editor.close()
  expect(await run('prepare-encrypted-runtime')).toMatchObject({ success: true, slow_mode: false })
})

test.each([
  { before: ['--use_slow_mode'], after: [] },
  { before: [], after: ['--use_slow_mode'] },
])('slow mode changes when VTube Studio is closed, not on air: $before → $after', async ({ before, after }) => {
  // VTube Studio runs from here on, so it may have a model from these folders on air.
  await run('launch-all', ...before)
  // The old mode stays although the other one is asked for. With `before` set to
  // `--use_slow_mode`, its length is 1 and `slow_mode` remains true; with an empty list it remains
  // false.
  expect(await run('prepare-encrypted-runtime', ...after)).toMatchObject({ slow_mode: before.length > 0 })
  await vts.quit()
  // The same request takes effect once VTube Studio has closed.
  expect(await run('prepare-encrypted-runtime', ...after)).toMatchObject({ slow_mode: after.length > 0 })
})

test('a model file that another program holds is renewed another time', async () => {
  await run('prepare-encrypted-runtime')
  const editor = await openInEditor('Mochi')
  const file = path.join(vts.folder, 'Mochi.dat')
  // The content stays the same; the newer time alone makes the preparation take the file for a new
  // version and want to replace the folder.
  utimesSync(file, new Date(), new Date())
  // The other models start, so the command succeeds and merely reports that one had to wait.
  expect(await run('prepare-encrypted-runtime')).toMatchObject({ success: true, projection_file_in_use: true })
  await editor.close()
  // The postponed renewal has been made up for by now, so the mark is gone from the answer.
  expect(await run('prepare-encrypted-runtime')).not.toHaveProperty('projection_file_in_use')
})

test.each([
  ['as a link', []],
  ['in slow mode', ['--use_slow_mode']],
])("a bought item leaves VTube Studio's folder with the runtime, %s", async (_, items) => {
  const payload = path.join(home, 'cape.png')
  writeFileSync(payload, 'a red cape')
  const sealed = path.join(home, 'TavrinLauncher', 'protected_assets', 'items', 'cape.png.sealed')
  mkdirSync(path.dirname(sealed), { recursive: true })
  // Puts the item where the launcher keeps bought ones. `sealedPayload` yields the sealed file in
  // pieces, which are joined here.
  writeFileSync(sealed, Buffer.concat([...sealedPayload(payload, false)]))
  await run('prepare-encrypted-runtime', ...items)
  expect(readFileSync(path.join(vts.folders.items, 'cape.png'), 'utf8')).toBe('a red cape')
  await run('stop')
  // A link that leads nowhere still has its name in the folder
  expect(readdirSync(vts.folders.items)).not.toContain('cape.png')
  // The cleanup after each test doesn't reach this folder, and the item would show up in the
  // following tests.
  rmSync(sealed)
})

test('textures may be painted over, unless that is switched off', async () => {
  // Keeps the three write bits of the mode: 0o444 gives 0, so nobody may write, while 0o644 gives
  // 0o200.
  const mode = () => statSync(path.join(modelFolder('Mochi'), 'textures', 'texture_00.png')).mode & 0o222
  await run('prepare-encrypted-runtime', '--disable_plain_textures')
  expect(mode()).toBe(0)
  // No stop lies between the two preparations, so the second has to change textures that are
  // already laid out.
  await run('prepare-encrypted-runtime')
  expect(mode()).not.toBe(0)
})

test('Windows brings the runtime up without a launcher, and leaves it until that is turned off', async () => {
  // A text that occurs nowhere else, so that a search of the data folder can tell whether it was
  // stored.
  const secret = 'token-of-the-update-service'
  expect(await run('runtime-register-autostart', '--update_token', secret)).toEqual({ success: true })
  const entry = startupFile('QuorelModelRuntime')
  expect(readFileSync(entry, 'utf8')).toContain('runtime-autostart')
  // grep ends with 0 when it finds the text, with 1 when it doesn't and with 2 on an error.
  // Comparing with 1 also makes sure that the search itself has worked.
  expect(spawnSync('grep', ['-rlF', secret, home]).status).toBe(1)

  // No runtime was in use, so the registration has started one right away instead of leaving it to
  // the next sign-in.
  await until(async () => (await run('runtime-mount-status')).watchdog_active === true)
  await run('stop', '--skip_vts')
  // Without `--hidden` the command starts a hidden copy of itself and ends. The copy does the
  // work, which is why the status is polled afterwards.
  await once(start('runtime-autostart'), 'close')
  await until(async () => (await run('runtime-mount-status')).watchdog_active === true)
  expect(await run('encrypted-runtime-status')).toMatchObject({ ready: true })

  // The registered program doesn't lie in that other installation, so neither the entry nor the
  // runtime may be touched, even with `--stop_runtime`.
  await run('runtime-unregister-autostart', '--owner_root', path.join(home, 'another installation'), '--stop_runtime')
  expect(existsSync(entry)).toBe(true)
  expect(await run('runtime-mount-status')).toMatchObject({ active: true, waits_for_vts: true })

  // An update stops the runtime and removes the entry; the drive letter may change at any time
  await run('stop', '--skip_vts')
  await run('runtime-unregister-autostart')
  // `run` puts `--mount O` in front, so this relies on the later `--mount` winning. The cleanup
  // stops letter O, not Q, so the test has to release Q itself.
  const onNewLetter = ['--mount', 'Q']
  expect(await run('runtime-register-autostart', ...onNewLetter)).toEqual({ success: true })
  await until(async () => (await run('runtime-mount-status', ...onNewLetter)).watchdog_active === true)
  // No owner is named and VTube Studio is closed, so the runtime is stopped at once. With VTube
  // Studio running it would merely lose its resident mark and go later.
  expect(await run('runtime-unregister-autostart', '--stop_runtime', ...onNewLetter)).toMatchObject({ success: true })
  expect(existsSync(entry)).toBe(false)
  expect(await run('runtime-mount-status', ...onNewLetter)).toMatchObject({ active: false, watchdog_active: false })
})

test('each use of VTube Studio can be taken back, although Light Mode keeps the runtime in between', async () => {
  await run('launch-all')
  // A runtime is in use already, so none is started. The existing one is marked as resident
  // instead and outlives each closing of VTube Studio below.
  await run('runtime-register-autostart')
  start('runtime-watchdog', ...quickly)
  const session = () =>
    JSON.parse(readFileSync(path.join(home, 'TavrinLauncher/runtime/O/runtime.json'), 'utf8')).vtsSession
  for (const look of ['blue', 'red']) {
    await run('launch-all')
    change('Mochi', 'look.txt', look)
    const before = session()
    await vts.quit()
    // The watchdog records a new session after VTube Studio has closed. Going on sooner could put
    // both looks into one session, and blue could not be brought back.
    await until(async () => session() !== before)
  }
  expect(await run('restore-previous')).toMatchObject({ mode: 'previous_restored', restored_count: 1 })
  // The session with red is taken back, so the look from the session before it returns. Yuzu was
  // not changed in either.
  expect(await looks()).toEqual({ Mochi: 'blue', Yuzu: null })
  // The registration lies in the shared data folder, and the cleanup after each test leaves it
  // there.
  await run('runtime-unregister-autostart')
})

test('an uninstaller removes the entries of its own program and of one that is gone, and no others', async () => {
  const startKey = String.raw`SOFTWARE\Microsoft\Windows\CurrentVersion\Run`
  // The test creates a file for `other` but none for `moved`, which stands for a program that is
  // gone.
  const [other, moved] = ['other', 'moved'].map(name => path.join(home, name, 'resources', 'backend.exe')) as [
    string,
    string,
  ]
  mkdirSync(path.dirname(other), { recursive: true })
  writeFileSync(other, '')
  await run('runtime-register-autostart')
  const entry = startupFile('QuorelModelRuntime')
  const settings = path.join(home, 'TavrinLauncher', 'runtime-autostart.json')
  for (const [program, isLeft] of [
    [other, true],
    [moved, false],
  ] as const) {
    // Keeps the valid settings and exchanges just the program, so that the entry seems to come
    // from another installation.
    writeFileSync(settings, JSON.stringify({ ...JSON.parse(readFileSync(settings, 'utf8')), program }))
    // Puts an entry of the same program into the registry, since an uninstaller has to judge both
    // places alike.
    writeRegistryText(startKey, 'QuorelModelRuntime', `"${program}" runtime-autostart`)
    // This folder holds neither program, so what decides is whether the registered program still
    // exists.
    await run('runtime-unregister-autostart', '--owner_root', path.join(home, 'uninstalled', 'resources'))
    expect([existsSync(entry), readRegistryText(startKey, 'QuorelModelRuntime') !== null]).toEqual([isLeft, isLeft])
  }
})

test('Windows does not take away what the user has started otherwise in the meantime', async () => {
  // The launcher names itself, so that a watchdog guards what it has started
  vi.stubEnv('LAUNCHER_PROCESS', String(process.pid))
  await run('runtime-register-autostart')
  // A runtime in slow mode counts as another one for the start at sign-in, even on the same letter
  // and for the same VTube Studio.
  await run('launch-all', '--use_slow_mode')
  // Taken back before the next process starts, since that one would inherit the variable.
  vi.unstubAllEnvs()
  // With `--hidden` the command does the work itself. It ends soon because it finds the other
  // runtime; if it had prepared its own, it would stay to guard it.
  await endOf(start('runtime-autostart', '--hidden'))
  expect(await run('check-slow-mode')).toMatchObject({ enabled: true })
  await run('runtime-unregister-autostart')
})

test('a foreign drive on the letter stays untouched', async () => {
  // An ordinary folder in the drive's place, without any record of a runtime, plays a drive that
  // belongs to the user.
  mkdirSync(driveRoot('O'), { recursive: true })
  writeFileSync(path.join(driveRoot('O'), 'holiday.jpg'), '')
  // Leads from the model folder to the drive, much like a link of the launcher's own, so the stop
  // must not go by the target alone.
  symlinkSync(driveRoot('O'), modelFolder('From my drive'))
  expect(await run('prepare-encrypted-runtime')).toMatchObject({
    code: 'VFS_START_FAILED',
    reason: 'drive_letter_in_use',
  })
  // The path exists, yet nothing shows that the launcher has made it.
  expect(await run('runtime-mount-status')).toMatchObject({
    active: false,
    mount_path_exists: true,
    launcher_runtime_evidence: false,
  })
  await run('stop')
  expect(existsSync(path.join(modelFolder('From my drive'), 'holiday.jpg'))).toBe(true)
  // Removes the link alone. The folder behind it goes with the next line.
  rmSync(modelFolder('From my drive'))
  rmSync(driveRoot('O'), { recursive: true })
})

test('another VTube Studio gets the drive only when the one that uses it has closed', async () => {
  const other = await startSimulatedVts({ running: false })
  await makeSampleModels(other.folder)
  // As with the letter, the later `--vts` replaces the one that `run` puts in front.
  const prepareOther = () => run('prepare-encrypted-runtime', '--vts', other.folder)
  await run('launch-all')
  expect(await prepareOther()).toMatchObject({ success: false, reason: 'used_by_other_vts' })
  // The refused request must not have cost the running VTube Studio its models.
  expect(existsSync(modelFolder('Yuzu'))).toBe(true)
  await vts.quit()
  expect(await prepareOther()).toMatchObject({ success: true })
  // The cleanup names the first VTube Studio's folder, so this runtime is stopped here, while the
  // folder it belongs to still exists.
  await run('stop', '--vts', other.folder)
  await other.stop()
})

test('models of the previous launcher go only when the user agrees', async () => {
  // A folder with this marker file is taken for one that the previous launcher has left.
  mkdirSync(modelFolder('Old'), { recursive: true })
  writeFileSync(path.join(modelFolder('Old'), 'kestrow_model.json'), '{}')
  expect(await run('prepare-encrypted-runtime')).toMatchObject({ code: 'OLD_MODELS_DETECTED', old_models: ['Old'] })
  // A reset doesn't count as consent, so the old folder survives it; `--confirm_cleanup` does.
  await run('reset')
  expect(existsSync(modelFolder('Old'))).toBe(true)
  expect(await run('prepare-encrypted-runtime', '--confirm_cleanup')).toMatchObject({ success: true })
  expect(existsSync(modelFolder('Old'))).toBe(false)
})

test('a damaged model stops only the user who wants it', async () => {
  const file = path.join(vts.folder, 'Broken.dat')
  const whole = readFileSync(path.join(vts.folder, 'Yuzu.dat'))
  // Cuts the last 50 bytes off. The beginning stays intact, so the model's name can still be read
  // from the file.
  writeFileSync(file, whole.subarray(0, -50))
  expect(await run('prepare-encrypted-runtime')).toMatchObject({
    success: true,
    corrupted_files: expect.arrayContaining([file]),
  })
  // The name comes from the content, a copy of Yuzu, and not from the file name Broken.
  expect(await run('launch', '--dat', file)).toMatchObject({
    code: 'DECRYPT_FAILED',
    repairable_dat_files: [{ path: file, full_decrypt_failed: true, model_name: 'Yuzu' }],
  })
  // This sample is damaged in another way, which gives another code and a false
  // `full_decrypt_failed`.
  expect(await run('launch', '--dat', path.join(vts.folder, 'aurora_v2.dat'))).toMatchObject({
    code: 'DAT_CORRUPTED',
    repairable_dat_files: [{ full_decrypt_failed: false }],
  })
  rmSync(file)
})

test('a model on stage stays when its new file is damaged', async () => {
  const file = path.join(vts.folder, 'Mochi.dat')
  const whole = readFileSync(file)
  await run('prepare-encrypted-runtime')
  change('Mochi', 'note.txt', 'mine')
  // Damages the file while the runtime is up, so the folder that is laid out already is the one
  // good copy in use.
  writeFileSync(file, whole.subarray(0, -50))
  expect(await run('prepare-encrypted-runtime')).toMatchObject({ corrupted_files: expect.arrayContaining([file]) })
  expect(await run('encrypted-runtime-status')).toMatchObject({ ready: true })
  expect(existsSync(path.join(modelFolder('Mochi'), 'note.txt'))).toBe(true)
  // The old content comes back with a new file time. The preparation has to accept the file again
  // without dropping the user's note.
  writeFileSync(file, whole)
  expect((await run('prepare-encrypted-runtime')).corrupted_files).not.toContain(file)
  expect(readFileSync(path.join(modelFolder('Mochi'), 'note.txt'), 'utf8')).toBe('mine')
})

test('a new version of a model brings hotkeys for its new expressions alone, on keys that the user has left free', async () => {
  const file = path.join(vts.folder, 'Yuzu.dat')
  const whole = readFileSync(file)
  const hotkeys = () => hotkeysOf(JSON.parse(readFileSync(path.join(modelFolder('Yuzu'), 'Yuzu.vtube.json'), 'utf8')))
  await run('launch-all')
  await run('load-model', '--product', 'Yuzu')
  // Splits the hotkeys by their part in the test: the first is deleted by the user, the second
  // moves to F9, and the others stay as they are.
  const [deleted, changed, ...others] = hotkeys() as [UnknownRecord, UnknownRecord, ...UnknownRecord[]]
  const users = [{ ...changed, Triggers: { Trigger1: 'F9' } }, ...others]
  await vts.user.changeModelSettings({ Hotkeys: users as never })
  await run('stop')

  const folder = path.join(home, 'new version')
  writeSampleModel(folder, sampleModels.find(({ folderName }) => folderName === 'Yuzu') as SampleModel)
  // The new version brings two expressions, each with a hotkey. One wants F9, which the user has
  // just taken, the other F10, which is free. The repeated digit gives each an ID of 32 characters
  // of its own.
  const brought = ['F9', 'F10'].map((Trigger1, index) => {
    writeFileSync(path.join(folder, 'expressions', `new ${index}.exp3.json`), '{}')
    const HotkeyID = `${index}`.repeat(32)
    return { ...deleted, HotkeyID, Name: `New ${index}`, File: `new ${index}.exp3.json`, Triggers: { Trigger1 } }
  })
  const configuration = path.join(folder, 'Yuzu.vtube.json')
  const model = JSON.parse(readFileSync(configuration, 'utf8'))
  writeFileSync(configuration, JSON.stringify({ ...model, Hotkeys: [...model.Hotkeys, ...brought] }))
  // Overwrites the model file in place. `readProduct` is an argument and so reads the old file
  // before it is replaced.
  await writeEncryptedModel(folder, readProduct(file), file)

  const keys = () => hotkeys().map(({ Name, Triggers }) => [Name, (Triggers as UnknownRecord).Trigger1])
  const usersKeys = users.map(({ Name, Triggers }) => [Name, (Triggers as UnknownRecord).Trigger1])
  await run('launch-all')
  // New 0 arrives without a key because F9 is the user's, New 1 keeps F10, and the hotkey that the
  // user had deleted doesn't return.
  expect(keys()).toEqual([...usersKeys, ['New 0', ''], ['New 1', 'F10']])
  await run('load-model', '--product', 'Yuzu')
  // The user deletes both new hotkeys. The version is the same at the next preparation, so they
  // must stay away.
  await vts.user.changeModelSettings({ Hotkeys: users as never })
  await run('stop')
  await run('prepare-encrypted-runtime')
  expect(keys()).toEqual(usersKeys)
  // Later tests use Yuzu as well and expect the original file.
  writeFileSync(file, whole)
})

test('a model on stage gets its new version once it has left the stage, however late VTube Studio saves it', async () => {
  const file = path.join(vts.folder, 'Yuzu.dat')
  const note = path.join(modelFolder('Yuzu'), 'version.txt')
  const whole = readFileSync(file)
  await run('launch-all')
  await run('load-model', '--product', 'Yuzu')
  await vts.configure({ modelSaveDelay: 1000 })
  const folder = mkdtempSync(path.join(home, 'version-'))
  writeSampleModel(folder, sampleModels.find(({ folderName }) => folderName === 'Yuzu') as SampleModel)
  writeFileSync(path.join(folder, 'version.txt'), 'new')
  await writeEncryptedModel(folder, readProduct(file), file)

  // Creates a change that VTube Studio writes a second after the model has left the stage.
  await vts.user.pressHotkey('Blush')
  await run('prepare-encrypted-runtime')
  // Yuzu is on stage, so its folder still holds the old version.
  expect(existsSync(note)).toBe(false)
  // Clears what has gathered so far, so that the warning checked below comes from the load alone.
  takeWarnings()
  expect(await run('load-model', '--product', 'Yuzu')).toMatchObject({ success: true })
  expect(takeWarnings().warning_en).toMatch(/^There is a new version of Yuzu/)
  await vts.user.loadModel('Inky')
  // Off the stage the old version is no longer loaded; a preparation has to bring in the new one
  // first.
  expect(await run('load-model', '--product', 'Yuzu')).toMatchObject({ code: 'ENCRYPTED_RUNTIME_NOT_READY' })
  await run('prepare-encrypted-runtime')
  expect(await run('load-model', '--product', 'Yuzu')).toMatchObject({ success: true })
  expect([readFileSync(note, 'utf8'), takeWarnings()]).toEqual(['new', {}])
  // The expression was saved late, after the switch to Inky, and still has to be carried over into
  // the new version.
  expect(readFileSync(path.join(modelFolder('Yuzu'), 'Yuzu.vtube.json'), 'utf8')).toContain('"blush_soft.exp3.json"\n')
  await vts.configure({ modelSaveDelay: 0 })
  writeFileSync(file, whole)
})

test('a model whose file is deleted stays until VTube Studio is closed', async () => {
  const file = path.join(vts.folder, 'Mochi.dat')
  const whole = readFileSync(file)
  await run('launch-all')
  rmSync(file)
  // VTube Studio is running and may show Mochi, so a missing model file is no reason yet to remove
  // the folder.
  await run('prepare-encrypted-runtime')
  expect(await vts.isRunning()).toBe(true)
  expect(existsSync(path.join(modelFolder('Mochi'), 'Mochi.vtube.json'))).toBe(true)
  await vts.quit()
  await run('prepare-encrypted-runtime')
  expect(existsSync(modelFolder('Mochi'))).toBe(false)
  writeFileSync(file, whole)
})

test('one file that cannot be read does not keep the others from starting', async () => {
  // A folder whose name ends like a model file, and a link that leads nowhere.
  const [folder, lost] = ['Backup.dat', 'Lost.dat'].map(name => path.join(vts.folder, name)) as [string, string]
  mkdirSync(folder)
  symlinkSync(path.join(home, 'nowhere'), lost)
  const prepared = await run('prepare-encrypted-runtime')
  expect(prepared).toMatchObject({ success: true, corrupted_files: expect.arrayContaining([lost]) })
  // The folder is passed over, since it is no model file at all. The dead link is reported, as it
  // could be a model that the user misses.
  expect(prepared.corrupted_files).not.toContain(folder)
  // What can't be read isn't called damaged: the code says that the file is not accessible now.
  expect(await run('launch', '--dat', lost)).toMatchObject({ code: 'PROJECTION_FILE_IN_USE' })
  for (const place of [folder, lost]) rmSync(place, { recursive: true })
})

test('a reset of a model that is not there stops nothing', async () => {
  await run('prepare-encrypted-runtime')
  // `resetNamed` looks the model up before anything is stopped, and an unknown name ends the
  // command there.
  expect(await run('reset-model', '--model', 'Nobody')).toMatchObject({ success: false, error: expect.any(String) })
  expect(await run('runtime-mount-status')).toMatchObject({ active: true })
})

test('of two models with one name each can be loaded', async () => {
  const twin = modelFolder('Inky twin')
  cpSync(modelFolder('Inky'), twin, { recursive: true })
  const file = path.join(twin, 'Inky.vtube.json')
  // The copy needs an ID of its own, by which the checks below tell which of the two was loaded.
  const modelID = 'a'.repeat(32)
  writeFileSync(file, JSON.stringify({ ...JSON.parse(readFileSync(file, 'utf8')), ModelID: modelID }))
  await vts.start()
  // The second model of a name is addressed by a number in brackets, the first by the plain name.
  expect(await run('load-model', '--product', 'Inky (2)')).toMatchObject({ success: true, modelID })
  expect(await run('load-model', '--product', 'Inky')).toMatchObject({ modelID: expect.not.stringContaining(modelID) })
  rmSync(twin, { recursive: true })
})

test('a reset can take the launcher’s own hotkeys out of plain models', async () => {
  const file = path.join(modelFolder('Inky'), 'Inky.vtube.json')
  const model = JSON.parse(readFileSync(file, 'utf8'))
  // A copy of an ordinary hotkey with an ID that marks it as the launcher's own, put in front of
  // the user's hotkeys.
  const ours = { ...model.Hotkeys[0], HotkeyID: launcherHotkeyID('background', 'beach'), Action: 'ChangeBackground' }
  writeFileSync(file, JSON.stringify({ ...model, Hotkeys: [ours, ...model.Hotkeys] }))
  expect(await run('reset', '--clean_vtube_hotkeys')).toMatchObject({
    success: true,
    vtube_hotkeys_cleaned: { removed: 1, changed: 1, errors: [] },
  })
  // The user's hotkeys remain with the same content and in the same order.
  expect(JSON.parse(readFileSync(file, 'utf8')).Hotkeys).toEqual(model.Hotkeys)
})

test('all models go back to their state before the last session, or to their model files, and forward again', async () => {
  await useLooks({ Mochi: 'blue' })
  // Yuzu has its first change in this session, so before it there is no saved state to go back to.
  await useLooks({ Mochi: 'red', Yuzu: 'red' })
  const partly = {
    mode: 'previous_restored_partial',
    restored_count: 1,
    reset_count: 1,
    recovery_backup: expect.any(String),
  }
  expect(await run('restore-previous')).toMatchObject(partly)
  // Mochi goes back to blue, the restored one, and Yuzu to its model file, the reset one, hence
  // the count of one each.
  expect(await looks()).toEqual({ Mochi: 'blue', Yuzu: null })
  // A second call takes the first one back, so both models are red again.
  expect(await run('restore-previous')).toMatchObject({ mode: 'restore_undone', restored_count: 2 })
  expect(await looks()).toEqual({ Mochi: 'red', Yuzu: 'red' })
})

// `isUsedSince` tells whether Mochi is changed once more between the reset and the restore.
test.each<{ readonly reset: readonly [CommandName, ...string[]]; readonly isUsedSince: boolean }>([
  { reset: ['reset-model', '--model', 'Mochi'], isUsedSince: false },
  { reset: ['reset-model', '--model', 'Mochi'], isUsedSince: true },
  { reset: ['reset'], isUsedSince: true },
])('a reset alone is undone, other models stay as they are: $reset, $isUsedSince', async ({ reset, isUsedSince }) => {
  await useLooks({ Mochi: 'blue', Yuzu: 'blue' })
  await useLooks({ Yuzu: 'red' })
  expect(await run(...reset)).toMatchObject({ success: true, recovery_backup: expect.any(String) })
  if (isUsedSince) await useLooks({ Mochi: 'as delivered' })
  expect(await run('restore-previous')).toMatchObject({ mode: 'reset_undone', reset_count: 0 })
  // Red for Yuzu shows that the reset alone was undone. Going back by a whole session would have
  // made it blue.
  expect(await looks()).toEqual({ Mochi: 'blue', Yuzu: 'red' })
})

test('a reset can still be undone after models were used in VTube Studio for days without a change', async () => {
  const use = async (product: string, change = async () => {}) => {
    await run('launch-all')
    await run('load-model', '--product', product)
    await change()
    await run('stop')
  }
  await use('Yuzu', () => vts.user.changeModelSettings({ PhysicsSettings: { Use: true, PhysicsStrength: 77 } }))
  await run('reset')
  // Three sessions without a change by the user. None of them may count as newer than the reset,
  // or the restore would go back to the wrong state.
  for (const product of ['Yuzu', 'Mochi', 'Yuzu']) await use(product)
  expect(await run('restore-previous')).toMatchObject({ mode: 'reset_undone', restored_models: ['Yuzu'] })
  await run('prepare-encrypted-runtime')
  expect(readFileSync(path.join(modelFolder('Yuzu'), 'Yuzu.vtube.json'), 'utf8')).toContain('"PhysicsStrength": 77')
})

test('when another model was changed since a reset, all go back, and forward again', async () => {
  await useLooks({ Mochi: 'green' })
  await useLooks({ Mochi: 'blue', Yuzu: 'blue' })
  await run('reset-model', '--model', 'Mochi')
  await useLooks({ Yuzu: 'spoilt' })
  // Yuzu has changed since Mochi was reset, so undoing the reset alone is no longer the answer.
  // Both return to blue: Mochi from before its reset, Yuzu from before the spoilt look.
  expect(await run('restore-previous')).toMatchObject({ mode: 'previous_restored', restored_count: 2 })
  expect(await looks()).toEqual({ Mochi: 'blue', Yuzu: 'blue' })
  await run('restore-previous')
  // Forward again means the state just before the restore: Mochi reset, without a look, and Yuzu
  // spoilt.
  expect(await looks()).toEqual({ Mochi: null, Yuzu: 'spoilt' })
})

/**
 * Shortens the watchdog's defaults of 2, 60 and 1.5 seconds, so that tests needn't wait for them.
 */
const quickly = ['--watchdog_poll_seconds', '0.05', '--watchdog_interval', '0.3', '--watchdog_settle_seconds', '0.1']

function start(command: CommandName, ...items: string[]): ChildProcess {
  const main = fileURLToPath(new URL('../main.ts', import.meta.url))
  const child = spawn(process.execPath, [main, command, '--vts', vts.folder, '--mount', 'O', ...items], {
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  children.push(child)
  return child
}

async function endOf(child: ChildProcess): Promise<void> {
  // The exit event comes once, so waiting for it after the end would hang. A killed process has a
  // signal code and no exit code, which is why both are checked.
  if (child.exitCode === null && child.signalCode === null) await once(child, 'exit')
}

/** Runs a command in this process, many times faster than in a new one. */
async function run(command: CommandName, ...items: string[]): Promise<AnyAnswer> {
  const args = argumentsIn(['--vts', vts.folder, '--mount', 'O', ...items])
  // The entry in `commands` is a function that first gives the command itself, which is then
  // called with the same kind of context as from the command line.
  const result = await (await commands[command]())({ args, progress: () => {}, log: () => {} })
  // Some commands answer with null; a test that expects members of an answer should fail here with
  // the command's name.
  if (!result) throw new Error(`${command} gave no result`)
  return result
}

function modelFolder(name: string): string {
  return path.join(vts.folders.models, name)
}

/** Prepares the runtime, changes these models' looks, and stops it. */
async function useLooks(looksOf: Readonly<Record<string, string>>): Promise<void> {
  await run('prepare-encrypted-runtime')
  for (const [model, look] of Object.entries(looksOf)) change(model, 'look.txt', look)
  await run('stop')
}

async function looks() {
  // The model folders exist while a runtime is up, so one is prepared first. It stays up
  // afterwards.
  await run('prepare-encrypted-runtime')
  const lookOf = (model: string) => {
    const file = path.join(modelFolder(model), 'look.txt')
    // Null means that the model has no look file, as in its delivered state.
    return existsSync(file) ? readFileSync(file, 'utf8') : null
  }
  return { Mochi: lookOf('Mochi'), Yuzu: lookOf('Yuzu') }
}

/** Changes a model's file in the folder that VTube Studio sees, as VTube Studio or the user would. */
function change(model: string, file: string, content: string): void {
  writeFileSync(path.join(modelFolder(model), file), content)
}

/**
 * Holds a file of a model open, as an image editor would on Windows. On Linux only a running program keeps others from
 * writing its file.
 */
async function openInEditor(model: string) {
  const file = path.join(modelFolder(model), 'editor')
  // A copy of the sleep program inside the model's folder, executable so that it can run from
  // there.
  writeFileSync(file, readFileSync('/bin/sleep'), { mode: 0o755 })
  const editor = spawn(file, ['20'])
  await once(editor, 'spawn')
  return {
    async close() {
      editor.kill()
      // Waits until the process is gone, because its file stays blocked until then.
      await once(editor, 'close')
    },
  }
}

async function dropDrive(): Promise<void> {
  // Ends the process that holds the drive's lock, without the steps of a proper stop, so the
  // record of the runtime remains.
  await endLockHolder(driveLock('O'))
}

async function until(isTrue: () => Promise<boolean>): Promise<void> {
  // Allows 30 seconds, as the awaited states come from other processes whose start takes a while
  // on a busy machine.
  await expect.poll(isTrue, { interval: 50, timeout: 30_000 }).toBe(true)
}
