/*
 * Checks the live preview of an item's load settings, the position pad and the settings form. The
 * preview tests put a controller with chosen instances behind an ItemPreview, call it as the
 * dialog does, and then read which requests reached the fake bridge. Fake timers drive the pace of
 * the moves, so the tests advance the clock themselves.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'

/**
 * Hoisted above the static imports, so that the fake bridge is loaded before the modules under
 * test.
 */
const { bridge } = await vi.hoisted(() => import('../../../../services/fake-bridge.ts'))

import { itemOf, startItemsTest } from '../fake-items.ts'
import { ItemController } from '../item-controller.ts'
import { getLoadSettings } from '../load-settings.ts'
import { ItemPreview } from './item-preview.ts'
import { dotAt, positionAt } from './position-pad.ts'
import { formOf, settingsIn, withPosition } from './settings-form.ts'

beforeEach(() => {
  startItemsTest()
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

function previewOf(...onStage: readonly string[]): ItemPreview {
  const stage = new ItemController(() => {})
  stage.known.items = [itemOf('fan.png', onStage)]
  return new ItemPreview(stage, 'fan.png', () => {})
}
/**
 * A size of 5 lies above the preview's maximum, so the first test also sees it reduced to 1.
 */
const at = (positionX: number) => ({ ...getLoadSettings('fan.png'), positionX, size: 5 })
const places = () =>
  bridge.calls.flatMap(([name, move]) => (name === 'cpMoveItem' ? (move as { positionX: number }).positionX : []))

// The first place goes out at once. While it is under way, 0.4 supersedes 0.2 and 0.3, and later
// 0.6 supersedes 0.5.
test('an item on stage follows the mouse: the newest place goes to VTube Studio, never a stale one', async () => {
  bridge.answers.cpMoveItem = { success: true, data: { success: true, instanceID: 'a' } }
  const preview = previewOf('a')
  for (const x of [0.1, 0.2, 0.3, 0.4]) void preview.move(at(x))
  await vi.advanceTimersByTimeAsync(60)
  for (const x of [0.5, 0.6]) void preview.move(at(x))
  await vi.advanceTimersByTimeAsync(200)
  expect(places()).toEqual([0.1, 0.4, 0.6])
  expect(bridge.calls[0]?.[1]).toMatchObject({ instanceId: 'a', size: 1, live: true, timeInSeconds: 0.0625 })
})

test('a preview loads a missing item only once, and fails when VTube Studio refuses', async () => {
  bridge.answers.cpLoadItem = [
    { success: false, error: 'full' },
    { success: true, instanceID: 'b' },
  ]
  const preview = previewOf()
  // Without an instance, this move sends nothing, so only the two loads are in the list of calls.
  await preview.move(at(0.1))
  await preview.connect(at(0.1))
  expect(preview.state).toBe('failed')
  // Both calls share one load, which uses the settings of the first, 0.2.
  await Promise.all([preview.connect(at(0.2)), preview.connect(at(0.3))])
  expect(preview.state).toBe('connected')
  expect(bridge.calls.map(([name]) => name)).toEqual(['cpLoadItem', 'cpLoadItem'])
  expect(bridge.calls[1]?.[1]).toMatchObject({ fileName: 'fan.png', uniqueInstance: true, positionX: 0.2 })
})

test('the pad reaches from corner to corner, and shows what lies beyond on its edge', () => {
  const pad = { left: 100, top: 50, width: 200, height: 100 }
  const points = [
    [100, 50],
    [200, 100],
    [999, 999],
  ] as const
  // The vertical axis is turned over: the top edge of the pad is 1, the bottom edge -1.
  expect(points.map(([x, y]) => positionAt(x, y, pad))).toEqual([
    { positionX: -1, positionY: 1 },
    { positionX: 0, positionY: 0 },
    { positionX: 1, positionY: -1 },
  ])
  expect(dotAt({ positionX: 7, positionY: 0 })).toEqual({ left: 100, top: 50 })
})

test('the load settings keep typed numbers, and an empty field means no layer', () => {
  const form = withPosition(formOf(getLoadSettings('fan.png')), { positionX: 0.123456, rotation: '10.', order: '' })
  expect(form.numbers).toMatchObject({ positionX: '0.123', rotation: '10.', order: '', fadeTime: '0.5' })
  expect(settingsIn(form)).toMatchObject({ useTransform: true, rotation: 10, order: null, size: 0.32 })
  expect(settingsIn(withPosition(form, { size: '', order: '0' }))).toMatchObject({ size: 0.32, order: 0 })
})
