/*
 * Collects the names under which an asset may be known, with those from its install record first,
 * and drops blanks and duplicates. The order matters, since the caller makes one config for each
 * name and the first config for a domain and id wins.
 */
import { firstFilledText, recordOf } from '../../../../../shared/records.ts'
import { type Dependency, originalNames } from '../dependencies.ts'
import type { InstalledAssetRecord } from '../install/install-records.ts'

/** Returns the ids by which an asset's settings can be found. */
export function resourceConfigIdsForDependency(
  domain: string,
  dependency: Dependency,
  installed: InstalledAssetRecord | null,
): readonly string[] {
  // Items are also looked up by file names and titles, other domains by ids and the runtime name.
  const names = domain === 'items' ? itemNames(dependency, installed) : otherNames(dependency, installed)
  // A set keeps the order of insertion, so removing duplicates does not change which name comes
  // first.
  return [...new Set(names.map(name => firstFilledText(name)).filter(Boolean))]
}

function itemNames(dependency: Dependency, installed: InstalledAssetRecord | null): readonly unknown[] {
  const { asset, listed } = dependency
  const { fileName, id } = recordOf(asset.configData)
  const installedNames = [installed?.runtimeName, installed?.installedRuntimeName, installed?.installedResourceId]
  // The original name belongs to a file of the user's own
  if (installed?.collisionRenamed) return installedNames
  const own = [listed.installedRuntimeName, listed.installedResourceId, fileName, id, ...originalNames(dependency)]
  return [...installedNames, ...own, asset.title, listed.title, asset.assetId, listed.assetId]
}

function otherNames({ asset, listed }: Dependency, installed: InstalledAssetRecord | null): readonly unknown[] {
  // A renamed asset is known by its new id alone. If the record has none, the list is empty and
  // the asset gives no settings.
  if (installed?.collisionRenamed) return [installed.installedResourceId]
  const installedNames = [installed?.installedResourceId, installed?.runtimeName, listed.installedResourceId]
  return [...installedNames, recordOf(asset.configData).id, asset.assetId, listed.assetId]
}
