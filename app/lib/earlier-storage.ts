import { globSync, statSync } from 'node:fs'
import path from 'node:path'
import { readLocalStorage } from '../../platform/chromium-storage.ts'
import { userDataFolder } from '../../platform/folders.ts'
import { errorText } from '../../shared/results.ts'
import { settingsKey } from '../../shared/stored-keys.ts'
import { storedValue } from '../../shared/stored-text.ts'
import { changeSharedRendererState, readSharedRendererStateKey } from './renderer-state.ts'

const takenOver = 'earlier_storage_taken_over'

/**
 * Earlier versions left much of what their user had set to the browser that showed the page. It comes into the settings
 * file, once; what stands there already stays.
 */
export function takeOverEarlierStorage(): void {
  if (readSharedRendererStateKey(takenOver) !== null) return
  const databases = databasesIn(userDataFolder()).map(settingsIn)
  // The newest may be written just now; the next start tries again
  if (!databases.at(-1)) return
  const settings = new Map(databases.flatMap(found => found ?? []))
  const missing = [...settings].filter(([key]) => readSharedRendererStateKey(key) === null)
  console.log('[设置] 接管浏览器中保存的设置:', missing.map(([key]) => key).join(', '))
  const changes = missing.map(([key, text]) => ({ path: [key], initial: storedValue(text) }))
  void changeSharedRendererState([...changes, { path: [takenOver], value: true }])
}

/** The first launcher's profile was the data folder itself, and each browser has one of its own. The newest comes last. */
function databasesIn(userData: string): readonly string[] {
  const places = ['', 'browser/*/Default/'].map(profile => `${profile}Local Storage/leveldb`)
  const found = globSync(places, { cwd: userData }).map(place => path.join(userData, place))
  const changedAt = new Map(found.map(place => [place, statSync(place, { throwIfNoEntry: false })?.mtimeMs]))
  return found.sort((one, other) => (changedAt.get(one) ?? 0) - (changedAt.get(other) ?? 0))
}

/**
 * The page's own, whatever its address was then. What it can make anew stays behind. Null when the database cannot be read:
 * a damaged one keeps nobody from the others.
 */
function settingsIn(database: string): readonly (readonly [key: string, text: string])[] | null {
  try {
    const isPage = (items: ReadonlyMap<string, string>) => items.has(settingsKey)
    const items = [...readLocalStorage(database).values()].find(isPage) ?? new Map<string, string>()
    return [...items].filter(([key]) => !key.startsWith('models.catalog.cache::'))
  } catch (error) {
    console.warn('[设置] 读取浏览器中保存的设置失败:', errorText(error))
    return null
  }
}
