/*
 * Clicks through the item tab of the control panel and compares three things: what the page shows,
 * what the simulated VTube Studio has on stage, and which files lie in its folders. Most checks
 * poll, since a click returns before its effect is there. The tests share one launcher and run in
 * order: the dialog table leaves sign.png on stage, and the two tests after it expect to find it
 * there.
 */
import { copyFileSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import type { SimulatedVts } from '../simulators/vts/index.ts'
import { forgetMessages, type Launcher, startLauncher, startSimulatedVts, userOf } from './launcher.ts'
import { eventually } from './panel.ts'
import { BackendScript } from './script.ts'

/** A streamer uses items and item scenes while VTube Studio runs. */

const script = new BackendScript()
let vts: SimulatedVts
let launcher: Launcher
let user: ReturnType<typeof userOf>

beforeAll(async () => {
  // Loaded items arrive pinned, so that the unpin test has something to undo.
  vts = await startSimulatedVts({ settings: { modelLoadTime: 50, modelLoadPause: 0, pinsLoadedItems: true } })
  launcher = await startLauncher({ vtsRoot: vts.folder, env: script.answerDialogs({}) })
  user = userOf(launcher)
  // The tab is set before the panel is entered, so the panel opens on the items.
  await page(`(controlPanelPage.currentTab = 'items', controlPanelPage.enterControlPanel())`)
})

afterEach(() => closeToasts())

afterAll(async () => {
  await launcher?.close()
  // A crash of the simulator fails the file here, even if each test passed.
  expect(vts.crashes()).toEqual([])
  await vts.stop()
  script.remove()
})

test('a click loads items of every kind, and another one removes them', async () => {
  // The cards appear some time after the panel opens, so wait for them before the first click.
  await eventually(() => page(`document.querySelectorAll('.cp-item-card').length`)).toBeGreaterThan(10)
  const names = ['mug.png', 'balloon-float.gif', 'sparkle', 'Crown']
  for (const name of names) {
    await toggle(name)
    await eventually(lit).toContain(name)
  }
  // The page and the simulator are checked separately: a card could be lit without its item being
  // on stage.
  expect((await onStage()).map(({ fileName }) => fileName).sort()).toEqual([...names].sort())
  // While the pointer is on the card, its animation plays
  await toggle('sparkle')
  await eventually(lit).not.toContain('sparkle')
  // A data address is the still picture. It comes back although the pointer has not left the card.
  await eventually(() => page(`document.querySelector('${card('sparkle')} img').src`)).toMatch(/^data:/)

  // The user removes an item in VTube Studio itself
  const [mug] = (await onStage()).filter(({ fileName }) => fileName === 'mug.png')
  await vts.user.removeItem(mug?.instanceID ?? '')
  // The list is sorted by character code, so the capital C of Crown comes before the small b.
  await eventually(lit).toEqual(['Crown', 'balloon-float.gif'])
  await user.clickOn('[data-cp-action=unload-all-items]')
  await eventually(lit).toEqual([])

  // One of the items is a Live2D item
  await user.clickOn('[data-item-filter=live2d]')
  await eventually(() => page(`document.querySelectorAll('.cp-item-card[data-file-name]').length`)).toBe(1)
  expect(
    await page(`[...document.querySelectorAll('.cp-filter-btn.active')].map(({ dataset }) => dataset.itemFilter)`),
  ).toEqual(['live2d'])
  // The filter would hide the cards that the next tests click, so it is set back.
  await user.clickOn('[data-item-filter=all]')
})

test('a user moves an item, flips it, puts it behind the model and unpins it', async () => {
  await user.clickOn(`${card('fan.png')} [data-cp-action=open-load-settings]`)
  await user.clickOn('.cp-position-pad')
  // Slider changes reach the item only while the preview is connected, so wait for that before
  // moving the slider.
  await eventually(() => page(`document.querySelector('.cp-dialog').dataset.preview`)).toBe('connected')
  // Setting a value from code fires no event, so the input event is sent by hand, and it has to
  // bubble to be heard further up.
  await page(`(() => {
    const slider = document.querySelector('#cp-load-settings-rotation')
    slider.value = 45
    slider.dispatchEvent(new Event('input', { bubbles: true }))
  })()`)
  await eventually(fan).toMatchObject({ rotation: 45, positionX: 0 })
  await user.clickOn('.cp-dialog-btn.primary')

  await user.clickOn(`${card('fan.png')} [data-cp-action=flip-item]`)
  await eventually(fan).toMatchObject({ flipped: true })
  await user.clickOn(`${card('fan.png')} [data-cp-action=flip-item]`)
  await eventually(fan).toMatchObject({ flipped: false })
  await user.clickOn(`${card('fan.png')} [data-cp-action=open-layer-dialog]`)
  // Home goes to whatever has the focus, so the layer slider must have it first. Home then moves
  // it to its lowest value, -20.
  await eventually(() => page('document.activeElement.id')).toBe('cp-item-layer')
  await user.press('Home')
  await eventually(fan).toMatchObject({ order: -20 })
  await user.clickOn('.cp-dialog-btn.primary')

  // The pin comes from the pinsLoadedItems setting. Without this check, the null below would prove
  // nothing.
  expect(await fan()).toMatchObject({ pin: expect.anything() })
  await user.clickOn(`${card('fan.png')} [data-cp-action=toggle-item-unpin]`)
  await eventually(fan).toMatchObject({ pin: null })
  await vts.user.dropItemOnModel((await fan())?.instanceID ?? '')
  // The button is a lasting switch and not a single action: even after the user drops the item on
  // the model, it must end up without a pin.
  await eventually(fan).toMatchObject({ pin: null })
  const isGuarded = () =>
    page(`document.querySelector('${card('fan.png')} [data-cp-action=toggle-item-unpin]').ariaPressed`)
  expect(await isGuarded()).toBe('true')
  await user.clickOn(`${card('fan.png')} [data-cp-action=toggle-item-unpin]`)
  // A second press ends the guard.
  await eventually(isGuarded).toBe('false')

  await user.clickOn(`${card('fan.png')} [data-cp-action=toggle-item-lock]`)
  // Takes the item off the stage and loads it again, to show that lock, rotation, layer and flip
  // are kept for the next load.
  await toggle('fan.png')
  await eventually(lit).toEqual([])
  await toggle('fan.png')
  await eventually(fan).toMatchObject({ locked: true, rotation: 45, order: -20, flipped: false })
})

const [save, cancel] = ['.cp-dialog-btn.primary', '.cp-dialog-btn.cancel']

/** `left`: the item in the scene afterwards. `kept`: the settings for its next load. */
test.each([
  { dialog: 'layer', isThere: true, exit: save, left: { order: -20 }, kept: { order: -20 } },
  { dialog: 'layer', isThere: true, exit: cancel, left: { order: -20 }, kept: { order: -20 } },
  { dialog: 'layer', isThere: false, exit: save, left: { order: -20 }, kept: { order: -20 } },
  { dialog: 'layer', isThere: false, exit: cancel, left: null, kept: { order: -20 } },
  { dialog: 'layer', isThere: false, exit: 'Escape', left: null, kept: { order: -20 } },
  { dialog: 'load-settings', isThere: true, exit: save, left: { size: 0.34 }, kept: { size: 0.34 } },
  { dialog: 'load-settings', isThere: true, exit: cancel, left: { size: 0.34 }, kept: { size: 0.32 } },
  { dialog: 'load-settings', isThere: false, exit: save, left: { size: 0.34 }, kept: { size: 0.34 } },
  { dialog: 'load-settings', isThere: false, exit: 'Escape', left: { size: 0.34 }, kept: { size: 0.32 } },
])('$dialog dialog, item on stage: $isThere, left by $exit', async ({ dialog, isThere, exit, left, kept }) => {
  // Gives null instead of undefined when the item is absent, to match the null in the table.
  const sign = async () => (await onStage()).find(({ fileName }) => fileName === 'sign.png') ?? null
  // An item keeps its layer until it has faded out
  const clear = async () => {
    await page(`controlPanelPage.getTab('items').clearStage()`)
    // Looks at the raw list, which still holds fading items; onStage would already leave them out.
    await eventually(async () => (await vts.state()).items).toEqual([])
  }
  await clear()
  // Forgets what the previous row stored for this file, so that each row starts from the defaults.
  await page(`cpUserData.removeItem('items', 'load:sign.png', 'order:sign.png')`)
  // A click this soon would count as the second half of a double click
  const bring = () => page(`controlPanelPage.getTab('items').toggleItem('sign.png')`)
  if (isThere) await bring()
  await eventually(async () => (await sign()) !== null).toBe(isThere)

  // The action names differ in form: "layer" becomes open-layer-dialog, while "load-settings"
  // becomes open-load-settings.
  await user.clickOn(`${card('sign.png')} [data-cp-action=open-${dialog === 'layer' ? 'layer-dialog' : dialog}]`)
  if (dialog === 'layer') {
    await eventually(() => page('document.activeElement.id')).toBe('cp-item-layer')
    await user.press('Home')
    // Holds for the rows without an item too: the dialog itself brings one on stage to show the
    // change. Leaving without saving takes that item away again, but the layer stays stored.
    await eventually(sign).toMatchObject({ order: -20 })
  } else {
    // One notch of the wheel raises the size from 0.32 to 0.34. The rows that end with 0.32 show
    // that a size is stored only on saving, although the item on stage keeps 0.34.
    await page(`document.querySelector('.cp-position-pad').dispatchEvent(new WheelEvent('wheel', { deltaY: -1 }))`)
    await eventually(async () => (await sign())?.size).toBeCloseTo(0.34)
  }
  if (exit === 'Escape') await user.press(exit)
  else await user.clickOn(exit)

  // For a null in the table the && passes null on, so the item must be gone. Otherwise only the
  // named fields are compared.
  await eventually(sign).toEqual(left && expect.objectContaining(left))
  await clear()
  // Loading once more from an empty stage reveals the stored settings. It also leaves sign.png on
  // stage after the last row.
  await bring()
  await eventually(sign).toMatchObject(kept)
})

test('a user copies, deletes and imports item files, and makes a page for a video', async () => {
  // The second click follows at once and must not make a second copy.
  for (const _click of ['one', 'too many']) await user.clickOn(`${card('mug.png')} [data-cp-action=duplicate-item]`)
  await eventually(() => page(`document.querySelector('${card('mug.png')}').nextElementSibling.title`)).toBe(
    'mug_copy_1.png',
  )
  expect(readdirSync(vts.folders.items)).not.toContain('mug_copy_2.png')
  await user.clickOn(`${card('mug_copy_1.png')} [data-cp-action=delete-item-asset]`)
  await user.clickOn('.cp-dialog-btn.primary')
  await eventually(() => readdirSync(vts.folders.items)).not.toContain('mug_copy_1.png')

  // The file lies outside the items folder, so its card can appear only through the import. The
  // space in its name tests the handling of such names as well.
  const hat = path.join(vts.folder, 'new hat.png')
  copyFileSync(path.join(vts.folders.items, 'mug.png'), hat)
  // The answer has to be ready before the click opens the dialog.
  script.answerDialogs({ 'Select item assets': hat })
  await user.clickOn('[data-cp-action=import-items]')
  await eventually(() => page(`document.querySelector('${card('new hat.png')}') !== null`)).toBe(true)

  await toggle('confetti.webm')
  const address = path.join(vts.folders.items, 'confetti.html')
  await eventually(() => page(`document.querySelector('.dialog-message')?.textContent`)).toContain(address)
  await user.clickOn('.dialog-overlay .btn-primary')
  await eventually(toasts).toContain('Path copied')
  // The video itself is not loaded: the stage still holds only the item from the dialog table.
  expect((await onStage()).map(({ fileName }) => fileName)).toEqual(['sign.png'])
})

test('an item scene loads completely, also for a model that had no key for it', async () => {
  await user.clickOn(`${scene('Tea_Time')} .cp-card-name`)
  await eventually(toasts).toContain('Item scene loaded')
  // The scene name separates the three new items from sign.png, which stays on stage beside them.
  const shown = (await onStage()).filter(({ sceneName }) => sceneName === 'TVR_LIVE_PRESET_ADVANC')
  expect(shown.map(({ fileName }) => fileName).sort()).toEqual(['bread.png', 'mug.png', 'plant.png'])
  await eventually(lit).toEqual(expect.arrayContaining(['bread.png', 'mug.png', 'plant.png']))
  // The launcher's own item scene, which has loaded the items, must not be listed
  expect(readdirSync(vts.folders.itemScenes)).toContain('TVR_LIVE_PRESET_ADVANC.itemscene.json')
  // Reads the list again by force, so that a scene file written during the load would show up if
  // it were not filtered out.
  await page(`controlPanelPage.getTab('items')._fetchItems({ force: true })`)
  const names = `[...document.querySelectorAll('.cp-card[data-item-scene-id] .cp-card-name')].map(name => name.textContent)`
  expect(await page(names)).toEqual(['Karaoke', 'Lost_Property', 'Tea_Time'])

  const litScenes = `[...document.querySelectorAll('.cp-card[data-item-scene-id].active')].map(card => card.dataset.itemSceneId)`
  expect(await page(litScenes)).toEqual(['Tea_Time'])
  await user.clickOn(`${scene('Tea_Time')} .cp-card-name`)
  // A click on a lit scene removes its items and no others.
  await eventually(async () => (await onStage()).map(({ fileName }) => fileName)).toEqual(['sign.png'])
  await eventually(() => page(litScenes)).toEqual([])

  await user.clickOn(`${scene('Lost_Property')} .cp-card-name`)
  await eventually(toasts).toContain('A file that this scene uses is missing')
})

test('the editor changes the saved scene, but never what VTube Studio has saved meanwhile', async () => {
  const file = path.join(vts.folders.itemScenes, 'Karaoke.itemscene.json')
  await editFirstLayer('Karaoke')
  await eventually(toasts).toContainEqual(expect.stringMatching(/^Item Scene saved/))
  expect(JSON.parse(readFileSync(file, 'utf8')).Items[0].Order).toBe(30)

  // Builds the file as VTube Studio would leave it after another save: the same content with a
  // save count of 2 instead of 1.
  const savedByVts = readFileSync(file, 'utf8').replace('"TotalSaveCount": 1', '"TotalSaveCount": 2')
  await editFirstLayer('Karaoke', () => writeFileSync(file, savedByVts))
  await eventually(toasts).toContainEqual(expect.stringMatching(/saved this scene again/))
  // The save was refused, so the file keeps exactly the bytes that were written in between.
  expect(readFileSync(file, 'utf8')).toBe(savedByVts)
  // After a refusal the editor stays open with its changes, so it has to be closed by hand.
  await user.press('Escape')
  await eventually(() => page(`document.querySelector('.cp-dialog-overlay')`)).toBeNull()
})

async function editFirstLayer(name: string, meanwhile = () => {}): Promise<void> {
  await user.clickOn(`${scene(name)} [data-cp-action=edit-item-scene]`)
  const layer = '.cp-scene-row:first-child header .btn:first-of-type'
  await eventually(() => page(`document.querySelector('${layer}') !== null`)).toBe(true)
  await user.clickOn(layer)
  // Runs after the editor has read the file and changed a layer, but before it saves. This is the
  // moment in which another program's save could be lost.
  meanwhile()
  await user.clickOn('.cp-dialog-btn.primary')
}

const page = (expression: string) => launcher.evaluate(expression)
const card = (name: string) => `.cp-item-card[data-file-name="${name}"]`
const scene = (name: string) => `[data-item-scene-id="${name}"]`
/**
 * The result is a list, so toContain needs the full text of a message; checks for a part of it use
 * toContainEqual with a pattern.
 */
const toasts = () => page(`[...document.querySelectorAll('.toast')].map(toast => toast.textContent)`)
/** Closes the messages first, since they can cover a card. */
async function toggle(name: string): Promise<void> {
  await closeToasts()
  await user.clickOn(`${card(name)} .cp-card-name`)
}
const closeToasts = () => page(forgetMessages)
/**
 * An item that fades out is still in the state, so it is left out here.
 */
const onStage = async () => (await vts.state()).items.filter(({ leaving }) => !leaving)
const fan = async () => (await onStage()).find(({ fileName }) => fileName === 'fan.png')

/** File names of the items that the panel shows as loaded. */
const lit = () =>
  page(`[...document.querySelectorAll('.cp-item-card.active')].map(card => card.dataset.fileName).sort()`)
