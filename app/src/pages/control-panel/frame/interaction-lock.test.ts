/*
 * Tests the gate that blocks clicks during long actions, with fake timers that move the clock and
 * the countdown together. Each test gets a new gate, and the mocked toast records the warnings.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { i18n } from '../../../services/i18n.ts'
import { showWarning } from '../../../utils/toast.ts'
import { InteractionGate } from './interaction-lock.ts'

// `vi.hoisted` runs before the static imports, so the fake bridge is in place when the services
// load.
await vi.hoisted(() => import('../../../services/fake-bridge.ts'))

vi.mock('../../../utils/toast.ts', () => ({ showWarning: vi.fn() }))

const draw = vi.fn()
let gate: InteractionGate

beforeEach(() => {
  vi.useFakeTimers()
  // Returns the key and the inserted values, so 'cp.estimatedSeconds 1' shows the seconds without
  // depending on a translation.
  vi.spyOn(i18n, 't').mockImplementation((key, given) =>
    typeof given === 'object' ? `${key} ${Object.values(given)}` : key,
  )
  gate = new InteractionGate(draw)
})

afterEach(() => {
  vi.useRealTimers()
  // Clears the recorded calls, since the tests count warnings.
  vi.clearAllMocks()
})

test('a lock lapses by itself, and nothing goes on ticking', () => {
  gate.lockInteractions({ durationMs: 40_000 })
  // Leaves 900 ms, which are rounded up to 1 second.
  vi.advanceTimersByTime(39_100)
  expect(gate.notice).toEqual({ title: 'cp.interactionDefault', detail: 'cp.estimatedSeconds 1' })
  vi.advanceTimersByTime(1150)
  expect(gate.notice).toBeNull()
  expect(vi.getTimerCount()).toBe(0)
})

test('the newest lock counts, and only its own token ends it', () => {
  const first = gate.lockInteractions({ durationMs: 1000 })
  const second = gate.lockInteractions({ message: 'Recording' })
  // A lock without a duration must still hold after an hour.
  vi.advanceTimersByTime(3_600_000)
  // This token belongs to the replaced lock, so it must not end the second one.
  gate.clearInteractionLock(first)
  expect(gate.notice).toEqual({ title: 'Recording', detail: 'cp.pleaseWait' })
  gate.clearInteractionLock(second)
  expect(gate.isInteractionLocked()).toBe(false)

  gate.lockInteractions()
  gate.clearInteractionLock()
  expect(gate.isInteractionLocked()).toBe(false)
})

test('a click in vain is explained, but not each one of many, and none under a silent lock', () => {
  gate.lockInteractions({ message: 'Recording', durationMs: 5000 })
  // Clicks come at 0, 400, 800 and 1200 ms. The two in the middle fall within 1200 ms of the first
  // warning; the last one warns again, with 3800 ms left, shown as 4 seconds.
  for (let click = 0; click < 4; click += 1) {
    gate.announce()
    vi.advanceTimersByTime(400)
  }
  expect(vi.mocked(showWarning).mock.calls).toEqual([
    ['Recording (cp.estimatedSeconds 5)'],
    ['Recording (cp.estimatedSeconds 4)'],
  ])
  gate.lockInteractions({ silent: true })
  gate.announce()
  expect(showWarning).toHaveBeenCalledTimes(2)
})
