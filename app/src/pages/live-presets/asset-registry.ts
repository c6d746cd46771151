import { isRecord, textOf, type UnknownRecord } from '../../../../shared/records.ts'
import type {
  AssetRegistryEntry,
  LivePresetSummary,
  PackageSummary,
  PresetDependency,
} from '../../../bridge/live-presets.ts'

/** Official assets by the id of their package, a colon, and their own id. */
export type AssetRegistry = ReadonlyMap<string, UnknownRecord>

/** A package's own entry wins over the one of the list. */
export function buildAssetRegistry(
  entries: readonly AssetRegistryEntry[],
  packages: readonly PackageSummary[],
): AssetRegistry {
  const all = [...entries, ...packages.flatMap(({ assetRegistry }) => assetRegistry ?? [])]
  const keyed = all.filter(isRecord).map(entry => [assetRegistryKey(entry), entry] as const)
  return new Map(keyed.filter(([key]) => key !== ''))
}

/** Empty when the asset does not say which one it is. */
export function assetRegistryKey(asset: UnknownRecord): string {
  const packaged = isRecord(asset.package) ? textOf(asset.package.packageId) : ''
  const [packageId, assetId] = [textOf(asset.packageId) || packaged, textOf(asset.assetId) || textOf(asset.id)]
  return packageId && assetId ? `${packageId}:${assetId}` : ''
}

function assetRegistryEntry(asset: UnknownRecord, registry: AssetRegistry): UnknownRecord | undefined {
  return isRecord(asset.assetRegistry) ? asset.assetRegistry : registry.get(assetRegistryKey(asset))
}

export function attachRegistryToLivePreset(preset: LivePresetSummary, registry: AssetRegistry): LivePresetSummary {
  // Always copies: installations write into them, and what they found holds for one use
  const attach = (dependency: PresetDependency): PresetDependency => {
    const entry = assetRegistryEntry(dependency, registry)
    return { ...dependency, ...(entry && { assetRegistry: entry }) }
  }
  return { ...preset, dependencyAssets: (preset.dependencyAssets ?? []).map(attach) }
}
