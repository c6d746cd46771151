/*
 * Checks how view settings are read from stored values of any shape, and how card measures follow
 * from the height. The functions under test take plain values, so no panel is created.
 */
import { expect, test, vi } from 'vitest'
import { cardMeasures, readCardSize, readSettings, readSidebarWidth } from './view-settings.ts'

// Hoisted above the imports, so the fake bridge is loaded before the view settings and the store
// they import.
await vi.hoisted(() => import('../../../services/fake-bridge.ts'))

// Covers an unknown preset, missing sizes, sizes out of range and rounding. Null becomes the
// minimum of 80, since it converts to 0 and not to NaN.
test.each([
  [{ preset: 'huge' }, { preset: 'large', width: 190, height: 160 }],
  [{ preset: 'custom' }, { preset: 'custom', width: 190, height: 160 }],
  [
    { preset: 'small', width: 200 },
    { preset: 'small', width: 200, height: 110 },
  ],
  [
    { preset: 'medium', width: 300, height: 50 },
    { preset: 'medium', width: 260, height: 80 },
  ],
  [
    { preset: 'custom', width: 152.5, height: null },
    { preset: 'custom', width: 153, height: 80 },
  ],
])('the stored card size %o reads as %o', (stored, expected) => {
  expect(readCardSize(stored)).toEqual(expected)
})

test.each([
  [80, 10, 9],
  [110, 10, 9],
  [135, 12, 10],
  [160, 14, 12],
  [240, 14, 12],
])('cards of %i px height have %i px inside and %i px between them', (height, padding, gap) => {
  // For 110 px, 110 / 160 is raised to 0.72, which gives 10.08 and 8.64 before rounding.
  expect(cardMeasures({ preset: 'custom', width: 190, height })).toMatchObject({
    '--cp-card-padding': padding,
    '--cp-card-gap': gap,
  })
})

test('settings of earlier versions count, unknown ones do not', () => {
  expect(readSettings({ card_actions_mode: 'hover', skip_builtin_assets_on_export: false, other: 1 })).toEqual({
    pollInterval: 1,
    cardSize: { preset: 'large', width: 190, height: 160 },
    cardActionsMode: 'hover',
    skipBuiltinAssetsOnExport: false,
  })
  expect(readSettings({ cardActionsMode: 'never', pollInterval: 2.5 })).toMatchObject({
    cardActionsMode: 'always',
    pollInterval: 2.5,
    skipBuiltinAssetsOnExport: true,
  })
})

test('the sidebar keeps within its bounds', () => {
  expect([500, 100, 'wide', null, 200.4].map(readSidebarWidth)).toEqual([420, 150, 180, 180, 200])
})
