/*
 * Runs the panel's status, synchronisation and background commands against a simulated VTube
 * Studio with model files on disk, and checks the answers as well as the loads and restarts they
 * took. Each test calls start itself, because its settings decide how the simulator saves and
 * loads models. The helpers read the shared vts variable, so they work only after that call. The
 * cleanup also fails a test during which the simulator has crashed.
 */
import { cpSync, existsSync, mkdirSync, readFileSync, renameSync, rmSync, symlinkSync } from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { isLauncherHotkeyID } from '../../shared/launcher-hotkeys.ts'
import type { UnknownRecord } from '../../shared/records.ts'
import { type SimulatedVts, type SimulatedVtsOptions, startSimulatedVts } from '../../simulators/vts/index.ts'
import { CommandArguments } from '../arguments.ts'
import type { Command } from '../command.ts'
import { takeWarnings } from '../notices.ts'
import { useOwnApplicationData } from '../vts/fixtures/bridge.ts'
import { inky } from '../vts/fixtures/sample-models.ts'
import { hotkeysOf } from '../vts/hotkey-plan.ts'
import { installationAt } from '../vts/installation.ts'
import { changeModelFile } from '../vts/model-file.ts'
import { reloadRequestOf } from '../vts/model-file-status.ts'
import { syncModelFile } from '../vts/model-file-sync.ts'
import { saveOverlayPreset } from '../vts/overlay-presets.ts'
import { withOneShotSession } from '../vts/session.ts'
import { getModelConfigReloadStatus, syncModelConfig, writeBackgroundAndTrigger } from './control-panel-sync.ts'

// A spy keeps the real functions of the module, so that one test can make a single call fail while
// the others really write.
vi.mock('../vts/model-file.ts', { spy: true })

let vts: SimulatedVts
let removeData: () => void

beforeEach(() => {
  removeData = useOwnApplicationData()
})
afterEach(async () => {
  expect(vts.crashes()).toEqual([])
  await vts.stop()
  removeData()
})

async function start(settings: SimulatedVtsOptions['settings'] = {}): Promise<void> {
  vts = await startSimulatedVts({ settings: { modelLoadTime: 50, modelLoadPause: 0, ...settings } })
}
function run(command: Command, options: UnknownRecord = {}) {
  const args = new CommandArguments({ vts: vts.folder, opts_json: options })
  return command({ args, progress: () => {}, log: () => {} })
}
const sync = (options: UnknownRecord = {}) => run(syncModelConfig, { reload_wait: 4.5, use_steam: false, ...options })
const status = (options: UnknownRecord = {}) => run(getModelConfigReloadStatus, options)
/**
 * Reads the hotkeys from the disk, not from the simulator, so it shows what the next load of the
 * model would find.
 */
const inFile = () => hotkeysOf(JSON.parse(readFileSync(path.join(vts.folders.models, 'Inky/Inky.vtube.json'), 'utf8')))
/** Synchronises like the command, but with a shorter timeout. */
const impatientSync = () => {
  const installation = installationAt(vts.folder)
  // Retries end after 600 ms instead of the 10 s that the command allows, which keeps tests short
  // in which VTube Studio goes on refusing.
  const shared = { installation, request: reloadRequestOf({}), retryMs: 600, log: () => {} }
  return withOneShotSession(installation, shared.log, session => syncModelFile({ ...shared, session }))
}
/**
 * A load request with an empty model ID takes the model off the stage, so both steps come through
 * the same request and are told apart here.
 */
const loads = () => vts.requests('ModelLoadRequest').map(({ data }) => (data.modelID === '' ? 'unload' : 'load'))
const clean = { success: true, needsReload: false, applyMode: 'none', summary: { totalPendingCount: 0 } }

