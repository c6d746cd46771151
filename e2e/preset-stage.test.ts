/*
 * Exports two versions of one package from a studio folder, imports them into a launcher joined to
 * a simulated VTube Studio, and compares the simulator's state and recorded requests with what the
 * package asked for. Packing works on the studio folder alone, while playing works on the
 * simulator's own folder, so a file that is missing in the second can arrive only through the
 * package. The setup fills shared variables in a strict order: services, simulator, then launcher,
 * which needs the environment and folder of the others. The page helpers read the launcher when
 * they are called, so they may be defined before it exists.
 */
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import * as v from 'valibot'
import { afterAll, afterEach, beforeEach, expect, test } from 'vitest'
import { exportPackage, exportRequest } from '../backend/packages/export.ts'
import { installationAt } from '../backend/vts/installation.ts'
import { type SimulatedServices, startServices } from '../simulators/services/index.ts'
import { sceneStep } from '../simulators/services/live-presets/item-scene.ts'
import { type AssetDraft, requestFor, type StepDraft } from '../simulators/services/live-presets/package-draft.ts'
import { writeSnowScene } from '../simulators/services/live-presets/snow-scene.ts'
import { tune } from '../simulators/services/live-presets/tune.ts'
import type { SimulatedVts } from '../simulators/vts/index.ts'
import { makeSampleFolder } from '../simulators/vts/sample-folder.ts'
import { sampleModels } from '../simulators/vts/sample-models.ts'
import { defaultSettings } from '../simulators/vts/settings.ts'
import { type Launcher, startLauncher, startSimulatedVts, userOf } from './launcher.ts'
import { BackendScript } from './script.ts'

/** A live preset is played, and its package then loses it in an update. */

const ember = sampleModels.find(({ name }) => name === 'Ember')?.modelID ?? ''
/**
 * One script serves the whole run and is removed in afterAll, while the folders, services,
 * simulator and launcher below are made anew by beforeEach.
 */
const script = new BackendScript()
let studio: string
let services: SimulatedServices
let vts: SimulatedVts
let launcher: Launcher
let user: ReturnType<typeof userOf>

beforeEach(async () => {
  studio = mkdtempSync(path.join(os.tmpdir(), 'preset-studio-'))
  services = await startServices()
  process.env.LAUNCHER_ADDRESSES = services.environment.LAUNCHER_ADDRESSES
  makeSampleFolder(studio, 8001, defaultSettings)
  // The simulator is created without running, so that Ember can be taken out of its folder before
  // it starts. The copy in the studio folder stays and is the one that gets packed.
  vts = await startSimulatedVts({ running: false, settings: { modelLoadTime: 50, modelLoadPause: 0 } })
  rmSync(path.join(vts.folders.models, 'Ember'), { recursive: true })
  await vts.start()
  launcher = await startLauncher({ vtsRoot: vts.folder, env: { ...services.environment, ...script.answerDialogs({}) } })
  user = userOf(launcher)
  await page(`localStorage.setItem('live_preset_auto_sync_checked_at_global', String(Date.now()))`)
})

// The launcher closes first because it is connected to both the services and the simulator. It may
// be undefined if the setup failed before assigning it. Crashes are read while the simulator still
// exists.
afterEach(async () => {
  await launcher?.close()
  expect(vts.crashes()).toEqual([])
  await Promise.all([services.stop(), vts.stop()])
  rmSync(studio, { recursive: true })
})

afterAll(() => script.remove())

const page = (expression: string) => launcher.evaluate(expression)
/**
 * The read function runs again every 50 ms until the matcher passes or 60 s are over, so it must
 * only look and not click.
 */
const eventually = (read: () => Promise<unknown>) => expect.poll(read, { timeout: 60_000, interval: 50 })
const toasts = () => page(`[...document.querySelectorAll('.toast')].map(({ textContent }) => textContent)`)
const titleOf = (dialog: string) => page(`document.querySelector('${dialog} .dialog-title')?.innerText`)
/**
 * Gives null when the card, or the button in it, does not exist, which is what toBeNull needs. The
 * id stands unquoted in the selector, so it must be a plain identifier such as tea_time.
 */
