import { rm, stat } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import type { Command } from '../command.ts'

/** What the launcher itself leaves in the temporary folder. */
const leftovers = [path.join('vessarine-update', 'update-setup.exe')]

export const cleanupTemp: Command = async () => {
  const removed: string[] = []
  for (const name of leftovers) {
    const file = path.join(os.tmpdir(), name)
    if (await stat(file).catch(() => null)) {
      await rm(file, { force: true })
      removed.push(name)
    }
  }
  return { success: true, removed }
}
