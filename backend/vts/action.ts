import type { UnknownRecord } from '../../shared/records.ts'
import type { Answer } from '../../shared/results.ts'
import type { Installation } from './installation.ts'
import type { Session } from './session.ts'

/** What an action of the live bridge gets to work with. */
export interface ActionContext {
  /** The connection to VTube Studio. A request through it fails when the action's time is up. */
  readonly session: Session
  /** The same connection without a time limit, for work that must be finished after the answer. */
  readonly unlimitedSession: Session
  /**
   * Returns the VTube Studio folder that the caller names, else that of the running VTube Studio. Throws an
   * `ActionFailure` when there is neither.
   */
  installation(): Promise<Installation>
  readonly driveLetter: string
  /** The caller's arguments. Check them: they come from outside. */
  readonly payload: UnknownRecord
  /** Returns the milliseconds until the action must have answered. */
  remaining(): number
  /** Writes free text to the log. Never pass a secret. */
  log(text: string): void
}

/**
 * Answers one request of the live bridge. Instead of returning a failure record, an action may throw an
 * `ActionFailure`, also VTube Studio's own refusals (errors.ts).
 */
export type Action<Members extends object = object> = (context: ActionContext) => Promise<Answer<Members>>
