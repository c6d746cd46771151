/*
 * Checks `shrunk` on pictures of two to four pixels, whose means can be worked out by hand.
 */
import { expect, test } from 'vitest'
import { shrunk } from './small-picture.ts'

const red = [255, 0, 0, 255]
const green = [0, 255, 0, 255]
const clear = [0, 0, 255, 0]

// Half red and half green gives 127.5, rounded to 128. Clear pixels have no weight, so red stays
// 255 and only opacity halves.
test.each([
  ['keeps what is small enough', [red, green], [2, 1], 2, [red, green]],
  ['mixes the colours of what it joins', [red, green, red, green], [2, 2], 1, [[128, 128, 0, 255]]],
  ['lets transparent pixels fade, not colour', [red, clear, red, clear], [2, 2], 1, [[255, 0, 0, 128]]],
  ['keeps the proportions, with at least one pixel', [red, red, green, green], [4, 1], 2, [red, green]],
] as const)('%s', (_name, pixels, [width, height], side, expected) => {
  const picture = { data: new Uint8Array(pixels.flat()).buffer, width, height }
  expect([...new Uint8Array(shrunk(picture, side).data)]).toEqual(expected.flat())
})
