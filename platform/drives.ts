import { type FileHandle, mkdir, open, rm, symlink } from 'node:fs/promises'
import path from 'node:path'
import { linkTarget, statIfReadable } from './file-lookup.ts'
import { applicationDataFolder } from './folders.ts'

/** Returns the path of a drive's files. Outside Windows, a drive is a link in the application data. */
export function driveRoot(letter: string): string {
  if (process.platform === 'win32') return `${letter}:\\`
  return path.join(applicationDataFolder(), 'drives', letter)
}

export async function driveExists(letter: string): Promise<boolean> {
  return (await statIfReadable(driveRoot(letter))) !== null
}

/**
 * Returns the folder that `mountFolder` put behind the letter. Null for drives of other programs, and when the mounting
 * process has ended.
 */
export async function mountedFolder(letter: string): Promise<string | null> {
  if (windows) return (await windows()).folderBehind(letter)
  const link = await linkOf(letter)
  return link && linkTarget(link)
}

/**
 * Mounts a folder under a free drive letter. Outside Windows, the drive disappears when this process ends, even after a
 * crash.
 */
export async function mountFolder(letter: string, folder: string): Promise<void> {
  if (windows) return (await windows()).mount(letter, folder)
  const root = driveRoot(letter)
  await mkdir(path.dirname(root), { recursive: true })
  if ((await linkOf(letter)) && !(await driveExists(letter))) await rm(root)
  const served = await open(folder)
  await symlink(`/proc/${process.pid}/fd/${served.fd}`, root).catch(async error => {
    await served.close()
    throw error
  })
  servedFolders.set(letter, served)
}

export async function unmountFolder(letter: string): Promise<void> {
  if (windows) return (await windows()).unmount(letter)
  if (await linkOf(letter)) await rm(driveRoot(letter), { force: true })
  await servedFolders.get(letter)?.close()
  servedFolders.delete(letter)
}

/**
 * Returns why the system can't mount drives, or null when it can. A folder behind a letter needs no driver, so only the
 * environment variable `QUOREL_DRIVE_FAULT` can name a problem, as a driver would report it, such as
 * `dokan_not_installed`.
 */
export function driveProblem(): string | null {
  return process.env.QUOREL_DRIVE_FAULT || null
}

const windows = process.platform === 'win32' ? () => import('./windows-drives.ts') : null

/** Returns the letter's link if `mountFolder` has made it, even when the mounting process has ended. */
async function linkOf(letter: string): Promise<string | null> {
  const link = await linkTarget(driveRoot(letter))
  return link && /^\/proc\/\d+\/fd\/\d+$/.test(link) ? link : null
}

/** Open folders by drive letter. The drive's link leads through this process's table of open files. */
const servedFolders = new Map<string, FileHandle>()
