/*
 * Plays workflows and effects from the control panel and compares what the page reports with what
 * the simulated VTube Studio really shows. The tests share the launcher and simulator that
 * `usePanel` hands over, and they build on each other: the light preset that the second saves is
 * used by the third. Much of the work is done by short expressions run in the page, while
 * `vts.state()` tells what viewers would see. Troubles such as silence, delays and an open window
 * are caused on the simulator's side.
 */
import { expect, test } from 'vitest'
import type { SimulatedVts } from '../simulators/vts/index.ts'
import { forgetMessages, type Launcher } from './launcher.ts'
import { eventually, type OpenPanel, reloadPage, usePanel } from './panel.ts'

/** A streamer clears the scene and starts the next show at once. The cards must match what viewers see. */

let vts: SimulatedVts
let launcher: Launcher
let user: OpenPanel['user']
// The variables are empty until this callback has run, so the helpers at the end can be called
// from within tests but not while the file is loading.
usePanel('workflow', opened => {
  ;({ vts, launcher, user } = opened)
})

test('a show blushes at its times again after VTube Studio was silent, had a window open, and was closed', async () => {
  const targetId = await page(`controlPanelPage.hotkeys.find(({ name }) => name === 'Blush').hotkeyID`)
  const blush = { moduleId: 'expressions', type: 'expression', targetId, durationMs: 1000 }
  const beach = { moduleId: 'backgrounds', type: 'background', targetId: 'beach', startMs: 500 }
  // The same step switches the blush on at 1000 and off again at 2000. A step that got lost would
  // therefore turn the following rounds upside down, unless the run puts it right.
  const steps = [{ ...blush, startMs: 1000 }, { ...blush, startMs: 2000 }, beach]
  await store('Blushing', steps, { loopPlayback: true })
  // The workflow loops, so waiting for its end would block the test.
  await page(`void controlPanelPage.getTab('workflow')._runScript()`)
  const playhead = () => page(`controlPanelPage.getTab('workflow')._run.playheadMs`) as Promise<number>
  // Undefined while VTube Studio is away or has no model, which matches neither true nor false.
  const blushes = async () => (await vts.state().catch(() => null))?.model?.expressions['blush_soft.exp3.json']
  const inNextRound = async () => {
    const seen = []
    for (const time of [200, 1500, 2500]) {
      // Within 250 ms of 200, 1500 and 2500 the playhead is well clear of the switches at 1000 and
      // 2000, so the three looks must give false, true, false.
      await eventually(async () => Math.abs((await playhead()) - time)).toBeLessThan(250)
      seen.push(await blushes())
    }
    return seen
  }
  // Repeats whole rounds, so a first look that came too late or fell into a trouble isn't final.
  await eventually(inNextRound).toEqual([false, true, false])
  // Functions, so that a trouble begins when its turn comes. The second returns once the window is
  // open and closes it 3 seconds later, while the show goes on.
  const troubles = [
    () => vts.beSilent(5000),
    () => vts.user.openWindow().then(() => setTimeout(() => vts.user.closeWindow(), 3000)),
    () => vts.quit().then(() => vts.start()),
  ]
  for (const trouble of troubles) {
    // Lets the trouble begin early in a round, before the blush is due.
    await eventually(playhead).toBeLessThan(500)
    await trouble()
    // Long enough for the window to have closed again. The silence lasts a second longer, which
    // the repeated rounds make up for.
    await new Promise(resolve => setTimeout(resolve, 4000))
    await eventually(inNextRound).toEqual([false, true, false])
  }
  await closeToasts()
  await page(`controlPanelPage.getTab('workflow')._stopRun()`)
  // Steps that fell into the troubles are summed up once the run is stopped.
  await eventually(toasts).toContainEqual(expect.stringMatching(/^\d+ of \d+ steps had no effect/))
})

test("yesterday's light goes with one click on a launcher whose panel was never opened", async () => {
  await page(`(async () => {
    const color = { r: 1, g: 0.5, b: 0 }
    const preset = { name: 'Lantern', on: true, is_static_color: true, static_color: color, base_value: 60,
      overlay_value: 50, smoothing: 0, include_items: true, window_name: '', display_id: '' }
    await apiService.cpCoSaveCustom(preset)
    await controlPanelPage.applyUnifiedModelConfigReload()
    await controlPanelPage.getTab('postfx')._coPanel.refresh()
  })()`)
  // Switches the light on through the panel, so that something is left over for the page that is
  // loaded next.
  await page(`controlPanelPage.getTab('postfx').triggerColorOverlayForWorkflow(${lantern})`)
  await eventually(isLit).toBe(true)

  await reloadPage(launcher)
  await page(`app.switchPage('live-presets')`)
  await eventually(() => page(`document.querySelector('[data-action=playback-cleanup-run]') !== null`)).toBe(true)
  // Makes sure that the clean-up below works without the panel, and that showing the button hasn't
  // opened it either.
  expect(await page(`controlPanelPage._initialized`)).toBe(false)
  await user.clickOn('[data-action=playback-cleanup-run]')
  await eventually(isLit).toBe(false)
  await eventually(toasts).toContainEqual(expect.stringMatching(/^Cleaned/))
})

