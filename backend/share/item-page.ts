import { mkdir } from 'node:fs/promises'
import path from 'node:path'
import { lstatIfThere, statIfThere } from '../../platform/file-lookup.ts'
import { isInside, isSamePath } from '../../platform/files.ts'
import { isWebItemFile } from '../assets/file-kinds.ts'
import { type PlacedAsset, type PlacingRules, placeAsset } from '../assets/placing.ts'
import type { StagedAsset } from '../assets/staging.ts'
import { sealedFileOf } from '../protected/assets.ts'
import type { Installation } from '../vts/installation.ts'
import { compositionParts } from '../vts/item-scene-library.ts'
import { filesBelow } from './asset-files.ts'
import type { AssetToShare } from './asset-source.ts'

/**
 * Folder for the web pages of items. It must hold only folders, since VTube Studio takes images beside a page for an
 * animation.
 */
export const pagesFolder = 'TVR_SCENE_WEB'

/** Returns true if an item is a web page, which needs the files in its folder. */
export function isItemPage({ path: file, isFolder }: AssetToShare, { items }: Installation): boolean {
  return !isFolder && isHtml(file) && isInside(items, file)
}

export interface PageFiles {
  readonly folder: string
  /** Paths relative to `folder`, like those in `harmful` and `hidden`. */
  readonly files: readonly string[]
  /** Files that Windows would run. */
  readonly harmful: readonly string[]
  /** Links, and decrypted copies of encrypted items. Neither may be shared. */
  readonly hidden: readonly string[]
}

export async function filesOfPage(page: string, { items }: Installation): Promise<PageFiles> {
  const folder = folderOfPage(page, items)
  const isAmongItems = isSamePath(folder, items)
  const parts = isAmongItems && !isHtml(page) ? [path.basename(page)] : await compositionParts(page, items)
  const all = parts.includes('') ? await filesBelow(folder) : parts
  const hidden = isAmongItems ? await hiddenFilesIn(all, items) : []
  const own = all.filter(file => !hidden.includes(file))
  const { files = [], harmful = [] } = Object.groupBy(own, file => (isWebItemFile(file) ? 'files' : 'harmful'))
  return { folder, files, harmful, hidden }
}

/** Returns the folder with the page's files. A page from a bundle or package can be in a subfolder of it. */
function folderOfPage(page: string, items: string): string {
  const [first = '', own = '', ...inner] = path.relative(items, page).split(path.sep)
  const hasOwn = first === pagesFolder && inner.length > 0 && isHtml(page)
  return hasOwn ? path.join(items, first, own) : path.dirname(page)
}

function isHtml(file: string): boolean {
  return /\.html?$/i.test(file)
}

async function hiddenFilesIn(names: readonly string[], items: string): Promise<readonly string[]> {
  const areHidden = await Promise.all(
    names.map(async name => {
      const sealed = sealedFileOf('items', name)
      const isSealed = sealed !== null && (await statIfThere(sealed)) !== null
      return isSealed || (await lstatIfThere(path.join(items, name)))?.isFile() !== true
    }),
  )
  return names.filter((_, index) => areHidden[index])
}

/** Installs a web page. The returned name is the page's path relative to VTube Studio's Items folder. */
export async function installPage(
  staged: StagedAsset,
  entry: string,
  rules: PlacingRules,
  { items }: Installation,
): Promise<PlacedAsset> {
  const folder = path.join(items, pagesFolder)
  await mkdir(folder, { recursive: true })
  const placed = await placeAsset(staged.path, { folder, stem: staged.name, extension: '' }, rules)
  return { ...placed, name: [pagesFolder, placed.name, entry].join('/') }
}
