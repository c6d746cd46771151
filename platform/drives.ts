import { type FileHandle, mkdir, open, readlink, rm, stat, symlink } from 'node:fs/promises'
import path from 'node:path'
import { applicationDataFolder } from './folders.ts'

/** Where a drive's files are reached. Outside Windows a letter is a link in the application data. */
export function driveRoot(letter: string): string {
  if (process.platform === 'win32') return `${letter}:\\`
  return path.join(applicationDataFolder(), 'drives', letter)
}

export async function driveExists(letter: string): Promise<boolean> {
  return (await stat(driveRoot(letter)).catch(() => null)) !== null
}

/** The folder that `mountFolder` put behind the letter, or null: a foreign drive has none, nor has a dropped one. */
export async function mountedFolder(letter: string): Promise<string | null> {
  if (windows) return (await windows()).folderBehind(letter)
  const link = await linkOf(letter)
  return link && readlink(link).catch(() => null)
}

/** Puts a folder behind a free letter. Outside Windows the drive drops as soon as this process ends, however it ends. */
export async function mountFolder(letter: string, folder: string): Promise<void> {
  if (windows) return (await windows()).putBehind(letter, folder)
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
  if (windows) return (await windows()).takeAway(letter)
  if (await linkOf(letter)) await rm(driveRoot(letter), { force: true })
  await servedFolders.get(letter)?.close()
  servedFolders.delete(letter)
}

/**
 * Why the system cannot serve drives, or null when it can. A folder behind a letter needs no driver; the environment
 * variable `QUOREL_DRIVE_FAULT` names a fault, such as `dokan_not_installed`, as a driver would report it.
 */
export function driveFault(): string | null {
  return process.env.QUOREL_DRIVE_FAULT || null
}

const windows = process.platform === 'win32' ? () => import('./windows-drives.ts') : null

/** The letter's link when `mountFolder` made it, also after the drive has dropped. */
async function linkOf(letter: string): Promise<string | null> {
  const link = await readlink(driveRoot(letter)).catch(() => '')
  return /^\/proc\/\d+\/fd\/\d+$/.test(link) ? link : null
}

/** Open folders by letter; the drive's link leads through this process's table of open files. */
const servedFolders = new Map<string, FileHandle>()