test('everything pending goes with one reload, and the marks outlast what VTube Studio saves itself', async () => {
  await start({ savesModelOnUnload: false })
  await saveOverlayPreset({ name: 'Pink' }, 'custom_pink', { newIdBegins: 'custom_', keepExisting: false })
  const angry = inFile().find(hotkey => hotkey.Name === 'Angry')
  const wanted = {
    expression_updates: { [String(angry?.HotkeyID)]: { Trigger1: 'F9' } },
    ensure_item_scene_runtime: true,
  }
  const pending = await status(wanted)
  expect(pending).toMatchObject({
    applyMode: 'reload',
    modelID: inky,
    domains: {
      expressions: { pendingCount: 1, missingHotkeyIDs: [] },
      backgrounds: { pendingCount: 3 },
      colorOverlay: { pendingCount: 2 },
      itemSceneRuntime: { needsReload: true },
    },
  })

  expect(await sync(wanted)).toMatchObject({
    success: true,
    reloadDone: true,
    restartDone: false,
    applyMode: 'reload',
    modelID: inky,
    statusAfter: clean,
  })
  // One load has to serve the expression, the backgrounds, the overlay and the item scenes
  // together.
  expect(loads()).toEqual(['load'])
  expect(inFile().find(hotkey => hotkey.Name === 'Angry')?.Triggers).toMatchObject({ Trigger1: 'F9' })

  // VTube Studio now saves the model from its own memory. The launcher's six hotkeys survive this
  // only if the reload has really brought them there.
  await vts.user.changeModelSettings()
  expect(inFile().filter(hotkey => isLauncherHotkeyID(hotkey.HotkeyID))).toHaveLength(6)
  expect(await status(wanted)).toMatchObject(clean)
  expect(await sync(wanted)).toMatchObject({ success: true, reloadDone: false, restartDone: false, applyMode: 'none' })
  // Still the one load from before: a synchronisation with nothing pending must not touch the
  // stage.
  expect(loads()).toEqual(['load'])
})

test.each([0, 200, 1000])(
  'where VTube Studio saves over our change after %i ms, the model is unloaded first, from the second time on with one load',
  async modelSaveDelay => {
    await start({ savesModelOnUnload: true, modelSaveDelay })
    await vts.user.pressHotkey('Blush')
    expect(await sync()).toMatchObject({ success: true, reloadDone: true, statusAfter: clean })
    // The plain load is tried first and does not bring the change across, so the model is unloaded
    // and then loaded once more.
    expect(loads()).toEqual(['load', 'unload', 'load'])
    // The expression was switched on before the synchronisation, and it has to be on again
    // although the model left the stage in between.
    expect((await vts.state()).model).toMatchObject({ id: inky, expressions: { 'blush_soft.exp3.json': true } })

    // Without this the requests of the first round would be counted in the second. The new preset
    // then gives the second round something to write.
    vts.clearLists()
    await saveOverlayPreset({ name: 'Pink' }, 'custom_pink', { newIdBegins: 'custom_', keepExisting: false })
    expect(await sync()).toMatchObject({ success: true, reloadDone: true, statusAfter: clean })
    // The plain load is left out now, since the first round has already shown that it does not
    // help with this VTube Studio.
    expect(loads()).toEqual(['unload', 'load'])
  },
)

test('a version that does not load the loaded model again has it unloaded', async () => {
  await start({ savesModelOnUnload: false, reloadsLoadedModel: false })
  expect(await sync()).toMatchObject({ success: true, reloadDone: true, statusAfter: clean })
  // Nothing is saved over the change here. The first load simply has no effect on a model that is
  // loaded already, so it takes an unload as well.
  expect(loads()).toEqual(['load', 'unload', 'load'])
})

test('a background that came while VTube Studio runs takes one restart, and the model comes back', async () => {
  await start()
  // The copy is made after the start, so the running VTube Studio does not know this background
  // yet.
  cpSync(path.join(vts.folders.backgrounds, 'beach.png'), path.join(vts.folders.backgrounds, 'new beach.png'))
  expect(await status()).toMatchObject({ applyMode: 'restart', needsRestart: true })
  expect(await run(writeBackgroundAndTrigger, { trigger_bg_name: 'new beach' })).toEqual({ success: true })
  // The first start and the one restart; writing the hotkey and switching to the background must
  // not cost another.
  expect(vts.runs().starts).toHaveLength(2)
  expect(await vts.state()).toMatchObject({ background: 'new beach', model: { id: inky } })
  expect(await status()).toMatchObject(clean)

  // The panel asks for a restart when VTube Studio still can't find a background after the reload.
  const forced = await sync({ force_background_restart_ids: ['beach'] })
  // The restart already makes VTube Studio read the model file again, so no separate reload
  // follows.
  expect(forced).toMatchObject({ success: true, restartDone: true, reloadDone: false, statusAfter: clean })
  expect(vts.runs().starts).toHaveLength(3)
})

test('when the keys cannot be written during a restart, the model comes back all the same, and the reason is told', async () => {
  await start()
  // Only the first write fails. ENOSPC is the system's code for a full disk, and the answer must
  // put it into words for the user.
  vi.mocked(changeModelFile).mockRejectedValueOnce(Object.assign(new Error('full'), { code: 'ENOSPC' }))
  expect(await sync({ force_background_restart_ids: ['beach'] })).toMatchObject({
    success: false,
    error_en: expect.stringContaining('disk is full'),
  })
  // Two starts show that VTube Studio was started again in spite of the failed write.
  expect([vts.runs().starts.length, (await vts.state()).model?.id]).toEqual([2, inky])
})

