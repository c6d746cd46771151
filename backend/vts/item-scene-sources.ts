import type { Stats } from 'node:fs'
import { readlink, stat } from 'node:fs/promises'
import path from 'node:path'
import { isInside } from '../../platform/files.ts'

/**
 * The file or folder that a layer shows, or null when there is none. Scenes come from others, too, so links are followed:
 * what really lies outside of the Items folder is refused. The launcher's own links lead to protected assets.
 */
export async function entryInItems(itemsFolder: string, file: string): Promise<Stats | null> {
  // Links that lead in a circle end here
  const entry = await stat(path.join(itemsFolder, file)).catch(() => null)
  if (entry) await refuseWayOut(itemsFolder, file)
  return entry
}

/** One link may lead to the next. */
async function refuseWayOut(itemsFolder: string, file: string): Promise<void> {
  let place = itemsFolder
  for (const part of file.split(/[\\/]/).filter(Boolean)) {
    place = path.join(place, part)
    const link = await readlink(place).catch(() => null)
    if (link === null) continue
    const target = path.resolve(path.dirname(place), link)
    if (isProtectedAsset(target)) continue
    if (!isInside(itemsFolder, target)) throw outsideItems()
    await refuseWayOut(itemsFolder, path.relative(itemsFolder, target))
  }
}

function isProtectedAsset(target: string): boolean {
  return path.dirname(target).split(path.sep).includes('protected_assets')
}

/** The panel knows this text. */
export function outsideItems(): Error {
  return new Error('Item Scene source escapes the VTS Items root')
}
