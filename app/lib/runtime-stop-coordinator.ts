import { SingleFlight } from '../../shared/async/single-flight.ts'
import { withTimeLimit } from '../../shared/async/time-limit.ts'
import { isRecord, type UnknownRecord } from '../../shared/records.ts'
import type { AnyAnswer } from '../../shared/results.ts'
import { type BackendArguments, callPython } from './python-bridge.ts'

/** Error code when a caller's timeout expires. The stop itself continues. */
export const RUNTIME_STOP_WAIT_TIMEOUT = 'RUNTIME_STOP_WAIT_TIMEOUT'

export interface WaitOptions {
  readonly timeoutMs?: number
  readonly timeoutMessage?: string
}

type RunStop = (args: BackendArguments) => Promise<AnyAnswer>

/** Runs at most one stop at a time. Callers share its result, and a caller's timeout doesn't end it. */
export function createRuntimeStopCoordinator(runStop: RunStop) {
  if (typeof runStop !== 'function') throw new TypeError('runStop must be a function')
  const stop = new SingleFlight<AnyAnswer>()

  function getOrStart(stopArgs: BackendArguments): Promise<AnyAnswer> {
    const args = { ...stopArgs }
    const outcome = stop.run(() => runStop(args))
    outcome.catch(() => {})
    return outcome
  }

  return {
    getOrStart,
    wait(stopArgs: BackendArguments, options: WaitOptions = {}): Promise<AnyAnswer> {
      const outcome = getOrStart(stopArgs)
      const { timeoutMs, timeoutMessage } = options
      if (typeof timeoutMs !== 'number' || !Number.isFinite(timeoutMs) || timeoutMs <= 0) return outcome
      return withTimeLimit(outcome, { milliseconds: timeoutMs, error: () => waitTimeout(timeoutMessage) })
    },
    get hasInFlight(): boolean {
      return stop.running
    },
  }
}

const shared = createRuntimeStopCoordinator(args => callPython('stop', args))

/** Stops the encrypted runtime, or waits for the stop that is already running. */
export const waitForRuntimeStop = shared.wait

/**
 * True when the runtime has certainly stopped without a loss: it was not active, or its changes were saved and the
 * drive was unmounted, or an unusable runtime was discarded and the drive was unmounted.
 */
export function isVerifiedStop(stop: AnyAnswer): boolean {
  if (!stop.success) return false
  if (stop.runtimeWasActive === false) return true
  if (stop.vfsUnmounted !== true) return false
  return (stop.runtimeWasActive === true && stop.cacheCommitted === true) || stop.runtimeRecovered === true
}

export type CacheState = 'verified' | 'partial' | 'absent' | 'invalid' | 'unknown'
const cacheStates: readonly CacheState[] = ['verified', 'partial', 'absent', 'invalid', 'unknown']

/** Returns the state of the saved model changes that are left after a stop. */
export function fallbackCacheState(stop: UnknownRecord): CacheState {
  const recovery = isRecord(stop.recoveryResult) ? stop.recoveryResult : {}
  const cache = [stop.fallbackCache, recovery.fallbackCache].find(isRecord)
  const named = String(cache?.state ?? '')
    .trim()
    .toLowerCase()
  return cacheStates.find(state => state === named) ?? 'unknown'
}

function waitTimeout(message = 'Runtime stop wait timed out'): Error {
  return Object.assign(new Error(message), { code: RUNTIME_STOP_WAIT_TIMEOUT, skipForceDokanCleanup: true })
}
