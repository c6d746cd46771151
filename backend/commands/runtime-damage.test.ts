/*
 * Checks that changes to encrypted models survive damage to the runtime: emptied records, cut
 * saves, unreadable folders, absent disks and sessions without a stop. The usual course is to
 * prepare the runtime through `run`, leave a mark such as `note.txt` in an unpacked model, break
 * something, and look for the mark after the next preparation. All tests share one simulated VTube
 * Studio and one state folder, so a test has to put back what it moved or added. The stop after
 * each test must succeed before the saves are deleted, so that the next test begins with models as
 * delivered.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { delay } from '../../shared/async/time-limit.ts'
import type { AnyAnswer } from '../../shared/results.ts'
import { makeSampleModels } from '../../simulators/models/index.ts'
import { type SimulatedVts, startSimulatedVts } from '../../simulators/vts/index.ts'
import { argumentsIn } from '../command-line.ts'
import { type SealedEntry, seal } from '../models/sealed-file.ts'
import { takeWarnings } from '../notices.ts'
import { driveLock, endLockHolder } from '../runtime/runtime-lock.ts'
import { hotkeysOf, withTriggers } from '../vts/hotkey-plan.ts'
import { changeModelFile, listModelFiles } from '../vts/model-file.ts'
import { type CommandName, commands } from './index.ts'

const home = mkdtempSync(path.join(os.tmpdir(), 'runtime-damage-'))
const state = path.join(home, 'TavrinLauncher')
// The tests look for records, saves and backups in `state`, so this has to point to `home` before
// the first command runs.
process.env.APPDATA = home
process.env.NODE_COMPILE_CACHE = path.join(home, 'compiled')
let vts: SimulatedVts

beforeAll(async () => {
  vts = await startSimulatedVts({ running: false, settings: { modelLoadPause: 0, modelLoadTime: 20 } })
  await makeSampleModels(vts.folder)
  rmSync(path.join(vts.folder, 'aurora_v2.dat'))
})
afterEach(async () => {
  // The stop comes before the deletion because it saves open changes itself. The other way round,
  // its save would reach the next test.
  expect(await run('stop')).toMatchObject({ success: true })
  for (const folder of ['encrypted_cache', 'recovery_backups']) {
    rmSync(path.join(state, folder), { recursive: true, force: true })
  }
  // Called for its effect: a warning left waiting here would turn up in the next test.
  takeWarnings()
})
afterAll(async () => {
  await vts.stop()
  rmSync(home, { recursive: true, force: true })
})

test.each([
  ['record', 'runtime.json'],
  ['snapshot', 'snapshots/Yuzu.json'],
])('an empty %s of the runtime costs no change and blocks no stop', async (_name, file) => {
  await run('prepare-encrypted-runtime')
  writeFileSync(noteOf('Yuzu'), 'mine')
  const textures = path.join(path.dirname(noteOf('Yuzu')), 'icon.png')
  // A deleted file is a change like an edited one, so the picture must still be missing after the
  // next preparation.
  rmSync(textures)
  // Emptied only after the changes were made, so the stop has to save them without what this file
  // held.
  writeFileSync(path.join(state, 'runtime', 'O', file), '')
  expect(await run('stop')).toMatchObject({ success: true, cacheCommitted: true, cacheCommit: { saved: ['Yuzu'] } })
  await run('prepare-encrypted-runtime')
  expect(readFileSync(noteOf('Yuzu'), 'utf8')).toBe('mine')
  expect(existsSync(textures)).toBe(false)
})

test('a damaged cache gives way to the state before, and the user is told from when that is', async () => {
  // Two rounds leave two saved states. Once the one with `newest` is damaged, `older` is what
  // remains to fall back on.
  for (const note of ['older', 'newest']) {
    await run('prepare-encrypted-runtime')
    writeFileSync(noteOf('Yuzu'), note)
    await run('stop')
  }
  const cache = path.join(state, 'encrypted_cache', 'Yuzu.cache')
  const damaged = readFileSync(cache).subarray(0, -20)
  writeFileSync(cache, damaged)
  await run('prepare-encrypted-runtime')
  expect(readFileSync(noteOf('Yuzu'), 'utf8')).toBe('older')
  // The warning has to name the model, the date of the state now in use, and the file that keeps
  // the damaged save. That file must hold the damaged bytes unchanged.
  expect(takeWarnings().warning_en).toMatch(/^Yuzu: .* Those of \d{4}-.*Yuzu\.cache\.corrupt\.bak$/)
  expect(readFileSync(`${cache}.corrupt.bak`).equals(damaged)).toBe(true)
})

test('a model that VTube Studio has left half saved starts from the last whole state', async () => {
  await run('prepare-encrypted-runtime')
  writeFileSync(noteOf('Yuzu'), 'kept')
  await run('stop')
  await run('prepare-encrypted-runtime')
  // The JSON breaks off inside a string. No stop follows, so the preparation below meets this file
  // in a runtime that is still up.
  writeFileSync(path.join(path.dirname(noteOf('Yuzu')), 'Yuzu.vtube.json'), '{"Name": "Yu')
  await run('prepare-encrypted-runtime')
  expect(takeWarnings().warning_en).toContain('Yuzu')
  expect(await run('launch-all')).toMatchObject({ success: true })
  // Loading it on stage shows that VTube Studio can read the configuration again, which the note
  // alone would not prove.
  expect(await run('load-model', '--product', 'Yuzu')).toMatchObject({ success: true })
  expect(readFileSync(noteOf('Yuzu'), 'utf8')).toBe('kept')
})

test('a session ends when the computer is switched off, and its state can be restored', async () => {
  await run('prepare-encrypted-runtime')
  writeFileSync(noteOf('Yuzu'), 'monday')
  // No stop runs here, so `monday` exists only among the unpacked files. The next preparation has
  // to find it there and keep it.
  await endLockHolder(driveLock('O'))
  await vts.start()
  await run('prepare-encrypted-runtime')
  expect(readFileSync(noteOf('Yuzu'), 'utf8')).toBe('monday')
  writeFileSync(noteOf('Yuzu'), 'tuesday')
  // `tuesday` was never saved by a stop. The state to return to is the one with which the
  // interrupted session ended, so `monday` must come back.
  expect(await run('restore-previous')).toMatchObject({ mode: 'previous_restored' })
  await run('prepare-encrypted-runtime')
  expect(readFileSync(noteOf('Yuzu'), 'utf8')).toBe('monday')
})

test('what a power cut has left blank comes from the model file and the last save', async () => {
  await run('prepare-encrypted-runtime')
  writeFileSync(noteOf('Yuzu'), 'kept')
  await run('stop')
  await run('prepare-encrypted-runtime')
  const picture = path.join(path.dirname(noteOf('Yuzu')), 'icon.png')
  const before = readFileSync(picture)
  for (const file of [picture, noteOf('Yuzu')]) {
    const { atime, mtime, size } = statSync(file)
    writeFileSync(file, Buffer.alloc(size))
    // Both files keep their size but hold only zero bytes. The picture also gets its former times
    // back, so neither size nor time gives it away and only its content can tell. The note keeps
    // its new time.
    if (file === picture) utimesSync(file, atime, mtime)
  }
  await endLockHolder(driveLock('O'))
  await run('prepare-encrypted-runtime')
  expect(takeWarnings().warning_en).toContain('Yuzu')
  // Two sources are needed: the picture was delivered with the model, while the note exists only
  // in the last save.
  expect([readFileSync(picture).equals(before), readFileSync(noteOf('Yuzu'), 'utf8')]).toEqual([true, 'kept'])
})

test('a reset of one model leaves the settings of another one that has its name', async () => {
  const twin = path.join(vts.folder, 'Yuzu_v2.dat')
  // A copy with the same bytes has the same product and model name inside. Only the file name
  // tells the two apart, so the reset has to go by that.
  writeFileSync(twin, readFileSync(path.join(vts.folder, 'Yuzu.dat')))
  await run('prepare-encrypted-runtime')
  for (const model of ['Yuzu', 'Yuzu_v2']) writeFileSync(noteOf(model), 'mine')
  await run('reset-model', '--model', 'Yuzu')
  await run('prepare-encrypted-runtime')
  expect(['Yuzu', 'Yuzu_v2'].map(model => existsSync(noteOf(model)))).toEqual([false, true])
  rmSync(twin)
})

test('a stop with the wrong drive letter saves the runtime all the same', async () => {
  await run('prepare-encrypted-runtime')
  writeFileSync(noteOf('Yuzu'), 'mine')
  expect(await run('stop', '--mount', 'X')).toMatchObject({ cacheCommit: { saved: ['Yuzu'] }, vfsUnmounted: true })
})

test('a runtime is found, continued and stopped through another path to the same VTube Studio', async () => {
  const link = path.join(home, 'link to VTube Studio')
  symlinkSync(vts.folder, link)
  await run('prepare-encrypted-runtime')
  writeFileSync(noteOf('Yuzu'), 'mine')
  const recordFile = path.join(state, 'runtime', 'O', 'runtime.json')
  // Read anew at each call, so that the values before and after the second preparation can be
  // compared.
  const session = () => JSON.parse(readFileSync(recordFile, 'utf8')).session
  const before = session()
  expect(await run('runtime-mount-status', '--vts', link)).toMatchObject({ active: true })
  expect(await run('prepare-encrypted-runtime', '--vts', link)).toMatchObject({ success: true })
  // The same session shows that the preparation through the link continued the runtime. A new one
  // could have lost the note, which is not saved yet.
  expect(session()).toBe(before)
  expect(await run('stop', '--mount', 'X')).toMatchObject({ cacheCommit: { saved: ['Yuzu'] }, vfsUnmounted: true })
  rmSync(link)
})

test('while the disk with the saved changes is away, nothing is restored or reset, and the user is told once', async () => {
  await run('prepare-encrypted-runtime')
  writeFileSync(noteOf('Yuzu'), 'mine')
  await run('stop')
  const cache = path.join(state, 'encrypted_cache')
  renameSync(cache, `${cache} away`)
  // The link leads nowhere, as when a folder was moved to a disk that is now unplugged. To the
  // commands this must not look like a folder without saves.
  symlinkSync(path.join(home, 'no such disk'), cache)
  for (const command of ['restore-previous', 'reset-model'] as const) {
    expect(await run(command, '--model', 'Yuzu')).toMatchObject({
      success: false,
      error_en: expect.stringContaining('disk may not be'),
    })
  }
  // Drops what the refused commands may have left, so the next check sees the warning of the
  // preparation alone.
  takeWarnings()
  await run('prepare-encrypted-runtime')
  expect(takeWarnings().warning_en).toMatch(
    /^The saved changes .* start as they were delivered\. .* disk may not be .*$/,
  )
  await run('prepare-encrypted-runtime')
  // The disk is still away, but the user already knows, so a second preparation has to stay
  // silent.
  expect(takeWarnings()).toEqual({})
  await run('stop')
  // The link has to go first, since a folder can't be renamed onto it.
  rmSync(cache)
  renameSync(`${cache} away`, cache)
  await run('prepare-encrypted-runtime')
  expect(readFileSync(noteOf('Yuzu'), 'utf8')).toBe('mine')
})

test('a reset is not undone by what an earlier drive letter still holds', async () => {
  await run('prepare-encrypted-runtime')
  writeFileSync(noteOf('Yuzu'), 'mine')
  // The change stays behind on O without having been saved.
  await endLockHolder(driveLock('O'))
  // The record can't be read while the models start on another letter
  const giveBack = refuse(path.join(state, 'runtime', 'O'))
  await run('prepare-encrypted-runtime', '--mount', 'Q')
  giveBack()
  // O can be read again, and its folder still holds the note. The reset runs for Q, but has to
  // cover that leftover too, or the next preparation would bring the note back.
  expect(await run('reset', '--mount', 'Q')).toMatchObject({ success: true, recovery_backup: expect.any(String) })
  await run('prepare-encrypted-runtime', '--mount', 'Q')
  expect(existsSync(noteOf('Yuzu'))).toBe(false)
  await run('stop', '--mount', 'Q')
})

test('a model with a very long name is there like any other; one without files is named and left out', async () => {
  // In UTF-8, 79 characters of three bytes make 237 bytes, and 241 with `.dat`. Common file
  // systems allow 255 bytes for a name, and an ending like `.cache.corrupt.bak` with its 18 bytes
  // reaches exactly that.
  const longName = `${'星'.repeat(79)}.dat`
  const empty = path.join(vts.folder, 'Empty.dat')
  writeFileSync(path.join(vts.folder, longName), readFileSync(path.join(vts.folder, 'Yuzu.dat')))
  writeFileSync(empty, seal({ product_name: 'Empty', model_name: 'Empty' }, []))
  const prepared = await run('prepare-encrypted-runtime')
  // The file without entries is reported, yet the preparation as a whole succeeds, and the status
  // below is still ready.
  expect(prepared).toMatchObject({ success: true, corrupted_files: [empty] })
  expect(prepared.models).toEqual(expect.arrayContaining(['Mochi', 'Yuzu', longName.slice(0, -4)]))
  expect(await run('encrypted-runtime-status')).toMatchObject({ ready: true })

  // Found by its first character, so the test does not depend on how the runtime writes such a
  // long name.
  const folder = readdirSync(vts.folders.models).find(name => name.startsWith('星')) ?? ''
  const note = path.join(vts.folders.models, folder, 'note.txt')
  writeFileSync(note, 'mine')
  expect(await run('stop')).toMatchObject({ cacheCommit: { saved: [longName.slice(0, -4)] } })
  await run('prepare-encrypted-runtime')
  expect(readFileSync(note, 'utf8')).toBe('mine')
  expect(await run('restore-previous')).toMatchObject({ reset_count: 1 })
  for (const file of [empty, path.join(vts.folder, longName)]) rmSync(file)
})

test('slow mode keeps unsaved changes while the disk of VTube Studio is away, also beside another VTube Studio', async () => {
  const away = `${vts.folder} on a disk that is away`
  const others = await startSimulatedVts({ running: false })
  await makeSampleModels(others.folder)
  await run('prepare-encrypted-runtime', '--use_slow_mode')
  writeFileSync(noteOf('Yuzu'), 'mine')
  renameSync(vts.folder, away)
  // With the folder gone, the unpacked files are out of reach. The stop has to fail, because
  // taking them for deleted would save a model without its files.
  expect(await run('stop')).toMatchObject({ success: false, code: 'VTS_FOLDER_MISSING', cacheCommitted: false })
  expect(await run('restore-previous')).toMatchObject({ success: false, code: 'VTS_FOLDER_MISSING' })
  const onOther = ['--vts', others.folder]
  // Slow mode was chosen for the first VTube Studio and must not carry over to this one.
  expect(await run('prepare-encrypted-runtime', ...onOther)).toMatchObject({ success: true, slow_mode: false })
  // This reset concerns the other VTube Studio only. The unsaved note of the first one must
  // outlast it, as the end of the test shows.
  expect(await run('reset', ...onOther)).toMatchObject({ success: true })

  renameSync(away, vts.folder)
  await run('prepare-encrypted-runtime', ...onOther)
  // `noteOf` looks into the first VTube Studio. Preparing the other one clears the unpacked model
  // away there, but must save its changes first, since the next preparation has to bring the note
  // back.
  expect(existsSync(noteOf('Yuzu'))).toBe(false)
  await run('prepare-encrypted-runtime')
  expect(readFileSync(noteOf('Yuzu'), 'utf8')).toBe('mine')
  await others.stop()
})

test('a model whose changes cannot be saved now does not keep those of the others from being saved', async () => {
  await run('prepare-encrypted-runtime')
  for (const model of ['Mochi', 'Yuzu']) writeFileSync(noteOf(model), 'mine')
  const giveBack = refuse(path.join(state, 'runtime', 'O', 'snapshots', 'Mochi.json'))
  expect(await run('stop')).toMatchObject({ success: false })
  // Yuzu's save must be there although the stop as a whole failed because of Mochi.
  expect(existsSync(path.join(state, 'encrypted_cache', 'Yuzu.cache'))).toBe(true)
  giveBack()
  // The list is compared in full. Yuzu was saved by the first stop and must not be saved again, so
  // only Mochi may appear.
  expect(await run('stop')).toMatchObject({ cacheCommit: { saved: ['Mochi'] } })
})

test('a model’s configuration that is missing for a moment does not count as deleted', async () => {
  await run('prepare-encrypted-runtime')
  writeFileSync(noteOf('Yuzu'), 'mine')
  // The model's path may lead through links, so the file is renamed at its real place.
  const configuration = realpathSync(path.join(path.dirname(noteOf('Yuzu')), 'Yuzu.vtube.json'))
  renameSync(configuration, `${configuration}.tmp`)
  // Not awaited, so that the stop runs while the file is missing. It returns after 300 ms, and the
  // stop has to wait for it instead of saving a deletion.
  const stopped = run('stop')
  await delay(300)
  renameSync(`${configuration}.tmp`, configuration)
  expect(await stopped).toMatchObject({ cacheCommitted: true, cacheCommit: { saved: ['Yuzu'] } })
  await run('prepare-encrypted-runtime')
  expect(readFileSync(noteOf('Yuzu'), 'utf8')).toBe('mine')
  expect(existsSync(path.join(path.dirname(noteOf('Yuzu')), 'Yuzu.vtube.json'))).toBe(true)
})

test('changes that a stop of the runtime could not save are saved by the next stop', async () => {
  await run('prepare-encrypted-runtime')
  writeFileSync(noteOf('Yuzu'), 'mine')
  const cache = path.join(state, 'encrypted_cache')
  // A file in the folder's place refuses everything that is saved
  writeFileSync(cache, '')
  expect(await run('stop')).toMatchObject({ success: false, cacheCommitted: false })
  rmSync(cache)
  // This works only if the failed stop has left the unpacked files and their record in place.
  expect(await run('stop')).toMatchObject({ success: true, cacheCommit: { saved: ['Yuzu'] } })
  await run('prepare-encrypted-runtime')
  expect(readFileSync(noteOf('Yuzu'), 'utf8')).toBe('mine')
})

test('the drive stays up while its folder cannot be read: the models may be on air', async () => {
  await run('prepare-encrypted-runtime')
  const folder = path.join(state, 'runtime', 'O')
  // The folder of the session is recognized by its name of twelve hexadecimal digits.
  const session = readdirSync(folder).find(name => /^[0-9a-f]{12}$/.test(name)) ?? ''
  const giveBack = refuse(path.join(folder, session))
  // For these 1.5 seconds every access to the folder fails, and the drive has to outlast that.
  await delay(1500)
  giveBack()
  expect(await run('runtime-mount-status')).toMatchObject({ active: true })
})

test('when all model files are held by another program, they are in use, not damaged, and are there at the next try', async () => {
  const files = readdirSync(vts.folder).filter(name => name.endsWith('.dat'))
  const giveBack = files.map(name => refuse(path.join(vts.folder, name)))
  expect(await run('launch', '--dat', path.join(vts.folder, 'Yuzu.dat'))).toMatchObject({
    success: false,
    code: 'PROJECTION_FILE_IN_USE',
  })
  // Launching one particular file has to fail, but preparing all of them succeeds with an empty
  // list, so the user can try again later.
  expect(await run('prepare-encrypted-runtime')).toMatchObject({ success: true, models: [] })
  expect(await run('reset-model', '--model', '糯米兔')).toMatchObject({ code: 'PROJECTION_FILE_IN_USE' })
  for (const give of giveBack) give()
  // As many models as files: not one was written off as damaged while it was held.
  expect((await run('prepare-encrypted-runtime')).models).toHaveLength(files.length)
})

test('a model file on a bad sector does not keep the others away', async () => {
  const bad = path.join(vts.folder, 'Bad sector.dat')
  // Can be opened, but reading it fails
  symlinkSync('/proc/self/mem', bad)
  const prepared = await run('prepare-encrypted-runtime')
  expect(prepared).toMatchObject({ models: expect.arrayContaining(['Yuzu']), corrupted_files: [bad] })
  rmSync(bad)
})

test('a folder that cannot be read does not count as empty', async () => {
  // Pairs a folder with a command that depends on reading it. If an error counted as an empty
  // folder, a reset could find nothing to back up, and a scan would show no models.
  const cases: readonly (readonly [folder: string, command: CommandName])[] = [
    [path.join(state, 'encrypted_cache'), 'reset'],
    [path.join(state, 'recovery_backups'), 'restore-previous'],
    [path.join(state, 'runtime'), 'check-slow-mode'],
    [vts.folder, 'restore-previous'],
    [vts.folder, 'reset-model'],
    [vts.folder, 'scan-catalog'],
    [vts.folder, 'encrypted-runtime-status'],
    [vts.folders.models, 'scan-catalog'],
  ]
  await run('prepare-encrypted-runtime')
  writeFileSync(noteOf('Yuzu'), 'mine')
  await run('stop')
  for (const [folder, command] of cases) {
    // Some of these folders may not exist yet, such as the backups, which are deleted after each
    // test. `refuse` needs something to rename.
    mkdirSync(folder, { recursive: true })
    const giveBack = refuse(folder)
    expect(await run(command), command).toMatchObject({ success: false, error: expect.any(String) })
    giveBack()
  }
  // After all the refused commands, the saved change must still be there, so none of them may have
  // done half of its work.
  await run('prepare-encrypted-runtime')
  expect(readFileSync(noteOf('Yuzu'), 'utf8')).toBe('mine')
})

test('a reset whose backup cannot be read is not undone, and other models keep their state', async () => {
  // Gives both models two saved states, so a wrong step back would show as `old`.
  for (const text of ['old', 'new']) {
    await run('prepare-encrypted-runtime')
    for (const model of ['Mochi', 'Yuzu']) writeFileSync(noteOf(model), text)
    await run('stop')
  }
  const { recovery_backup: backup } = await run('reset-model', '--model', 'Yuzu')
  const giveBack = refuse(path.join(String(backup), 'encrypted_cache', 'Yuzu.cache'))
  // Yuzu's backup can't be read now. The command has to fail and name the model, and must not go
  // back to an earlier state instead.
  expect(await run('restore-previous')).toMatchObject({ success: false, error_en: expect.stringContaining('Yuzu') })
  giveBack()
  // The failed attempt must not use up the backup: the same command now undoes the reset.
  expect(await run('restore-previous')).toMatchObject({ mode: 'reset_undone', restored_models: ['Yuzu'] })
  await run('prepare-encrypted-runtime')
  // Yuzu is back at its state before the reset. Mochi was part of neither command and must not
  // have moved to `old`.
  expect(['Mochi', 'Yuzu'].map(model => readFileSync(noteOf(model), 'utf8'))).toEqual(['new', 'new'])
})

test('models that were moved to another disk are not gone while it is away', async () => {
  const { models } = vts.folders
  renameSync(models, `${models} moved`)
  // The folder of the models itself is a dead link here, while the VTube Studio folder around it
  // is still there. An empty catalog would make the models look deleted.
  symlinkSync(path.join(home, 'no such disk'), models)
  expect(await run('scan-catalog')).toMatchObject({ success: false, code: 'VTS_FOLDER_MISSING' })
  rmSync(models)
  renameSync(`${models} moved`, models)
})

const content = Buffer.from('x')

// In the first case, `a` would have to be a file and, for `a/b`, a folder at the same time. The
// last one holds no content at all, only an entry that removes a file.
test.each<[string, readonly object[]]>([
  ['names that this system cannot have', ['a', 'a/b'].map(name => ({ path: name, content }))],
  ['a number for a name', [{ path: 5, content }]],
  ['nothing but a removal', [{ path: 'a.png', content: null }]],
])("a stranger's model with %s does not keep the others away", async (_what, entries) => {
  const file = path.join(vts.folder, 'Strange.dat')
  // The cast lets entries through that the type forbids, such as a number as the path.
  writeFileSync(file, seal({ product_name: 'Strange' }, entries as readonly SealedEntry[]))
  expect(await run('prepare-encrypted-runtime')).toMatchObject({ success: true, corrupted_files: [file] })
  rmSync(file)
})

test('a model that VTube Studio can never list does not restart it with each launch', async () => {
  const file = path.join(vts.folder, 'Picture.dat')
  // The model holds a picture but no configuration, so there is nothing that VTube Studio could
  // list.
  writeFileSync(file, seal({ product_name: 'Picture' }, [{ path: 'a.png', content }]))
  await run('launch-all')
  const starts = vts.runs().starts.length
  expect(await run('launch-all')).toMatchObject({ success: true })
  // Without new starts, the second launch has accepted that the model stays unlisted. Otherwise
  // each launch would interrupt a running VTube Studio.
  expect(vts.runs().starts).toHaveLength(starts)
  rmSync(file)
})

test.each<[CommandName, ...string[]]>([['reset-model', '--model', 'Yuzu'], ['restore-previous']])(
  'keys that were changed on stage outlast a stop, but not %s',
  async (...command) => {
    await run('launch-all')
    await run('load-model', '--product', 'Yuzu')
    const [file] = (await listModelFiles(vts.folders.models)).filter(({ path: place }) => place.includes('Yuzu'))
    if (!file) throw new Error('Yuzu is not there')
    const keys = () => hotkeysOf(JSON.parse(readFileSync(file.path, 'utf8'))).map(({ Triggers }) => Triggers)
    const keyF9 = { Trigger1: 'F9', Trigger2: '', Trigger3: '' }
    // Read before the change: its id tells which hotkey to change, and its triggers are what must
    // be back at the end.
    const [first] = hotkeysOf(JSON.parse(readFileSync(file.path, 'utf8')))
    await changeModelFile(file, withTriggers(new Map([[String(first?.HotkeyID), keyF9]])))

    expect(await run('stop')).toMatchObject({ cacheCommit: { saved: ['Yuzu'] } })
    await run('prepare-encrypted-runtime')
    expect(keys()[0]).toMatchObject(keyF9)
    await run(...command)
    await run('launch-all')
    // Only one stop has saved changes so far, so the state before it is the delivered one. That is
    // why a reset and a step back must both lead to the same keys.
    expect(keys()[0]).toEqual(first?.Triggers)
  },
)

async function run(command: CommandName, ...items: string[]): Promise<AnyAnswer> {
  // The items of a test follow the defaults. Tests with `--mount X` or another `--vts` rely on the
  // later value taking effect.
  const args = argumentsIn(['--vts', vts.folder, '--mount', 'O', ...items])
  // An entry of `commands` first delivers the command, which is then called with the context,
  // hence the two awaits.
  const result = await (await commands[command]())({ args, progress: () => {}, log: () => {} })
  if (!result) throw new Error(`${command} gave no result`)
  return result
}

/**
 * Makes every access to a path fail until the returned function is called. Permissions would not stop an administrator.
 */
function refuse(place: string): () => void {
  // The link points to itself, so the system gives up resolving it with an error, whoever asks.
  // The original waits beside it under another name, and the link has to be removed before it can
  // return.
  renameSync(place, `${place} aside`)
  symlinkSync(place, place)
  return () => {
    rmSync(place)
    renameSync(`${place} aside`, place)
  }
}

function noteOf(model: string): string {
  // The delivered models have no such file, so its presence shows a change by the user, and its
  // absence a model as delivered.
  return path.join(vts.folders.models, model, 'note.txt')
}
