/*
 * Checks how the simulated program loads, moves, pins, lists and unloads items, and how a hotkey
 * toggles whole item scenes. A simulator and a signed-in plugin are started before each test;
 * requests go through the plugin, actions of the user through `vts.user`. Results are read from
 * the plugin's answers and events or straight from `vts.state()`. Whatever happens after an
 * answer, such as a fade-out or a scene that loads, is polled for.
 */
import { copyFileSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type SimulatedVts, startSimulatedVts } from './index.ts'
import { signedInPlugin, type TestPlugin } from './test-plugin.ts'

let vts: SimulatedVts
let plugin: TestPlugin
beforeEach(async () => {
  vts = await startSimulatedVts({ settings: { modelLoadTime: 10, modelLoadPause: 0, framesPerSecond: 500 } })
  plugin = await signedInPlugin(vts.port)
})
afterEach(async () => {
  // A crash of the simulator fails the test even if its own expectations were met.
  expect(vts.crashes()).toEqual([])
  await vts.stop()
})

const usual = { positionX: 0.7, positionY: 0, size: 0.32, order: 1 }
/**
 * `values` is spread last, so a test can replace any field, even the file name: `{ fileName: '' }`
 * wins over the argument.
 */
const load = (fileName: string, values = {}) => plugin.ask('ItemLoadRequest', { ...usual, fileName, ...values })
/**
 * Gives the error ID of the one moved item, which is separate from an error of the whole request.
 * -1 means that the move worked.
 */
const move = async (item: object) => {
  const { movedItems } = await plugin.ask('ItemMoveRequest', { itemsToMove: [item] })
  return (movedItems as { errorID: number }[])[0]?.errorID
}
const instances = async () => {
  const { itemInstancesInScene } = await plugin.ask('ItemListRequest', { includeItemInstancesInScene: true })
  return itemInstancesInScene as { fileName: string; instanceID: string; order: number; sceneName: string }[]
}

test('items take the next free order, and 30 is followed by the highest free one below', async () => {
  // Loads one after the other, as each result depends on the orders already taken. The second 30
  // finds nothing higher and falls to 29. The second -1 goes up instead: 0 is no valid order, and
  // 1 and 2 are taken, so it gets 3.
  for (const order of [1, 1, 30, 30, -1, -1]) await load('mug.png', { order })
  expect((await instances()).map(({ order }) => order)).toEqual([1, 2, 30, 29, -1, 3])
})

// Each row changes one field of a request that otherwise works. File names are case-sensitive,
// order 0 is refused although it lies between valid ones, and a number sent as a string is an
// error of its own.
test.each([
  [750, { fileName: '' }],
  [751, { fileName: 'MUG.png' }],
  [755, { order: 0 }],
  [755, { order: 31 }],
  [751, { fileName: 'confetti.webm' }],
  [757, { size: 1.1 }],
  [757, { fadeTime: 3 }],
  [2, { positionX: '0' }],
])('loading is refused with error %i: %o', async (errorID, values) => {
  expect(await load('mug.png', values)).toMatchObject({ errorID })
})

test('a number left out of a move counts as 0, but for the order, and -1000 leaves the value alone', async () => {
  const { instanceID: itemInstanceID } = await load('mug.png')
  const unchanged = { positionX: -1000, positionY: -1000, size: -1000, rotation: -1000, order: -1000 }
  expect(await move({ itemInstanceID, ...unchanged, setFlip: true, flip: true })).toBe(-1)
  expect((await vts.state()).items).toMatchObject([{ positionX: 0.7, size: 0.32, order: 1, flipped: true }])
  // Position and size are left out here and so become 0. The order would be kept even without its
  // -1000, which the next move shows.
  expect(await move({ itemInstanceID, order: -1000, rotation: 45 })).toBe(-1)
  expect((await vts.state()).items).toMatchObject([{ positionX: 0, size: 0, rotation: 45 }])
  // JSON has no undefined, so this sends no order at all, and the item stays at 1.
  expect(await move({ itemInstanceID, ...unchanged, order: undefined, timeInSeconds: 0.1 })).toBe(-1)
  expect((await vts.state()).items[0]?.order).toBe(1)
  expect(await move({ ...unchanged, itemInstanceID: 'unknown' })).toBe(900)
})

test('a pinned item leaves with its model and comes back with it as a new instance', async () => {
  await plugin.subscribe('ItemEvent')
  const { instanceID } = await load('fan.png')
  await load('mug.png')
  await vts.user.dropItemOnModel(String(instanceID), 'Body')
  expect((await vts.state()).items[0]?.pin).toMatchObject({ artMeshID: 'Body' })

  // The model that leaves takes the pinned fan with it, while the mug stays on stage.
  await vts.user.loadModel('Ember')
  expect((await instances()).map(({ fileName }) => fileName)).toEqual(['mug.png'])
  await vts.user.loadModel('Inky')
  const fan = (await vts.state()).items.find(({ fileName }) => fileName === 'fan.png')
  // The position is converted for the saved file and back again, which can cost some precision, so
  // it is compared loosely.
  expect(fan).toMatchObject({ pin: { artMeshID: 'Body' }, positionX: expect.closeTo(0.7) })
  expect(fan?.instanceID).not.toBe(instanceID)
  expect(await plugin.ask('ItemPinRequest', { itemInstanceID: fan?.instanceID, pin: false })).toMatchObject({
    isPinned: false,
  })
  // The fan and the mug are added, the fan is dropped on the model, removed with it, and added
  // again when the model returns.
  await expect
    .poll(() => plugin.events('ItemEvent').map(({ itemEventType }) => itemEventType))
    .toEqual(['Added', 'Added', 'DroppedPinned', 'Removed', 'Added'])
})

