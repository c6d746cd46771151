import { firstFilledText, recordOf } from '../../../../../shared/records.ts'
import { type Dependency, originalNames } from '../dependencies.ts'
import type { InstalledAssetRecord } from '../install/install-records.ts'

/** The names under which the settings of an asset are looked for. */
export function resourceConfigIdsForDependency(
  domain: string,
  dependency: Dependency,
  installed: InstalledAssetRecord | null,
): readonly string[] {
  const names = domain === 'items' ? itemNames(dependency, installed) : otherNames(dependency, installed)
  return [...new Set(names.map(name => firstFilledText(name)).filter(Boolean))]
}

function itemNames(dependency: Dependency, installed: InstalledAssetRecord | null): readonly unknown[] {
  const { asset, listed } = dependency
  const { fileName, id } = recordOf(asset.configData)
  const here = [installed?.runtimeName, installed?.installedRuntimeName, installed?.installedResourceId]
  // the requested name belongs to a file of the user
  if (installed?.collisionRenamed) return here
  const own = [listed.installedRuntimeName, listed.installedResourceId, fileName, id, ...originalNames(dependency)]
  return [...here, ...own, asset.title, listed.title, asset.assetId, listed.assetId]
}

function otherNames({ asset, listed }: Dependency, installed: InstalledAssetRecord | null): readonly unknown[] {
  if (installed?.collisionRenamed) return [installed.installedResourceId]
  const here = [installed?.installedResourceId, installed?.runtimeName, listed.installedResourceId]
  return [...here, recordOf(asset.configData).id, asset.assetId, listed.assetId]
}
