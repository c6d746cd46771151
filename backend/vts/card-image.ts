import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { statIfReadable } from '../../platform/file-lookup.ts'
import { isTooLargeToShow } from '../../platform/image-size.ts'

/** The image on an asset's card: the content of a small file, or the address of a larger one. */
export interface CardImage {
  readonly thumbnailBase64?: string
  readonly thumbnailFileUrl?: string
}

/**
 * Returns the card image of an asset; empty when the file can't be shown. Only images up to 16 KB are included, since
 * lists of hundreds of assets are read every few seconds. The page loads larger ones when their card comes into view.
 */
export async function cardImageOf(file: string): Promise<CardImage> {
  const entry = await statIfReadable(file)
  if (!entry?.isFile()) return {}
  const version = `${entry.mtimeMs} ${entry.size}`
  const known = imageCache.get(file)
  if (known?.version === version) return known.image
  const image = await readCardImage(file, entry.size).catch(() => null)
  if (image) imageCache.set(file, { version, image })
  return image ?? {}
}
const imageCache = new Map<string, { readonly version: string; readonly image: CardImage }>()

async function readCardImage(file: string, size: number): Promise<CardImage> {
  if (await isTooLargeToShow(file)) return {}
  const isSmall = size <= 16 * 1024 && mediaType(file) !== null
  return isSmall ? { thumbnailBase64: await dataUrl(file) } : { thumbnailFileUrl: pathToFileURL(file).href }
}

export async function dataUrl(file: string): Promise<string> {
  return `data:${mediaType(file) ?? 'application/octet-stream'};base64,${await readFile(file, 'base64')}`
}

/** True for assets that come with VTube Studio. Their file names give the artist, as in `Ribbon (@name).png`. */
export function isBuiltinAsset(fileName: string): boolean {
  return /\(@[^()]+\)(\.\w+)?$/.test(fileName)
}

function mediaType(file: string): string | null {
  const types: Readonly<Record<string, string>> = {
    '.png': 'image/png',
    '.jpg': 'image/jpeg',
    '.jpeg': 'image/jpeg',
    '.gif': 'image/gif',
  }
  return types[path.extname(file).toLowerCase()] ?? null
}
