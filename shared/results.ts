import { isRecord, type UnknownRecord } from './records.ts'

/** What operations answer across a boundary: failures are records, never exceptions. */
export interface Result {
  readonly success: boolean
  readonly code?: string
  readonly message?: string
  readonly error?: string
}

/** A result inside an envelope; command fields then stand in `data`. */
export interface UnifiedResponse extends Result {
  readonly code: string
  readonly message: string
  readonly data: unknown
  readonly error?: string
}

export function isUnifiedResponse(value: unknown): value is UnifiedResponse {
  return isRecord(value) && ['success', 'code', 'message', 'data'].every(member => Object.hasOwn(value, member))
}

/** The record that holds a command's own fields: `data` when that is a record, else the answer itself. */
export function payloadOf(result: unknown): UnknownRecord {
  if (!isRecord(result)) return {}
  return isRecord(result.data) ? result.data : result
}

/** A command succeeded only when the envelope says so and its data does not deny it. */
export function succeeded(result: unknown): boolean {
  return isRecord(result) && result.success === true && payloadOf(result).success !== false
}

export function failure(error: unknown): { success: false; error: string } {
  return { success: false, error: errorText(error) }
}

export function errorText(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}
