import { statfs } from 'node:fs/promises'
import path from 'node:path'

/**
 * Returns how many bytes this user can still write to a folder's disk. The folder need not exist yet. If the system
 * doesn't say, returns the highest number.
 */
export async function availableBytes(folder: string): Promise<number> {
  for (let parent = path.resolve(folder); ; parent = path.dirname(parent)) {
    const disk = await statfs(parent).catch(() => null)
    if (disk) return disk.bavail * disk.bsize
    if (parent === path.dirname(parent)) return Number.MAX_SAFE_INTEGER
  }
}