const actionOf = (preset: string) =>
  page(`document.querySelector('[data-live-preset-id=${preset}] .live-preset-actions > .btn')?.dataset.action ?? null`)

/** Packs a package with two presets, or without the first one. */
async function pack(version: string, withShow: boolean): Promise<string> {
  const installation = installationAt(studio)
  const { items, effects, models } = installation
  const song = path.join(studio, 'song.wav')
  writeFileSync(song, tune('c4 e4 g4 c5', 240))
  // The id joins domain and base name: guitar.png in the items folder becomes items_guitar.png.
  // Both package versions therefore use the same id for the same file.
  const file = (domain: string, place: string, configData = {}): AssetDraft => {
    const name = path.basename(place)
    return { assetId: `${domain}_${name}`, domain, title: name, file: place, configData }
  }
  // A setting has no file, only configuration. Since configData is spread last, an id or name in
  // it would win over the defaults.
  const setting = (domain: string, id: string, configData: object): AssetDraft => {
    return { assetId: `${domain}_${id}`, domain, title: id, configData: { id, name: id, ...configData } }
  }
  const step = (moduleId: string, type: string, targetId: string, asset: AssetDraft, from: number): StepDraft => {
    return { moduleId, type, targetId, asset, from }
  }
  // The scene yields a step and separate files. Both have to go into the preset, the step among
  // its steps and the files under further.
  const snow = await sceneStep(installation, writeSnowScene(installation), 0.6)
  // The packed positions 0.1 and 0.9 differ from the 0.2 and 0.6 chosen in the calibration, so the
  // later check can tell a fitted camera from a packed one.
  const camera = (id: string, positionX: number, from: number) =>
    step('cameras', 'camera', id, setting('cameras', id, { positionX, positionY: 0, rotation: 0, size: 0 }), from)
  // The green share 0.4 is expected back from the simulator as 102, which is 0.4 × 255.
  const light = { mode: 'static', on: true, static_color: { r: 1, g: 0.4, b: 0.1, a: 1 } }
  const behind = file('items', path.join(items, 'guitar.png'), { load: { useTransform: false }, order: { order: -5 } })
  const show = {
    id: 'show',
    title: 'Big show',
    folderName: '',
    note: '',
    steps: [
      step('items', 'item', 'guitar.png', behind, 0),
      snow.step,
      step('postfx', 'postfx', 'Dreamy glow', file('effects', path.join(effects, 'Dreamy glow.effects.json')), 0.8),
      camera('near', 0.1, 1.5),
      camera('far', 0.9, 2.5),
      step('postfx', 'co_light', 'warm', setting('colorOverlay', 'warm', light), 3),
      step('models', 'model', ember, file('models', path.join(models, 'Ember'), { modelID: ember }), 4),
    ],
    further: snow.files,
    music: file('audio', song),
  }
  // Keeps everything of the show except id, title and steps. It is in both versions, so the second
  // package is not empty.
  const encore = { ...show, id: 'encore', title: 'Encore', steps: [step('items', 'item', 'guitar.png', behind, 0)] }
  // The package id stays the same whatever the version, which makes the second import an update
  // and not another package.
  const draft = { packageId: 'own', version, title: 'Own', presets: withShow ? [show, encore] : [encore] }
  const target = path.join(studio, `${version}.zip`)
  // Parsing throws if the draft does not fit the export's schema. An empty list of skipped assets
  // proves that the test plays a complete package.
  const { skippedAssets } = await exportPackage(v.parse(exportRequest, requestFor(draft, studio, target)), () => {})
  expect(skippedAssets).toEqual([])
  return target
}

