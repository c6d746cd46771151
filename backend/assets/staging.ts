import { randomBytes } from 'node:crypto'
import { copyFile, mkdir, readdir } from 'node:fs/promises'
import path from 'node:path'
import * as v from 'valibot'
import { firstBytesOf } from '../../platform/file-lookup.ts'
import { isGif, isItemFile, isPhoto } from '../../shared/media-files.ts'
import { unpackArchive, withArchive } from '../archives/read-archive.ts'
import { ActionFailure, type Text } from '../failures.ts'
import { isSealedFolder, isSealedPayload, unsealPayload } from '../protected/sealed-payload.ts'
import { withUnfinished } from '../unfinished.ts'
import type { Installation } from '../vts/installation.ts'
import { isModelOrItemFile } from './file-kinds.ts'

/** A temporary copy of a file or folder that is to become an asset. It lies on the disk of VTube Studio's folders. */
export interface StagedAsset {
  readonly path: string
  /** The asset's name for the user, with its extension. */
  readonly name: string
}

/**
 * Creates a temporary folder beside VTube Studio's asset folders. Moving a finished copy from there takes one step, so
 * no asset is ever half there.
 */
export function withStaging<Result>(
  { assets }: Pick<Installation, 'assets'>,
  use: (folder: string) => Promise<Result>,
): Promise<Result> {
  const folder = path.join(assets, `.import_${randomBytes(6).toString('hex')}`)
  return withUnfinished(folder, async () => {
    await mkdir(folder, { recursive: true })
    return use(folder)
  })
}

export async function stageFile(file: string, staging: string): Promise<StagedAsset> {
  const copy = path.join(staging, 'file')
  if (isSealedPayload(file)) await unsealPayload(file, copy)
  else await copyFile(file, copy)
  return { path: copy, name: path.basename(file) }
}

/** Copies a single item, or unpacks all items of an archive. */
export async function stageItems(file: string, staging: string): Promise<readonly StagedAsset[]> {
  const { name } = path.parse(file)
  if (await isArchive(file)) {
    await refusePackage(file)
    await unpackArchive(file, staging, isModelOrItemFile)
    return itemsIn(staging, name)
  }
  const staged = await stageFile(file, staging)
  if (!isSealedFolder(file)) return [staged]
  const folder = path.join(staging, 'folder')
  await unpackArchive(staged.path, folder, isModelOrItemFile)
  return itemsIn(folder, name)
}

/** Unpacks all models of an archive. */
export async function stageModels(file: string, staging: string): Promise<readonly StagedAsset[]> {
  await refusePackage(file)
  await unpackArchive(file, staging, isModelOrItemFile)
  return modelsIn(staging, path.parse(file).name)
}

/** Throws for a bundle or live-preset package: its models and items only work together with the rest of it. */
async function refusePackage(file: string): Promise<void> {
  const manifest = await withArchive(file, archive => archive.readText('manifest.json'))
  const { success, output } = v.safeParse(packageManifest, manifest)
  const schema = success ? output.schema : ''
  if (schema === 'cp_bundle') throw new ActionFailure(sharePackage, { code: 'SHARE_PACKAGE' })
  if (schema === 'official_live_preset_package') throw new ActionFailure(presetPackage)
}

const packageManifest = v.pipe(v.string(), v.parseJson(), v.object({ schema: v.string() }))

const sharePackage: Text = {
  zh: '这是分享包，请用“导入”打开',
  en: 'This is a share package. Open it with “Import”',
  ja: 'これは共有パッケージです。「インポート」で開いてください',
}
const presetPackage: Text = {
  zh: '这是直播预设包，请在“直播预设”页导入',
  en: 'This is a live-preset package. Import it on the Live Presets page',
  ja: 'これはライブプリセットパッケージです。ライブプリセットのページでインポートしてください',
}

async function modelsIn(folder: string, name: string): Promise<StagedAsset[]> {
  const { files, folders } = await contentOf(folder)
  if (files.some(isModel)) return [{ path: folder, name }]
  const below = await Promise.all(folders.map(inner => modelsIn(path.join(folder, inner), inner)))
  return below.flat()
}

/**
 * Returns the items in a folder. A folder with a Live2D model or numbered images is one item; any other image is an
 * item of its own.
 */
async function itemsIn(folder: string, name: string): Promise<StagedAsset[]> {
  const { files, folders } = await contentOf(folder)
  if (files.some(isModel) || areFrames(files)) return [{ path: folder, name }]
  const loose = files.filter(isItemFile)
  const below = await Promise.all(folders.map(inner => itemsIn(path.join(folder, inner), inner)))
  return [...loose.map(file => ({ path: path.join(folder, file), name: file })), ...below.flat()]
}

/** True for images whose names differ only in their last number. */
export function areFrames(files: readonly string[]): boolean {
  const pictures = files.filter(file => isPhoto(file) || isGif(file))
  const names = new Set(pictures.map(file => file.replace(/\d+(?=\D*\.png$)/i, '#')))
  return pictures.length > 1 && names.size === 1
}

/** Returns the folder with the files. An archive of a folder may hold its files directly, or the folder itself. */
export async function innerFolder(folder: string): Promise<string> {
  const { files, folders } = await contentOf(folder)
  return files.length === 0 && folders.length === 1 ? path.join(folder, String(folders[0])) : folder
}

function isModel(file: string): boolean {
  return file.endsWith('.model3.json')
}

async function contentOf(folder: string) {
  const entries = await readdir(folder, { withFileTypes: true })
  return {
    files: entries.filter(entry => entry.isFile()).map(entry => entry.name),
    folders: entries.filter(entry => entry.isDirectory()).map(entry => entry.name),
  }
}

async function isArchive(file: string): Promise<boolean> {
  return (await firstBytesOf(file, 4)).toString('latin1') === 'PK\u0003\u0004'
}
