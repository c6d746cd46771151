import { firstFilledText, recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import type { Dependency } from '../dependencies.ts'
import type { InstalledAssetRecord } from '../install/install-records.ts'

/**
 * Returns the path of a scene's file on this computer. Empty if the file isn't installed: a file name alone isn't
 * enough.
 */
export function itemSceneBindingRuntimePath(
  { asset, listed }: Dependency,
  installed: InstalledAssetRecord | null,
): string {
  const { entryPath, targetPath, installedPath, installed_path, imported_path }: UnknownRecord = installed ?? {}
  const { resolvedEntryPath, resolvedTargetPath } = listed
  if (asset.domain === 'webCompositions') return firstFilledText(entryPath, resolvedEntryPath)
  const paths = [targetPath, installedPath, installed_path, imported_path, resolvedTargetPath, listed.installedPath]
  const isFolder = asset.domain === 'items' && recordOf(asset.configData).sourceIsDirectory === true
  return isFolder ? firstFilledText(...paths) : firstFilledText(entryPath, resolvedEntryPath, ...paths)
}