test('a preset is fitted and played, and can be ended also when its package has it no longer', async () => {
  // The awaits in the array run one after the other, so the two exports do not write to the studio
  // folder at the same time.
  const [first, second] = [await pack('1.0.0', true), await pack('1.0.1', false)]
  await page(`apiService.officialPackageImport({ packagePath: ${JSON.stringify(first)} })`)
  await page(`app.switchPage('live-presets')`)
  // The official presets are downloaded by themselves, even after the end of the test
  await eventually(() => page(`document.querySelectorAll('[data-live-preset-id]').length`)).toBe(6)
  await user.clickOn('[data-live-preset-id=show] [data-action=enable]')
  await eventually(() => titleOf('dialog')).toContain('for the new model')
  await user.clickOn('dialog .btn-primary')
  // The index makes the expected counter: 0 waits for "1 / 2" and 1 for "2 / 2". Without this
  // wait, the second position could be saved for the first camera.
  for (const [number, positionX] of [0.2, 0.6].entries()) {
    await eventually(() => page(`document.querySelector('.live-preset-detail-kicker')?.innerText`)).toContain(
      `${number + 1} / 2`,
    )
    // Users who return from VTube Studio click anywhere in the window
    await user.click(5, 5)
    // Clearing in each round leaves the second calibration move as the first one recorded, which
    // is the one that slice(1) drops below.
    vts.clearLists()
    await page(`apiService.cpMoveModel({ positionX: ${positionX}, positionY: 0, rotation: 0, size: 0, time: 0 })`)
    await user.clickOn('.live-preset-calibration .primary')
  }
  await eventually(() => actionOf('show')).toBe('deactivate')
  const moves = () => vts.requests('MoveModelRequest').map(({ data }) => data.positionX)
  await eventually(async () => (await vts.state()).model?.name).toBe('Ember')
  // The model was not reloaded during the show
  expect(vts.requests('ModelLoadRequest').map(({ data }) => data.modelID)).toEqual([ember])
  // The first request came from the calibration. A camera that is still moving is stopped before the next one
  const reached = moves()
    .slice(1)
    .filter(positionX => [0.2, 0.6].includes(Number(positionX)))
  // The filter removes positions on the way, and the set merges repeats in order of first
  // appearance: 0.2, 0.2, 0.6 becomes 0.2, 0.6.
  expect([...new Set(reached)]).toEqual([0.2, 0.6])
  const { items, effects, overlay } = await vts.state()
  expect([effects.preset, overlay.colorAvgG]).toEqual(['Dreamy glow', 102])
  // Installed scene files carry a prefix. The greedy pattern cuts up to the last underscore, so
  // the names compared here must not contain one. The mug is not named in pack and comes with the
  // snow scene.
  expect(items.map(({ fileName, order }) => [fileName.replace(/^TVR_SCENE_.*_/, ''), order])).toEqual([
    ['guitar.png', -5],
    ['Snowfall', 30],
    ['mug.png', 3],
  ])
  // The simulator's folder has this effect from the start, so one match means that the import has
  // added no second copy.
  expect(readdirSync(vts.folders.effects).filter(name => /dreamy/i.test(name))).toHaveLength(1)

  await choose(second)
  await eventually(toasts).toContainEqual(expect.stringMatching(/^No longer .*: Big show$/))
  await user.clickOn('[data-live-preset-id=show] .btn-live')
  await eventually(() => actionOf('show')).toBeNull()
  // Items that are still on their way out are ignored, so the check does not depend on how long
  // they take to leave.
  await eventually(async () => (await vts.state()).items.filter(({ leaving }) => !leaving)).toEqual([])

  // Importing 1.0.0 over 1.0.1 must ask first. The test declines and expects the package to be
  // listed once.
  await choose(first)
  await eventually(() => titleOf('dialog')).toContain('newer version')
  await user.clickOn('dialog .btn-ghost')
  await eventually(() => page(`document.querySelector('dialog')`)).toBeNull()
  expect(await page(`document.querySelectorAll('[data-package-id=own]').length`)).toBe(1)

  await user.clickOn('#btn-live-preset-clear-local')
  await user.clickOn('dialog .btn-danger')
  await user.clickOn('#live-preset-empty .btn')
  // This preset is not in the test's own package, so its card shows that other presets can be
  // loaded after the local ones were cleared.
  await eventually(() => actionOf('tea_time')).toBe('enable')
})

/** Chooses a package file in the import dialog. */
async function choose(file: string): Promise<void> {
  // The answer has to be ready before the click, because the click opens the dialog.
  script.answerDialogs({ 'Import Live Preset Package': file })
  await user.clickOn('#btn-live-preset-import-local')
}
