import { firstFilledText, type UnknownRecord } from '../../../../../shared/records.ts'
import { assetRegistryKey } from '../asset-registry.ts'
import type { Dependency } from '../dependencies.ts'
import type { InstalledAssetRecord, InstalledAssets } from './install-records.ts'

/** Results of an installation. Finds an asset by any of its ids and names. */
export class InstalledAssetMap extends Map<string, InstalledAssetRecord> {
  /** Adds a record under all keys of the asset. Replaces earlier records with the same keys. */
  register({ asset, listed }: Dependency, record: InstalledAssetRecord): void {
    for (const key of installedAssetKeys(asset, listed, record)) this.set(key, record)
  }
}

export function findInstalledAssetRecord(
  { asset, listed }: Dependency,
  installed: InstalledAssets,
): InstalledAssetRecord | null {
  const key = installedAssetKeys(asset, listed).find(candidate => installed.has(candidate))
  return installed.get(key ?? '') ?? null
}

function installedAssetKeys(...records: readonly UnknownRecord[]): readonly string[] {
  const keys = records.flatMap(record => {
    const { assetId, id, requestedAssetId, installedResourceId, runtimeName, installedRuntimeName } = record
    const names = [assetId, id, requestedAssetId, installedResourceId, runtimeName, installedRuntimeName]
    return [...names, assetRegistryKey(record)].map(name => firstFilledText(name))
  })
  return [...new Set(keys.filter(Boolean))]
}
