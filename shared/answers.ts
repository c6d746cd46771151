import type { Result } from './results.ts'

export interface Success extends Result {
  readonly success: true
}

export interface Refused extends Result {
  readonly success: false
}

/** What a request gives: its own members, or why there are none. Test `success` and the compiler knows which. */
export type Answer<Members extends object = object> = (Members & Success) | Refused
