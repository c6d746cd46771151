/*
 * Follows one user through the live presets page, from fitting a preset to the model up to editing
 * a copy of it. Packages come from the simulated services, are written to disk and imported
 * through the page's `apiService`; clicks and keys then act on the page, and results are read from
 * the page, the simulator and the disk. Services start first, because the launcher needs their
 * environment, and the packages must be imported before the test looks for cards.
 */
import { existsSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type SimulatedServices, startServices } from '../simulators/services/index.ts'
import type { SimulatedVts } from '../simulators/vts/index.ts'
import { type Launcher, startLauncher, startSimulatedVts, userOf } from './launcher.ts'

/** A streamer adapts other people's live presets: their cameras, items and keys, and a copy to edit. */

let services: SimulatedServices
let vts: SimulatedVts
let launcher: Launcher

beforeEach(async () => {
  services = await startServices()
  await services.releases.ready()
  vts = await startSimulatedVts({ settings: { modelLoadTime: 50, modelLoadPause: 0 } })
  launcher = await startLauncher({ vtsRoot: vts.folder, env: services.environment })
  for (const name of ['stage_shows.zip', 'winter_lights.zip']) {
    const packagePath = path.join(vts.folder, name)
    // A package that the services don't have would become an empty file here, and the trouble
    // would show only later.
    writeFileSync(packagePath, services.releases.files.get(name) ?? '')
    await page(`apiService.officialPackageImport({ packagePath: ${JSON.stringify(packagePath)} })`)
  }
  // Records a check as made just now, in the milliseconds of Date.now(), as a string because
  // localStorage holds nothing else.
  await page(`localStorage.setItem('live_preset_auto_sync_checked_at_global', String(Date.now()))`)
})

// The launcher closes first, as it is the one that uses the other two.
afterEach(async () => {
  await launcher?.close()
  await Promise.all([services.stop(), vts.stop()])
})

function page(expression: string): Promise<unknown> {
  return launcher.evaluate(expression)
}

/** Waits up to 60 s, since packages are installed and VTube Studio restarts meanwhile. */
function eventually(expression: string) {
  return expect.poll(() => page(expression), { timeout: 60_000, interval: 50 })
}

/**
 * Limited to this page, since the control panel shows cards with the same ids.
 */
const shownCard = (id: string) => `#page-live-presets [data-live-preset-id="${id}"]`

/** Sends a real double click, whose second half may hit what the first half has opened. */
async function doubleClickOn(first: string, second = first): Promise<void> {
  // `detail` is the click count of a mouse event. The second element is looked up after the
  // handlers of the first click have run, so it may be one that they have just created.
  const click = (selector: string, detail: number) =>
    `document.querySelector('${selector}').dispatchEvent(new MouseEvent('click', { bubbles: true, detail: ${detail} }))`
  await page(`{ ${click(first, 1)}; ${click(second, 2)} }`)
}

test('a user fits presets to a model, starts them by click and by key, and copies them', async () => {
  const user = userOf(launcher)
  await user.clickOn('[data-page="live-presets"]')
  await eventually(`document.querySelectorAll('${shownCard('night_concert')}').length`).toBe(1)

  // The author's camera doesn't fit another model, so the user has to adjust it
  await user.clickOn(`${shownCard('night_concert')} [data-action="enable"]`)
  await eventually(`document.querySelector('.live-preset-calibration .cp-dialog-title')?.innerText`).toBe('Half body')
  // Moves the model as the user would while the dialog is open. Confirming has to store this view,
  // so the camera's size is -10 afterwards.
  await page(`apiService.cpMoveModel({ positionX: 0.25, positionY: 0, rotation: 0, size: -10, time: 0 })`)
  await user.clickOn('.live-preset-calibration .primary')
  const isActive = (id: string) => `document.querySelector('${shownCard(id)}')?.classList.contains('is-active')`
  await eventually(isActive('night_concert')).toBe(true)
  expect(await page(`cameraStoreInstance.getCamera('official_half_body').size`)).toBeCloseTo(-10)

  // The user moves the snow and gives the preset a key
  await user.clickOn(`${shownCard('winter_lights')} [data-action="calibrate-items"]`)
  await user.clickOn('.cp-scene-row input')
  // Selects the old number, so that 32 replaces it instead of being added to it.
  await user.press('Control+A')
  await user.type('32')
  await user.clickOn('.cp-dialog .primary')
  await user.clickOn(`${shownCard('winter_lights')} [data-action="shortcut"]`)
  await eventually(`document.querySelector('[data-wf-shortcut-dialog]')?.contains(document.activeElement)`).toBe(true)
  await user.press('Control+Alt+W')
  await user.clickOn('.cp-dialog .primary')
  // The two items of the first preset must be on stage before the key is pressed, because the
  // question about clearing depends on them.
  await expect.poll(async () => (await vts.state()).items.length, { timeout: 60_000 }).toBe(2)
  await user.press('Control+Alt+W')
  await eventually(`document.querySelector('.dialog-buttons .btn-danger')?.innerText`).toBe('Clear and Run')
  await user.clickOn('.dialog-buttons .btn-danger')
  // Undefined until the snow is loaded, which keeps the poll going. toBeCloseTo then accepts a
  // difference of less than 0.005.
  const snow = async () => (await vts.state()).items.find(({ fileName }) => fileName === 'Snowfall')?.positionX
  await expect.poll(snow, { timeout: 60_000 }).toBeCloseTo(0.3)

  // A double click opens the preset once, but not its image, and makes only one copy
  await doubleClickOn(`${shownCard('night_concert')} .live-preset-cover`, 'button.live-preset-detail-media')
  expect(await page(`document.querySelector('.live-preset-viewer')`)).toBeNull()
  await page(`document.querySelector('[data-close-live-preset]').click()`)
  await doubleClickOn(`${shownCard('winter_lights')} [data-action="edit"]`)
  const copy = `controlPanelPage.getTab('workflow')?.store.listScripts().find(({ name }) => name === 'Winter lights')`
  await eventually(`(${copy})?.steps.length`).toBe(3)

  // The control panel shows the same preset as active
  await user.clickOn('[data-cp-tab="livePresets"]')
  const card = `document.querySelector('#cp-content [data-live-preset-id="winter_lights"]')`
  await eventually(`${card}?.classList.contains('is-active')`).toBe(true)
  const names = `controlPanelPage.getTab('workflow').store.listScripts().map(({ name }) => name)`
  // The pattern needs at least one more character after the name, so it finds a second copy such
  // as 'Winter lights 2' but not the first one.
  expect(await page(names)).not.toContainEqual(expect.stringMatching(/^Winter lights.+/))
  await page('apiService.officialPackageClear()')
  // The copy must have a sound file of its own, which outlives the removal of the packages.
  expect(existsSync(String(await page(`(${copy}).audios[0].path`)))).toBe(true)
})
