/*
 * Checks the size texts around the borders between units, where rounding can give 1024.0 of the
 * smaller unit.
 */
import { expect, test } from 'vitest'
import { formatSize } from './format.ts'

test.each([
  [undefined, '0 B'],
  [1023, '1023 B'],
  [1024, '1.0 KB'],
  [1536, '1.5 KB'],
  [1024 ** 2 - 1, '1024.0 KB'],
  [1024 ** 2, '1.0 MB'],
  [5000 * 1024 ** 3, '5000.0 GB'],
])('a size of %s bytes is shown as %s', (bytes, text) => {
  expect(formatSize(bytes)).toBe(text)
})
