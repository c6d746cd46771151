/*
 * Plays live presets from their page and compares what the simulated VTube Studio has on stage
 * with what the preset's button offers. A click goes to the button, `answer` deals with the dialog
 * that may follow, and `onStage` and `offerOf` are polled until both sides agree. All tests share
 * one launcher and one stage, and they need their order: items, scenes or a running preset left by
 * one test decide which dialog the next one meets. Reloading the page loses its state but not the
 * stage.
 */
import { rmSync } from 'node:fs'
import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { sceneSlot } from '../shared/scene-slot.ts'
import { type SimulatedServices, startServices } from '../simulators/services/index.ts'
import type { SimulatedVts } from '../simulators/vts/index.ts'
import { forgetMessages, keepSounds, type Launcher, startLauncher, startSimulatedVts, userOf } from './launcher.ts'
import { reloadPage } from './panel.ts'

/** A new user gets the live presets without doing anything, and plays one with a single click. */

let services: SimulatedServices
let vts: SimulatedVts
let launcher: Launcher
let user: ReturnType<typeof userOf>

beforeAll(async () => {
  services = await startServices()
  // The page is built with the addresses of its services
  process.env.LAUNCHER_ADDRESSES = services.environment.LAUNCHER_ADDRESSES
  vts = await startSimulatedVts({ settings: { modelLoadTime: 50, modelLoadPause: 0 } })
  const { backgrounds, items } = vts.folders
  // Without these two files in VTube Studio's folders, the preset has to bring its background and
  // umbrella itself.
  for (const file of [path.join(backgrounds, 'beach.png'), path.join(items, 'umbrella.png')]) rmSync(file)
  launcher = await startLauncher({ vtsRoot: vts.folder, env: services.environment })
  user = userOf(launcher)
  await openPresets()
})

afterAll(async () => {
  await launcher?.close()
  // Asked before the simulator is stopped, and after the launcher has closed, so that trouble
  // during closing counts too.
  expect(vts.crashes()).toEqual([])
  await Promise.all([services.stop(), vts.stop()])
})

/**
 * Needed again after each reload, because a new page has lost what `keepSounds` set up. It comes
 * before the switch so that no sound is missed.
 */
async function openPresets(): Promise<void> {
  await page(keepSounds)
  await page(`app.switchPage('live-presets')`)
}

/** Waits up to 40 s, since VTube Studio needs time for each part of a show. */
function eventually<Value>(read: () => Promise<Value>) {
  return expect.poll(read, { timeout: 60_000, interval: 50 })
}

function page(expression: string): Promise<unknown> {
  return launcher.evaluate(expression)
}

/**
 * The id stands unquoted in the selector, so it has to be a valid CSS identifier, like 'tea_time'.
 */
const buttonOf = (preset: string) => `[data-live-preset-id=${preset}] .live-preset-actions > .btn`
/** Action that the preset's button offers. */
const offerOf = (preset: string) => page(`document.querySelector('${buttonOf(preset)}')?.dataset.action`)
const closeToasts = () => page(forgetMessages)
/**
 * The background comes first, then the items. Those on their way out count as gone already.
 */
const onStage = async () => {
  const { background, items } = await vts.state()
  return [background, ...items.filter(({ leaving }) => !leaving).map(({ fileName }) => fileName)]
}
/**
 * Waits for the dialog, which may open some time after the click. The text may be any part of the
 * button's label, but must not contain a single quote.
 */
const answer = async (text: string) => {
  const button = `[...document.querySelectorAll('.dialog .btn')].find(({ textContent }) => textContent.includes('${text}'))`
  await eventually(() => page(`${button} !== undefined`)).toBe(true)
  await page(`${button}.click()`)
}

