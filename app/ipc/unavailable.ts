import type { Result } from '../../shared/results.ts'
import { registerHandlers } from '../bridge/host.ts'
import type { Family, Handlers } from '../bridge/request.ts'

/** Answers the requests of a feature that this version does not have, so that nobody waits for it. */
export function registerUnavailable<Rows extends Family>(family: Rows, feature: string): void {
  registerHandlers(family, unavailableHandlers(family, feature))
}

export function unavailableHandlers<Rows extends Family>(family: Rows, feature: string): Handlers<Rows> {
  const answer: Result = {
    success: false,
    code: 'FEATURE_NOT_AVAILABLE',
    error: `${feature} is not available in this version.`,
  }
  return Object.fromEntries(Object.keys(family).map(name => [name, () => answer])) as unknown as Handlers<Rows>
}
