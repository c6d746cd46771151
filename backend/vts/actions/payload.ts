import { textOf } from '../../../shared/records.ts'

/** Returns a number, also from its digits. Null for everything else, including an empty text. */
export function numberOf(value: unknown): number | null {
  if (typeof value !== 'number' && (typeof value !== 'string' || value.trim() === '')) return null
  return Number.isFinite(Number(value)) ? Number(value) : null
}

export function flagOf(value: unknown): boolean {
  return value === true || value === 'true'
}

/** Parses a JSON text from a caller; null when it is damaged. */
export function jsonOf(value: unknown): unknown {
  try {
    return JSON.parse(textOf(value))
  } catch {
    return null
  }
}
