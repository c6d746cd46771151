import { statfs } from 'node:fs/promises'
import path from 'node:path'

/**
 * Bytes that this user can still write on the disk of a folder, which need not exist yet. Where no disk
 * tells, all is free until writing fails.
 */
export async function availableBytes(folder: string): Promise<number> {
  for (let place = path.resolve(folder); ; place = path.dirname(place)) {
    const disk = await statfs(place).catch(() => null)
    if (disk) return disk.bavail * disk.bsize
    if (place === path.dirname(place)) return Number.MAX_SAFE_INTEGER
  }
}
