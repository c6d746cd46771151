/** A record from outside, whose members must still be checked. */
export type UnknownRecord = Record<string, unknown>

export function isRecord(value: unknown): value is UnknownRecord {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/** Returns the value if it is a text, otherwise an empty text. */
export function textOf(value: unknown): string {
  return typeof value === 'string' ? value : ''
}

/** Returns the value if it is a record, otherwise an empty record. */
export function recordOf(value: unknown): UnknownRecord {
  return isRecord(value) ? value : {}
}

/** Returns the members without the empty texts and lists. */
export function filledMembers<Members extends Readonly<Record<string, string | readonly unknown[]>>>(members: Members) {
  return Object.fromEntries(Object.entries(members).filter(([, value]) => value.length > 0)) as Partial<Members>
}

/** Returns the records in a list. Empty when the value isn't a list. */
export function recordsIn(value: unknown): UnknownRecord[] {
  return Array.isArray(value) ? value.filter(isRecord) : []
}

/** Returns the values in a list. Empty when the value isn't a list. */
export function valuesIn(value: unknown): unknown[] {
  return Array.isArray(value) ? value : []
}

/** Returns the first value that isn't null or undefined. */
export function firstPresent(...values: readonly unknown[]): unknown {
  return values.find(value => value !== undefined && value !== null)
}

/** Returns any value as text, without spaces around it. Empty for null and undefined. */
export function trimmedText(value: unknown): string {
  return String(value ?? '').trim()
}

/**
 * Returns the first value that isn't empty, 0 or false, as text. Keeps spaces around it, since file names and ids can
 * begin with them; `firstFilledText` is for names that users type.
 */
export function filledText(...values: readonly unknown[]): string {
  return String(values.find(Boolean) ?? '')
}

/** Returns the first value that is a number or a text with more than spaces, as trimmed text. */
export function firstFilledText(...values: readonly unknown[]): string {
  for (const value of values) {
    const text = typeof value === 'string' || typeof value === 'number' ? String(value).trim() : ''
    if (text !== '') return text
  }
  return ''
}

/** Returns a name for comparisons, in lower case and without spaces around it. */
export function comparable(name: unknown): string {
  return firstFilledText(name).toLowerCase()
}
