import type { Dirent } from 'node:fs'
import path from 'node:path'
import { entriesOnConnectedDisk, lstatIfThere, statIfReadable } from '../../platform/file-lookup.ts'
import { isBackgroundFile, isVideo, withoutBackgroundExtension } from '../../shared/media-files.ts'

export interface BackgroundFile {
  readonly fileName: string
  /** The name without extension. VTube Studio knows a background only by this name. */
  readonly name: string
  readonly path: string
  readonly isVideo: boolean
  /**
   * Milliseconds from 1970 until the file came into the folder. The time of the last change would be that of the
   * original file. 0 when the system refuses to tell.
   */
  readonly createdAt: number
}

/**
 * Lists the backgrounds of VTube Studio. Throws when their folder can't be read: an empty list would remove all their
 * hotkeys from the model.
 */
export async function readBackgrounds(folder: string): Promise<readonly BackgroundFile[]> {
  const entries = (await entriesOnConnectedDisk(folder)).filter(({ name }) => isBackgroundFile(name))
  const files = await Promise.all(entries.map(entry => describe(entry, path.join(folder, entry.name))))
  return files.filter(file => file !== null)
}

/** Null when the file has just been deleted, or is a folder. A file that can't be read is listed like all others. */
async function describe(entry: Dirent, file: string): Promise<BackgroundFile | null> {
  const stats = await lstatIfThere(file).catch(() => ({ birthtimeMs: 0, ctimeMs: 0 }))
  // A link is listed although the disk that it leads to is not connected
  const isFolder = entry.isSymbolicLink() ? (await statIfReadable(file))?.isDirectory() : entry.isDirectory()
  if (!stats || isFolder) return null
  return {
    fileName: entry.name,
    name: path.parse(entry.name).name,
    path: file,
    isVideo: isVideo(entry.name),
    createdAt: stats.birthtimeMs || stats.ctimeMs,
  }
}

/** Returns the same key for all names of one background: with or without folder and extension, in any letter case. */
export function backgroundKey(name: string): string {
  const last = name.trim().split(/[\\/]/).at(-1) ?? ''
  return withoutBackgroundExtension(last).toLowerCase()
}
