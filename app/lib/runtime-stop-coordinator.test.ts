/*
 * Checks that everyone who asks for a stop of the runtime shares one run, and how the answer of a
 * stop is judged. The coordinator gets a fake stop whose promise the test settles by hand, and
 * fake timers let a caller's two minutes pass at once.
 */
import { describe, expect, test, vi } from 'vitest'
import type { AnyAnswer } from '../../shared/results.ts'
import { createRuntimeStopCoordinator, fallbackCacheState, isVerifiedStop } from './runtime-stop-coordinator.ts'

describe('one stop for all who ask', () => {
  test('all callers share one stop of the runtime, which goes on when one of them no longer waits', async () => {
    vi.useFakeTimers()
    const settle: ((result: AnyAnswer) => void)[] = []
    const runStop = vi.fn(() => new Promise<AnyAnswer>(resolve => settle.push(resolve)))
    const stops = createRuntimeStopCoordinator(runStop)

    const page = stops.wait({ vts: 'A' })
    const quit = stops.wait({ vts: 'B' }, { timeoutMs: 120_000, timeoutMessage: 'stop timeout' })
    // The expectation is attached before the clock moves; otherwise the rejection would come while
    // nothing handles it.
    const expired = expect(quit).rejects.toMatchObject({
      message: 'stop timeout',
      code: 'RUNTIME_STOP_WAIT_TIMEOUT',
      skipForceDokanCleanup: true,
    })
    await vi.advanceTimersByTimeAsync(120_000)
    await expired
    // The second caller joined the running stop, so its arguments `B` were never used.
    expect(runStop.mock.calls).toEqual([[{ vts: 'A' }]])
    expect(stops.hasInFlight).toBe(true)

    settle[0]?.({ success: true })
    expect(await page).toEqual({ success: true })
    vi.useRealTimers()
    // Lets pending promise callbacks run, so that the finished stop is no longer in flight and `C`
    // begins a new one.
    await Promise.resolve()
    stops.getOrStart({ vts: 'C' })
    await Promise.resolve()
    expect(runStop).toHaveBeenLastCalledWith({ vts: 'C' })
  })

  test('a stop that cannot start fails for its caller and does not block the next one', async () => {
    // This throws at once instead of returning a rejected promise, yet the caller must still get a
    // rejection.
    const stops = createRuntimeStopCoordinator(() => {
      throw new Error('cannot start')
    })
    await expect(stops.getOrStart({})).rejects.toThrow('cannot start')
    expect(stops.hasInFlight).toBe(false)
  })
})

const saved = { runtimeWasActive: true, cacheCommitted: true, vfsUnmounted: true }

// A recovered runtime needs no `cacheCommitted`, but its drive must be unmounted. In the fifth row
// `runtimeWasActive` is missing, which doesn't count as false.
test.each([
  [{ success: true, runtimeWasActive: false }, true],
  [{ success: true, ...saved }, true],
  [{ success: true, ...saved, vfsUnmounted: false }, false],
  [{ success: true, runtimeWasActive: true, runtimeRecovered: true, vfsUnmounted: true }, true],
  [{ success: true, runtimeRecovered: true, vfsUnmounted: false }, false],
  [{ success: false, ...saved }, false],
])('the answer %j proves a safe stop of the runtime: %s', (result, verified) => {
  expect(isVerifiedStop(result)).toBe(verified)
})

test('the older model cache counts as verified or absent only if the answer says so', () => {
  // The name is trimmed and put in lower case before it is looked up; one that isn't in the list,
  // such as `fine`, becomes `unknown`.
  expect(fallbackCacheState({ fallbackCache: { state: ' Verified ' } })).toBe('verified')
  expect(fallbackCacheState({ recoveryResult: { fallbackCache: { state: 'absent' } } })).toBe('absent')
  expect(fallbackCacheState({ fallbackCache: { state: 'fine' } })).toBe('unknown')
  expect(fallbackCacheState({})).toBe('unknown')
})
