import { firstFilledText, isRecord, recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import { type Dependency, originalNames } from '../dependencies.ts'
import { effectName, withoutEnding } from '../rewriting/old-ids.ts'
import type { InstalledAssetRecord } from './install-records.ts'

/**
 * Completes what the backend has told of an asset with the name by which the control panel knows it: an item by its file,
 * a background without the ending, effects by their preset, a model by its id.
 */
export function buildInstalledAssetRecord(
  domain: string,
  dependency: Dependency,
  source: UnknownRecord,
  sourcePath: string,
): InstalledAssetRecord {
  const { asset, listed } = dependency
  const runtimeName =
    domain === 'webCompositions' ? pageOf(source) : runtimeNameOf(domain, dependency, source, sourcePath)
  const modelId = domain === 'models' ? modelRuntimeIdFromDependency(dependency) : ''
  const { installedResourceId, resourceId, targetId } = source
  const ownId = resourceIds[domain]?.(runtimeName) ?? runtimeName
  return {
    ...source,
    assetId: firstFilledText(source.assetId, asset.assetId, listed.assetId),
    requestedAssetId: firstFilledText(source.requestedAssetId, listed.assetId, asset.assetId),
    domain,
    installedResourceId: modelId || firstFilledText(installedResourceId, resourceId, targetId, ownId, asset.assetId),
    runtimeName,
    installedRuntimeName: runtimeName,
    success: source.success !== false,
  }
}

const resourceIds: Readonly<Record<string, (runtimeName: string) => string>> = {
  effects: effectName,
  backgrounds: withoutEnding,
}

function pageOf({ entryPath, runtimeName, imported_path, targetPath }: UnknownRecord): string {
  return firstFilledText(entryPath, runtimeName, imported_path, targetPath)
}

function runtimeNameOf(domain: string, dependency: Dependency, source: UnknownRecord, sourcePath: string): string {
  const { runtimeName, installedRuntimeName, fileName, imported_name, importedName, targetName } = source
  const file = fileNameIn(firstFilledText(source.imported_path, source.importedPath, source.targetPath))
  const told = firstFilledText(
    runtimeName,
    installedRuntimeName,
    fileName,
    imported_name,
    importedName,
    file,
    targetName,
  )
  if (told) return told
  const { asset, listed } = dependency
  const titles = [asset.fileName, listed.fileName, asset.title, listed.title]
  const ids = [asset.assetId, listed.assetId, source.assetId]
  const known = firstFilledText(...originalNames(dependency), ...titles, fileNameIn(sourcePath), ...ids)
  return domain === 'items' ? known : withoutEnding(known)
}

/** By which VTube Studio knows the model. */
export function modelRuntimeIdFromDependency(dependency: Dependency): string {
  const { asset, listed } = dependency
  const configs = [asset, listed].map(({ configData }) => recordOf(configData))
  const ids = configs.flatMap(({ modelID, modelId, id }) => [modelID, modelId, id])
  return firstFilledText(
    ...ids,
    ...originalNames(dependency),
    firstFilledText(asset.assetId, listed.assetId).replace(/^models_/, ''),
  )
}

/** What the backend tells of one file. Files of one name may come from several folders, so the whole path counts first. */
export function findPlainImportResult(result: UnknownRecord, sourcePath: string): UnknownRecord | null {
  const records = [result.results, result.imported, result.skipped].filter(Array.isArray).flat().filter(isRecord)
  const pathOf = (record: UnknownRecord) => slashed(firstFilledText(record.source_path, record.sourcePath))
  const wanted = slashed(sourcePath)
  return (
    records.find(record => pathOf(record) === wanted) ??
    records.find(record => fileNameIn(pathOf(record)) === fileNameIn(wanted)) ??
    null
  )
}

export function fileNameIn(path: string): string {
  return slashed(path).split('/').at(-1) ?? ''
}

function slashed(path: string): string {
  return path.replaceAll('\\', '/')
}
