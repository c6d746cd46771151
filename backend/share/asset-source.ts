import path from 'node:path'
import * as v from 'valibot'
import { lstatIfThere, namesIn, statIfThere } from '../../platform/file-lookup.ts'
import { insideFolder, isInside, isPlainFileName, isSamePath } from '../../platform/files.ts'
import { isLocalPath } from '../../shared/local-path.ts'
import { isBackgroundFile, isMusic, isPhoto } from '../../shared/media-files.ts'
import { flag, text } from '../../shared/outside-records.ts'
import { findModelFiles, findNamedModels, stemOf } from '../models/encrypted-models.ts'
import { isProtectedDomain, type ProtectedDomain, sealedFileOf } from '../protected/assets.ts'
import { isDecryptedCopy } from '../protected/projection.ts'
import { runtimesOf } from '../runtime/record.ts'
import { presetExtension } from '../vts/effect-presets.ts'
import type { Installation } from '../vts/installation.ts'
import { listModelFiles } from '../vts/model-file.ts'

/** An asset that the page wants to share or to put into a package. */
export const listedAsset = v.looseObject({
  domain: text,
  id: text,
  name: text,
  fileName: text,
  vtsModelName: text,
  modelName: text,
  sourcePath: text,
  datPath: text,
  /** Music that is stored in the workflow itself. */
  dataUrl: text,
  path: text,
  isBuiltinAsset: flag,
})
export type ListedAsset = Readonly<v.InferOutput<typeof listedAsset>>

export interface AssetToShare {
  /** Path of a file, or of a folder that belongs to the asset as a whole. */
  readonly path: string
  readonly isFolder: boolean
  /** True if the file is encrypted. It is shared without decrypting it. */
  readonly isSealed: boolean
}

/**
 * Finds an asset on this computer. Null if it isn't there; throws if the disk can't be read. The page's records can
 * come from strangers, so they can only select VTube Studio's files and the user's models. Only music can be anywhere
 * on the disk.
 */
export async function findAsset(asset: ListedAsset, installation: Installation): Promise<AssetToShare | null> {
  const { domain, fileName } = asset
  if (domain === 'models') return findModel(asset, installation)
  if (domain === 'audio') return findMusic(asset, installation)
  if (domain === 'itemScenes') return sourceAt(insideFolder(installation.itemScenes, fileName))
  return isProtectedDomain(domain) ? findFile(domain, asset, installation) : null
}

function recordedPathsOf({ sourcePath, path: recordedPath, datPath }: ListedAsset): readonly string[] {
  return [sourcePath, recordedPath, datPath].filter(file => path.isAbsolute(file))
}

async function findMusic(asset: ListedAsset, { folder }: Installation): Promise<AssetToShare | null> {
  const [file] = recordedPathsOf(asset).filter(
    recordedPath => isMusic(recordedPath) && (isLocalPath(recordedPath) || isInside(folder, recordedPath)),
  )
  const found = await sourceAt(file)
  return found && !found.isFolder ? found : null
}

/**
 * Finds an item, background or effect preset. VTube Studio's folders hold decrypted copies of encrypted assets, which
 * must not leave this computer: returns the encrypted file instead.
 */
async function findFile(
  domain: ProtectedDomain,
  asset: ListedAsset,
  installation: Installation,
): Promise<AssetToShare | null> {
  const folder = installation[domain]
  const [first = '', ...inner] = pathPartsIn(folder, asset) ?? asset.fileName.split(/[\\/]/)
  const name = fileNameIn(domain, first, await namesIn(folder))
  if (!name) return null
  const sealed = await sourceAt(sealedFileOf(domain, name))
  if (sealed) return inner.length === 0 ? { ...sealed, isSealed: true } : null
  if (await isDecryptedCopy(installation.folder, domain, name)) return null
  if (inner.length === 0) {
    const source = await sourceAt(path.join(folder, name))
    return source?.isFolder && !(await isItemFolder(source.path)) ? null : source
  }
  // Item scenes can show web pages and videos in subfolders
  return domain === 'items' ? findInnerFile(folder, [name, ...inner]) : null
}

/**
 * Returns false for folders that VTube Studio doesn't show as an item, such as the one with all web pages. A stranger's
 * scene could name it and so add all its images to an export.
 */
