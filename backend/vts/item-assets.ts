import { open } from 'node:fs/promises'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { namesIn, statIfReadable } from '../../platform/file-lookup.ts'
import { insideFolder } from '../../platform/files.ts'
import { isPhoto, isSound, isVideo } from '../../shared/media-files.ts'
import { isRecord, textOf } from '../../shared/records.ts'
import { readJsonIfThere } from '../json-file.ts'

export type ItemClass = 'live2d' | 'anime' | 'png' | 'video'

/** What an item's card shows in addition to VTube Studio's own data. */
export interface ItemAsset {
  readonly filePath: string
  readonly hasSound: boolean
  /**
   * An address, not the image itself: there can be a thousand items, and the page loads each image when its card comes
   * into view.
   */
  readonly thumbnailFileUrl?: string
}

/**
 * Returns an item's type and class. Videos are recognised by their extension, since VTube Studio calls them "Unknown".
 */
export function itemKind(fileName: string, type: string): { readonly type: string; readonly itemClass: ItemClass } {
  if (isVideo(fileName)) return { type: path.extname(fileName).slice(1).toUpperCase(), itemClass: 'video' }
  if (type === 'Live2D') return { type, itemClass: 'live2d' }
  return { type, itemClass: type === 'GIF' || type === 'AnimationFolder' ? 'anime' : 'png' }
}

/** Returns what `itemAsset` found at its last call for this file, without reading anything. */
export function knownItemAsset(itemsFolder: string, fileName: string): ItemAsset | undefined {
  return assets.get(insideFolder(itemsFolder, fileName) ?? '')?.asset
}

/**
 * Reads the file or folder of an item, but only when it has changed. What couldn't be read is read again at the next
 * call.
 */
export async function itemAsset(itemsFolder: string, fileName: string, itemClass: ItemClass): Promise<ItemAsset> {
  const filePath = insideFolder(itemsFolder, fileName)
  const entry = filePath ? await statIfReadable(filePath) : null
  if (!filePath || !entry) return { filePath: '', hasSound: false }
  const version = `${entry.mtimeMs} ${entry.size}`
  const known = assets.get(filePath)
  if (known?.version === version) return known.asset
  const asset = await readAsset(filePath, entry.isDirectory(), itemClass).catch(() => null)
  if (asset) assets.set(filePath, { version, asset })
  return asset ?? { filePath, hasSound: false }
}
const assets = new Map<string, { readonly version: string; readonly asset: ItemAsset }>()

async function readAsset(filePath: string, isFolder: boolean, itemClass: ItemClass): Promise<ItemAsset> {
  const files = isFolder ? await namesIn(filePath) : []
  const image = isFolder ? await folderImage(filePath, files) : itemClass === 'video' ? null : filePath
  return {
    filePath,
    hasSound: itemClass === 'video' ? await hasAudioTrack(filePath) : files.some(isSound),
    ...(image ? { thumbnailFileUrl: pathToFileURL(image).href } : {}),
  }
}

/** Returns an animation's images in the order in which VTube Studio plays them. */
export function framesOf(files: readonly string[]): string[] {
  return files.filter(file => /\.png$/i.test(file)).sort()
}

/** Returns the icon of a Live2D item, or the first frame of an animation. Null when there is neither. */
async function folderImage(folder: string, files: readonly string[]): Promise<string | null> {
  const configuration = files.find(file => file.endsWith('.vtube.json'))
  const icon = configuration ? await iconOf(path.join(folder, configuration)) : ''
  const named = files.find(file => /icon/i.test(file) && isPhoto(file))
  const image = [icon, named, framesOf(files)[0]].find(file => file && files.includes(file))
  return insideFolder(folder, image)
}

async function iconOf(configuration: string): Promise<string> {
  const content = await readJsonIfThere(configuration)
  const references = isRecord(content) ? content.FileReferences : null
  return isRecord(references) ? textOf(references.Icon) : ''
}

/**
 * Searches the beginning and the end of a video for the mark of an audio track: MP4 files name its handler there, WebM
 * files its codec.
 */
async function hasAudioTrack(video: string): Promise<boolean> {
  const file = await open(video)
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
