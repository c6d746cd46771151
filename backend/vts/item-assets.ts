import { open, readdir, stat } from 'node:fs/promises'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { insideFolder } from '../../platform/files.ts'
import { isPhoto, isSound, isVideo } from '../../shared/media-files.ts'
import { isRecord, textOf } from '../../shared/records.ts'
import { readJsonFile } from '../json-file.ts'

export type ItemClass = 'live2d' | 'anime' | 'png' | 'video'

/** What the card of an item shows beside VTube Studio's own data. */
export interface ItemAsset {
  readonly filePath: string
  readonly hasSound: boolean
  /** There can be a thousand of them, so the page loads each picture when its card comes into view. */
  readonly thumbnailFileUrl?: string
}

/** VTube Studio calls videos "Unknown", so they go by their ending. */
export function itemKind(fileName: string, type: string): { readonly type: string; readonly itemClass: ItemClass } {
  if (isVideo(fileName)) return { type: path.extname(fileName).slice(1).toUpperCase(), itemClass: 'video' }
  if (type === 'Live2D') return { type, itemClass: 'live2d' }
  return { type, itemClass: type === 'GIF' || type === 'AnimationFolder' ? 'anime' : 'png' }
}

/** What was known when somebody last looked at the file. */
export function knownItemAsset(itemsFolder: string, fileName: string): ItemAsset | undefined {
  return assets.get(insideFolder(itemsFolder, fileName) ?? '')?.asset
}

/** Reads the file or folder only when it has changed since the last time. */
export async function itemAsset(itemsFolder: string, fileName: string, itemClass: ItemClass): Promise<ItemAsset> {
  const filePath = insideFolder(itemsFolder, fileName)
  const entry = filePath ? await stat(filePath).catch(() => null) : null
  if (!filePath || !entry) return { filePath: '', hasSound: false }
  const version = `${entry.mtimeMs} ${entry.size}`
  const known = assets.get(filePath)
  if (known?.version === version) return known.asset
  const files = entry.isDirectory() ? await readdir(filePath).catch(() => []) : []
  const picture = entry.isDirectory() ? await folderPicture(filePath, files) : itemClass === 'video' ? null : filePath
  const asset = {
    filePath,
    hasSound: itemClass === 'video' ? await hasAudioTrack(filePath) : files.some(isSound),
    ...(picture ? { thumbnailFileUrl: pathToFileURL(picture).href } : {}),
  }
  assets.set(filePath, { version, asset })
  return asset
}
const assets = new Map<string, { readonly version: string; readonly asset: ItemAsset }>()

/** The pictures of an animation folder in the order in which VTube Studio plays them. */
export function framesOf(files: readonly string[]): string[] {
  return files.filter(file => /\.png$/i.test(file)).sort()
}

/** A Live2D item has an icon, most of the time; an animation its first frame. */
async function folderPicture(folder: string, files: readonly string[]): Promise<string | null> {
  const configuration = files.find(file => file.endsWith('.vtube.json'))
  const icon = configuration ? await iconOf(path.join(folder, configuration)) : ''
  const named = files.find(file => /icon/i.test(file) && isPhoto(file))
  const picture = [icon, named, framesOf(files)[0]].find(file => file && files.includes(file))
  return insideFolder(folder, picture)
}

async function iconOf(configuration: string): Promise<string> {
  const content = await readJsonFile(configuration)
  const references = isRecord(content) ? content.FileReferences : null
  return isRecord(references) ? textOf(references.Icon) : ''
}

/** MP4 files name the handler of their sound track, WebM files its codec, near the beginning or the end. */
async function hasAudioTrack(video: string): Promise<boolean> {
  const file = await open(video).catch(() => null)
  if (!file) return false
  try {
    const { size } = await file.stat()
    const part = Buffer.alloc(256 * 1024)
    for (const position of [0, Math.max(0, size - part.length)]) {
      const { bytesRead } = await file.read(part, 0, part.length, position)
      const read = part.subarray(0, bytesRead)
      if (['soun', 'A_OPUS', 'A_VORBIS'].some(mark => read.includes(mark))) return true
    }
    return false
  } finally {
    await file.close()
  }
}