test('a background that came while the clock of the computer was ahead is not new', async () => {
  await start()
  cpSync(path.join(vts.folders.backgrounds, 'beach.png'), path.join(vts.folders.backgrounds, 'tomorrow.png'))
  // Keeps hold of the real clock before the spy replaces it; calling Date.now inside the
  // replacement would call the replacement again without end.
  const now = Date.now.bind(Date)
  // Sets the clock of this process back by 3,600,000 ms, one hour, so the file just copied seems
  // to come from the future.
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => now() - 3_600_000)
  expect(await status()).toMatchObject({ applyMode: 'reload', needsRestart: false })
  clock.mockRestore()
})

test('keys of backgrounds stay while their folder, or the disk that one of them lies on, is away', async () => {
  await start({ savesModelOnUnload: false })
  const { backgrounds } = vts.folders
  const [disk, link] = [path.join(vts.folder, 'disk'), path.join(backgrounds, 'night city.png')]
  // The picture is swapped for a link while VTube Studio is closed, so that its next start finds
  // the link in place.
  await vts.quit()
  mkdirSync(disk)
  renameSync(link, path.join(disk, 'night.png'))
  symlinkSync(path.join(disk, 'night.png'), link)
  await vts.start()
  await sync()
  const before = inFile()
  vts.clearLists()

  // The link stays in the folder but leads nowhere now. Its key must neither be removed nor count
  // as pending.
  rmSync(disk, { recursive: true })
  expect(await status()).toMatchObject(clean)
  renameSync(backgrounds, `${backgrounds} away`)
  // A link to the removed disk takes the place of the folder: the path has an entry, but it cannot
  // be opened. Further down the path is missing altogether.
  symlinkSync(disk, backgrounds)
  expect(await status()).toMatchObject(clean)
  expect(await sync()).toMatchObject({ success: true, applyMode: 'none' })
  expect(takeWarnings().warning_en).toContain('“Backgrounds” cannot be opened now')
  expect([inFile(), loads()]).toEqual([before, []])

  rmSync(backgrounds)
  // The folder is missing while the user moves it
  expect(await sync()).toMatchObject({ success: true, applyMode: 'none' })
  expect([inFile(), loads()]).toEqual([before, []])
  renameSync(`${backgrounds} away`, backgrounds)
  // Now the folder can be read and the link itself is gone, so this background counts as deleted
  // and exactly one key goes.
  rmSync(link)
  await sync()
  expect(inFile()).toHaveLength(before.length - 1)
})

test('of two that run for a duo stream only the one that we talk to restarts', async () => {
  await start({ runsTwice: true })
  await vts.start()
  // Different models make it visible afterwards which of the two was restarted.
  await vts.second.user.loadModel('Ember')
  expect(await sync({ force_background_restart_ids: ['beach'] })).toMatchObject({ success: true, restartDone: true })
  // Two starts come from the test and the third from the restart; a single end means that the
  // second program was left running.
  expect(vts.runs()).toMatchObject({ starts: [{}, {}, {}], ends: [{}] })
  expect([(await vts.state()).model?.name, (await vts.second.state()).model?.name]).toEqual(['Inky', 'Ember'])
})

test('when VTube Studio takes no model back, a restart brings the avatar on stage again', async () => {
  await start({ savesModelOnUnload: true, refusesLoadWithoutModel: true })
  // With loads refused on an empty stage, the retries run out after 600 ms and the restart is what
  // remains.
  expect(await impatientSync()).toMatchObject({ success: true, restartDone: true, statusAfter: clean })
  expect((await vts.state()).model?.id).toBe(inky)
})

test('an open window leaves the model on stage and says so; a hotkey that is gone stops everything', async () => {
  await start({ savesModelOnUnload: false })
  const before = inFile()
  // An ID of 32 times "f" that no hotkey in the model file has.
  const gone = { expression_updates: { ['f'.repeat(32)]: { Trigger1: 'F9' } } }
  expect(await sync(gone)).toMatchObject({ success: false, statusAfter: { needsReload: true } })
  // One unknown hotkey holds back the whole change, including keys that could have been written.
  expect(inFile()).toEqual(before)

  await vts.user.openWindow()
  expect(await impatientSync()).toMatchObject({
    success: false,
    error: expect.stringContaining('Close its open windows'),
  })
  expect((await vts.state()).model?.id).toBe(inky)
  await vts.user.closeWindow()
  expect(await sync()).toMatchObject({ success: true, statusAfter: clean })
  // Once the launcher has changed the model file, a copy under this name must stand beside it.
  expect(existsSync(path.join(vts.folders.models, 'Inky/Inky.vtube.json.before-launcher'))).toBe(true)
})
