/*
 * Checks the limits of the width: a 700 px window leaves 700 − 420 = 280 px for the sidebar.
 */
import { expect, test } from 'vitest'
import { clampSidebarWidth } from './sidebar-width.ts'

test.each([
  [300.4, 1440, 300],
  [900, 1440, 420],
  [900, 700, 280],
  [400, 500, 170],
  [-5, 1440, 170],
  [Number.NaN, 1440, 220],
])('a sidebar dragged to %s in a window of %i px is %i px wide', (width, windowWidth, expected) => {
  expect(clampSidebarWidth(width, windowWidth)).toBe(expected)
})
