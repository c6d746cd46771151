import * as v from 'valibot'
import { flag, listOf, text } from '../../shared/outside-records.ts'
import { ActionFailure } from '../vts/errors.ts'

/**
 * A share bundle: `manifest.json` as the page has made it, the files of its assets below `assets`, and `assets.json`,
 * which tells whose files they are.
 */

export const manifestFile = 'manifest.json'
export const assetsFile = 'assets.json'

const bundledAsset = v.object({
  domain: v.picklist(['models', 'items', 'itemScenes', 'backgrounds', 'effects', 'audio']),
  /** As the page has named it; workflows find their files again by it. */
  id: text,
  name: text,
  /** Of the file or folder that it was. */
  fileName: v.string(),
  isFolder: flag,
  /** Of an item that is a page: the file in its folder that VTube Studio opens. */
  entry: text,
  /** Encrypted, and stays so on the other computer. */
  isSealed: flag,
  files: listOf(v.object({ path: v.string(), sha256: v.string() })),
})
export type BundledAsset = Readonly<v.InferOutput<typeof bundledAsset>>

/** An asset with the file or folder of the archive that holds everything of its own. */
export interface PlacedAsset {
  readonly asset: BundledAsset
  readonly root: string
}

export const bundledAssets = v.object({ schema: v.literal('cp_bundle_assets'), assets: listOf(bundledAsset) })

/** What the page's own manifest tells about the bundle. */
export const bundleManifest = v.looseObject({ schema: v.literal('cp_bundle'), type: v.string(), tabId: text })
export type BundleManifest = v.InferOutput<typeof bundleManifest>

export function damagedBundle(): ActionFailure {
  return new ActionFailure({
    zh: '分享包已损坏，未导入任何内容',
    en: 'The share package is damaged; nothing was imported',
    ja: '共有パッケージが破損しています。何もインポートされていません',
  })
}

export function boundlessBundle(): ActionFailure {
  return new ActionFailure({
    zh: '分享包的内容多得不合常理，未导入任何内容',
    en: 'The share package holds more than anybody could use; nothing was imported',
    ja: '共有パッケージの内容が異常に多いため、何もインポートされていません',
  })
}
