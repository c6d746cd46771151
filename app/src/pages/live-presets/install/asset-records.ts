/*
 * Turns the backend's loosely shaped answers into uniform asset records. An import result is first
 * matched to its file by path, then completed with a runtime name and a resource id, each taken
 * from the first filled field in a fixed order of preference. The answer comes before the
 * dependency's own data, so a file that was renamed on import keeps its new name. Models are the
 * exception: their id comes from the dependency.
 */
import { firstFilledText, isRecord, recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import { type Dependency, originalNames } from '../dependencies.ts'
import { effectName, withoutExtension } from '../rewriting/old-ids.ts'
import type { InstalledAssetRecord } from './install-records.ts'

/**
 * Completes the backend's answer for an asset with the id that the control panel uses: an item's file name, a
 * background's name without extension, an effect preset's name, or a model's id.
 */
export function buildInstalledAssetRecord(
  domain: string,
  dependency: Dependency,
  source: UnknownRecord,
  sourcePath: string,
): InstalledAssetRecord {
  const { asset, listed } = dependency
  const runtimeName =
    domain === 'webCompositions' ? pagePathOf(source) : runtimeNameOf(domain, dependency, source, sourcePath)
  const modelId = domain === 'models' ? modelRuntimeIdFromDependency(dependency) : ''
  const { installedResourceId, resourceId, targetId } = source
  // The id follows from the name for effects and backgrounds; in other domains the name itself is
  // the id.
  const ownId = resourceIds[domain]?.(runtimeName) ?? runtimeName
  // The answer is spread first so that the completed fields below replace its raw ones. Only an
  // explicit `success: false` counts as failure; an empty answer gives a successful record.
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
  backgrounds: withoutExtension,
}

function pagePathOf({ entryPath, runtimeName, imported_path, targetPath }: UnknownRecord): string {
  return firstFilledText(entryPath, runtimeName, imported_path, targetPath)
}

function runtimeNameOf(domain: string, dependency: Dependency, source: UnknownRecord, sourcePath: string): string {
  const { runtimeName, installedRuntimeName, fileName, imported_name, importedName, targetName } = source
  // The name within the imported path ranks above `targetName`: the path tells where the file
  // went.
  const file = fileNameIn(firstFilledText(source.imported_path, source.importedPath, source.targetPath))
  const answeredName = firstFilledText(
    runtimeName,
    installedRuntimeName,
    fileName,
    imported_name,
    importedName,
    file,
    targetName,
  )
  if (answeredName) return answeredName
  const { asset, listed } = dependency
  const titles = [asset.fileName, listed.fileName, asset.title, listed.title]
  const ids = [asset.assetId, listed.assetId, source.assetId]
  const known = firstFilledText(...originalNames(dependency), ...titles, fileNameIn(sourcePath), ...ids)
  // Items keep their extension because their file name is their id, so `hat.png` stays `hat.png`.
  return domain === 'items' ? known : withoutExtension(known)
}

/** Returns the id by which VTube Studio knows the model. */
export function modelRuntimeIdFromDependency(dependency: Dependency): string {
  const { asset, listed } = dependency
  // `recordOf` lets an asset without config data be destructured like the others.
  const configs = [asset, listed].map(({ configData }) => recordOf(configData))
  const ids = configs.flatMap(({ modelID, modelId, id }) => [modelID, modelId, id])
  return firstFilledText(
    ...ids,
    ...originalNames(dependency),
    firstFilledText(asset.assetId, listed.assetId).replace(/^models_/, ''),
  )
}

/**
 * Returns the backend's result for one file. Compares the whole path first, since files of the same name can come from
 * several folders.
 */
export function findPlainImportResult(result: UnknownRecord, sourcePath: string): UnknownRecord | null {
  // The lists are joined in this order, so an entry in `results` wins over one for the same path
  // in `skipped`.
  const records = [result.results, result.imported, result.skipped].filter(Array.isArray).flat().filter(isRecord)
  const pathOf = (record: UnknownRecord) => withForwardSlashes(firstFilledText(record.source_path, record.sourcePath))
  const wanted = withForwardSlashes(sourcePath)
  // The second search ignores folders and takes the first record with that file name, so it must
  // stay behind the exact one.
  return (
    records.find(record => pathOf(record) === wanted) ??
    records.find(record => fileNameIn(pathOf(record)) === fileNameIn(wanted)) ??
    null
  )
}

export function fileNameIn(path: string): string {
  return withForwardSlashes(path).split('/').at(-1) ?? ''
}

function withForwardSlashes(path: string): string {
  return path.replaceAll('\\', '/')
}
