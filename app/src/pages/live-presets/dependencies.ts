import { firstFilledText, isRecord, recordOf, type UnknownRecord } from '../../../../shared/records.ts'
import type { LivePresetSummary, PresetDependency } from '../../../bridge/live-presets.ts'
import { features } from '../../config/features.ts'

/** An asset that a preset needs. An installation writes into `listed` what has become of it. */
export interface Dependency {
  /** As the preset lists it. */
  readonly listed: PresetDependency & InstallMarks
  /** With what the registry knows of it. */
  readonly asset: PresetDependency & InstallMarks
}

export interface InstallMarks {
  installStatus?: string
  installedResourceId?: string
  installedRuntimeName?: string
  /** The page of a web composition. */
  resolvedEntryPath?: string
}

export function dependenciesOf({
  dependencyAssets,
}: Pick<LivePresetSummary, 'dependencyAssets'>): readonly Dependency[] {
  return (dependencyAssets ?? []).map(dependencyOf)
}

export function dependencyOf(listed: PresetDependency): Dependency {
  const entry = listed.assetRegistry
  const asset = isRecord(entry) ? { ...listed, ...entry, assetRegistry: entry } : listed
  return { listed, asset: features.isGlobal() ? asPlainOfficialDependency(asset) : asset }
}

/** The global edition has every official asset as a plain file. */
function asPlainOfficialDependency<Asset extends UnknownRecord>(asset: Asset): Asset {
  return {
    ...asset,
    payload: isRecord(asset.payload) ? { ...asset.payload, encrypted: false } : asset.payload,
    runtimeProtection: 'plain',
    protection: { ...recordOf(asset.protection), mode: 'plain', runtime: 'direct', decryptPolicy: 'none' },
  }
}

/** Names that the payload's file had at its author's. */
export function originalNames({ asset, listed }: Dependency): readonly unknown[] {
  const payloads = [recordOf(asset.payload), recordOf(listed.payload)]
  return [
    ...payloads.map(({ originalName }) => originalName),
    ...payloads.map(({ encryption }) => recordOf(encryption).originalName),
  ]
}

/** What people know the file of an asset by. */
export function fileTitleOf(dependency: Dependency): string {
  const { title, assetId } = dependency.listed
  return firstFilledText(...originalNames(dependency), title, assetId)
}

/** The file in the store of packages; empty for what is a setting only, and when the package lacks it. */
export function payloadFileOf({ asset, listed }: Dependency): string {
  return asset.resolvedPayloadPath || listed.resolvedPreview?.payload || ''
}

export function hasDependencyDomain({ dependencyAssets }: LivePresetSummary, domain: string): boolean {
  return Array.isArray(dependencyAssets) && dependencyAssets.some(asset => asset?.domain === domain)
}
