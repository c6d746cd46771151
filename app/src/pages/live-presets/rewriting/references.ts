/*
 * Turns the dependencies of a preset into a flat list that the rewriting of workflows searches: on
 * one side the ids and names by which a step or clip may point to an asset, on the other what it
 * is called here and where its file is. What the installation recorded is preferred to what the
 * preset lists.
 */
import { firstFilledText, recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { type Dependency, dependenciesOf, payloadFileOf } from '../dependencies.ts'
import type { InstalledAssets } from '../install/install-records.ts'
import { findInstalledAssetRecord } from '../install/installed-assets.ts'
import { isProtectedDependency } from '../install/protection.ts'
import { workflowDependencyOldIds } from './old-ids.ts'

/** An asset by the names that a workflow can use for it, with its name on this computer. */
export interface DependencyReference {
  readonly assetId: string
  readonly domain: string
  /**
   * Empty if neither the installation nor the preset gives an id, except for item scenes, which
   * use their asset id.
   */
  readonly newId: string
  readonly newName: string
  /** Empty if the asset has no file. */
  readonly installedPath: string
  readonly configData: UnknownRecord
  readonly runtimeProtection: string
  readonly oldIds: ReadonlySet<string>
}

/**
 * Drops assets that offer nothing to point to. Audio stays even without id and path; a clip that
 * matches such an entry is left as it is.
 */
export function referencesOf(preset: LivePresetSummary, installed: InstalledAssets): readonly DependencyReference[] {
  return dependenciesOf(preset)
    .map(dependency => referenceOf(dependency, installed))
    .filter(({ domain, newId, installedPath }) => newId !== '' || domain === 'audio' || installedPath !== '')
}

function referenceOf(dependency: Dependency, installedAssets: InstalledAssets): DependencyReference {
  const { asset, listed } = dependency
  const installed = findInstalledAssetRecord(dependency, installedAssets)
  const { domain } = asset
  const isScene = domain === 'itemScenes'
  const installedId = firstFilledText(installed?.installedResourceId, listed.installedResourceId)
  // Falls back to the id, so a reference with an installed id also has a name.
  const installedName = firstFilledText(installed?.runtimeName, listed.installedRuntimeName, installedId)
  return {
    assetId: asset.assetId,
    domain,
    // An item scene isn't installed as a resource: it is part of the workflow step
    newId: installedId || (isScene ? asset.assetId : ''),
    newName: installedName || (isScene ? firstFilledText(asset.title, asset.assetId) : ''),
    installedPath: pathOf(dependency, installed ?? {}),
    configData: recordOf(asset.configData ?? listed.configData),
    runtimeProtection: firstFilledText(asset.runtimeProtection, listed.runtimeProtection, installed?.runtimeProtection),
    oldIds: workflowDependencyOldIds(dependency, installed),
  }
}

function pathOf(dependency: Dependency, installed: UnknownRecord): string {
  const { entryPath, targetPath, imported_path, importedPath, source_path } = installed
  // The package's own file is the last resort, and only for unprotected audio. Protected audio has
  // an empty path until it is installed.
  const isPlayable = dependency.asset.domain === 'audio' && !isProtectedDependency(dependency.asset)
  const inPackage = isPlayable ? payloadFileOf(dependency) : ''
  return firstFilledText(entryPath, targetPath, imported_path, importedPath, source_path, inPackage)
}