test('one click brings background, items and music; another click clears the stage', async () => {
  await eventually(() => page(`document.querySelectorAll('[data-live-preset-id]').length`)).toBe(4)
  // Remembered to show that playing a preset doesn't change which of the user's own workflows is
  // active.
  const own = await page(`controlPanelPage.getTab('workflow')?.store.getActiveScriptId() ?? null`)
  await user.clickOn(buttonOf('beach_afternoon'))
  await answer('restart')
  await eventually(onStage).toEqual(['beach', 'umbrella.png', 'balloon-float.gif'])
  await eventually(() => page(`heard.some(sound => !sound.paused && sound.currentTime > 0)`)).toBe(true)
  expect([await offerOf('beach_afternoon'), await offerOf('winter_lights')]).toEqual(['deactivate', 'enable'])
  // Somebody who uses the keyboard can end it at once
  expect(await page(`document.activeElement.matches('${buttonOf('beach_afternoon')}')`)).toBe(true)
  expect(await page(`controlPanelPage.getTab('workflow').store.getActiveScriptId()`)).toBe(own)

  await user.clickOn(buttonOf('beach_afternoon'))
  await eventually(() => offerOf('beach_afternoon')).toBe('enable')
  // Stopping takes away the items but leaves the background.
  await eventually(onStage).toEqual(['beach'])
  // This would also hold for an empty list, but the check above has already found a playing sound.
  expect(await page(`heard.every(({ paused }) => paused)`)).toBe(true)
})

test('after "Keep and Run", also twice, stopping leaves exactly what was there before', async () => {
  // The ids and positions show that the very same items are still there, neither reloaded nor
  // moved.
  const own = async () => {
    const { items } = await vts.state()
    return items.filter(({ leaving }) => !leaving).map(({ instanceID, positionX }) => [instanceID, positionX])
  }
  // The first preset also shows an umbrella
  for (const fileName of ['umbrella.png', 'fan.png'])
    await page(`apiService.cpLoadItem({ fileName: '${fileName}', positionX: 0.7 })`)
  const before = await own()
  expect(before).toHaveLength(2)
  await user.clickOn(buttonOf('beach_afternoon'))
  await answer('Keep and Run')
  // The user's umbrella and the preset's have the same file name, so stopping by name alone would
  // take away the wrong one as well.
  await eventually(onStage).toEqual(['beach', 'umbrella.png', 'fan.png', 'umbrella.png', 'balloon-float.gif'])
  await user.clickOn(buttonOf('tea_time'))
  await answer('Keep and Run')
  // One background, two items of the user, two of the first preset and three of the second make
  // eight. Stopping the second must remove the items of both presets.
  await eventually(async () => (await onStage()).length).toBe(8)
  await user.clickOn(buttonOf('tea_time'))
  await eventually(own).toEqual(before)
})

test("the user's own item scene comes back when presets end that have replaced it", async () => {
  const scene = async () => {
    const { items } = await vts.state()
    const layers = items.filter(({ leaving, sceneName }) => !leaving && sceneName === sceneSlot.name)
    // Cuts the prefix up to the last underscore, so 'TVR_SCENE_a_mug.png' becomes 'mug.png'.
    // Sorting makes the result independent of the order of loading.
    return layers.map(({ fileName }) => fileName.replace(/^TVR_SCENE_.*_/, '')).sort()
  }
  // The scenes are refreshed first, so that the lookup by name can find Karaoke.
  await page(`(async () => {
    const items = controlPanelPage.getTab('items')
    await items.refreshWorkflowItemScenes()
    const step = items.resolveWorkflowResource('Karaoke', 'itemScene')
    await items.applyItemSceneForWorkflow('Karaoke', { step })
  })()`)
  const karaoke = ['mic.png', 'sparkle']
  expect(await scene()).toEqual(karaoke)
  await user.clickOn(buttonOf('tea_time'))
  await answer('Keep and Run')
  await eventually(scene).toEqual(['bread.png', 'mug.png', 'plant.png'])
  // This preset has no item scene
  await user.clickOn(buttonOf('beach_afternoon'))
  await answer('Keep and Run')
  await eventually(onStage).toContain('balloon-float.gif')
  await user.clickOn(buttonOf('beach_afternoon'))
  // The scene was replaced by the first preset, yet it must return when the second ends, so it has
  // to be remembered across the change.
  await eventually(scene).toEqual(karaoke)
})

