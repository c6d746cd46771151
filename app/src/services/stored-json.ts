import { storedText, storedValue } from '../../../shared/stored-text.ts'
import { keepLocally } from './keep-locally.ts'
import { settingsAtStart, storeChanges } from './settings-file.ts'

/**
 * What the user has set outside of the big records, each under a name of its own. It stands in the settings file. Local
 * storage has a copy, which is there before the first paint.
 */

/** Names a browser in its local storage. In the settings file it names the one that has shown the page last. */
const browserKey = 'settings_browser'

let isSameBrowser = false

/** Comes before all others, as soon as the settings have been read. */
export function recogniseBrowser(): void {
  const here = localStorage.getItem(browserKey)
  isSameBrowser = here !== null && here === settingsAtStart.get(browserKey)
  if (!isSameBrowser) writeStored(browserKey, here ?? crypto.randomUUID())
}

/** Null for what is not there. */
export function readStored(key: string): unknown {
  if (settingsAtStart.has(key)) bringTogether(key, settingsAtStart.get(key))
  if (settingsAtStart.has(key)) return settingsAtStart.get(key)
  const text = localStorage.getItem(key)
  return text === null ? null : storedValue(text)
}

/** Another browser knows nothing of the last changes. In the same one a difference comes from an earlier version. */
function bringTogether(key: string, value: unknown): void {
  const text = localStorage.getItem(key)
  if (isSameBrowser && text !== null && text !== storedText(value)) writeStored(key, storedValue(text))
  else copyLocally(key, value)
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

/** Its place stays, or a browser that has not shown the page since would bring it back. */
export function removeStored(key: string): void {
  settingsAtStart.delete(key)
  localStorage.removeItem(key)
  void storeChanges([{ path: [key], value: null }])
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
