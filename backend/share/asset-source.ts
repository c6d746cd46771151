import { stat } from 'node:fs/promises'
import path from 'node:path'
import * as v from 'valibot'
import { insideFolder, isInside, isSamePath } from '../../platform/files.ts'
import { isLocalPath } from '../../shared/local-path.ts'
import { isItemFile, isMusic } from '../../shared/media-files.ts'
import { flag, text } from '../../shared/outside-records.ts'
import { findModelFiles, findNamedModels, stemOf } from '../models/encrypted-models.ts'
import { isProtectedDomain, type ProtectedDomain, sealedFileOf } from '../protected/assets.ts'
import { allRuntimes, type LiveModel } from '../runtime/record.ts'
import { readBackgrounds } from '../vts/background-files.ts'
import { presetEnding } from '../vts/effect-presets.ts'
import type { Installation } from '../vts/installation.ts'
import { listModelFiles } from '../vts/model-file.ts'

/** An asset as the page lists it for a bundle or package. */
export const listedAsset = v.looseObject({
  domain: text,
  id: text,
  name: text,
  fileName: text,
  vtsModelName: text,
  modelName: text,
  sourcePath: text,
  datPath: text,
  path: text,
  isBuiltinAsset: flag,
})
export type ListedAsset = Readonly<v.InferOutput<typeof listedAsset>>

export interface AssetSource {
  /** A file, or a folder with everything in it. */
  readonly path: string
  readonly isFolder: boolean
  /** Encrypted, and travels as it is. */
  readonly isSealed: boolean
}

/**
 * Finds what the asset is on this computer, or null. The page's records may stem from a bundle of somebody else, so a
 * path in them counts only for a file that such an asset can be.
 */
export async function findAsset(asset: ListedAsset, installation: Installation): Promise<AssetSource | null> {
  const { domain, fileName } = asset
  const isUsable = (file: string) => path.isAbsolute(file) && (isLocalPath(file) || isInside(installation.folder, file))
  const given = [asset.sourcePath, asset.path, asset.datPath].filter(isUsable)
  if (domain === 'models') return findModel(asset, given, installation)
  if (domain === 'audio') return firstThere(given.filter(isMusic))
  if (domain === 'itemScenes') return firstThere([insideFolder(installation.itemScenes, fileName) ?? ''])
  if (!isProtectedDomain(domain)) return null
  const folder = installation[domain]
  const usable = given.filter(file => isMedia(file) || isInside(folder, file))
  const named = domain === 'backgrounds' ? await findBackground(folder, fileName) : namedFile(domain, folder, fileName)
  const found = await firstThere(named ? [...usable, named] : usable)
  const sealed = found && isInside(folder, found.path) ? sealedFileOf(domain, path.basename(found.path)) : null
  // what is protected here leaves this computer only as it lies on the disk
  return (await firstThere(sealed ? [sealed] : [], true)) ?? found
}

function namedFile(domain: ProtectedDomain, folder: string, fileName: string): string | null {
  return insideFolder(folder, domain === 'effects' ? fileName.replace(/(\.effects\.json)?$/i, presetEnding) : fileName)
}

async function findBackground(folder: string, fileName: string): Promise<string | null> {
  const backgrounds = await readBackgrounds(folder)
  const file = backgrounds.find(background => [background.fileName, background.name].includes(fileName))
  return file?.path ?? null
}

async function findModel(
  asset: ListedAsset,
  given: readonly string[],
  installation: Installation,
): Promise<AssetSource | null> {
  const files = await listModelFiles(installation.models)
  const names = [asset.vtsModelName, asset.modelName, asset.name, asset.fileName].filter(Boolean)
  const known =
    files.find(({ modelID }) => modelID !== '' && modelID === asset.id) ??
    files.find(file =>
      names.some(name => path.basename(file.path) === name || path.basename(file.path) === `${name}.vtube.json`),
    )
  const folders = [...given, ...(known ? [path.dirname(known.path)] : [])].filter(place =>
    isInside(installation.models, place),
  )
  for (const folder of folders) {
    const live = await liveModelIn(folder, installation)
    const found = live
      ? await firstThere([path.join(installation.folder, `${live.name}.dat`)], true)
      : await firstThere([folder])
    if (found) return found
  }
  const stems = (await Promise.all(names.map(name => findNamedModels(installation.folder, name)))).flat()
  const modelFiles = await findModelFiles(installation.folder)
  const sealed = modelFiles.filter(file => given.includes(file) || stems.includes(stemOf(file)))
  return firstThere(sealed, true)
}

/** Its files are decrypted, so only the model file behind them may travel. */
async function liveModelIn(folder: string, installation: Installation): Promise<LiveModel | null> {
  const runtimes = (await allRuntimes()).filter(runtime => isSamePath(runtime.vtsFolder, installation.folder))
  return runtimes.flatMap(({ models }) => models).find(live => live.folder === path.basename(folder)) ?? null
}

async function firstThere(files: readonly string[], isSealed = false): Promise<AssetSource | null> {
  for (const file of files) {
    const entry = await stat(file).catch(() => null)
    if (entry) return { path: file, isFolder: entry.isDirectory(), isSealed }
  }
  return null
}

function isMedia(file: string): boolean {
  return isItemFile(file) || file.toLowerCase().endsWith(presetEnding)
}
