/*
 * Checks `visibleAreas` on one page, first with square corners and various covers, then with round
 * corners and none. The areas may be cut in any way, as only their total size and the pixels they
 * contain count.
 */
import { expect, test } from 'vitest'
import type { Rectangle } from '../types.ts'
import { visibleAreas } from './window-shape.ts'

const page = { left: 10, top: 20, width: 100, height: 60 }

// The numbers are the 6000 pixels of the page without the covered ones. The message that sticks
// out covers 20 × 10 = 200 of them. The two that overlap cover 1000 + 1200 - 400 = 1800, which
// leaves 4200.
test.each([
  ['nothing', [], 6000],
  ['a message inside', [{ left: 30, top: 30, width: 20, height: 10 }], 5800],
  ['a message that sticks out', [{ left: 90, top: 0, width: 50, height: 30 }], 5800],
  ['something beside it', [{ left: 110, top: 20, width: 20, height: 60 }], 6000],
  [
    'two that overlap',
    [
      { left: 10, top: 20, width: 50, height: 20 },
      { left: 10, top: 20, width: 20, height: 60 },
    ],
    4200,
  ],
  ['all', [{ left: 0, top: 0, width: 500, height: 500 }], 0],
])('the window of a site leaves out what covers it: %s', (_case, covers: Rectangle[], expected) => {
  const areas = visibleAreas(page, 0, covers)
  expect(areas.reduce((sum, { width, height }) => sum + width * height, 0)).toBe(expected)
  for (const area of areas) for (const cover of covers) expect(overlap(area, cover)).toBe(false)
})

test('the window of a site has round corners', () => {
  const areas = visibleAreas(page, 10, [])
  const at = (x: number, y: number) => areas.some(area => overlap(area, { left: x, top: y, width: 1, height: 1 }))
  const corners = [at(10, 20), at(109, 20), at(10, 79), at(109, 79)]
  expect(corners).toEqual([false, false, false, false])
  expect([at(13, 23), at(60, 20), at(60, 79), at(10, 50), at(109, 50)]).toEqual([true, true, true, true, true])
})

function overlap(one: Rectangle, other: Rectangle): boolean {
  // Ranges that merely touch are apart: one that starts at 110 doesn't overlap the page, which
  // ends there.
  const isApart = (from: number, length: number, start: number, size: number) =>
    from >= start + size || start >= from + length
  return (
    !isApart(one.left, one.width, other.left, other.width) && !isApart(one.top, one.height, other.top, other.height)
  )
}
