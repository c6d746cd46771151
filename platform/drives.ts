import { lstat, mkdir, readlink, rm, symlink } from 'node:fs/promises'
import path from 'node:path'
import { applicationDataFolder } from './folders.ts'

/** Where a drive's files are reached. Outside Windows a letter is a link in the application data. */
export function driveRoot(letter: string): string {
  if (process.platform === 'win32') return `${letter}:\\`
  return path.join(applicationDataFolder(), 'drives', letter)
}

export async function driveExists(letter: string): Promise<boolean> {
  return (await lstat(driveRoot(letter)).catch(() => null)) !== null
}

/** The folder that `mountFolder` put behind the letter, or null: a foreign drive has none. */
export async function mountedFolder(letter: string): Promise<string | null> {
  return readlink(driveRoot(letter)).catch(() => null)
}

export async function mountFolder(letter: string, folder: string): Promise<void> {
  await mkdir(path.dirname(driveRoot(letter)), { recursive: true })
  await symlink(folder, driveRoot(letter))
}

export async function unmountFolder(letter: string): Promise<void> {
  if (await mountedFolder(letter)) await rm(driveRoot(letter), { force: true })
}
