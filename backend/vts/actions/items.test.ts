/*
 * Tests listing, loading, moving, unpinning, unloading and deleting items through the bridge,
 * against a simulated VTube Studio with real files. The tests call actions by name, then compare
 * the answers with the simulator's own state or, where the traffic matters, with the requests it
 * has recorded. The stage is emptied before each test, but files that a test adds are not removed
 * by that, and changed settings are put back by the tests themselves.
 */
import { cpSync, existsSync, symlinkSync } from 'node:fs'
import path from 'node:path'
import { beforeEach, describe, expect, test } from 'vitest'
import type { AnyAnswer } from '../../../shared/results.ts'
import { type SimulatedVts, startSimulatedVts } from '../../../simulators/vts/index.ts'
import { bridge, replaceBridge, useBridge } from '../fixtures/shared-bridge.ts'

let vts: SimulatedVts

useBridge(async () => {
  vts = await startSimulatedVts({ running: false, settings: { modelLoadTime: 50 } })
  // The picture lies outside the Items folder and is only linked into it. The listing must still
  // recognize where it comes from and mark it as protected.
  const hidden = path.join(vts.folder, 'protected_assets', 'halo.png')
  cpSync(path.join(vts.folders.items, 'mug.png'), hidden)
  symlinkSync(hidden, path.join(vts.folders.items, 'halo.png'))
  await vts.start()
  return vts
})
// The order matters: a fault left over could break the unloading, the stage may take a moment to
// become empty, and the requests of this clean-up must not count in the test.
beforeEach(async () => {
  await vts.clearFaults()
  await bridge.call('unload_all_items')
  await expect.poll(async () => (await vts.state()).items).toEqual([])
  vts.clearLists()
})

/**
 * By default an item fades in no time and replaces others of its file. Tests that need two of a
 * kind pass 'false' for item_unique_instance; such flags travel as text.
 */
const load = (item_file_name: string, more = {}) =>
  bridge.call('load_item', { item_file_name, item_fade_time: 0, item_unique_instance: 'true', ...more })
/**
 * Includes items that are still fading out; these have leaving set.
 */
const onStage = async () => (await vts.state()).items
const idOf = (result: AnyAnswer) => String(result.instanceID)

interface Item {
  readonly fileName: string
  readonly instances: readonly { readonly instanceID: string }[]
}
/**
 * Asks for the light read unless a test wants the available files looked up as well.
 */
async function listed(more = {}): Promise<readonly Item[]> {
  return (await bridge.call('get_items', { include_available_files: 'false', ...more })).items as readonly Item[]
}

describe('the list', () => {
  test('a light read names every item and does not make VTube Studio look at its disk again', async () => {
    // The full read comes first as the measure for the light one, which must give the same names
    // in the same order.
    const all = await listed({ include_available_files: 'true' })
    const { instanceID } = await load('mug.png')
    // Drops the requests of the full read and of the load, so that exactly one request, that of
    // the light read, is left to check.
    vts.clearLists()
    const light = await listed()
    expect(light.map(item => item.fileName)).toEqual(all.map(item => item.fileName))
    expect(light.find(item => item.fileName === 'mug.png')).toMatchObject({
      type: 'PNG',
      itemClass: 'png',
      loadedCount: 1,
      instances: [{ instanceID, order: 1, flipped: false, locked: false, pinnedToModel: false }],
    })
    expect(vts.requests('ItemListRequest').map(({ data }) => data)).toMatchObject([
      { includeAvailableItemFiles: false },
    ])
  })

  test('kinds, sound and pictures come from the files', async () => {
    const items = await listed()
    expect(items.find(item => item.fileName === 'confetti.webm')).toMatchObject({ type: 'WEBM', itemClass: 'video' })
    // An animated item is a folder of pictures; its first picture serves as the thumbnail.
    expect(items.find(item => item.fileName === 'sparkle')).toMatchObject({
      itemClass: 'anime',
      thumbnailFileUrl: expect.stringMatching(/^file:.*sparkle\/sparkle_1\.png$/),
    })
    expect(items.find(item => item.fileName === 'halo.png')).toMatchObject({ isProtectedRuntimeSource: true })
    expect(items.find(item => item.fileName === 'Crown')).toMatchObject({ itemClass: 'live2d', hasSound: false })
  })
})

