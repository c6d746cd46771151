/*
 * Holds what request handlers share: the session, the handler table, the error, and readers for
 * the members of `data`. The readers go through `memberOf`, which throws an `ApiError` that
 * `PluginApi` turns into an answer. A handler therefore needs no type checks of its own, but has
 * to look at `data` itself where a missing value differs from the default.
 */
import { isRecord, type UnknownRecord } from '../../shared/records.ts'

/** One connection of a plugin. */
export interface Session {
  readonly id: string
  /**
   * Null while no plugin is signed in; the journal then gets an empty name.
   */
  plugin: Plugin | null
  /** Subscribed events, with their configuration. */
  readonly subscriptions: Map<string, UnknownRecord>
  readonly send: (messageType: string, requestID: string, data: object) => void
}

export interface Plugin {
  readonly name: string
  readonly developer: string
}

/** Handles a request, and returns the `data` of the answer. */
export type RequestHandler = (data: UnknownRecord, session: Session) => object | Promise<object>
/**
 * The keys are full message types, such as `MoveModelRequest`.
 */
export type RequestTable = Readonly<Record<string, RequestHandler>>

/** A refusal with an error number of the API. */
export class ApiError extends Error {
  readonly errorID: number

  constructor(errorID: number, message: string) {
    super(message)
    this.errorID = errorID
  }
}

/** Returns a number from the request. A missing one counts as 0, as in VTube Studio. */
export function numberIn(data: UnknownRecord, member: string): number {
  return memberOf(data, member, 0, value => typeof value === 'number')
}

export function wholeNumberIn(data: UnknownRecord, member: string): number {
  // Refuses 1.5 with error 2, while a missing value still gives 0.
  return memberOf(data, member, 0, Number.isInteger)
}

export function flagIn(data: UnknownRecord, member: string): boolean {
  return memberOf(data, member, false, value => typeof value === 'boolean')
}

export function textIn(data: UnknownRecord, member: string): string {
  return memberOf(data, member, '', value => typeof value === 'string')
}

export function textsIn(data: UnknownRecord, member: string): readonly string[] {
  // One wrong entry refuses the whole list; an empty list passes.
  return memberOf(data, member, [], value => Array.isArray(value) && value.every(entry => typeof entry === 'string'))
}

export function numbersIn(data: UnknownRecord, member: string): readonly number[] {
  return memberOf(data, member, [], value => Array.isArray(value) && value.every(entry => typeof entry === 'number'))
}

export function recordIn(data: UnknownRecord, member: string): UnknownRecord {
  return memberOf(data, member, {}, isRecord)
}

export function recordsIn(data: UnknownRecord, member: string): readonly UnknownRecord[] {
  return memberOf(data, member, [], value => Array.isArray(value) && value.every(isRecord))
}

function memberOf<Value>(
  data: UnknownRecord,
  member: string,
  missing: Value,
  fits: (value: unknown) => boolean,
): Value {
  const value = data[member]
  // Null counts as missing, so it never reaches `fits`.
  if (value === undefined || value === null) return missing
  if (!fits(value)) throw new ApiError(2, `The value of ${member} has the wrong type.`)
  // The cast relies on `fits` alone, so each reader's check has to match its return type.
  return value as Value
}

export function isBetween(value: number, lowest: number, highest: number): boolean {
  // Both ends belong to the range: 0 and 2 are valid seconds for a move.
  return value >= lowest && value <= highest
}
