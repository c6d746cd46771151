import type { Change } from '../../../shared/record-changes.ts'
import { storedText, storedValue } from '../../../shared/stored-text.ts'
import { keepLocally } from './keep-locally.ts'
import { settingsAtStart, storeChanges } from './settings-file.ts'

/**
 * What the user has set outside of the big records, each under a name of its own. It stands in the settings file. Local
 * storage has a copy, which is there before the first paint.
 */

/** When one of them was last written, as far as this place knows. */
const timeKey = 'settings_written_at'

let lastTime = 0

/**
 * Comes before all others, as soon as the settings have been read. Another browser lacks the last changes, and so does one
 * that was killed: it writes its storage only now and then.
 */
export function forgetStaleCopies(): void {
  const here = Number(localStorage.getItem(timeKey))
  lastTime = Math.max(here, Number(settingsAtStart.get(timeKey) ?? 0))
  if (here > 0 && here === lastTime) return
  for (const [key, value] of settingsAtStart) {
    if (localStorage.getItem(key) !== storedText(value)) localStorage.removeItem(key)
  }
  store([])
}

/** Null for what is not there. */
export function readStored(key: string): unknown {
  if (settingsAtStart.has(key)) bringTogether(key, settingsAtStart.get(key))
  if (settingsAtStart.has(key)) return settingsAtStart.get(key)
  const text = localStorage.getItem(key)
  return text === null ? null : storedValue(text)
}

/** A difference comes from an earlier version, which knows only the browser. */
function bringTogether(key: string, value: unknown): void {
  const text = localStorage.getItem(key)
  if (text !== null && text !== storedText(value)) writeStored(key, storedValue(text))
  else copyLocally(key, value)
}

/** False for what cannot be stored at all. */
export function writeStored(key: string, value: unknown): boolean {
  try {
    copyLocally(key, value)
    store([{ path: [key], value }])
    return true
  } catch (error) {
    console.warn('[Page] not stored:', key, error)
    return false
  }
}

/** Its place stays, or a browser that has not shown the page since would bring it back. */
export function removeStored(key: string): void {
  settingsAtStart.delete(key)
  localStorage.removeItem(key)
  store([{ path: [key], value: null }])
}

/** The browser has the changes already, so that it never knows a time without them. */
function store(changes: readonly Change[]): void {
  // Also when the clock was set back
  lastTime = Math.max(Date.now(), lastTime + 1)
  copyLocally(timeKey, lastTime)
  void storeChanges([...changes, { path: [timeKey], value: lastTime }])
}

function copyLocally(key: string, value: unknown): void {
  const text = storedText(value)
  try {
    keepLocally(key, text)
    settingsAtStart.delete(key)
  } catch {
    // No room, and an older one must not pass for newer
    localStorage.removeItem(key)
    settingsAtStart.set(key, value)
  }
}