describe('loading', () => {
  test('a unique item takes the place of the one before it and stays when the bridge is replaced', async () => {
    const first = await load('mug.png')
    expect(await load('mug.png', { item_order: 7, item_flip: 'true' })).toMatchObject({
      success: true,
      unloadedCount: 1,
    })
    // Items belong to the stage and not to the bridge, so a new bridge must leave them there. The
    // size of 0.32 is what an item has when none is given.
    await replaceBridge()
    expect(await onStage()).toMatchObject([{ fileName: 'mug.png', order: 7, flipped: true, size: 0.32 }])
    expect(first.success).toBe(true)
  })

  test('the layer is free at once although the item before it still fades out', async () => {
    await load('mug.png', { item_order: 4, item_fade_time: 1 })
    await load('mug.png', { item_order: 4 })
    // An item that fades out still holds a layer. It has to step aside, here from 4 to 3, for the
    // new one to get 4 at once.
    const items = await onStage()
    expect(items.find(item => !item.leaving)?.order).toBe(4)
    expect(items.find(item => item.leaving)?.order).toBe(3)
  })

  test('the next items get their layers although those of the last show still fade out', async () => {
    // From back to front this is sparkle at -30, mic at -1, fan at 1, mug at 2 and halo at 30.
    // With both ends of the range taken, the items can't all step outwards.
    const layers = [2, 1, -1, 30, -30]
    const files = ['mug.png', 'fan.png', 'mic.png', 'halo.png', 'sparkle']
    for (const [index, name] of files.entries()) await load(name, { item_order: layers[index], item_fade_time: 1 })
    await bridge.call('unload_all_items')
    // Three items of one file, so each must be loaded as not unique, or it would replace the one
    // before.
    for (const item_order of [1, 2, -1]) await load('Crown', { item_order, item_unique_instance: 'false' })
    const items = await onStage()
    expect(items.filter(item => !item.leaving).map(({ order }) => order)).toEqual([1, 2, -1])
    const fading = items.filter(item => item.leaving).sort((one, other) => one.order - other.order)
    // Wherever the fading items have moved to, their sequence from back to front is still the
    // same, so the picture does not change while they fade.
    expect(fading.map(({ fileName }) => fileName)).toEqual(['sparkle', 'mic.png', 'fan.png', 'mug.png', 'halo.png'])
  })

  test('a full stage is named with its limit', async () => {
    // The simulated refusal spares the test from really filling the stage.
    await vts.addFault('ItemLoadRequest', { answer: 754 })
    expect(await load('mug.png')).toMatchObject({ success: false, error_en: expect.stringContaining('60 items') })
  })

  test('an item that VTube Studio pins to the model is unpinned when that is wanted', async () => {
    // Both items now arrive pinned. The second one shows that a pin is removed on request only.
    await vts.configure({ pinsLoadedItems: true })
    await load('fan.png', { item_unpin_from_model: 'true' })
    await load('mic.png', { item_unpin_from_model: 'false' })
    await vts.configure({ pinsLoadedItems: false })
    const pins = Object.fromEntries((await onStage()).map(item => [item.fileName, item.pin !== null]))
    expect(pins).toEqual({ 'fan.png': false, 'mic.png': true })
  })

  test('values out of range are brought into it, a file that has just come is found', async () => {
    cpSync(path.join(vts.folders.items, 'mug.png'), path.join(vts.folders.items, 'new mug.png'))
    // Size 9 becomes 1, position -5000 becomes -1000 although it comes as text, and order 0, which
    // is the model's own, becomes 1. A move stops at -999 instead, because -1000 means unchanged
    // there.
    const wild = { item_size: 9, item_pos_x: '-5000', item_order: 0, item_fade_time: -3 }
    expect(await load('new mug.png', wild)).toMatchObject({ success: true })
    expect(await onStage()).toMatchObject([{ fileName: 'new mug.png', size: 1, positionX: -1000, order: 1 }])
  })

  test('a video is no item', async () => {
    expect(await load('confetti.webm')).toMatchObject({ success: false, error_en: expect.stringContaining('web item') })
    // The refusal comes from the bridge itself, before VTube Studio is asked.
    expect(vts.requests('ItemLoadRequest')).toEqual([])
  })

  test('a lost answer is looked up on stage, never asked for again', async () => {
    // The item does get loaded, but the answer is lost with the connection. Asking again would put
    // a second mug on stage, so the id must come from a look at the stage.
    await vts.addFault('ItemLoadRequest', { answer: 'drop the connection', carriedOut: true })
    expect(await load('mug.png')).toMatchObject({ success: true, instanceID: expect.stringMatching(/^[0-9a-f]{32}$/) })
    expect(vts.requests('ItemLoadRequest')).toHaveLength(1)
    expect(await onStage()).toHaveLength(1)
  })
})

