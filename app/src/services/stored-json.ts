import type { Change } from '../../../shared/record-changes.ts'
import { storedText, storedValue } from '../../../shared/stored-text.ts'
import { keepLocally } from './keep-locally.ts'
import { settingsAtStart, storeChanges } from './settings-file.ts'

/**
 * Small settings outside the big records, each under a key of its own. They are stored in the settings file; local
 * storage has a copy, which is available before the first paint.
 */

/** Key of the time of the last change, in the settings file and in local storage. */
const timeKey = 'settings_written_at'

let lastTime = 0

/**
 * Deletes local copies that differ from the settings file, unless both were last changed at the same time. The times
 * differ when the file was restored or comes from another computer, when another browser was used, and after a crash,
 * since browsers write their storage with a delay. Must run first, as soon as the settings have been read.
 */
export function deleteStaleCopies(): void {
  const localTime = Number(localStorage.getItem(timeKey))
  const fileTime = Number(settingsAtStart.get(timeKey) ?? 0)
  lastTime = Math.max(localTime, fileTime)
  if (localTime > 0 && localTime === fileTime) return
  for (const [key, value] of settingsAtStart) {
    if (localStorage.getItem(key) !== storedText(value)) localStorage.removeItem(key)
  }
  store([])
}

/** Returns a small setting. Null when nothing is stored under this key. */
export function readStored(key: string): unknown {
  if (settingsAtStart.has(key)) syncLocalCopy(key, settingsAtStart.get(key))
  if (settingsAtStart.has(key)) return settingsAtStart.get(key)
  const text = localStorage.getItem(key)
  return text === null ? null : storedValue(text)
}

/**
 * Resolves a difference between local storage and the settings file. The local value wins: only an earlier version,
 * which doesn't know the file, leaves one.
 */
function syncLocalCopy(key: string, value: unknown): void {
  const text = localStorage.getItem(key)
  if (text !== null && text !== storedText(value)) writeStored(key, storedValue(text))
  else copyLocally(key, value)
}

/** Stores a small setting. False when its value can't be written as JSON. */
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

/** Stores null instead of deleting the entry. Otherwise a browser with an old copy would bring the value back. */
export function removeStored(key: string): void {
  settingsAtStart.delete(key)
  localStorage.removeItem(key)
  store([{ path: [key], value: null }])
}

/**
 * Sends changes to the settings file. Local storage must already have them, so that its time never belongs to older
 * values.
 */
function store(changes: readonly Change[]): void {
  // the stored time must grow even if the clock was set back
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
    // Local storage is full. Delete its old value, so that it can't pass for the newer one
    localStorage.removeItem(key)
    settingsAtStart.set(key, value)
  }
}
