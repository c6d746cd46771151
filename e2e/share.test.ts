/*
 * The tests here build on each other and have to run in order. The first one fills a Chinese
 * launcher with items, a scene and a workflow, and exports them as two packages into the script
 * folder. The other two import these packages into the global edition. Each test has its own
 * simulated VTube Studio and launcher, which `afterEach` stops, while the script folder lasts
 * until the end.
 */
import {
  copyFileSync,
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import path from 'node:path'
import { afterAll, afterEach, expect, test } from 'vitest'
import { installationAt } from '../backend/vts/installation.ts'
import { writeSnowScene } from '../simulators/services/live-presets/snow-scene.ts'
import type { SimulatedVts } from '../simulators/vts/index.ts'
import { type Launcher, startLauncher, startSimulatedVts, userOf } from './launcher.ts'
import { eventually } from './panel.ts'
import { BackendScript } from './script.ts'

/** A streamer exports their control panel, and another one imports it in the other edition of the launcher. */

const script = new BackendScript()
const bundle = (name: string) => path.join(script.folder, `${name}.zip`)
let vts: SimulatedVts
let launcher: Launcher
let user: ReturnType<typeof userOf>

async function begin(edition: 'cn' | 'global'): Promise<void> {
  vts = await startSimulatedVts({ settings: { modelLoadTime: 50, modelLoadPause: 0 } })
  await start(edition)
}

/**
 * Separate from `begin`, so that a test can start a second launcher with the same user data and
 * the same VTube Studio. `user` belongs to one launcher and has to be renewed with it.
 */
async function start(edition: 'cn' | 'global', userData?: string): Promise<void> {
  // The environment is fixed here, at the start. Later calls of `answerDialogs` just replace the
  // answers file, and until then every dialog is cancelled.
  launcher = await startLauncher({ edition, userData, vtsRoot: vts.folder, env: script.answerDialogs({}) })
  user = userOf(launcher)
}

afterEach(async () => {
  // `launcher` is still undefined if the first start failed.
  await launcher?.close()
  expect(vts.crashes()).toEqual([])
  await vts.stop()
})
afterAll(() => script.remove())

test('a streamer exports the whole panel, then only the workflows', async () => {
  await begin('cn')
  // Packages from an earlier attempt would spoil the check below that a cancelled export leaves no
  // file.
  for (const name of ['panel', 'workflows']) rmSync(bundle(name), { force: true })
  copyFileSync(path.join(vts.folders.items, 'mug.png'), path.join(vts.folders.items, 'my hat.png'))
  writeSnowScene(installationAt(vts.folder))
  const scene = path.join(vts.folders.itemScenes, 'Snowfall.itemscene.json')
  const { Items, ...others } = JSON.parse(readFileSync(scene, 'utf8'))
  // A web item whose address holds a key. The message after the export has to name it, so that the
  // streamer knows that it is shared.
  const alerts = { ...Items[0], ItemName: 'Alerts', WebItemURL: 'https://alerts.example/a-secret-key' }
  writeFileSync(scene, JSON.stringify({ ...others, Items: [alerts, ...Items] }))
  const song = path.join(script.folder, 'song.mp3')
  writeFileSync(song, 'la la la')
  await open('items')
  await eventually(cards).toContain('my hat.png')
  // The workflow refers to an item directly, through a folder and through a scene, and also has a
  // sound outside VTube Studio's folders. The export has to follow each kind of reference.
  await page(`(async () => {
    cpUserData.setAlias('items', 'my hat.png', 'Party hat')
    const { folder } = controlPanelPage.getTab('items')._folderStore.createFolder('__global__', 'Props')
    controlPanelPage.getTab('items')._folderStore.setMembers('__global__', folder.id, ['my hat.png', 'fan.png'])
    const { store } = controlPanelPage.getTab('workflow')
    const step = (type, targetId) => ({ moduleId: 'items', type, targetId })
    const show = store.updateScript(store.createScript('Show').id, {
      steps: [step('itemScene', 'Snowfall'), step('item', 'my hat.png'), step('itemFolder', folder.id)],
      audios: [{ id: 'song', name: 'song.mp3', path: ${JSON.stringify(song)} }],
    })
    store.moveScriptToFolder(show.id, store.createFolder('Evening').id)
    // The dialog waits for the list of models only briefly, and asks about models that it doesn't know
    await controlPanelPage.getTab('models')._fetchModels()
  })()`)
  // The titles are Chinese because this is the `cn` edition. A single string answers every dialog
  // with its title, so it serves both the cancelled and the repeated export of workflows.
  script.answerDialogs({ 导出整个中控台: bundle('panel'), 导出工作流列表: bundle('workflows') })
  await user.clickOn('[data-cp-action=export-control-panel]')
  // The box for models is named after them, and not ticked
  await eventually(ticked).toEqual([true, false, ...Array(6).fill(true)])
  await user.clickOn('.cp-dialog-btn.primary')
  await eventually(toasts).toContainEqual(expect.stringMatching(/^中控台分享包已导出，素材 \d+ 个.*网页（Alerts）/s))

  await page(`controlPanelPage._switchTab('workflow')`)
  const exportWorkflows = async () => {
    await user.clickOn('.cp-wf-export-select')
    // The first click on the folder unticks it together with its workflow, and the second ticks
    // both again. Waiting for each state keeps the clicks from overtaking the page.
    for (const isTicked of [false, true]) {
      await user.clickOn('.share-row.is-folder')
      await eventually(ticked).toEqual([true, isTicked, isTicked])
    }
    await user.clickOn('.cp-dialog-btn.primary')
  }
  // Extends the song to 2 GB, so that the export lasts long enough for the cancel button to be
  // clicked.
  truncateSync(song, 2e9)
  await exportWorkflows()
  await eventually(() => page(`document.querySelector('.loading-overlay button') !== null`)).toBe(true)
  await user.clickOn('.loading-overlay button')
  await eventually(toasts).toContain('已取消导出')
  // A cancelled export must not leave an incomplete package, under its own name or a longer one
  // that begins the same way.
  expect(readdirSync(script.folder).filter(name => name.startsWith('workflows'))).toEqual([])
  writeFileSync(song, 'la la la')
  await exportWorkflows()
  await eventually(toasts).toContainEqual(expect.stringMatching(/^工作流列表已导出，工作流 1 个，素材 5 个/))
})

test('another streamer imports the whole panel, and everything works there', async () => {
  await begin('global')
  // A zip file has its directory at the end, so losing the last 100 bytes makes it unreadable as a
  // whole.
  writeFileSync(bundle('damaged'), readFileSync(bundle('panel')).subarray(0, -100))
  await open('items')
  await eventually(cards).toContain('fan.png')
  // The answers are used in turn: the first import gets the damaged package, the second the
  // complete one.
  script.answerDialogs({ 'Import Entire Control Panel': [bundle('damaged'), bundle('panel'), bundle('panel')] })
  const before = await belongings()
  await user.clickOn('[data-cp-action=import-control-panel]')
  await eventually(toasts).toContainEqual(expect.stringContaining('damaged'))
  // A failed import must leave the panel's record exactly as it was, not partly filled.
  expect(await belongings()).toEqual(before)

  await user.clickOn('[data-cp-action=import-control-panel]')
  const told = expect.stringMatching(/^Control panel package imported\. Added 4 assets, .* imported 1 workflow$/)
  await eventually(toasts).toContainEqual(told)
  await eventually(cards).toContain('my hat.png')
  await user.clickOn('[data-card-id="my hat.png"]')
  await eventually(async () => (await vts.state()).items.map(({ fileName }) => fileName)).toEqual(['my hat.png'])
  // An expression, not a value: the page looks the workflow up again at each use.
  const show = `controlPanelPage.getTab('workflow').store.listScripts()[0]`
  expect(await page(`${show}.manifest.missing`)).toEqual([])
  expect(readFileSync(String(await page(`${show}.audio.path`)), 'utf8')).toBe('la la la')

  // The user chooses the file in the items tab, and the workflows are still imported as workflows
  script.answerDialogs({ 'Import Share Package': bundle('workflows') })
  await user.clickOn('[data-cp-action=import-share]')
  await eventually(() => page(`document.querySelector('.cp-dialog p')?.textContent`)).toContain('workflow list package')
  await user.clickOn('.cp-dialog-btn.primary')
  // Both packages contain the workflow "Show". The second import gets a number in its name and
  // leaves the first in place.
  await eventually(() =>
    page(`controlPanelPage.getTab('workflow').store.listScripts().map(({ name }) => name)`),
  ).toEqual(['Show (Imported)', 'Show (Imported 2)'])

  // The workflow's item scene and folder were imported too
  await page(`controlPanelPage._switchTab('workflow')`)
  await user.clickOn('.cp-wf-run')
  const shown = async () => (await vts.state()).items.map(({ fileName }) => fileName).sort()
  // The default sort puts capitals before small letters, hence "Snowfall" first. The list joins
  // the results of all three steps: the scene brings "Snowfall" and "mug.png", the folder
  // "fan.png", and the hat appears once although two steps name it.
  await eventually(shown).toEqual(['Snowfall', 'fan.png', 'mug.png', 'my hat.png'])
})

test('an import during which the launcher was killed goes on at the next start', async () => {
  vts = await startSimulatedVts({ settings: { modelLoadTime: 50, modelLoadPause: 0 } })
  // Both starts need the same user data, so the test makes the folder itself. It lies in the
  // script folder and is removed with it.
  const userData = mkdtempSync(path.join(script.folder, 'user-'))
  await start('global', userData)
  await open('items')
  // Replaces one step of the import with a promise that never settles, so the import stays
  // unfinished until the kill. The replacement lives in this page and is gone after the restart.
  // `void` keeps the function out of the result.
  await page(`void (controlPanelPage.getTab('workflow')._applyImportedResourceConfigs = () => new Promise(() => {}))`)
  script.answerDialogs({ 'Import Entire Control Panel': bundle('panel') })
  await user.clickOn('[data-cp-action=import-control-panel]')
  // Once the hat is in the items folder, the import has begun to change things, and the kill
  // leaves it half done.
  await eventually(() => existsSync(path.join(vts.folders.items, 'my hat.png'))).toBe(true)
  process.kill(user.processId, 'SIGKILL')
  await launcher.close()

  await start('global', userData)
  await eventually(() => page(`document.querySelector('.dialog')?.innerText`)).toContain('while it took in "panel.zip"')
  await user.clickOn('.dialog .btn-primary')
  const imported = () => page(`controlPanelPage.getTab('workflow')?.store.listScripts().length`)
  // Exactly one workflow: continuing must neither lose it nor import it twice.
  await eventually(imported).toBe(1)
  // The record of the unfinished import has to be cleared at the end, or the next start would find
  // it again.
  await eventually(() => page(`launcher.readSharedStateSync('cp_unfinished_import')`)).toBeNull()
})

const page = (expression: string) => launcher.evaluate(expression)

async function open(tab: string): Promise<void> {
  // The tab is set first, so that the panel opens on it.
  await page(`(controlPanelPage.currentTab = '${tab}', controlPanelPage.enterControlPanel())`)
}

function cards(): Promise<unknown> {
  return page(`[...document.querySelectorAll('.cp-item-card')].map(({ dataset }) => dataset.cardId)`)
}

function ticked(): Promise<unknown> {
  return page(`[...document.querySelectorAll('.share-dialog input')].map(({ checked }) => checked)`)
}

function toasts(): Promise<unknown> {
  return page(`[...document.querySelectorAll('.toast')].map(({ textContent }) => textContent)`)
}

/** Returns the control panel's record without the settings of its appearance. */
function belongings(): Promise<unknown> {
  // `ui` is blanked because the appearance may change while a test clicks around, which says
  // nothing about imported content.
  return page(`({ ...cpStateStore.state, ui: null })`)
}
