/** A record of outside data whose members are still to be checked. */
export type UnknownRecord = Record<string, unknown>

export function isRecord(value: unknown): value is UnknownRecord {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/** The member as text, or an empty text when it is something else. */
export function textOf(value: unknown): string {
  return typeof value === 'string' ? value : ''
}

/** The member as a record, or an empty one when it is something else. */
export function recordOf(value: unknown): UnknownRecord {
  return isRecord(value) ? value : {}
}

/** The records of the member's list, or none when it is something else. */
export function recordsIn(value: unknown): UnknownRecord[] {
  return Array.isArray(value) ? value.filter(isRecord) : []
}

/** The first text or number that says something, without the blanks around it. */
export function firstFilledText(...values: readonly unknown[]): string {
  for (const value of values) {
    const text = typeof value === 'string' || typeof value === 'number' ? String(value).trim() : ''
    if (text !== '') return text
  }
  return ''
}

/** Names that users would take for the same are the same text here. */
export function comparable(name: unknown): string {
  return firstFilledText(name).toLowerCase()
}
