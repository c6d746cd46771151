import type { UnknownRecord } from '../../../../../shared/records.ts'

/** One asset as it stands in VTube Studio or the control panel now, with all that the backend has told of it. */
export interface InstalledAssetRecord extends UnknownRecord {
  readonly assetId: string
  readonly requestedAssetId: string
  readonly domain: string
  readonly installedResourceId: string
  readonly runtimeName: string
  readonly installedRuntimeName: string
  readonly success: boolean
}

export interface InstallOptions {
  /** Only these; all when left out. */
  readonly domains?: readonly string[]
  /** Without these assets the caller cannot go on. */
  readonly requiredManagedAssetIds?: readonly string[]
  /** False leaves cameras and settings of the control panel alone. */
  readonly applyResourceConfigs?: boolean
  /** False when the control panel's lists need not be read anew. */
  readonly refreshResources?: boolean
}

export interface DependencyInstallResult {
  /** How many settings were collected, and how many files went to the backend. */
  readonly configCount: number
  readonly fileCount: number
  readonly protectedCount: number
  /** Of the files, those that VTube Studio did not have before. */
  readonly newCount: number
  /** Plain files that did not come. The show can go on without them. */
  readonly failures: readonly AssetFailure[]
  readonly protectedFailures: readonly AssetFailure[]
  readonly blockingFailures: readonly AssetFailure[]
  readonly installedAssets: InstalledAssets
  /** What has changed in the control panel. */
  readonly refreshDomains: readonly string[]
}

/** Each record stands under every key of its asset. */
export type InstalledAssets = ReadonlyMap<string, InstalledAssetRecord>

export interface AssetFailure extends UnknownRecord {
  readonly assetId: string
  readonly error?: string
  /** The package lacks this file: to try again does not help. */
  readonly missingFile?: string
}
