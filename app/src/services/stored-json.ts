import { storedText, storedValue } from '../../../shared/stored-text.ts'
import { keepLocally } from './keep-locally.ts'
import { settingsAtStart, storeChanges } from './settings-file.ts'

/**
 * What the user has set outside of the big records, each under a name of its own. It stands in the settings file. Local
 * storage has a copy, which is there before the first paint.
 */

/** Null for what is not there. */
export function readStored(key: string): unknown {
  // Another browser may have shown the page last
  if (settingsAtStart.has(key)) copyLocally(key, settingsAtStart.get(key))
  if (settingsAtStart.has(key)) return settingsAtStart.get(key)
  const text = localStorage.getItem(key)
  return text === null ? null : storedValue(text)
}

/** False for what cannot be stored at all. */
export function writeStored(key: string, value: unknown): boolean {
  try {
    copyLocally(key, value)
    void storeChanges([{ path: [key], value }])
    return true
  } catch (error) {
    console.warn('[Page] not stored:', key, error)
    return false
  }
}

export function removeStored(key: string): void {
  settingsAtStart.delete(key)
  localStorage.removeItem(key)
  void storeChanges([{ path: [key], removed: true }])
}

function copyLocally(key: string, value: unknown): void {
  const text = storedText(value)
  try {
    keepLocally(key, text)
    settingsAtStart.delete(key)
  } catch {
    // No room
    settingsAtStart.set(key, value)
  }
}
