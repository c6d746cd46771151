import { readFile, stat } from 'node:fs/promises'
import path from 'node:path'
import { pathToFileURL } from 'node:url'

/** The card image of an asset, as the page takes it. */
export interface Picture {
  readonly thumbnailBase64?: string
  readonly thumbnailFileUrl?: string
}

/**
 * Lists of hundreds of assets are read every few seconds, so only small pictures travel inside them; of others the
 * page gets the address and loads them when their card comes into view.
 */
export async function pictureOf(file: string): Promise<Picture> {
  const entry = await stat(file).catch(() => null)
  if (!entry?.isFile()) return {}
  const version = `${entry.mtimeMs} ${entry.size}`
  const known = pictures.get(file)
  if (known?.version === version) return known.picture
  const isSmall = entry.size <= 16 * 1024 && mediaType(file) !== null
  const picture = isSmall
    ? { thumbnailBase64: await dataAddress(file) }
    : { thumbnailFileUrl: pathToFileURL(file).href }
  pictures.set(file, { version, picture })
  return picture
}
const pictures = new Map<string, { readonly version: string; readonly picture: Picture }>()

export async function dataAddress(file: string): Promise<string> {
  return `data:${mediaType(file) ?? 'application/octet-stream'};base64,${await readFile(file, 'base64')}`
}

/** Artists of the assets that come with VTube Studio are named in the file name, as in `Ribbon (@name).png`. */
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
