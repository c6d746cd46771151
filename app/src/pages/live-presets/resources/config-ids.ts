import { recordOf } from '../../../../../shared/records.ts'
import { type Dependency, originalNames } from '../dependencies.ts'
import { firstText } from '../first-text.ts'
import type { InstalledAssetRecord } from '../install/records.ts'

/** The names under which the settings of an asset are looked for. */
export function resourceConfigIdsForDependency(
  domain: string,
  dependency: Dependency,
  installed: InstalledAssetRecord | null,
): readonly string[] {
  const { asset, listed } = dependency
  const config = recordOf(asset.configData)
  const names: readonly unknown[] = installed?.collisionRenamed
    ? // the requested name belongs to a file of the user
      [
        ...(domain === 'items' ? [installed.runtimeName, installed.installedRuntimeName] : []),
        installed.installedResourceId,
      ]
    : domain === 'items'
      ? [
          installed?.runtimeName,
          installed?.installedRuntimeName,
          installed?.installedResourceId,
          listed.installedRuntimeName,
          listed.installedResourceId,
          config.fileName,
          config.id,
          ...originalNames(dependency),
          ...[asset.title, listed.title, asset.assetId, listed.assetId],
        ]
      : [
          installed?.installedResourceId,
          installed?.runtimeName,
          listed.installedResourceId,
          config.id,
          ...[asset.assetId, listed.assetId],
        ]
  return [...new Set(names.map(name => firstText(name)).filter(Boolean))]
}