test('unloading lists an item until it has faded out; a second try finds nothing', async () => {
  const { instanceID } = await load('mug.png', { fadeTime: 1 })
  const unload = () => plugin.ask('ItemUnloadRequest', { instanceIDs: [instanceID] })
  expect(await unload()).toEqual({ unloadedItems: [{ instanceID, fileName: 'mug.png' }] })
  // The item is already fading out, so it isn't reported again, although the list still holds it.
  expect(await unload()).toEqual({ unloadedItems: [] })
  expect(await instances()).toHaveLength(1)
  await expect.poll(() => instances()).toEqual([])
})

test('an item that was just loaded cannot be unloaded yet', async () => {
  await vts.configure({ itemSettleTime: 1000 })
  const { instanceID } = await load('mug.png')
  const unload = () => plugin.ask('ItemUnloadRequest', { instanceIDs: [instanceID] })
  expect(await unload()).toMatchObject({ errorID: 800 })
  // Polling repeats the request itself. It stops at the first success, which is the one attempt
  // that names the item.
  await expect.poll(() => unload()).toMatchObject({ unloadedItems: [{ instanceID }] })
})

test.each([
  [1051, { angleRelativeTo: 'RelativeToTheMoon' }],
  [1053, { pinInfo: { artMeshID: 'Tail' } }],
  [1054, { vertexPinType: 'Provided', pinInfo: { vertexID1: 4, vertexWeight1: 1 } }],
])('pinning is refused with error %i: %o', async (errorID, values) => {
  const { instanceID: itemInstanceID } = await load('mug.png')
  const pin = { itemInstanceID, pin: true, angleRelativeTo: 'RelativeToModel', sizeRelativeTo: 'RelativeToWorld' }
  // Shows that this item can be pinned with the shared fields, so these aren't the reason for the
  // refusal below.
  expect(await plugin.ask('ItemPinRequest', { ...pin, vertexPinType: 'Center' })).toMatchObject({ isPinned: true })
  expect(await plugin.ask('ItemPinRequest', { ...pin, ...values })).toMatchObject({ errorID })
})

test('items that a plugin asked to go with it do so, others stay', async () => {
  await load('mug.png', { unloadWhenPluginDisconnects: true })
  await load('fan.png')
  await plugin.close()
  // The plugin's connection is closed by now, so the items are read from the simulator's state.
  await expect.poll(async () => (await vts.state()).items.map(({ fileName }) => fileName)).toEqual(['fan.png'])
})

test('a new file can be loaded only after the file list was asked for', async () => {
  copyFileSync(path.join(vts.folders.items, 'mug.png'), path.join(vts.folders.items, 'new.png'))
  // The copy is on disk already, but loading goes by the files known so far. The list request
  // below makes it known.
  expect(await load('new.png')).toMatchObject({ errorID: 751 })
  const { availableItemFiles } = await plugin.ask('ItemListRequest', { includeAvailableItemFiles: true })
  expect(availableItemFiles).toEqual(
    expect.arrayContaining([
      { fileName: 'new.png', type: 'PNG', loadedCount: 0 },
      { fileName: 'Crown', type: 'Live2D', loadedCount: 0 },
      { fileName: 'sparkle', type: 'AnimationFolder', loadedCount: 0 },
      { fileName: 'balloon-float.gif', type: 'GIF', loadedCount: 0 },
    ]),
  )
  expect(JSON.stringify(availableItemFiles)).not.toContain('confetti.webm')
  expect(await load('new.png')).toHaveProperty('instanceID')
})

test('a scene is toggled: any item left on stage makes its hotkey remove the rest', async () => {
  const trigger = () => plugin.ask('HotkeyTriggerRequest', { hotkeyID: 'Tea time' })
  const onStage = async () => (await instances()).filter(({ sceneName }) => sceneName === 'Tea_Time')
  await trigger()
  await expect.poll(() => onStage()).toHaveLength(3)

  // One item of the scene stays, so that the next trigger meets a scene that is only partly on
  // stage.
  const [first, ...others] = await onStage()
  await plugin.ask('ItemUnloadRequest', {
    instanceIDs: others.map(({ instanceID }) => instanceID),
    allowUnloadingItemsLoadedByUserOrOtherPlugins: true,
  })
  // Waits for the others to fade out. The trigger after it must then remove the last item instead
  // of loading the scene again.
  await expect.poll(() => onStage()).toEqual([first])
  await trigger()
  await expect.poll(() => onStage()).toEqual([])
})

test('a scene file is read at each trigger; missing files and items of other models are left out', async () => {
  const file = path.join(vts.folders.itemScenes, 'Tea_Time.itemscene.json')
  const scene = JSON.parse(readFileSync(file, 'utf8'))
  const [mug, bread, plant] = scene.Items
  // The mug is pinned to a model that isn't loaded and the bread's file doesn't exist, so only the
  // plant can appear.
  scene.Items = [
    { ...mug, Order: 2, IsPinned: true, PinnedTo: 'Body', PinnedModel_InternalID: 'f'.repeat(32) },
    { ...bread, ItemFileName: 'gone.png' },
    { ...plant, Order: 4 },
  ]
  writeFileSync(file, JSON.stringify(scene))
  await load('fan.png', { order: 4 })
  await plugin.ask('HotkeyTriggerRequest', { hotkeyID: 'Tea time' })
  await expect.poll(() => instances()).toHaveLength(2)
  // The fan already holds order 4, so the plant moves up to 5.
  expect((await instances())[1]).toMatchObject({ fileName: 'plant.png', order: 5, sceneName: 'Tea_Time' })
})