test('a preset whose items were taken off during its music has nothing left to stop', async () => {
  await user.clickOn(buttonOf('beach_afternoon'))
  await answer('Clear and Run')
  await eventually(onStage).toEqual(['beach', 'umbrella.png', 'balloon-float.gif'])
  // Clears the stage without the preset's button. The preset still counts as running right after
  // that, and has to end without another click.
  await page('CPPlaybackCleanup.run()')
  expect(await offerOf('beach_afternoon')).toBe('deactivate')
  await eventually(() => offerOf('beach_afternoon')).toBe('enable')
  expect(await onStage()).toEqual(['beach'])
})

test('a second show takes the place of the first, also after the page has gone in the middle of one', async () => {
  await user.clickOn(buttonOf('winter_lights'))
  // The first show has to be under way before the second is started.
  await eventually(onStage).toContain('wand.png')
  await user.clickOn(buttonOf('tea_time'))
  await answer('Clear and Run')
  await eventually(() => offerOf('winter_lights')).toBe('enable')
  // More than the background is on stage, so the reload interrupts a show that has begun.
  await eventually(async () => (await onStage()).length).toBeGreaterThan(1)
  await reloadPage(launcher)
  await openPresets()
  // The new page has to recognise the running preset, or its button would start it again instead
  // of stopping it.
  await eventually(() => offerOf('tea_time')).toBe('deactivate')
  await user.clickOn(buttonOf('tea_time'))
  await eventually(async () => (await onStage()).length).toBe(1)
  await eventually(() => offerOf('tea_time')).toBe('enable')
  await user.clickOn(buttonOf('tea_time'))
  // Items of a scene carry a prefix in their file names, so only the end can be compared.
  const parts = ['mug', 'bread', 'plant'].map(name => expect.stringContaining(`${name}.png`))
  await eventually(onStage).toEqual(['evening room', ...parts])
  await eventually(() => offerOf('tea_time')).toBe('deactivate')
})

test('while VTube Studio is closed nothing is called played, and the user learns what helps', async () => {
  const toasts = () => page(`[...document.querySelectorAll('.toast')].map(toast => toast.textContent)`)
  await closeToasts()
  // Stops the preset that the previous test left running.
  await user.clickOn(buttonOf('tea_time'))
  await eventually(toasts).toContainEqual(expect.stringMatching(/^Cleaned/))
  await vts.quit()
  // Removes the message about cleaning, since the next check compares the whole list of messages.
  await closeToasts()
  await user.clickOn(buttonOf('tea_time'))
  await eventually(toasts).toEqual(['VTube Studio is not running. Start it, then try again.'])
  await eventually(() => offerOf('tea_time')).toBe('enable')
  await user.clickOn('#page-live-presets > .vts-bar .btn')
  await eventually(() => page(`document.querySelector('.vts-bar, .loading-overlay')`)).toBeNull()
  expect((await vts.state()).model).toBeTruthy()
})

test('what a preset does for a model can be switched off as soon as that model is on stage', async () => {
  await vts.user.loadModel(null)
  await reloadPage(launcher)
  // Makes each preset claim effects for Inky, and has to come after the reload, which would undo
  // it. The original setInterval is taken out first, because the replacement would otherwise call
  // itself without end.
  await page(`(() => {
    const { officialLivePresetList } = apiService
    apiService.officialLivePresetList = async () => {
      const answer = await officialLivePresetList.call(apiService)
      const forInky = { hasModelSpecificEffects: true, targetModelNames: ['Inky'] }
      return { ...answer, livePresets: answer.livePresets.map(preset => ({ ...preset, ...forInky })) }
    }
    // Speed up the polls, so that the test needn't wait for them
    const { setInterval } = window
    window.setInterval = (look, milliseconds) => setInterval(look, milliseconds / 10)
  })()`)
  const switches = () => page(`document.querySelectorAll('[data-action=toggle-model-effects]').length`)
  await openPresets()
  // Waits until the cards are there, or zero switches would only mean that nothing has been drawn.
  await eventually(() => offerOf('tea_time')).toBe('enable')
  expect(await switches()).toBe(0)
  await vts.user.loadModel('Inky')
  // One for each of the four presets, with neither a click nor a reload in between.
  await eventually(switches).toBe(4)
})
