import { textOf } from '../../../shared/records.ts'

/** A number or its digits; null for everything else, an empty text included. */
export function numberOf(value: unknown): number | null {
  if (typeof value !== 'number' && (typeof value !== 'string' || value.trim() === '')) return null
  return Number.isFinite(Number(value)) ? Number(value) : null
}

export function flagOf(value: unknown): boolean {
  return value === true || value === 'true'
}

/** Null when it is no JSON text. */
export function jsonOf(value: unknown): unknown {
  try {
    return JSON.parse(textOf(value))
  } catch {
    return null
  }
}
