import * as v from 'valibot'
import { flag, listOf, text } from '../../shared/outside-records.ts'
import { ActionFailure } from '../failures.ts'

/**
 * A bundle is a ZIP archive with `manifest.json` from the page, the files of the assets below `assets`, and
 * `assets.json`, which says which files belong to which asset.
 */

export const manifestFile = 'manifest.json'
export const assetsFile = 'assets.json'

const bundledAsset = v.object({
  domain: v.picklist(['models', 'items', 'itemScenes', 'backgrounds', 'effects', 'audio']),
  /** The id that workflows use for the asset. */
  id: text,
  name: text,
  /** Original name of the file or folder. */
  fileName: v.string(),
  isFolder: flag,
  /** The page in the item's folder that VTube Studio opens. Empty if the asset isn't a web item. */
  entry: text,
  /** True if the asset is encrypted. It is installed without decrypting it. */
  isSealed: flag,
  files: listOf(v.object({ path: v.string(), sha256: v.string() })),
})
export type BundledAsset = Readonly<v.InferOutput<typeof bundledAsset>>

/** An asset with its file or folder in the archive. */
export interface ArchivedAsset {
  readonly asset: BundledAsset
  readonly root: string
}

export const bundledAssets = v.object({ schema: v.literal('cp_bundle_assets'), assets: listOf(bundledAsset) })

/** The members of the page's manifest that the backend reads. */
export const bundleManifest = v.looseObject({ schema: v.literal('cp_bundle'), type: v.string(), tabId: text })
export type BundleManifest = v.InferOutput<typeof bundleManifest>

export function damagedBundle(): ActionFailure {
  return new ActionFailure({
    zh: '分享包已损坏，未导入任何内容',
    en: 'The share package is damaged; nothing was imported',
    ja: '共有パッケージが破損しています。何もインポートされていません',
  })
}

export function oversizedBundle(): ActionFailure {
  return new ActionFailure({
    zh: '分享包的内容多得不合常理，未导入任何内容',
    en: 'The share package holds more than anybody could use; nothing was imported',
    ja: '共有パッケージの内容が異常に多いため、何もインポートされていません',
  })
}
