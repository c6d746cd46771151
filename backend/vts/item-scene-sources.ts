import type { Stats } from 'node:fs'
import path from 'node:path'
import { linkTarget, statOnConnectedDisk } from '../../platform/file-lookup.ts'
import { isInside } from '../../platform/files.ts'

/**
 * Returns the file or folder that a layer shows, or null when it is missing. Follows all links, since scenes can come
 * from strangers: throws when one leads out of the Items folder, except the launcher's own links to protected assets.
 */
export async function entryInItems(itemsFolder: string, file: string): Promise<Stats | null> {
  // Throws for links that lead in a circle
  const entry = await statOnConnectedDisk(path.join(itemsFolder, file))
  if (entry) await requireLinksInside(itemsFolder, file)
  return entry
}

/** Throws when a link in the path leads out of the Items folder, directly or through other links. */
async function requireLinksInside(itemsFolder: string, file: string): Promise<void> {
  let current = itemsFolder
  for (const part of file.split(/[\\/]/).filter(Boolean)) {
    current = path.join(current, part)
    const link = await linkTarget(current)
    if (link === null) continue
    const target = path.resolve(path.dirname(current), link)
    if (isProtectedAsset(target)) continue
    if (!isInside(itemsFolder, target)) throw outsideItems()
    await requireLinksInside(itemsFolder, path.relative(itemsFolder, target))
  }
}

function isProtectedAsset(target: string): boolean {
  return path.dirname(target).split(path.sep).includes('protected_assets')
}

/** The panel recognises this text. */
export function outsideItems(): Error {
  return new Error('Item Scene source escapes the VTS Items root')
}
