/*
 * Checks on simulated time that `waitUntil` never ends early and is less than a millisecond late,
 * although timers drop fractions.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { waitUntil } from './exact-wait.ts'

/** Makes timers behave as in a browser: without fractions of a millisecond, and never shorter than 4 ms. */
beforeEach(() => {
  vi.useFakeTimers()
  // Taken before the spy is set, or the mock would call itself endlessly.
  const { setTimeout } = globalThis
  vi.spyOn(globalThis, 'setTimeout').mockImplementation(((end: () => void, milliseconds = 0) =>
    setTimeout(end, Math.max(4, Math.trunc(milliseconds)))) as typeof setTimeout)
})

afterEach(() => {
  vi.restoreAllMocks()
  vi.useRealTimers()
})

// For 400.3 ms, a timer of 375 ms leaves 25.3, which is rounded up to 26: 0.7 ms late.
test.each([30.6, 400.3, 1000])('ends within a millisecond after its moment, and never before: %d ms', async wait => {
  const begin = performance.now()
  // NaN fails both comparisons, so a wait that hasn't ended also fails the test.
  let lateMs = Number.NaN
  void waitUntil(begin + wait, new AbortController().signal).then(() => {
    lateMs = performance.now() - begin - wait
  })
  await vi.advanceTimersByTimeAsync(2000)
  expect(lateMs).toBeGreaterThanOrEqual(0)
  expect(lateMs).toBeLessThan(1)
})
