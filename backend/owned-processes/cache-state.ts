/*
 * Counts the cache files directly inside one folder and derives the state from that count. The
 * folder's name is checked before the disk is read, so a wrong path fails instead of looking like
 * an empty cache.
 */
import path from 'node:path'
import { entriesIn, lstatIfThere } from '../../platform/file-lookup.ts'
import { fullPath, isSameName } from './paths.ts'

export interface CacheState {
  readonly success: true
  readonly state: 'absent' | 'present'
  readonly count: number
}

/** Tells whether the user has changed encrypted models. Throws when the cache folder can't be read. */
export async function readCacheState(cacheRoot: string): Promise<CacheState> {
  const folder = fullPath(cacheRoot)
  if (!isSameName(path.basename(folder), 'encrypted_cache')) {
    throw new Error('CacheRoot must point to the encrypted_cache directory.')
  }
  const found = await lstatIfThere(folder)
  if (!found) return { success: true, state: 'absent', count: 0 }
  if (!found.isDirectory()) throw new Error('CacheRoot is not a regular directory.')
  const entries = await entriesIn(folder)
  // Backups count too: `a.manifest.bak` matches, `a.cache.tmp` doesn't. With no match, an existing
  // folder is also `absent`.
  const count = entries.filter(entry => entry.isFile() && /\.(cache|manifest)(\.bak)?$/i.test(entry.name)).length
  return { success: true, state: count > 0 ? 'present' : 'absent', count }
}
