/*
 * Drives the countdown with fake timers, to check to the millisecond what a pause or a second
 * start does to its end.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { Countdown } from './countdown.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('a paused countdown keeps the time that is left', () => {
  const onEnd = vi.fn()
  const countdown = new Countdown(5000, onEnd)
  countdown.run()
  vi.advanceTimersByTime(3000)
  countdown.pause()
  // The second pause must not subtract again: 5000 - 3000 leaves 2000, spent below as 1999 + 1.
  countdown.pause()
  vi.advanceTimersByTime(10_000)
  countdown.run()
  vi.advanceTimersByTime(1999)
  expect(onEnd).not.toHaveBeenCalled()
  vi.advanceTimersByTime(1)
  expect(onEnd).toHaveBeenCalledOnce()
})

test('starting a countdown twice does not shorten it', () => {
  const onEnd = vi.fn()
  const countdown = new Countdown(1000, onEnd)
  countdown.run()
  vi.advanceTimersByTime(600)
  countdown.run()
  // The end is now at 1600; an uncleared first timer would add a call at 1000.
  vi.advanceTimersByTime(5000)
  expect(onEnd).toHaveBeenCalledOnce()
})
