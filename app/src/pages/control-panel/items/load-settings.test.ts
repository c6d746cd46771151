/*
 * Checks how an item's stored settings, its chosen layer and one-time overrides combine into a
 * load request, and how shared settings are taken over. The tests write to the user data, directly
 * or through the setters, and then compare what `itemLoad()` or `getLoadSettings()` makes of it.
 * Place and layer are stored under separate keys, and much of what is tested is which of two
 * values wins.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { cpUserData } from '../user-data.ts'

const { bridge } = await vi.hoisted(() => import('../../../services/fake-bridge.ts'))

import { startItemsTest } from './fake-items.ts'
import {
  getLoadSettings,
  isKeptOffModel,
  itemLoad,
  setKeptOffModel,
  setLayer,
  setLoadSettings,
} from './load-settings.ts'
import { applyItemResourceConfigs, itemResourceConfig } from './shared-settings.ts'

beforeEach(() => void startItemsTest())
afterEach(() => {
  vi.unstubAllGlobals()
})

/**
 * The request for an item without any settings. It has neither a place nor an `order`.
 */
const usual = {
  fileName: 'fan.png',
  uniqueInstance: true,
  fadeTime: 0.5,
  locked: false,
  unpinFromModel: false,
  flipped: false,
}
/**
 * Fills in the parts of a place that are missing or blank.
 */
const inMiddle = { positionX: 0, positionY: 0, size: 0.32, rotation: 0 }

// In the case of a stored place, the text '0.5' becomes the number 0.5, the blank size becomes
// 0.32, and `order` becomes 1 because no layer was chosen. A chosen layer of 7 replaces that 1,
// and an override's layer of -4 in turn replaces the 7.
test.each([
  ['nothing', {}, null, undefined, usual],
  ['a layer', {}, -4, undefined, { ...usual, order: -4 }],
  [
    'a place',
    { useTransform: true, positionX: '0.5', size: '' },
    null,
    undefined,
    { ...usual, ...inMiddle, positionX: 0.5, order: 1 },
  ],
  ['a place and a layer', { useTransform: true }, 7, undefined, { ...usual, ...inMiddle, order: 7 }],
  ['a place for this one time', {}, 7, { positionX: 0.2 }, { ...usual, ...inMiddle, positionX: 0.2, order: 7 }],
  ['a layer of an author for this one time', {}, 7, { layer: -4 }, { ...usual, order: -4 }],
  ['a place that is not to be used', {}, null, { positionX: 0.2, useTransform: false }, usual],
  ['only another time to fade', { locked: true }, null, { fadeTime: 2 }, { ...usual, locked: true, fadeTime: 2 }],
])('with %s set, an item is loaded with just these settings', (_what, settings, layer, override, load) => {
  cpUserData.setMeta('items', 'load:fan.png', settings)
  if (layer !== null) cpUserData.setMeta('items', 'order:fan.png', { order: layer })
  expect(itemLoad('fan.png', override)).toEqual(load)
})

test('the chosen layer also applies to an item with its own position, and an item can be pinned to the model again', () => {
  // The order of 3 in the load settings must lose against the layer that is set next.
  setLoadSettings('fan.png', { useTransform: true, order: 3, unpinFromModel: true })
  setLayer('fan.png', -2)
  expect(itemLoad('fan.png').order).toBe(-2)
  expect(isKeptOffModel('fan.png')).toBe(true)
  setKeptOffModel('fan.png', false)
  expect(isKeptOffModel('fan.png')).toBe(false)
})

test('shared load settings of an item are complete, and official packages change only their own items', () => {
  setLayer('fan.png', 5)
  const config = itemResourceConfig({ id: 'fan.png', type: 'item', name: 'fan.png', raw: { cardId: 'fan.png' } })
  expect(config).toMatchObject({
    domain: 'items',
    fileName: 'fan.png',
    data: { load: { size: 0.32 }, order: { order: 5 } },
  })
  // A folder has no load settings of its own to share.
  expect(itemResourceConfig({ id: 'party', type: 'itemFolder', name: 'Party' })).toBeNull()

  const given = { domain: 'items', data: { load: { size: 0.8 }, order: { order: 9 } } }
  setLoadSettings('TVR_cake.png', { size: 0.1 })
  // Even with `preserveExisting` false, the cake's own size of 0.1 has to stay.
  const official = { ...given, source: 'official_live_preset', preserveExisting: false }
  applyItemResourceConfigs([
    { ...official, id: 'mug.png' },
    { ...official, id: 'TVR_cake.png' },
    { ...given, id: 'hat.png', fileName: ' Hat.png ' },
    { ...given, domain: 'models', id: 'sign.png' },
    null,
  ])
  const sizes = ['mug.png', 'TVR_cake.png', 'hat.png', 'Hat.png', 'sign.png'].map(name => getLoadSettings(name).size)
  // The mug isn't an item of the official package and the sign belongs to another domain, so both
  // keep the default of 0.32. The hat can be read under both spellings, and the spaces around its
  // name are dropped.
  expect(sizes).toEqual([0.32, 0.1, 0.8, 0.8, 0.32])
  // The cake had no layer of its own, so it takes the shared one although its size was kept.
  expect(itemLoad('TVR_cake.png').order).toBe(9)
  expect(bridge.calls).toEqual([])
})

test('default load settings from a share do not block the settings of a later share', () => {
  const load = (name: string) => itemResourceConfig({ id: name, type: 'item', name, raw: {} })?.data.load
  const share = (given: object) => applyItemResourceConfigs([{ domain: 'items', id: 'fan.png', data: { load: given } }])
  share({ ...load('hat.png') })
  // A share that has just default values leaves nothing stored.
  expect(cpUserData.getMeta('items', 'load:fan.png')).toEqual({})
  // Stores the defaults directly, as if they had been saved in full. They must not count as the
  // user's choice, so 0.8 still gets in, while 0.1 comes too late.
  cpUserData.setMeta('items', 'load:fan.png', { ...load('hat.png') })
  share({ size: 0.8 })
  share({ size: 0.1 })
  expect(getLoadSettings('fan.png').size).toBe(0.8)
})
