/** Records come from earlier versions, bundles and other programs. These read one value of them. */

/** Numbers, and texts that are numbers. Null, false and an empty text count as 0. */
export function isNumeric(value: unknown): boolean {
  return (typeof value !== 'object' || value === null) && Number.isFinite(Number(value))
}

export function numberOr(value: unknown, otherwise: number): number {
  return isNumeric(value) ? Number(value) : otherwise
}

/** As `numberOr`, and never below 0. */
export function lengthOr(value: unknown, otherwise = 0): number {
  return Math.max(0, numberOr(value, otherwise))
}

/** The first value that says something, as text. */
export function filledText(...values: readonly unknown[]): string {
  return String(values.find(Boolean) ?? '')
}

/** The first value that is there at all, as text. */
export function presentText(...values: readonly unknown[]): string | null {
  const present = values.find(value => value !== undefined && value !== null)
  return present === undefined ? null : String(present)
}
