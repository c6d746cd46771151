import { globSync, statSync } from 'node:fs'
import path from 'node:path'
import { readLocalStorage } from '../../platform/chromium-storage.ts'
import { isMissing } from '../../platform/file-lookup.ts'
import { userDataFolder } from '../../platform/folders.ts'
import { errorText } from '../../shared/results.ts'
import { settingsKey } from '../../shared/stored-keys.ts'
import { storedValue } from '../../shared/stored-text.ts'
import { changeSharedRendererState, readSharedRendererStateKey } from './renderer-state.ts'
import { log } from './shared.ts'

const importedKey = 'earlier_storage_taken_over'

/**
 * Copies settings that earlier versions stored in the page's browser into the settings file, once. Settings that the
 * file already has stay.
 */
export function importEarlierStorage(): void {
  if (readSharedRendererStateKey(importedKey) !== null) return
  const databases = databasesIn(userDataFolder()).map(settingsIn)
  // The newest database may be in the middle of a write, and another program may lock one or the folder around it. The
  // next start tries again
  if ((databases.at(-1) ?? 'damaged') === 'damaged' || databases.includes('refused')) return
  const settings = new Map(databases.flatMap(found => (typeof found === 'string' ? [] : found)))
  const missing = [...settings].filter(([key]) => readSharedRendererStateKey(key) === null)
  log().info('[设置] 接管浏览器中保存的设置:', missing.map(([key]) => key).join(', '))
  const changes = missing.map(([key, text]) => ({ path: [key], initial: storedValue(text) }))
  void changeSharedRendererState([...changes, { path: [importedKey], value: true }])
}

/**
 * Returns the databases of all browsers that earlier launchers used, newest last. The first launcher kept its browser
 * profile directly in the data folder.
 */
function databasesIn(userData: string): readonly string[] {
  const patterns = ['', 'browser/*/Default/'].map(profile => `${profile}Local Storage/leveldb`)
  const found = globSync(patterns, { cwd: userData }).map(database => path.join(userData, database))
  const changedAt = new Map(found.map(database => [database, statSync(database, { throwIfNoEntry: false })?.mtimeMs]))
  return found.sort((one, other) => (changedAt.get(one) ?? 0) - (changedAt.get(other) ?? 0))
}

type StoredTexts = readonly (readonly [key: string, text: string])[]

/**
 * Reads the page's own settings from a browser database, whatever address the page had then. Cached model lists are
 * left out.
 */
function settingsIn(database: string): StoredTexts | 'damaged' | 'refused' {
  try {
    const isPage = (items: ReadonlyMap<string, string>) => items.has(settingsKey)
    const items = [...readLocalStorage(database).values()].find(isPage) ?? new Map<string, string>()
    return [...items].filter(([key]) => !key.startsWith('models.catalog.cache::'))
  } catch (error) {
    log().warn('[设置] 读取浏览器中保存的设置失败:', errorText(error))
    return (error as NodeJS.ErrnoException).syscall && !isMissing(error) ? 'refused' : 'damaged'
  }
}
