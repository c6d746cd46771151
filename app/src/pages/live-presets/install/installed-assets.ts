import { firstFilledText, type UnknownRecord } from '../../../../../shared/records.ts'
import { assetRegistryKey } from '../asset-registry.ts'
import type { Dependency } from '../dependencies.ts'
import type { InstalledAssetRecord, InstalledAssets } from './install-records.ts'

/** What an installation has found or made, to be looked up by any name of the asset. */
export class InstalledAssetMap extends Map<string, InstalledAssetRecord> {
  /** A later record takes over the keys that it shares. */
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
