import { statfs } from 'node:fs/promises'
import path from 'node:path'

/** Bytes that this user can still write on the disk of a folder. The folder itself need not exist yet. */
export async function availableBytes(folder: string): Promise<number> {
  for (let place = path.resolve(folder); ; place = path.dirname(place)) {
    const disk = await statfs(place).catch(() => null)
    if (disk) return disk.bavail * disk.bsize
    if (place === path.dirname(place)) return 0
  }
}
