import path from 'node:path'
import { entriesBelow, firstBytesOf } from '../../platform/file-lookup.ts'
import { isPlainFileName } from '../../platform/files.ts'
import { readEach, requireAll } from '../../platform/read-each.ts'
import { isGif, isPhoto } from '../../shared/media-files.ts'
import { recordOf, recordsIn, textOf } from '../../shared/records.ts'
import { isModelOrItemFile, isShownFile } from '../assets/file-kinds.ts'
import { readJsonFile } from '../json-file.ts'
import type { AssetToShare } from './asset-source.ts'

/**
 * Returns the asset's files relative to its folder, or one empty path if the asset is a single file. Leaves out what
 * VTube Studio doesn't show, such as notes that the user keeps beside an item's images. Only models keep their licence,
 * which must stay with them.
 */
export async function filesOf({ path: source, isFolder }: AssetToShare): Promise<readonly string[]> {
  if (!isFolder) return ['']
  const files = await filesBelow(source)
  const has = (extension: string) => files.some(file => file.endsWith(extension))
  if (has('.vtube.json')) {
    return files.filter(file => isModelOrItemFile(file) && !listsPinnedItems(file) && !isPrivateDocument(file))
  }
  return files.filter(has('.model3.json') ? isShownFile : isFrame)
}

/**
 * True for VTube Studio's list of the items that are pinned to a model. It stays here: the items themselves aren't
 * shared with the model, so another user's items of the same names would appear on it.
 */
function listsPinnedItems(file: string): boolean {
  return /(^|\/)items_pinned_to_model[^/]*$/i.test(file)
}

/** True for documents that aren't called like a licence, since an invoice can lie beside a model as well. */
function isPrivateDocument(file: string): boolean {
  const isLicence = /licen[cs]e|terms|eula|read.?me|規約|許諾|ライセンス|お読み|许可|条款|须知/i.test(
    path.basename(file),
  )
  return /\.(md|pdf|rtf)$/i.test(file) && !isLicence
}

/** An item that stays here when its model is shared. */
export interface PinnedItem {
  readonly name: string
  readonly model: string
}

/** Returns the items that the user has pinned to a model. */
export async function pinnedItemsOf(model: string, { path: folder }: AssetToShare): Promise<readonly PinnedItem[]> {
  const { Items } = recordOf(await readJsonFile(path.join(folder, 'items_pinned_to_model.json')))
  return recordsIn(Items).map(({ ItemName, ItemFileName }) => ({
    name: textOf(ItemName) || textOf(ItemFileName),
    model,
  }))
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