describe('moving', () => {
  test('only what is given changes', async () => {
    // Gives the item values that the move below must not lose: positionX 0.5 and rotation 30 stay,
    // while positionY and the order change.
    const item_instance_id = idOf(await load('mug.png', { item_pos_x: 0.5, item_rotation: 30 }))
    const move = {
      item_instance_id,
      item_order: 4,
      item_pos_x: '',
      item_pos_y: -0.25,
      item_size: '',
      item_rotation: '',
    }
    expect(await bridge.call('move_item_full', move)).toMatchObject({ success: true })
    expect(await onStage()).toMatchObject([{ positionX: 0.5, positionY: -0.25, rotation: 30, size: 0.32, order: 4 }])
    // A flip goes through the same request as a move, with all other members sent as unchanged.
    expect(await bridge.call('flip_item', { item_instance_id, item_flip: 'true' })).toMatchObject({ success: true })
    expect(await onStage()).toMatchObject([{ flipped: true, positionX: 0.5, order: 4 }])
  })

  test('a taken layer gives the nearest free one on the same side of the model', async () => {
    await load('mug.png', { item_order: -1 })
    const item_instance_id = idOf(await load('fan.png', { item_order: 5 }))
    // The mug holds -1, so the first request is refused. Of the free orders below 0, -2 is the
    // nearest; those in front of the model don't count, however near.
    expect(await bridge.call('move_item_full', { item_instance_id, item_order: -1 })).toMatchObject({ success: true })
    expect((await onStage()).find(item => item.fileName === 'fan.png')?.order).toBe(-2)
  })

  test('an item that has come back under another id is found by its file', async () => {
    const gone = idOf(await load('mug.png'))
    // Loading the same file again replaces the first item, so its id is no longer known on stage.
    const instanceID = idOf(await load('mug.png'))
    const move = { instanceId: gone, fileName: 'mug.png', positionX: 0.7, live: true }
    // The first request fails for the old id. The file name then leads to the new one, which the
    // answer returns so that the caller can go on with it.
    expect(await bridge.ask('move_item', move)).toMatchObject({ success: true, instanceID })
    expect((await onStage()).find(item => item.instanceID === instanceID)).toMatchObject({ positionX: 0.7 })
    // Without a file name there is nothing to look for, so the first refusal is the answer.
    expect(await bridge.ask('move_item', { instanceId: gone })).toMatchObject({ success: false, errorID: 900 })
  })
})

