import { mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { desktopFolder } from '../../platform/desktop-folder.ts'
import { insideFolder, removeWithRetry } from '../../platform/files.ts'
import type { LetterImage, LettersSaved } from '../../shared/letters.ts'
import { errorText } from '../../shared/results.ts'
import { log } from './shared.ts'

/** Saves the images of a letter in a new folder on the desktop, where the filing assistant looks for them. */
export async function saveLetter(images: readonly LetterImage[], character: string): Promise<LettersSaved> {
  const folder = letterFolder(character, new Date())
  // Only the last of several images with the same name is kept
  const imageFiles = new Map<string, Buffer>()
  for (const { filename, data } of images) {
    const content = contentOf(data)
    const extension = extensionFor(content)
    const file = extension && insideFolder(folder, withExtension(nameInFolder(filename), extension))
    if (file) imageFiles.set(file, content)
  }
  if (imageFiles.size === 0) return { success: false, error: '没有可保存的授权书图片' }
  try {
    await writeImages(folder, imageFiles)
    return { success: true, folder, savedCount: imageFiles.size }
  } catch (error) {
    log().error('保存授权书图片失败:', errorText(error))
    const isFull = ['ENOSPC', 'EDQUOT'].includes((error as NodeJS.ErrnoException).code ?? '')
    return {
      success: false,
      error: isFull ? '磁盘空间不足，请清理后重试' : `无法写入桌面，请检查文件夹权限后重试：${folder}`,
    }
  }
}

/** Writes all images or none: the filing assistant can't tell an incomplete letter from a complete one. */
async function writeImages(folder: string, imageFiles: ReadonlyMap<string, Buffer>): Promise<void> {
  const isNew = (await mkdir(folder, { recursive: true })) !== undefined
  try {
    for (const [file, content] of imageFiles) await writeFile(file, content)
  } catch (error) {
    if (isNew) await removeWithRetry(folder).catch(() => {})
    throw error
  }
}

/** Decodes a data URL. Empty when it doesn't contain an image. */
function contentOf(data: unknown): Buffer {
  const isImage = typeof data === 'string' && data.startsWith('data:image')
  return Buffer.from(isImage ? data.slice(data.indexOf(',') + 1) : '', 'base64')
}

/** Returns the extension that fits the first bytes of an image. The given file name could hide a program. */
function extensionFor(content: Buffer): string | undefined {
  const beginning = content.toString('latin1', 0, 12)
  return Object.keys(signatures).find(extension => signatures[extension]?.test(beginning))
}
const signatures: Readonly<Record<string, RegExp>> = {
  '.png': /^\x89PNG/,
  '.jpg': /^\xff\xd8\xff/,
  '.webp': /^RIFF.{4}WEBP/s,
  '.gif': /^GIF8/,
}

/** Adds the extension if it is missing. Names like `..` stay as they are, so that `insideFolder` refuses them. */
function withExtension(name: string, extension: string): string {
  const { name: stem, ext } = path.parse(name)
  const isRight = ext.toLowerCase().replace('.jpeg', '.jpg') === extension
  return isRight || /^\.*$/.test(stem) ? name : stem + extension
}

export function letterFolder(character: string, time: Date): string {
  const stamp = time.toISOString().slice(0, 19).replaceAll(':', '-')
  return path.join(desktopFolder(), `${letterPrefix}${nameInFolder(character)}_${stamp}`)
}

/** Beginning of the names of all letter folders. */
export const letterPrefix = '抖音授权书_'

/** Makes a valid file name: drops folders, and replaces characters that Windows doesn't allow. */
export function nameInFolder(name: string): string {
  return path.win32.basename(String(name)).replace(/[<>:"|?*\p{Cc}]/gu, '_')
}
