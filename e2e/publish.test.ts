/*
 * Builds a workflow in one launcher, exports it to an archive, and plays that archive in a second
 * launcher whose VTube Studio lacks the needed files. The second test reads the show.zip that the
 * first one has written, so the tests must run in this order. The archive survives between them
 * because the script's folder is removed only in afterAll, and the simulated services last as
 * long. The simulator and the launcher are new for each test and come from begin. Much of the work
 * happens in the page, as expressions sent through page.
 */
import { execFileSync } from 'node:child_process'
import { copyFileSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { strFromU8, unzipSync } from 'fflate'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { installationAt } from '../backend/vts/installation.ts'
import { type SimulatedServices, startServices } from '../simulators/services/index.ts'
import { writeSnowScene } from '../simulators/services/live-presets/snow-scene.ts'
import { tune } from '../simulators/services/live-presets/tune.ts'
import type { SimulatedVts } from '../simulators/vts/index.ts'
import { forgetMessages, keepSounds, type Launcher, startLauncher, startSimulatedVts, userOf } from './launcher.ts'
import { eventually } from './panel.ts'
import { BackendScript } from './script.ts'

/** A creator publishes a live preset, and a streamer with other folders plays it. */

const script = new BackendScript()
/**
 * Names a path in the script's folder, which holds the cover, clip, song and archives, apart from
 * the folders of VTube Studio.
 */
const file = (name: string) => path.join(script.folder, name)
let services: SimulatedServices
let vts: SimulatedVts
let launcher: Launcher
let user: ReturnType<typeof userOf>

// The mail and password are declared further down. That works because this callback runs only
// after the whole module has been evaluated.
beforeAll(async () => {
  services = await startServices()
  process.env.LAUNCHER_ADDRESSES = services.environment.LAUNCHER_ADDRESSES
  services.accounts.add({ mail, password, username: '星野小满', isCreator: true })
})

afterEach(async () => {
  await launcher?.close()
  expect(vts.crashes()).toEqual([])
  await vts.stop()
})

afterAll(async () => {
  await services.stop()
  script.remove()
})

const [mail, password] = ['xiaoman@stream.example', 'password']

/** Starts VTube Studio and the launcher. `prepare` may change their folders first. */
async function begin(prepare: () => void): Promise<void> {
  // The simulator starts only after prepare has run, so it sees the changed folders from its first
  // moment and needs no restart for a new background.
  vts = await startSimulatedVts({ running: false, settings: { modelLoadTime: 50, modelLoadPause: 0 } })
  prepare()
  await vts.start()
  const env = { ...services.environment, ...script.answerDialogs({}) }
  launcher = await startLauncher({ edition: 'cn', vtsRoot: vts.folder, env })
  user = userOf(launcher)
  // The key ends in cn to match the edition started above. The time is turned into text because
  // localStorage holds strings.
  await page(`localStorage.setItem('live_preset_auto_sync_checked_at_cn', String(Date.now()))`)
}

const page = (expression: string) => launcher.evaluate(expression)
/** Waits up to 60 s, since files are installed and VTube Studio restarts meanwhile. */
const patiently = (read: () => Promise<unknown>) => expect.poll(read, { timeout: 60_000, interval: 50 })
const toasts = () => page(`[...document.querySelectorAll('.toast')].map(({ textContent }) => textContent)`)

/** Adds files that only the creator has. */
function fillFolders(): void {
  // The copies have new names, some of them Japanese or Chinese, so the show depends on files that
  // a fresh sample folder does not have, and their names must survive packing and installing.
  const { items, backgrounds, effects } = vts.folders
  copyFileSync(path.join(items, 'mug.png'), path.join(items, 'ライト1.png'))
  copyFileSync(path.join(items, 'fan.png'), path.join(items, 'ステージ1.png'))
  copyFileSync(path.join(backgrounds, 'beach.png'), path.join(backgrounds, '舞台.png'))
  copyFileSync(path.join(effects, 'Dreamy glow.effects.json'), path.join(effects, 'Lanterns.effects.json'))
  copyFileSync(path.join(items, 'wand.png'), file('cover.png'))
  copyFileSync(path.join(items, 'confetti.webm'), file('clip.webm'))
  writeSnowScene(installationAt(vts.folder))
  // A first try may have left a pipe, which would block
  rmSync(file('song.wav'), { force: true })
  writeFileSync(file('song.wav'), tune('c4 e4 g4 c5', 120))
}

/**
 * Runs in the page and builds the workflow through the page's own stores. The lists are fetched
 * before any step is made, because each step is created from the resource that the catalogue finds
 * by module, id and type. Start and duration come after the spread and replace the defaults. The
 * folder step at 600 ms stands for two items, guitar.png and sign.png, and the light's green of
 * 0.4 is checked later as 102.
 */
const makeShow = `(async () => {
  const { store } = controlPanelPage.getTab('workflow')
  const items = controlPanelPage.getTab('items')
  const { camera } = cameraStoreInstance.createCamera({ name: '靠近', positionX: 0.4, positionY: 0.1, size: -20 })
  const props = items._folderStore.createFolder('__global__', 'Props').folder
  items._folderStore.setMembers('__global__', props.id, ['guitar.png', 'sign.png'])
  const tour = cameraStoreInstance.createFolder('Tour').folder
  cameraStoreInstance.addToFolder(tour.id, camera.id)
  const light = await apiService.cpCoSaveCustom({ name: '暖光', on: true, static_color: { r: 1, g: 0.4, b: 0.1 } })
  await Promise.all([
    items._fetchItems({ includeAvailableFiles: true }),
    controlPanelPage.getTab('backgrounds')._fetchBackgrounds(),
    controlPanelPage.getTab('postfx')._fetchState(),
    controlPanelPage.getTab('postfx')._coPanel.refresh(),
  ])
  const blush = controlPanelPage.hotkeys.find(({ name }) => name === 'Blush')
  const ember = controlPanelPage.getTab('models')._models.find(({ modelName }) => modelName === 'Ember')
  const { catalog } = controlPanelPage.getTab('workflow')
  const step = (startMs, moduleId, type, id) => ({
    ...WorkflowStepFactory.createStepFromResource(catalog.resolveResource(moduleId, id, type), moduleId, catalog),
    startMs,
    durationMs: 200,
  })
  store.updateScript(store.createScript('夏日祭典之夜（导入）').id, {
    steps: [
      step(0, 'backgrounds', 'background', '舞台'),
      step(100, 'items', 'itemScene', 'Snowfall'),
      step(400, 'items', 'item', 'ライト1.png'),
      step(500, 'items', 'item', 'ステージ1.png'),
      step(600, 'items', 'itemFolder', props.id),
      step(800, 'postfx', 'postfx', 'Lanterns'),
      step(900, 'expressions', 'expression', blush.hotkeyID),
      step(1000, 'cameras', 'camera', camera.id),
      step(1500, 'cameras', 'cameraFolder', tour.id),
      step(1600, 'backgrounds', 'physicsWind', 'physics_wind'),
      step(1700, 'postfx', 'co_light', light.id),
      step(2500, 'models', 'model', ember.modelID),
    ],
    audios: [{ id: 'song', name: 'song.wav', path: ${JSON.stringify(file('song.wav'))} }],
  })
  controlPanelPage.getTab('workflow')._renderWithScroll()
})()`

/** Drags the last workflow above the first one. */
const moveUp = `(() => {
  const rows = [...document.querySelectorAll('.publish-row')]
  const dataTransfer = new DataTransfer()
  const fire = (type, row) => {
    const { x, y } = row.getBoundingClientRect()
    row.dispatchEvent(new DragEvent(type, { bubbles: true, cancelable: true, dataTransfer, clientX: x + 9, clientY: y + 9 }))
  }
  rows[0].scrollIntoView()
  fire('dragstart', rows.at(-1))
  fire('dragover', rows[0])
  fire('dragend', rows.at(-1))
})()`

/** Publishes to a file. `decide` makes the choices in the dialog. */
async function publish(target: string, decide = async () => {}): Promise<void> {
  // The dialog's answer is set before anything is clicked. Old messages are dropped, so that the
  // toasts read afterwards belong to this export alone.
  script.answerDialogs({ 'Export live preset package': file(target) })
  await page(forgetMessages)
  await user.clickOn('.cp-wf-export-live-preset')
  // The dialog fills its list of assets after opening. Choices made before the list is there would
  // have nothing to act on.
  await eventually(() => page(`document.querySelectorAll('.publish-asset').length`)).toBeGreaterThan(8)
  await decide()
  await user.clickOn('.publish-dialog .primary')
}

/**
 * Unpacks just the manifest and not the media. Without a manifest the text is empty and JSON.parse
 * throws, so a broken archive cannot pass for one without assets.
 */
function manifestOf(name: string) {
  const { 'manifest.json': manifest } = unzipSync(readFileSync(file(name)), {
    filter: entry => entry.name === 'manifest.json',
  })
  const { version, packageId, assets, livePresets } = JSON.parse(strFromU8(manifest ?? new Uint8Array()))
  // The package id comes first, then presets, then assets, in the manifest's order. Comparing two
  // such lists therefore also compares the order.
  const ids = [packageId, ...[...livePresets, ...assets].map(({ livePresetId, assetId }) => livePresetId ?? assetId)]
  return { version, ids, place: livePresets[0].displayOrder }
}

test('a creator publishes a show, and its next version under the same ids', async () => {
  await begin(fillFolders)
  const account = JSON.stringify({ mail, password })
  // The account page is refreshed only once the login has been answered.
  await page(`apiService.accountLogin(${account}).then(() => accountPage.refresh({ silent: true }))`)
  await page(`(controlPanelPage.currentTab = 'models', controlPanelPage.enterControlPanel())`)
  // The workflow script looks up the model Ember and the hotkey Blush by name and reads their ids
  // at once. It would throw if either list were still empty.
  await eventually(() => page(`controlPanelPage.getTab('models')._models.length`)).toBeGreaterThan(1)
  await eventually(() => page(`controlPanelPage.hotkeys.length`)).toBeGreaterThan(0)
  await page(`controlPanelPage._switchTab('workflow')`)
  await page(makeShow)

  await publish('show.zip', async () => {
    await user.dropOn('.publish-drop:has(#publish-file-coverPath)', file('cover.png'))
    await user.dropOn('.publish-drop:has(#publish-file-previewPath)', file('clip.webm'))
    // The second read-only field shows the clip's path when the drop has been taken in. Going on
    // earlier could publish without the preview.
    await eventually(() => page(`document.querySelectorAll('.publish-drop > [readonly]')[1].value`)).toBe(
      file('clip.webm'),
    )
    // Keep the background encrypted, and let the camera fit every model
    await page(`(() => {
      const choice = document.querySelector('.publish-asset > select')
      choice.value = 'encrypted-vfs'
      choice.dispatchEvent(new Event('change'))
    })()`)
    await user.clickOn('.publish-form > .is-wide .checkbox')
    await page(moveUp)
    expect(await page(`document.querySelector('.publish-row').textContent`)).toContain('夏日祭典之夜（导入）')
    // Only one of several entries is selected
    const halves = `['.publish-bar', '.publish-group-head'].map(place => document.querySelector(place + ' input').indeterminate)`
    // Both the bar's checkbox and the group's must be half checked, since one workflow is selected
    // and the others are not.
    expect(await page(halves)).toEqual([true, true])
  })
  await eventually(toasts).toEqual([expect.stringMatching(/show\.zip（预设 1 个，素材 \d+ 个）\n包含的模型：Ember$/)])

  // Only the name changes between the exports. The version must rise from 1.0.0 to 1.0.1 while the
  // ids stay, which shows that they do not depend on the name.
  await page(`controlPanelPage.getTab('workflow').store.updateScript(
    controlPanelPage.getTab('workflow').store.getActiveScriptId(), { name: '夏日祭典之夜（新版）' })`)
  await publish('next.zip')
  await eventually(toasts).toEqual([expect.stringContaining('next.zip')])
  const [first, next] = ['show.zip', 'next.zip'].map(manifestOf)
  expect([first, next]).toMatchObject([
    { version: '1.0.0', place: 1 },
    { version: '1.0.1', place: 1 },
  ])
  expect(next?.ids).toEqual(first?.ids)

  // Publishing hangs while it reads this file, so that the user can cancel
  rmSync(file('song.wav'))
  // Opening a named pipe for reading waits until someone opens it for writing, and nobody does
  // here. The regular file has to be gone first, because mkfifo refuses a path that exists.
  execFileSync('mkfifo', [file('song.wav')])
  // Taken after the pipe was made, so that the later comparison shows only what the cancelled
  // export leaves behind. The target is the existing next.zip, which must keep its content.
  const before = readdirSync(script.folder)
  await publish('next.zip')
  await eventually(() => page(`document.querySelector('.loading-overlay .btn') !== null`)).toBe(true)
  await user.clickOn('.loading-overlay .btn')
  await eventually(toasts).toEqual(['已取消导出直播预设包'])
  expect([readdirSync(script.folder), manifestOf('next.zip')]).toEqual([before, next])
})

test('a streamer installs and plays the published show', async () => {
  // What the show needs is taken away before the start, so the model and these items can come only
  // from the archive.
  await begin(() => {
    const { items, models } = vts.folders
    for (const name of ['mug.png', 'guitar.png', 'sign.png']) rmSync(path.join(items, name))
    rmSync(path.join(models, 'Ember'), { recursive: true })
  })
  await page(`apiService.officialPackageImport({ packagePath: ${JSON.stringify(file('show.zip'))} })`)
  // Has to run before the preset is enabled, since the last checks look at the sounds played
  // during the show.
  await page(keepSounds)
  await page(`app.switchPage('live-presets')`)
  await eventually(() => page(`document.querySelectorAll('[data-live-preset-id]').length`)).toBe(1)
  await user.clickOn('[data-live-preset-id] [data-action="enable"]')
  // VTube Studio finds new backgrounds only after a restart
  await patiently(() => page(`document.querySelector('dialog .btn-primary')?.textContent`)).toContain('重启')
  await user.clickOn('dialog .btn-primary')
  // The state cannot be read while VTube Studio restarts. A failed read counts as an empty name,
  // so the polling simply goes on.
  const onStage = () =>
    vts.state().then(
      ({ model }) => model?.name,
      () => '',
    )
  // The model is the last step, at 2500 ms. Once Ember is there, the earlier steps have come due,
  // and the state can be read a single time.
  await patiently(onStage).toBe('Ember')
  const { background, items, effects, overlay } = await vts.state()
  expect([background, effects.preset, overlay.colorAvgG]).toEqual(['backgrounds_舞台', 'Lanterns', 102])
  const shown = items.map(({ fileName }) => fileName.replace(/^TVR_SCENE_.*_/, ''))
  // The order follows the start times: the scene at 100 ms brings Snowfall and the mug, then come
  // the two copies at 400 and 500 ms, and at last the folder's two items.
  expect(shown).toEqual(['Snowfall', 'mug.png', 'ライト1.png', 'ステージ1.png', 'guitar.png', 'sign.png'])
  // A position beyond one second proves that the song was really playing and not merely loaded.
  expect(await page(`heard.some(({ currentTime }) => currentTime > 1)`)).toBe(true)

  // Check the first model's requests from before the switch
  const asked = (type: string) => vts.requests(type).map(({ data }) => data)
  // These are the creator's own values. The show was published with a camera that fits every
  // model, so they must arrive unchanged and without a calibration.
  const camera = { positionX: 0.4, positionY: 0.1, size: -20 }
  expect(asked('MoveModelRequest')).toContainEqual(expect.objectContaining(camera))
  expect(asked('HotkeyTriggerRequest')).toContainEqual({ hotkeyID: expect.stringMatching(/^bbbbbb01/) })
  expect(asked('SetCurrentModelPhysicsRequest')).not.toEqual([])
})
