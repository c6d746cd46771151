import { keepLocally } from './keep-locally.ts'

/** What the page keeps for itself. Null for what is not there or cannot be read. */
export function readStored(key: string): unknown {
  try {
    return JSON.parse(localStorage.getItem(key) ?? 'null')
  } catch {
    return null
  }
}

/** False when there is no room for it. */
export function writeStored(key: string, value: unknown): boolean {
  try {
    keepLocally(key, JSON.stringify(value))
    return true
  } catch (error) {
    console.warn('[Page] not stored:', key, error)
    return false
  }
}