async function isItemFolder(folder: string): Promise<boolean> {
  return (await namesIn(folder)).some(name => isPhoto(name) || name.endsWith('.model3.json'))
}

/** Finds a file in a subfolder. Refuses links, since they could lead out of VTube Studio's folder. */
async function findInnerFile(folder: string, parts: readonly string[]): Promise<AssetToShare | null> {
  if (!parts.every(isPlainFileName)) return null
  const paths = parts.map((_, index) => path.join(folder, ...parts.slice(0, index + 1)))
  const entries = await Promise.all(paths.map(lstatIfThere))
  const isFile = entries.every((entry, index) => (index === paths.length - 1 ? entry?.isFile() : entry?.isDirectory()))
  return isFile ? sourceAt(paths.at(-1)) : null
}

function fileNameIn(domain: ProtectedDomain, wanted: string, names: readonly string[]): string | undefined {
  if (domain === 'effects') return nameAsListed(wanted.replace(/(\.effects\.json)?$/i, presetExtension), names)
  const backgrounds = domain === 'backgrounds' ? names.filter(isBackgroundFile) : []
  return nameAsListed(wanted, names) ?? backgrounds.find(name => path.parse(name).name === wanted)
}

async function findModel(asset: ListedAsset, installation: Installation): Promise<AssetToShare | null> {
  const { folder: vtsFolder, models } = installation
  const names = [asset.vtsModelName, asset.modelName, asset.name, asset.fileName].filter(Boolean)
  const errors: unknown[] = []
  const folder = await findModelFolder(asset, names, models, errors)
  const runtimes = await runtimesOf(vtsFolder)
  const unpackedModel = runtimes.flatMap(runtime => runtime.models).find(model => model.folder === folder)
  // While a model is in use, its folder holds decrypted files, which must not leave this computer: share the encrypted
  // file instead
  if (folder && !unpackedModel) return sourceAt(path.join(models, folder))
  const stems = unpackedModel
    ? [unpackedModel.name]
    : (await Promise.all(names.map(name => findNamedModels(vtsFolder, name)))).flat()
  const given = unpackedModel ? [] : recordedPathsOf(asset)
  const files = await findModelFiles(vtsFolder)
  const sealed = await sourceAt(files.find(file => given.includes(file) || stems.includes(stemOf(file))))
  if (!sealed && errors.length > 0) throw errors[0]
  return sealed && { ...sealed, isSealed: true }
}

/** Returns the name of the model's folder among VTube Studio's models. Adds an error for each model that can't be read. */
async function findModelFolder(
  asset: ListedAsset,
  names: readonly string[],
  models: string,
  errors: unknown[],
): Promise<string | undefined> {
  const [given = ''] = pathPartsIn(models, asset) ?? []
  const files = await listModelFiles(models, error => errors.push(error))
  const isNamed = ({ path: file }: { readonly path: string }) =>
    names.some(name => [name, `${name}.vtube.json`].includes(path.basename(file)))
  const known = files.find(({ modelID }) => modelID !== '' && modelID === asset.id) ?? files.find(isNamed)
  return nameAsListed(given, await namesIn(models)) ?? (known && path.basename(path.dirname(known.path)))
}

/** Splits the asset's path relative to the folder. Null if the asset's record has no path in this folder. */
function pathPartsIn(folder: string, asset: ListedAsset): readonly string[] | null {
  const recordedPath = recordedPathsOf(asset).find(file => isInside(folder, file) && !isSamePath(folder, file))
  return recordedPath ? path.relative(folder, recordedPath).split(path.sep) : null
}

/**
 * Returns the name as the folder lists it. Windows also opens a file by its short name, such as `MYHAT~1.PNG`, for
 * which no encrypted file would be found.
 */
function nameAsListed(wanted: string, names: readonly string[]): string | undefined {
  return names.find(name => name === wanted) ?? names.find(name => name.toLowerCase() === wanted.toLowerCase())
}

async function sourceAt(file: string | null | undefined): Promise<AssetToShare | null> {
  const entry = file ? await statIfThere(file) : null
  return file && entry ? { path: file, isFolder: entry.isDirectory(), isSealed: false } : null
}
