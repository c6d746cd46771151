import { isRecord, type UnknownRecord } from './records.ts'

/**
 * Answer to a request, a command or an action: its members, or why it has failed. Test `success`, and the compiler
 * knows which. Failures are records, never exceptions, and may contain some of the members.
 */
export type Answer<Members extends object = object> =
  (Members & Success) | (Partial<Omit<Members, keyof Refused>> & Refused)

/** An answer whose members have no type. */
export type AnyAnswer = Answer<UnknownRecord>

export type Success = Result & {
  readonly success: true
  readonly cancelled?: undefined
}

export type Refused = Result & {
  readonly success: false
  readonly error_en?: string
  readonly error_ja?: string
  /** True when the user has cancelled. There is no `error` then. */
  readonly cancelled?: boolean
  /** Details of the failure, such as VTube Studio's own answer. */
  readonly data?: unknown
}

/** Members that all answers have in common. */
export type Result = {
  readonly success: boolean
  readonly code?: string
  readonly message?: string
  readonly error?: string
  /** Code for callers to decide by, such as `connection`, `api_closed` or `no_model`. The texts are for the user. */
  readonly reason?: string
}

/** True when the connection to VTube Studio has failed. VTube Studio may have carried out the request all the same. */
export function isConnectionLost({ success, reason }: Result): boolean {
  return !success && (reason === 'connection' || reason === 'api_closed')
}

/** True when VTube Studio answers but has no model loaded. Don't show this as an error. */
export function isNobodyOnStage({ success, reason }: Result): boolean {
  return !success && reason === 'no_model'
}

/** Format of answers for programs outside the launcher. The members of the command are in `data`. */
export interface UnifiedResponse<Data = unknown> extends Result {
  readonly code: string
  readonly message: string
  readonly data: Data
}

export function isUnifiedResponse(value: unknown): value is UnifiedResponse {
  return isRecord(value) && ['success', 'code', 'message', 'data'].every(member => Object.hasOwn(value, member))
}

/** Returns the record with a command's members: `data` if it is a record, otherwise the answer itself. */
export function payloadOf(result: unknown): UnknownRecord {
  if (!isRecord(result)) return {}
  return isRecord(result.data) ? result.data : result
}

export function failure(error: unknown): { success: false; error: string } {
  return { success: false, error: errorText(error) }
}

export function errorText(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}
