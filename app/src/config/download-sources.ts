import { addresses } from './addresses.ts'

/**
 * Where the maker publishes the official live presets, under names that never change. The backend program holds the
 * same values: change both together.
 */
export const DownloadSources = {
  fileServerPrimaryOrigin: addresses.fileServerPrimary,
  fileServerFallbackOrigin: addresses.fileServerFallback,
  downloadRootDir: '国内启动器资源',
  manifestFileName: 'manifest.json',
  packageFileName: `creator_${addresses.sellerNumber}_official_live_presets.zip`,
  /** Addresses of the manifest, beginning with the primary server. */
  livePresetManifestUrls(): readonly string[] {
    const path = `${encodeURIComponent(DownloadSources.downloadRootDir)}/${DownloadSources.manifestFileName}`
    return [DownloadSources.fileServerPrimaryOrigin, DownloadSources.fileServerFallbackOrigin].map(
      origin => `${origin}/${path}`,
    )
  },
} as const

Object.assign(globalThis, { DownloadSources })
