import { stat } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { desktopFolder } from '../../../platform/desktop-folder.ts'
import { entriesIn, statIfReadable } from '../../../platform/file-lookup.ts'
import { isInside } from '../../../platform/files.ts'
import type { ReportImageFile } from '../../../shared/filing.ts'
import { isPhoto } from '../../../shared/media-files.ts'
import { letterPrefix, nameInFolder } from '../letter-folder.ts'
import { rememberApproved } from './approved-images.ts'

export interface LetterImages {
  readonly folder: string
  readonly files: readonly ReportImageFile[]
}

/** Finds the images of a letter and allows their upload. Without a folder, takes the newest letter for this model. */
export async function resolveReportImages(folder: string, character: string): Promise<LetterImages> {
  const found = folder ? await imagesIn(folder) : await newestLetter(character)
  rememberApproved(found.files)
  return found
}

async function imagesIn(folder: string): Promise<LetterImages> {
  const files = await readFolderImages(folder)
  if (files.length === 0) throw new Error('该文件夹里没有可上传的 .png/.jpg 图片')
  return { folder: path.resolve(folder), files }
}

async function newestLetter(character: string): Promise<LetterImages> {
  const folders = await listReportFolders()
  if (folders.length === 0) throw new Error('桌面上还没有授权书文件夹，请先点「下载授权书」')
  const ofCharacter = folders.filter(folder => path.basename(folder).includes(nameInFolder(character)))
  let failure: unknown
  for (const folder of await newestFirst(ofCharacter.length > 0 ? ofCharacter : folders)) {
    try {
      const files = await readFolderImages(folder)
      if (files.length > 0) return { folder, files }
    } catch (error) {
      failure = error
    }
  }
  throw failure ?? new Error('没有找到可上传的授权书图片')
}

async function newestFirst(folders: readonly string[]): Promise<readonly string[]> {
  const dated = await Promise.all(
    folders.map(async folder => ({ folder, changed: (await statIfReadable(folder))?.mtimeMs ?? 0 })),
  )
  return dated.sort((one, other) => other.changed - one.changed).map(({ folder }) => folder)
}

/** Lists the folders of all letters on the desktop. Fails only when it finds none and a desktop can't be read. */
async function listReportFolders(): Promise<readonly string[]> {
  const lists = await Promise.allSettled(desktopRoots().map(lettersOn))
  const folders = lists.flatMap(list => (list.status === 'fulfilled' ? list.value : []))
  if (folders.length === 0 && lists.some(({ status }) => status === 'rejected')) {
    throw new Error('现在无法读取桌面，请检查磁盘是否已连接、文件夹权限是否正常，然后重试')
  }
  return [...new Set(folders)]
}

async function lettersOn(desktop: string): Promise<readonly string[]> {
  const entries = await entriesIn(desktop)
  const letters = entries.filter(entry => entry.isDirectory() && entry.name.startsWith(letterPrefix))
  return letters.map(({ name }) => path.join(desktop, name))
}

/**
 * Lists the images in a letter's folder in numeric order (2 before 10), without those that the page would refuse. Fails
 * when an image can't be read, since the letter would be filed without it.
 */
export async function readFolderImages(folder: string): Promise<readonly ReportImageFile[]> {
  const letter = path.resolve(folder)
  if (!desktopRoots().some(root => isInside(root, letter))) throw new Error('只允许读取桌面上的授权书文件夹')
  if (!path.basename(letter).startsWith(letterPrefix)) throw new Error('不是启动器下载的授权书文件夹')
  const entries = await entriesIn(letter)
  const names = entries.flatMap(entry => (entry.isFile() ? [entry.name] : [])).sort(numericOrder.compare)
  const files = names.map(name => validateImageFile(path.join(letter, name)).catch(nullUnlessSystemError))
  return (await Promise.all(files)).filter(file => file !== null)
}

function nullUnlessSystemError(error: NodeJS.ErrnoException): null {
  if (error.code) throw error
  return null
}

const numericOrder = new Intl.Collator('zh-CN', { numeric: true, sensitivity: 'base' })

const MAX_IMAGE_BYTES = 5 * 1024 * 1024

/** Throws when the filing page would refuse the file. */
export async function validateImageFile(file: string): Promise<ReportImageFile> {
  const image = path.resolve(file)
  const name = path.basename(image)
  if (!isPhoto(name)) throw new Error(`只支持 .png / .jpg 图片：${name}`)
  const entry = await stat(image)
  if (!entry.isFile()) throw new Error(`不是有效文件：${name}`)
  if (entry.size === 0) throw new Error(`文件为空：${name}`)
  if (entry.size > MAX_IMAGE_BYTES) throw new Error(`${name} 超过 5MB，抖音页面不接受`)
  return { path: image, name, size: entry.size, mtimeMs: entry.mtimeMs }
}

/** Folders that may contain letters. Earlier launchers ignored a desktop that Windows had moved. */
function desktopRoots(): readonly string[] {
  return [...new Set([desktopFolder(), path.join(os.homedir(), 'Desktop')])]
}
