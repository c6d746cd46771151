/*
 * Drives the launcher's control panel against a simulated VTube Studio that loads a model, quits,
 * starts again and loses the plugin's permission. Both are started once and shared, and the tests
 * build on each other in order: the first leaves the Nimbus model loaded, which the second
 * expects. Clicks and key presses go through `userOf`, while results are read by evaluating
 * expressions in the page and polling until they match.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { SimulatedVts } from '../simulators/vts/index.ts'
import { type Launcher, startLauncher, startSimulatedVts, userOf } from './launcher.ts'
import { reloadPage } from './panel.ts'

/** A streamer keeps the control panel open while VTube Studio starts, ends and changes. */

const nimbus = 'f0c5a11e000000000000000000000002'

let vts: SimulatedVts
let launcher: Launcher

beforeAll(async () => {
  // The load time and pause are kept tiny, so that the waiting in the tests is for the launcher
  // and not for the simulator.
  vts = await startSimulatedVts({ settings: { modelLoadTime: 50, modelLoadPause: 0 } })
  launcher = await startLauncher({ vtsRoot: vts.folder })
})

afterAll(async () => {
  // `?.` covers a `beforeAll` that failed before the launcher existed, since this hook runs all
  // the same.
  await launcher?.close()
  expect(vts.crashes()).toEqual([])
  await vts.stop()
})

/** Text of the first matching element. Null if there is none or it is hidden. */
function textOf(selector: string): Promise<unknown> {
  // `JSON.stringify` turns the selector into a quoted literal, so selectors with quotes, such as
  // `[data-cp-tab="workflow"]`, survive inside the expression.
  const expression = `(() => {
    const element = document.querySelector(${JSON.stringify(selector)})
    return element?.checkVisibility() ? element.innerText.trim() : null
  })()`
  return launcher.evaluate(expression)
}

/** Waits up to 20 s, since the model monitor checks only every 10 s. */
function eventually(selector: string) {
  return expect.poll(() => textOf(selector), { timeout: 60_000, interval: 50 })
}

/**
 * A script with a single wait of 600 s (600000 ms) is still running when VTube Studio quits, so
 * there is a show left to stop.
 */
const playLongShow = `(() => {
  const tab = controlPanelPage.getTab('workflow')
  const { id } = tab.store.createScript('Encore')
  tab.store.updateScript(id, { steps: [{ type: 'wait', waitDuration: 600, durationMs: 600000 }] })
  tab._openScript(id)
  tab._toggleRun()
})()`

test('the control panel opens on the running model and follows VTube Studio', async () => {
  const user = userOf(launcher)
  await user.clickOn('#btn-enter-cp')
  await eventually('.cp-model-name').toBe('Inky')
  await eventually('.cp-model .badge-live').toBe('Model Loaded')

  await vts.user.loadModel(nimbus)
  await eventually('.cp-model-name').toBe('Nimbus')

  await launcher.evaluate(playLongShow)
  await vts.quit()
  await eventually('.vts-away strong').toBe('VTube Studio is not running.')
  // No polling is needed here, because the notice that replaces the model has already been waited
  // for.
  expect(await textOf('.cp-model .badge-live')).toBeNull()
  // The user can still stop the show and prepare the next one
  await user.clickOn('.vts-away .btn-live')
  await eventually('.vts-away .btn-live').toBeNull()
  await user.clickOn('[data-cp-tab="workflow"]')
  await eventually('.vts-bar strong').toBe('VTube Studio is not running.')
  await user.clickOn('.cp-wf-new-script')
  // The sibling selector matches only from the second script on: Encore is the first, the one just
  // created the second.
  await eventually('.cp-wf-script-item + .cp-wf-script-item').not.toBeNull()
  await user.clickOn('[data-cp-tab="expressions"]')

  await vts.start()
  await eventually('.cp-model .badge-live').toBe('Model Loaded')
  // The model is loaded before its tab is drawn
  await eventually('.cp-cover').toBeNull()

  await vts.quit()
  // This time the panel's own button has to bring VTube Studio back, not `vts.start()`.
  await eventually('.vts-away .btn').toBe('Start VTube Studio')
  await user.clickOn('.vts-away .btn')
  await eventually('.cp-model .badge-live').toBe('Model Loaded')
  await eventually('.cp-cover').toBeNull()
})

test('the keyboard reaches the tabs of the control panel and their controls, and changes are kept', async () => {
  const user = userOf(launcher)
  // The selector lands between single quotes, so it may contain double quotes but no single ones.
  const focus = (selector: string) => launcher.evaluate(`document.querySelector('${selector}').focus()`)
  await focus('[data-cp-tab="settings"]')
  await user.press('Enter')
  await focus('#cp-card-width')
  await user.press('ArrowLeft')
  await eventually('.setting-range:has(#cp-card-width) output').toBe('180px')
  await focus('#cp-sidebar-resize')
  await user.press('ArrowRight')

  await user.clickOn('.cp-btn-back')
  expect(await launcher.evaluate('document.activeElement.id')).toBe('btn-enter-cp')
  // The reload throws away the state of the page, so the sizes checked below can only come from
  // what was kept.
  await reloadPage(launcher)
  expect(await launcher.evaluate('controlPanelPage.settings.cardSize')).toEqual({
    preset: 'custom',
    width: 180,
    height: 160,
  })
  await user.clickOn('#btn-enter-cp')
  await eventually('.cp-model-name').toBe('Nimbus')
  expect(await launcher.evaluate(`document.querySelector('#cp-tabs').offsetWidth`)).toBe(192)
  expect(await launcher.evaluate('document.activeElement.dataset.cpTab')).toBe('expressions')
})

test('a user who has not allowed the plugin yet is told what to click', async () => {
  // The panel is left before the permission is withdrawn, so that opening it again has to ask. The
  // question then stays open until `answerQuestion`, which gives the overlay time to show its
  // hint.
  await launcher.evaluate('controlPanelPage.exitControlPanel()')
  await vts.user.withdrawPlugins()
  await vts.configure({ permission: 'leave open' })
  await userOf(launcher).clickOn('#btn-enter-cp')
  await eventually('.loading-overlay').toMatch(/click "Allow"/)
  await vts.user.answerQuestion(true)
  await eventually('.cp-model .badge-live').toBe('Model Loaded')
})
