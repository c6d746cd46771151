import type { UnknownRecord } from '../../shared/records.ts'
import type { Answer, Refused } from '../../shared/results.ts'
import type { Installation } from './installation.ts'
import type { Session } from './session.ts'

/** Everything that one action of the live bridge may use. */
export interface ActionContext {
  /** The one connection to VTube Studio. Its requests never outlast the action's budget. */
  readonly session: Session
  /** The same without that limit, for what must be brought to its end after the answer. */
  readonly lasting: Session
  /** The VTube Studio folder that the caller means, or the running one. Throws a failure that the caller sees when there is none. */
  installation(): Promise<Installation>
  readonly driveLetter: string
  /** The caller's members; outside input. */
  readonly payload: UnknownRecord
  /** Milliseconds until the answer must be on its way. */
  remaining(): number
  /** Free text for the log. Never a secret. */
  log(text: string): void
}

/** `errorID` is VTube Studio's own number for what it refuses. */
export type Failure = Refused & { readonly errorID?: number }

/**
 * Failures may be returned as a record or thrown: what VTube Studio refuses, a lost connection and `ActionFailure`
 * become failure records with our own texts (errors.ts).
 */
export type Action<Members extends object = object> = (context: ActionContext) => Promise<Answer<Members>>
