import { firstPresent } from '../../../../../shared/records.ts'

/** Functions that read a value of a record from an earlier version, a bundle or another program. */

/** True for numbers, and for texts that are numbers. Null, false and an empty text count as 0. */
export function isNumeric(value: unknown): boolean {
  return (typeof value !== 'object' || value === null) && Number.isFinite(Number(value))
}

export function numberOr(value: unknown, otherwise: number): number {
  return isNumeric(value) ? Number(value) : otherwise
}

/** Like `numberOr`, but never below 0. */
export function lengthOr(value: unknown, otherwise = 0): number {
  return Math.max(0, numberOr(value, otherwise))
}

/** Returns the first value that isn't null or undefined, as text. */
export function presentText(...values: readonly unknown[]): string | null {
  const present = firstPresent(...values)
  return present === undefined ? null : String(present)
}
