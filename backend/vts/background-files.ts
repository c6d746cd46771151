import path from 'node:path'
import { lstatIfThere, namesOnConnectedDisk, statIfReadable } from '../../platform/file-lookup.ts'
import { isBackgroundFile, isVideo, withoutBackgroundExtension } from '../../shared/media-files.ts'

export interface BackgroundFile {
  readonly fileName: string
  /** The name without extension. VTube Studio knows a background only by this name. */
  readonly name: string
  readonly path: string
  readonly isVideo: boolean
  /**
   * Milliseconds from 1970 until the file came into the folder. The time of the last change would be that of the
   * original file.
   */
  readonly createdAt: number
}

/**
 * Lists the backgrounds of VTube Studio. Throws when their folder can't be read: an empty list would remove all their
 * hotkeys from the model.
 */
export async function readBackgrounds(folder: string): Promise<readonly BackgroundFile[]> {
  const names = (await namesOnConnectedDisk(folder)).filter(isBackgroundFile)
  const files = await Promise.all(names.map(fileName => describe(path.join(folder, fileName))))
  return files.filter(file => file !== null)
}

/** Null when the file has just been deleted, or is a folder. */
async function describe(file: string): Promise<BackgroundFile | null> {
  const entry = await lstatIfThere(file)
  // A link is listed although the disk that it leads to is not connected
  const content = entry?.isSymbolicLink() ? await statIfReadable(file) : entry
  if (!entry || content?.isDirectory()) return null
  const fileName = path.basename(file)
  return {
    fileName,
    name: path.parse(fileName).name,
    path: file,
    isVideo: isVideo(fileName),
    createdAt: entry.birthtimeMs || entry.ctimeMs,
  }
}

/** Returns the same key for all names of one background: with or without folder and extension, in any letter case. */
export function backgroundKey(name: string): string {
  const last = name.trim().split(/[\\/]/).at(-1) ?? ''
  return withoutBackgroundExtension(last).toLowerCase()
}
