import { mkdir } from 'node:fs/promises'
import path from 'node:path'
import { isInside } from '../../platform/files.ts'
import { type Placed, type PlacingRules, place } from '../assets/placing.ts'
import type { StagedAsset } from '../assets/staging.ts'
import type { Installation } from '../vts/installation.ts'
import { compositionParts } from '../vts/item-scene-library.ts'
import type { AssetSource } from './asset-source.ts'
import { filesBelow } from './pack-asset.ts'

/** Holds nothing but folders: VTube Studio would take pictures beside a page for an animation. */
export const pagesFolder = 'TVR_SCENE_WEB'

/** VTube Studio can show a page as an item. It opens among the files that it needs. */
export function isItemPage({ path: file, isFolder }: AssetSource, { items }: Installation): boolean {
  return !isFolder && /\.html?$/i.test(file) && isInside(items, file)
}

/** From the folder of the page, with what no launcher would unpack. */
export async function filesOfPage(page: string, { items }: Installation): Promise<readonly string[]> {
  const parts = await compositionParts(page, items)
  return parts.includes('') ? filesBelow(path.dirname(page)) : parts
}

/** Its name is the way to it from the folder of items. */
export async function installPage(
  staged: StagedAsset,
  entry: string,
  rules: PlacingRules,
  { items }: Installation,
): Promise<Placed> {
  const folder = path.join(items, pagesFolder)
  await mkdir(folder, { recursive: true })
  const placed = await place(staged.path, { folder, stem: staged.name, ending: '' }, rules)
  return { ...placed, name: [pagesFolder, placed.name, entry].join('/') }
}
