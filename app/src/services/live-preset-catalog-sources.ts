import * as v from 'valibot'
import { listOf, text } from '../../../shared/outside-records.ts'
import { addresses } from '../config/addresses.ts'
import { DownloadSources } from '../config/download-sources.ts'
import { apiService } from './api-service.ts'

export type CatalogSource =
  | {
      readonly success: true
      readonly manifestUrl: string
      /** Address of the package with the live presets. Empty when the release has none. */
      readonly packageAssetUrl: string
      readonly tagName: string
    }
  | { readonly success: false; readonly reason: string }

/**
 * Finds the release with the catalog of live presets. Users get new files with the next sync, without a new launcher.
 */
export const LivePresetCatalogSources = {
  MANIFEST_ASSET_NAME: DownloadSources.manifestFileName,
  PACKAGE_ASSET_NAME: DownloadSources.packageFileName,

  resolveGlobal: () => resolve(`${addresses.globalReleaseApi}/releases?per_page=30`),
  resolveCN: () => resolve(`${addresses.cnReleaseApi}/releases?per_page=50`),
}

async function resolve(address: string): Promise<CatalogSource> {
  const answer = await apiService.officialReleaseList({ address })
  if (answer.success) {
    return findFirstReleaseWithPresets(answer.releases) ?? { success: false, reason: 'no-release-with-preset-manifest' }
  }
  const reason = answer.error || 'scan-failed'
  console.warn('[LivePresets] The releases cannot be read:', reason)
  return { success: false, reason }
}

const asset = v.object({
  name: v.pipe(v.string(), v.trim()),
  browser_download_url: v.pipe(v.string(), v.minLength(1)),
})
const releaseList = listOf(v.object({ tag_name: text, assets: listOf(asset) }))

/** Returns the first release with a manifest, which is the newest. */
export function findFirstReleaseWithPresets(releases: unknown): CatalogSource | null {
  for (const { tag_name, assets } of v.parse(releaseList, releases)) {
    const manifest = assets.find(({ name }) => name === LivePresetCatalogSources.MANIFEST_ASSET_NAME)
    if (!manifest) continue
    const archive =
      assets.find(({ name }) => name === LivePresetCatalogSources.PACKAGE_ASSET_NAME) ??
      assets.find(({ name }) => /\.zip$/i.test(name))
    return {
      success: true,
      manifestUrl: manifest.browser_download_url,
      packageAssetUrl: archive?.browser_download_url ?? '',
      tagName: tag_name,
    }
  }
  return null
}

Object.assign(globalThis, { LivePresetCatalogSources })
