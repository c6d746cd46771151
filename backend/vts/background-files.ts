import { lstat, readdir, stat } from 'node:fs/promises'
import path from 'node:path'
import { isBackgroundFile, isVideo, withoutBackgroundEnding } from '../../shared/media-files.ts'

export interface BackgroundFile {
  readonly fileName: string
  /** Without ending: the only name that VTube Studio has for it. */
  readonly name: string
  readonly path: string
  readonly isVideo: boolean
  /** When it came into the folder, in milliseconds since 1970. A copied file keeps its time of change, but not this. */
  readonly createdAt: number
}

export async function readBackgrounds(folder: string): Promise<readonly BackgroundFile[]> {
  const names = await readdir(folder).catch(() => [])
  const wanted = names.filter(isBackgroundFile)
  const files = await Promise.all(
    wanted.map(async fileName => {
      const file = path.join(folder, fileName)
      const [content, entry] = await Promise.all([stat(file).catch(() => null), lstat(file).catch(() => null)])
      if (!entry || !content?.isFile()) return null
      const createdAt = entry.birthtimeMs || entry.ctimeMs
      return {
        fileName,
        name: path.parse(fileName).name,
        path: file,
        isVideo: isVideo(fileName),
        createdAt,
      }
    }),
  )
  return files.filter(file => file !== null)
}

/** Names come with folders, endings and in any case; this is what makes two of them the same background. */
export function backgroundKey(name: string): string {
  const last = name.trim().split(/[\\/]/).at(-1) ?? ''
  return withoutBackgroundEnding(last).toLowerCase()
}
