import { mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { desktopFolder } from '../../platform/desktop-folder.ts'
import { insideFolder } from '../../platform/files.ts'
import type { LetterImage, LettersSaved } from '../../shared/letters.ts'

/** Writes the pictures of a letter into a new folder on the desktop, where the filing assistant looks for them. */
export async function saveLetter(images: readonly LetterImage[], character: string): Promise<LettersSaved> {
  const folder = letterFolder(character, new Date())
  // Of two pictures with one name the later one stays
  const pictures = new Map<string, Buffer>()
  for (const { filename, data } of images) {
    const content = contentOf(data)
    const ending = endingFor(content)
    const file = ending && insideFolder(folder, withEnding(nameInFolder(filename), ending))
    if (file) pictures.set(file, content)
  }
  if (pictures.size === 0) return { success: false, error: '没有可保存的授权书图片' }
  await mkdir(folder, { recursive: true })
  for (const [file, content] of pictures) await writeFile(file, content)
  return { success: true, folder, savedCount: pictures.size }
}

/** Empty for what is no picture. */
function contentOf(data: unknown): Buffer {
  const isPicture = typeof data === 'string' && data.startsWith('data:image')
  return Buffer.from(isPicture ? data.slice(data.indexOf(',') + 1) : '', 'base64')
}

/** What the first bytes say: a name can call a program a picture. */
function endingFor(content: Buffer): string | undefined {
  const beginning = content.toString('latin1', 0, 12)
  return Object.keys(beginnings).find(ending => beginnings[ending]?.test(beginning))
}
const beginnings: Readonly<Record<string, RegExp>> = {
  '.png': /^\x89PNG/,
  '.jpg': /^\xff\xd8\xff/,
  '.webp': /^RIFF.{4}WEBP/s,
  '.gif': /^GIF8/,
}

/** What is no name does not become one. */
function withEnding(name: string, ending: string): string {
  const { name: stem, ext } = path.parse(name)
  const isRight = ext.toLowerCase().replace('.jpeg', '.jpg') === ending
  return isRight || /^\.*$/.test(stem) ? name : stem + ending
}

export function letterFolder(character: string, time: Date): string {
  const stamp = time.toISOString().slice(0, 19).replaceAll(':', '-')
  return path.join(desktopFolder(), `${letterPrefix}${nameInFolder(character)}_${stamp}`)
}

/** How the folders of all letters begin. */
export const letterPrefix = '抖音授权书_'

/** A name from the service as far as a folder or file can bear it. */
export function nameInFolder(name: string): string {
  return path.win32.basename(String(name)).replace(/[<>:"|?*]/g, '_')
}
