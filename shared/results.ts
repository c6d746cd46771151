import { isRecord, type UnknownRecord } from './records.ts'

/**
 * What requests, commands and actions give: their members, or why there are none. Test `success` and the compiler knows
 * which. Failures are records, never exceptions, and may still bring some of the members.
 */
export type Answer<Members extends object = object> =
  (Members & Success) | (Partial<Omit<Members, keyof Refused>> & Refused)

/** One whose members nobody has named yet. */
export type AnyAnswer = Answer<UnknownRecord>

export type Success = Result & {
  readonly success: true
  readonly cancelled?: undefined
}

export type Refused = Result & {
  readonly success: false
  readonly error_en?: string
  readonly error_ja?: string
  /** By the user; there is no error then. */
  readonly cancelled?: boolean
  /** What stands behind the failure, such as VTube Studio's own answer. */
  readonly data?: unknown
}

/** For whoever asks only whether something worked, or why not. */
export type Result = {
  readonly success: boolean
  readonly code?: string
  readonly message?: string
  readonly error?: string
  /** What the caller decides by: `connection`, `api_closed`, `no_model`, or why a drive doesn't work. Texts are for people. */
  readonly reason?: string
}

/** The way to VTube Studio failed, not the request itself: what was asked may have happened all the same. */
export function isConnectionLost({ success, reason }: Result): boolean {
  return !success && (reason === 'connection' || reason === 'api_closed')
}

/** VTube Studio answers, but nobody is on stage. That is no fault. */
export function isNobodyOnStage({ success, reason }: Result): boolean {
  return !success && reason === 'no_model'
}

/** The form that outsiders get and may send: a command's own fields stand in `data`. */
export interface UnifiedResponse<Data = unknown> extends Result {
  readonly code: string
  readonly message: string
  readonly data: Data
}

export function isUnifiedResponse(value: unknown): value is UnifiedResponse {
  return isRecord(value) && ['success', 'code', 'message', 'data'].every(member => Object.hasOwn(value, member))
}

/** The record that holds a command's own fields: `data` when that is a record, else the answer itself. */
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
