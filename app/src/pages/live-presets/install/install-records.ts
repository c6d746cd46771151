import type { UnknownRecord } from '../../../../../shared/records.ts'

/** An installed asset: the backend's answer, completed with the ids that VTube Studio and the control panel use. */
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
  /** Only install assets of these domains. All if missing or empty. */
  readonly domains?: readonly string[]
  /** Ids of assets that the caller can't do without. Their failures are in `blockingFailures`. */
  readonly requiredManagedAssetIds?: readonly string[]
  /** False if cameras and other settings of the control panel must stay unchanged. */
  readonly applyResourceConfigs?: boolean
  /** False if the control panel's lists must not be reloaded. */
  readonly refreshResources?: boolean
}

export interface DependencyInstallResult {
  /** Number of settings in the preset. `fileCount` is the number of files sent to the backend. */
  readonly configCount: number
  readonly fileCount: number
  readonly protectedCount: number
  /** Number of files that VTube Studio didn't have before. */
  readonly newCount: number
  /** Plain files that were not installed. The preset can play without them. */
  readonly failures: readonly AssetFailure[]
  readonly protectedFailures: readonly AssetFailure[]
  readonly blockingFailures: readonly AssetFailure[]
  readonly installedAssets: InstalledAssets
  /** Domains whose lists in the control panel have changed. */
  readonly refreshDomains: readonly string[]
}

/** Installed assets by each of their ids and names. */
export type InstalledAssets = ReadonlyMap<string, InstalledAssetRecord>

export interface AssetFailure extends UnknownRecord {
  readonly assetId: string
  readonly error?: string
  /** Name of a file that the package lacks. Set only if trying again can't help. */
  readonly missingFile?: string
}
