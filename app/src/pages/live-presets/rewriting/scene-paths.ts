import { firstFilledText, recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import type { Dependency } from '../dependencies.ts'
import type { InstalledAssetRecord } from '../install/install-records.ts'

/** Where the file of an item scene lies on this computer. Only paths count, never a name. Empty when it is not there. */
export function itemSceneBindingRuntimePath(
  { asset, listed }: Dependency,
  installed: InstalledAssetRecord | null,
): string {
  const { entryPath, targetPath, installedPath, installed_path, imported_path }: UnknownRecord = installed ?? {}
  const { resolvedEntryPath, resolvedTargetPath } = listed
  if (asset.domain === 'webCompositions') return firstFilledText(entryPath, resolvedEntryPath)
  const places = [targetPath, installedPath, installed_path, imported_path, resolvedTargetPath, listed.installedPath]
  const isFolder = asset.domain === 'items' && recordOf(asset.configData).sourceIsDirectory === true
  return isFolder ? firstFilledText(...places) : firstFilledText(entryPath, resolvedEntryPath, ...places)
}
