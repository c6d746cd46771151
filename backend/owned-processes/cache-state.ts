import { lstat, readdir } from 'node:fs/promises'
import path from 'node:path'
import { fullPath, isSameName } from './paths.ts'

export interface CacheState {
  readonly success: true
  readonly state: 'absent' | 'present'
  readonly count: number
}

/** Tells whether users have changed encrypted models. A folder that cannot be read is an error, never an empty one. */
export async function readCacheState(cacheRoot: string): Promise<CacheState> {
  const folder = fullPath(cacheRoot)
  if (!isSameName(path.basename(folder), 'encrypted_cache')) {
    throw new Error('CacheRoot must point to the encrypted_cache directory.')
  }
  const found = await lstat(folder).catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'ENOENT') throw error
    return null
  })
  if (!found) return { success: true, state: 'absent', count: 0 }
  if (!found.isDirectory()) throw new Error('CacheRoot is not a regular directory.')
  const entries = await readdir(folder, { withFileTypes: true })
  const count = entries.filter(entry => entry.isFile() && /\.(cache|manifest)(\.bak)?$/i.test(entry.name)).length
  return { success: true, state: count > 0 ? 'present' : 'absent', count }
}
