import type {
  Catalogue,
  ClearedPackages,
  ExportedPackage,
  InstalledPackage,
  PackageList,
  PresetDetail,
  PresetList,
  PresetWorkflow,
  PrunedPackages,
  StoragePlace,
  SyncedPackages,
} from '../../backend/commands/live-presets.ts'
import type { OlderPackage } from '../../backend/packages/install.ts'
import type { Answer } from '../../shared/results.ts'
import { bareCommand, commandWith } from './command-request.ts'
import { handledWith } from './panel/request.ts'

export type { CatalogEntry } from '../../backend/packages/catalog.ts'
export type {
  AssetRegistryEntry,
  CheckedPackage,
  LivePresetSummary,
  PackageSummary,
  PresetDependency,
} from '../../backend/packages/presets.ts'
export type { StoredPackage } from '../../backend/packages/store.ts'
export type { Catalogue, PresetList, PresetWorkflow, StoragePlace }

/**
 * Requests for live-preset packages and for the catalog that offers them. A failure with `cancelled` means that the
 * user closed the dialog. The handlers may throw: `apiService` turns the error into an answer.
 */
export const livePresetRequests = {
  /** Asks the user for the file when no path is given. */
  officialPackageImport: handledWith<PackageImport, InstalledPackage & Partial<OlderPackage>>(),
  officialPackageExport: handledWith<PackageExportRequest, ExportedPackage>(),
  officialPackageList: bareCommand<Answer<PackageList>>('official-package-list', { packages: [] }),
  officialPackageClear: bareCommand<Answer<ClearedPackages>>('official-package-clear'),
  officialStorageInfo: bareCommand<Answer<StoragePlace>>('official-storage-info'),
  officialStorageChoose: handledWith<{ readonly title?: string }, StoragePlace>(),
  officialRemoteCatalog: commandWith<CatalogueRequest, Answer<Catalogue>>('official-remote-catalog', undefined, {
    fallback: { packages: [] },
  }),
  officialRemoteSync: handledWith<RemoteSync, SyncedPackages>({ downloaded: [], skipped: [], failed: [] }),
  officialRemotePrune: commandWith<
    { readonly packages: readonly object[]; readonly edition?: string },
    Answer<PrunedPackages>
  >('official-remote-prune', undefined, { fallback: { pruned: [] } }),
  officialRemotePackageDownload: handledWith<PackageDownload, InstalledPackage & Partial<SpaceNeeded>>(),
  officialLivePresetList: bareCommand<Answer<PresetList>>('official-live-preset-list', {
    livePresets: [],
    packages: [],
  }),
  officialLivePresetDetail: commandWith<{ readonly livePresetId: string }, Answer<PresetDetail>>(
    'official-live-preset-detail',
  ),
  officialLivePresetWorkflow: commandWith<
    { readonly livePresetId: string; readonly packageId?: string; readonly edition?: string },
    Answer<PresetWorkflow>
  >('official-live-preset-workflow'),
  /** Lists the releases of a code host. The page itself can't send requests to other sites. */
  officialReleaseList: handledWith<{ readonly address: string }, ReleaseList>(),
}

export interface PackageImport {
  readonly packagePath?: string
  readonly title?: string
  /** Fails with the code `LIVE_PRESET_OLDER` if a newer version is installed. */
  readonly keepsNewer?: boolean
}

export interface PackageExportRequest {
  readonly title?: string
  readonly defaultName?: string
  readonly manifest: object
  readonly workflow?: object
  readonly workflows: readonly object[]
  readonly assets: readonly object[]
}

export interface CatalogueRequest {
  /** In seconds. */
  readonly timeout: number
  readonly catalogUrl?: string
  readonly packageAssetUrls?: readonly string[]
  readonly fallbackUrls: readonly string[]
  readonly includeDefaultCatalogFallback?: boolean
}

export interface RemoteSync {
  readonly catalogUrl?: string
  readonly url?: string
  readonly edition?: string
}

export interface PackageDownload {
  /** The package's entry in the catalog. */
  readonly package: object
  /** In seconds. */
  readonly timeout?: number
  readonly edition?: string
}

/** Members of a failure with the code `LIVE_PRESET_DISK_SPACE_LOW`. */
export interface SpaceNeeded {
  readonly requiredBytes: number
  readonly availableBytes: number
  readonly storageRoot: string
}

export interface ReleaseList {
  /** The code host's own answer, with the newest release first. */
  readonly releases: unknown
}
