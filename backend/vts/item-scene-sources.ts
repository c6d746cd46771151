import type { Stats } from 'node:fs'
import { readlink, stat } from 'node:fs/promises'
import path from 'node:path'
import { isInside } from '../../platform/files.ts'

/**
 * The file or folder that a layer shows, or null when there is none. Scenes come from others, too, so links are followed:
 * what really lies outside of the Items folder is refused. The launcher's own links lead to protected assets.
 */
export async function entryInItems(itemsFolder: string, file: string): Promise<Stats | null> {
  let place = itemsFolder
  for (const part of file.split('/')) {
    place = path.join(place, part)
    const link = await readlink(place).catch(() => null)
    const target = link === null ? place : path.resolve(path.dirname(place), link)
    if (!isInside(itemsFolder, target) && !isProtectedAsset(target)) throw outsideItems()
  }
  return stat(place).catch(() => null)
}

function isProtectedAsset(target: string): boolean {
  return path.dirname(target).split(path.sep).includes('protected_assets')
}

/** The panel knows this text. */
export function outsideItems(): Error {
  return new Error('Item Scene source escapes the VTS Items root')
}
