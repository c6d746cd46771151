/*
 * Checks when `Poll` begins its calls, on simulated time. Each test compares the start times that
 * the helper records with the interval of one second, for calls that are shorter or longer than
 * it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { Poll } from './poll.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** Makes a poll with an interval of one second, whose calls take this long. `began` contains the time of each call. */
function pollTaking(milliseconds: number) {
  const began: number[] = []
  const start = Date.now()
  const poll = new Poll(1000, async () => {
    began.push(Date.now() - start)
    await new Promise(resolve => setTimeout(resolve, milliseconds))
    // Only the first call fails, so any later start time proves that the poll survived the error.
    if (began.length === 1) throw new Error('no answer')
  })
  return { poll, began }
}

test('a poll runs at once and then at its interval, also after an error', async () => {
  const { poll, began } = pollTaking(100)
  poll.start()
  // Must change nothing. If it got past the check for a timer, it would request another look, and
  // a call would begin at 100.
  poll.start()
  await vi.advanceTimersByTimeAsync(2500)
  poll.stop()
  await vi.advanceTimersByTimeAsync(5000)
  expect(began).toEqual([0, 1000, 2000])
})

test('a poll never overlaps with itself', async () => {
  const { poll, began } = pollTaking(1500)
  poll.start()
  await vi.advanceTimersByTimeAsync(4500)
  // The first call lasts until 1500, so the tick at 1000 is skipped. The same happens at 3000.
  expect(began).toEqual([0, 2000, 4000])
  poll.stop()
})

test('a poll that is stopped and started runs again as soon as the running call has ended', async () => {
  const { poll, began } = pollTaking(500)
  poll.start()
  await vi.advanceTimersByTimeAsync(100)
  poll.stop()
  poll.start()
  await vi.advanceTimersByTimeAsync(600)
  // The restart at 100 finds the first call running and only requests another look, which follows
  // when that call ends at 500. The new timer would not tick before 1100.
  expect(began).toEqual([0, 500])
  poll.stop()
})
