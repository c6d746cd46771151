import { firstFilledText, isRecord, recordOf, type UnknownRecord } from '../../../../shared/records.ts'
import type { LivePresetSummary, PresetDependency } from '../../../bridge/live-presets.ts'
import { features } from '../../config/features.ts'

/** An asset that a preset needs. An installation writes its result into both records. */
export interface Dependency {
  /** The asset as the preset lists it. */
  readonly listed: PresetDependency & InstallMarks
  /** The same asset with the members of its registry entry. */
  readonly asset: PresetDependency & InstallMarks
}

export interface InstallMarks {
  installStatus?: string
  installedResourceId?: string
  installedRuntimeName?: string
  /** Page that a web composition opens. */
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

/** Marks an asset as unencrypted: the global edition has no encrypted assets. */
function asPlainOfficialDependency<Asset extends UnknownRecord>(asset: Asset): Asset {
  return {
    ...asset,
    payload: isRecord(asset.payload) ? { ...asset.payload, encrypted: false } : asset.payload,
    runtimeProtection: 'plain',
    protection: { ...recordOf(asset.protection), mode: 'plain', runtime: 'direct', decryptPolicy: 'none' },
  }
}

/** Returns the names that the asset's file had on the author's computer. */
export function originalNames({ asset, listed }: Dependency): readonly unknown[] {
  const payloads = [recordOf(asset.payload), recordOf(listed.payload)]
  return [
    ...payloads.map(({ originalName }) => originalName),
    ...payloads.map(({ encryption }) => recordOf(encryption).originalName),
  ]
}

/** Returns the name by which users know the asset's file. */
export function fileTitleOf(dependency: Dependency): string {
  const { title, assetId } = dependency.listed
  return firstFilledText(...originalNames(dependency), title, assetId)
}

/**
 * Returns the asset's file in the package store. Empty if the asset is only a setting, or if the package lacks the
 * file.
 */
export function payloadFileOf({ asset, listed }: Dependency): string {
  return asset.resolvedPayloadPath || listed.resolvedPreview?.payload || ''
}

export function hasDependencyDomain({ dependencyAssets }: LivePresetSummary, domain: string): boolean {
  return Array.isArray(dependencyAssets) && dependencyAssets.some(asset => asset?.domain === domain)
}
