/** Failures of the bridge child since its last line of output. Times are in milliseconds. */
export interface BridgeHealth {
  readonly failureCount: number
  /** No new child starts before this time. */
  readonly backoffUntil: number
  readonly consecutiveTimeouts: number
  readonly firstTimeoutAt: number | null
}

export interface HealthRules {
  readonly retryBaseDelayMs: number
  readonly retryMaxDelayMs: number
  readonly timeoutRestartThreshold: number
  readonly timeoutRestartWindowMs: number
}

export const HEALTHY: BridgeHealth = {
  failureCount: 0,
  backoffUntil: 0,
  consecutiveTimeouts: 0,
  firstTimeoutAt: null,
}

export function afterTimeout(health: BridgeHealth, now: number): BridgeHealth {
  return {
    ...health,
    consecutiveTimeouts: health.consecutiveTimeouts + 1,
    firstTimeoutAt: health.firstTimeoutAt ?? now,
  }
}

/** Returns true after several timeouts over a long time. A few timeouts only mean that VTube Studio is busy. */
export function isLost(health: BridgeHealth, now: number, rules: HealthRules): boolean {
  return (
    health.firstTimeoutAt !== null &&
    health.consecutiveTimeouts >= rules.timeoutRestartThreshold &&
    now - health.firstTimeoutAt >= rules.timeoutRestartWindowMs
  )
}

/** Doubles the pause before the next start with each failure in a row. */
export function afterFailure(health: BridgeHealth, now: number, rules: HealthRules): BridgeHealth {
  const failureCount = Math.min(health.failureCount + 1, 16)
  const pause = Math.min(rules.retryBaseDelayMs * 2 ** (failureCount - 1), rules.retryMaxDelayMs)
  return { ...health, failureCount, backoffUntil: Math.max(health.backoffUntil, now + pause) }
}
