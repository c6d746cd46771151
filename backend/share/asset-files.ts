import path from 'node:path'
import { entriesBelow, firstBytesOf } from '../../platform/file-lookup.ts'
import { isPlainFileName } from '../../platform/files.ts'
import { readEach, requireAll } from '../../platform/read-each.ts'
import { isGif, isPhoto } from '../../shared/media-files.ts'
import { isShownFile } from '../assets/file-kinds.ts'
import type { AssetToShare } from './asset-source.ts'

/**
 * Returns the asset's files relative to its folder, or one empty path if the asset is a single file. Leaves out what
 * VTube Studio doesn't show, such as notes that the user keeps beside an item's images.
 */
export async function filesOf({ path: source, isFolder }: AssetToShare): Promise<readonly string[]> {
  if (!isFolder) return ['']
  const files = await filesBelow(source)
  const isLive2D = files.some(file => /\.(model3|vtube)\.json$/.test(file))
  return files.filter(file => (isLive2D ? isShownFile(file) && !listsPinnedItems(file) : isFrame(file)))
}

/**
 * True for VTube Studio's list of the items that are pinned to a model. It stays here: the items themselves aren't
 * shared with the model, so another user's items of the same names would appear on it.
 */
function listsPinnedItems(file: string): boolean {
  return /(^|\/)items_pinned_to_model[^/]*$/i.test(file)
}

/** True for an image of an animation. VTube Studio doesn't look into subfolders for them. */
function isFrame(file: string): boolean {
  return !file.includes('/') && (isPhoto(file) || isGif(file))
}

/** Returns all files below a folder. Leaves out links, which can lead anywhere, and names that Windows can't unpack. */
export async function filesBelow(folder: string): Promise<readonly string[]> {
  const entries = (await entriesBelow(folder)).filter(entry => entry.isFile())
  const files = entries.map(entry => path.join(entry.parentPath, entry.name))
  const relative = files.map(file => path.relative(folder, file).split(path.sep))
  return relative.filter(parts => parts.every(isPlainFileName)).map(parts => parts.join('/'))
}

/** Throws if one of an asset's files can't be read. Once an archive is begun, all other assets would be lost as well. */
export async function requireReadable(folder: string, files: readonly string[]): Promise<void> {
  requireAll(await readEach(files, file => firstBytesOf(path.join(folder, file), 1)))
}
