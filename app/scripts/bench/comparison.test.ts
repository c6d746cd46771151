/*
 * Checks the verdict at the edge of each kind of aim, and which value a quantile picks.
 */
import { expect, test } from 'vitest'
import { lineOf, quantile } from './comparison.ts'

// A value exactly at its limit is met. NaN has to count as missed, so that a failed measurement
// can't pass.
test.each([
  [{ measured: 150, floor: 100, aim: { times: 1.5 } }, '1.50 ×', 'met'],
  [{ measured: 151, floor: 100, aim: { times: 1.5 } }, '1.51 ×', 'MISSED'],
  [{ measured: 8, floor: 5, aim: { more: 3 } }, '+ 3.0 ms', 'met'],
  [{ measured: 8.1, floor: 5, aim: { more: 3 } }, '+ 3.1 ms', 'MISSED'],
  [{ measured: Number.NaN, floor: 5, aim: { more: 3 } }, 'NaN', 'MISSED'],
] as const)('%j is %s: %s', (comparison, difference, verdict) => {
  const line = lineOf({ what: 'start', unit: 'ms', ...comparison })
  expect(line).toContain(difference)
  expect(line).toMatch(new RegExp(` ${verdict}$`))
})

// Of 1 to 1,000, index 990 holds 991, which leaves nine larger values.
test('at most one time in a hundred is slower than the 99th of them', () => {
  const times = Array.from({ length: 1000 }, (_, index) => 1000 - index)
  expect(times.filter(time => time > quantile(times, 0.99))).toHaveLength(9)
  expect(quantile([4], 0.5)).toBe(4)
})