describe('state and removal', () => {
  test('an item is unpinned, but a lock cannot be changed from outside', async () => {
    const item_instance_id = idOf(await load('mug.png'))
    // Dropping an item on the model pins it, which gives the next call something to undo.
    await vts.user.dropItemOnModel(item_instance_id)
    const unpin = { item_instance_id, item_locked: '', item_unpin_from_model: 'true' }
    expect(await bridge.call('update_item_state', unpin)).toEqual({ success: true, unpinResult: { isPinned: false } })
    const lock = { item_instance_id, item_locked: 'true', item_unpin_from_model: '' }
    expect(await bridge.call('update_item_state', lock)).toMatchObject({ success: false, error_en: /double-click/ })
  })

  test('unloading by id or by file counts, and an item that is gone already is no failure', async () => {
    const item_instance_id = idOf(await load('mug.png'))
    // Leaves the first item on stage, so that one can be unloaded by its id and the other by its
    // file.
    await load('mug.png', { item_unique_instance: 'false' })
    expect(await bridge.call('unload_item', { item_instance_id })).toMatchObject({ success: true, unloadedCount: 1 })
    expect(await bridge.call('unload_item', { item_instance_id: '', item_file_name: 'mug.png' })).toMatchObject({
      success: true,
      unloadedCount: 1,
    })
    // The wanted state is reached already, so this is a success, but with nothing counted as
    // unloaded.
    expect(await bridge.call('unload_item', { item_instance_id })).toMatchObject({
      success: true,
      unloadedCount: 0,
      confirmedBySceneState: true,
    })
  })

  test('all items are unloaded except those that the user wants to keep', async () => {
    const kept = idOf(await load('mug.png'))
    const gone = idOf(await load('fan.png'))
    const answer = await bridge.call('unload_all_items', { item_kept_instance_ids: [kept] })
    expect(answer).toMatchObject({ success: true, instanceIDs: [gone] })
    expect(await onStage()).toMatchObject([{ instanceID: kept, order: 1 }])
  })

  test('a new item replaces others of its file, but none that the user wants to keep', async () => {
    const kept = idOf(await load('mug.png'))
    const item_kept_instance_ids = [kept]
    // The kept mug holds order 1 and must not be replaced, so the second goes to order 2. The
    // third then replaces only that one, hence a count of 1.
    const replaced = idOf(await load('mug.png', { item_kept_instance_ids, item_order: 2 }))
    const answer = await load('mug.png', { item_kept_instance_ids, item_order: 2 })
    expect(answer).toMatchObject({ success: true, unloadedCount: 1 })
    // The replaced item can still be listed for a moment after the answer.
    await expect.poll(async () => (await onStage()).map(({ instanceID }) => instanceID)).not.toContain(replaced)
    expect(await onStage()).toMatchObject([{ instanceID: kept, order: 1 }, { order: 2 }])
  })

  test('an item that was just loaded is asked for until VTube Studio lets it go', async () => {
    // An item now can't be unloaded right after its load. Both the replacement and the unloading
    // below have to ask repeatedly and still succeed.
    await vts.configure({ itemSettleTime: 1200 })
    await load('mug.png')
    expect(await load('mug.png')).toMatchObject({ success: true, unloadedCount: 1 })
    expect(await bridge.call('unload_item', { item_file_name: 'mug.png' })).toMatchObject({ unloadedCount: 1 })
    await vts.configure({ itemSettleTime: 0 })
  })

  test('an open window is named as the reason well before the time is up', async () => {
    const item_instance_id = idOf(await load('mug.png'))
    await vts.user.openWindow()
    const began = Date.now()
    const failure = { success: false, errorID: 800, error_en: expect.stringContaining('open windows') }
    expect(await bridge.call('unload_item', { item_instance_id })).toMatchObject(failure)
    // An item that has not settled is worth waiting for, but a window stays open until the user
    // closes it. So this refusal must end the attempts early.
    expect(Date.now() - began).toBeLessThan(4000)
    // While the window is open, the clean-up before the next test could not unload anything.
    await vts.user.closeWindow()
  })

  test('an item that is still fading out is unloaded already', async () => {
    const item_instance_id = idOf(await load('mug.png', { item_fade_time: 0.3 }))
    await bridge.call('unload_item', { item_instance_id })
    // The item is still on stage for its fade of 0.3 seconds, but was counted by the first call,
    // so the second counts 0.
    expect(await bridge.call('unload_item', { item_instance_id })).toMatchObject({ success: true, unloadedCount: 0 })
  })

  test('a deleted file leaves stage, disk and list; a name that leads elsewhere deletes nothing', async () => {
    cpSync(path.join(vts.folders.items, 'mug.png'), path.join(vts.folders.items, 'old mug.png'))
    await load('old mug.png')
    expect(await bridge.call('delete_item_asset', { item_file_name: 'old mug.png' })).toMatchObject({ success: true })
    expect(existsSync(path.join(vts.folders.items, 'old mug.png'))).toBe(false)
    expect((await listed()).some(item => item.fileName === 'old mug.png')).toBe(false)

    // Names that lead out of the folder, mean the folder above, are empty or start with a drive.
    // None may get as far as deleting.
    for (const name of ['../Backgrounds/beach.png', '..', '', 'C:\\x.png']) {
      expect(await bridge.call('delete_item_asset', { item_file_name: name })).toMatchObject({ success: false })
    }
    expect(existsSync(path.join(vts.folders.backgrounds, 'beach.png'))).toBe(true)
  })
})
