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
import { handled, handledWith } from './panel/request.ts'

export type { CatalogueEntry } from '../../backend/packages/catalogue.ts'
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
 * The store of live-preset packages, and the catalogue that fills it. A failure with `cancelled` means that the user closed
 * the dialog. Handlers catch nothing: what goes wrong on the way rejects, and `apiService` makes an answer of it.
 */
export const livePresetRequests = {
  /** Asks the user for the file when no path is given. */
  officialPackageImport: handledWith<PackageImport, InstalledPackage & Partial<OlderPackage>>(),
  officialPackageExport: handledWith<PackageExportRequest, ExportedPackage>(),
  officialPackageList: handled<[], PackageList>({ packages: [] }),
  officialPackageClear: handled<[], ClearedPackages>(),
  officialStorageInfo: handled<[], StoragePlace>(),
  officialStorageChoose: handledWith<{ readonly title?: string }, StoragePlace>(),
  officialRemoteCatalog: handledWith<CatalogueRequest, Catalogue>({ packages: [] }),
  officialRemoteSync: handledWith<RemoteSync, SyncedPackages>({ downloaded: [], skipped: [], failed: [] }),
  officialRemotePrune: handledWith<{ readonly packages: readonly object[]; readonly edition?: string }, PrunedPackages>(
    { pruned: [] },
  ),
  officialRemotePackageDownload: handledWith<PackageDownload, InstalledPackage & Partial<SpaceNeeded>>(),
  officialLivePresetList: handled<[], PresetList>({ livePresets: [], packages: [] }),
  officialLivePresetDetail: handledWith<{ readonly livePresetId: string }, PresetDetail>(),
  officialLivePresetWorkflow: handledWith<
    { readonly livePresetId: string; readonly packageId?: string; readonly edition?: string },
    PresetWorkflow
  >(),
  /** The releases of a code host, which no page may ask by itself. */
  officialReleaseList: handledWith<{ readonly address: string }, ReleaseList>(),
}

export interface PackageImport {
  readonly packagePath?: string
  readonly title?: string
  /** Fails with the code `LIVE_PRESET_OLDER` where a newer version is installed. */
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
  /** As the catalogue has it. */
  readonly package: object
  /** In seconds. */
  readonly timeout?: number
  readonly edition?: string
}

/** What a failure with the code `LIVE_PRESET_DISK_SPACE_LOW` tells. */
export interface SpaceNeeded {
  readonly requiredBytes: number
  readonly availableBytes: number
  readonly storageRoot: string
}

export interface ReleaseList {
  /** As the host gives it; the newest release first. */
  readonly releases: unknown
}
