import { isRecord, textOf, type UnknownRecord } from '../../../../shared/records.ts'
import type {
  AssetRegistryEntry,
  LivePresetSummary,
  PackageSummary,
  PresetDependency,
} from '../../../bridge/live-presets.ts'

/** Official assets by `packageId:assetId`. */
export type AssetRegistry = ReadonlyMap<string, UnknownRecord>

/** Builds the registry. An entry of a package replaces one from the shared list. */
export function buildAssetRegistry(
  entries: readonly AssetRegistryEntry[],
  packages: readonly PackageSummary[],
): AssetRegistry {
  const all = [...entries, ...packages.flatMap(({ assetRegistry }) => assetRegistry ?? [])]
  const keyed = all.filter(isRecord).map(entry => [assetRegistryKey(entry), entry] as const)
  return new Map(keyed.filter(([key]) => key !== ''))
}

/** Returns the asset's key in the registry, or an empty text if the asset lacks an id. */
export function assetRegistryKey(asset: UnknownRecord): string {
  const packaged = isRecord(asset.package) ? textOf(asset.package.packageId) : ''
  const [packageId, assetId] = [textOf(asset.packageId) || packaged, textOf(asset.assetId) || textOf(asset.id)]
  return packageId && assetId ? `${packageId}:${assetId}` : ''
}

function assetRegistryEntry(asset: UnknownRecord, registry: AssetRegistry): UnknownRecord | undefined {
  return isRecord(asset.assetRegistry) ? asset.assetRegistry : registry.get(assetRegistryKey(asset))
}

export function attachRegistryToLivePreset(preset: LivePresetSummary, registry: AssetRegistry): LivePresetSummary {
  // Copy the dependencies: an installation writes its results into them, which are valid for one use only
  const attach = (dependency: PresetDependency): PresetDependency => {
    const entry = assetRegistryEntry(dependency, registry)
    return { ...dependency, ...(entry && { assetRegistry: entry }) }
  }
  return { ...preset, dependencyAssets: (preset.dependencyAssets ?? []).map(attach) }
}