test('a show that is started while the stage is being cleared waits, and plays whole', async () => {
  await openPanel('workflow')
  await store('Sunset', [
    { moduleId: 'items', type: 'item', targetId: 'guitar.png', startMs: 0 },
    { moduleId: 'postfx', type: 'co_light', targetId: await page(lantern), startMs: 200 },
    { moduleId: 'items', type: 'item', targetId: 'mic.png', startMs: 400 },
  ])
  // A slow overlay keeps the clearing busy, so that the click on the run button falls in the
  // middle of it.
  await vts.configure({ overlaySilence: 1500 })
  // In the second round the clearing has the light and the items of the first one to remove. If it
  // ran on into the new show, some of them would be missing at the end.
  for (let round = 0; round < 2; round += 1) {
    await closeToasts()
    await user.clickOn('#cp-content [data-action=playback-cleanup-run]')
    await user.clickOn('.cp-wf-run')
    await eventually(() => page(`controlPanelPage.getTab('workflow')._run === null`)).toBe(true)
    // The names come sorted, so the order of arrival doesn't matter.
    expect([await isLit(), await items()]).toEqual([true, ['guitar.png', 'mic.png']])
    expect(await page(`[...document.querySelectorAll('.toast-error')].map(toast => toast.textContent)`)).toEqual([])
  }
  // The simulator is shared, so the tests that follow need the overlay to answer normally again.
  await vts.configure({ overlaySilence: 0 })
})

test('a colour that a workflow has brought goes when the user switches its group off, or all of them', async () => {
  // The colon in the name of the group is percent-encoded in the attribute.
  const hair = `[data-style-group="standard%3Ahair.bangs"]`
  await openPanel('modelStyles')
  await user.clickOn(`${hair} [data-color="#5fb7ff"]`)
  await eventually(tints).toEqual(['HairBangs'])
  // The colour that was just clicked is offered as a resource, and its id and parameters become
  // the step of the workflow.
  const resource = await page(`controlPanelPage.getTab('modelStyles').listWorkflowResources()[0]`)
  const { id: targetId, params } = resource as { readonly id: string; readonly params: object }
  await store('Blue', [{ moduleId: 'modelStyles', type: 'modelStyle', targetId, params, startMs: 0 }])
  const waysOff = [
    '[data-action=disable-all-model-style-groups]',
    `${hair} [data-action=reset-model-style-group]`,
    `${hair} [data-style-control=enabled]`,
  ]
  for (const off of waysOff) {
    // Starts from no colour, so that the tint seen afterwards can come from the workflow alone.
    await user.clickOn('[data-action=disable-all-model-style-groups]')
    await eventually(tints).toEqual([])
    // Waits for the run to end, unlike the looping show above, so the tint can be checked without
    // polling.
    await page(`controlPanelPage.getTab('workflow')._runScript()`)
    expect(await tints()).toEqual(['HairBangs'])
    // Tick the box first, so that the next click clears it
    if (off.endsWith('enabled]')) await user.clickOn(off)
    await user.clickOn(off)
    await eventually(tints).toEqual([])
  }
})

test('all effects go off although one is still on its way', async () => {
  await openPanel('postfx')
  const preset = '.cp-pp-preset-card[data-preset-name="Warm evening"] .cp-card-name'
  await eventually(() => page(`document.querySelector('${preset}') !== null`)).toBe(true)
  // Holds up the update that switches the preset on, so that the order to switch everything off is
  // given while it is still under way. The late update must not bring the effect back.
  await vts.addFault('PostProcessingUpdateRequest', { delay: 1000 })
  await user.clickOn(preset)
  await user.clickOn('[data-cp-action=deactivate-all-postfx]')
  await eventually(toasts).toContainEqual(expect.stringMatching(/^All effects/))
  expect((await vts.state()).effects.values).toMatchObject({ 'color_grading-strength': '0' })
})

const page = (expression: string) => launcher.evaluate(expression)
/**
 * The tab is set before the panel is entered, so that the panel opens on it.
 */
const openPanel = (tab: string) =>
  page(`(controlPanelPage.currentTab = '${tab}', controlPanelPage.enterControlPanel())`)
/** Stores a workflow and opens it in the workflow tab. */
const store = (name: string, steps: readonly object[], meta = {}) =>
  page(`(() => {
    const tab = controlPanelPage.getTab('workflow')
    const { id } = tab.store.createScript('${name}')
    tab.store.updateScript(id, { steps: ${JSON.stringify(steps)}, meta: ${JSON.stringify(meta)} })
    tab._openScript(id)
  })()`)
/**
 * Items on their way out count as gone.
 */
const items = async () =>
  (await vts.state()).items.flatMap(({ leaving, fileName }) => (leaving ? [] : fileName)).toSorted()
const tints = async () => Object.keys((await vts.state()).model?.tints ?? {})
const closeToasts = () => page(forgetMessages)
/**
 * Text that is put into expressions for the page, so the id is looked up there each time. It fails
 * if the preset hasn't been saved and loaded.
 */
const lantern = `coLightStore.presets.find(({ name }) => name === 'Lantern').id`
const isLit = async () => (await vts.state()).overlay.active
const toasts = () => page(`[...document.querySelectorAll('.toast')].map(toast => toast.textContent)`)
