import path from 'node:path'
import * as v from 'valibot'
import { statIfReadable } from '../../platform/file-lookup.ts'
import { flag, listOf } from '../../shared/outside-records.ts'
import { filledMembers, recordOf, textOf, type UnknownRecord } from '../../shared/records.ts'
import { type ChangedPages, changedPages, isWebPage, type WebPage } from '../../shared/web-pages.ts'
import { portableJson } from '../archives/portable-json.ts'
import { type NewArchive, writeArchive } from '../archives/write-archive.ts'
import type { Progress } from '../command.ts'
import { anyFailureOf, type Failure } from '../failures.ts'
import type { Installation } from '../vts/installation.ts'
import { filesOf, type PinnedItem, pinnedItemsOf, requireReadable } from './asset-files.ts'
import { type AssetToShare, findAsset, type ListedAsset, listedAsset } from './asset-source.ts'
import { assetsFile, type BundledAsset, manifestFile } from './bundle.ts'
import { byteProgress } from './byte-progress.ts'
import { embeddedMusic } from './embedded-music.ts'
import { isInstallable, unlessDamaged } from './installable.ts'
import { filesOfPage, isItemPage } from './item-page.ts'
import { readPortableScene } from './item-scene.ts'
import { type PackedFile, packFiles } from './pack-asset.ts'
import { requireBounds } from './require-bounds.ts'

export const exportRequest = v.object({
  manifest: v.looseObject({}),
  include_assets: flag,
  skip_builtin_assets: flag,
  assets: listOf(listedAsset),
  output_path: v.pipe(v.string(), v.minLength(1)),
})
export type ExportRequest = Readonly<v.InferOutput<typeof exportRequest>>

export interface ExportedBundle extends ChangedPages {
  /** Number of packed assets. Workflows that play the same file count once. */
  readonly assetCount: number
  /** Number of assets whose files are not in the bundle. */
  readonly skippedCount: number
  /** Number of assets that were left out because they come with VTube Studio. */
  readonly builtinCount?: number
  /** Names of assets that aren't on this computer. */
  readonly missing?: readonly string[]
  /** Names of item scenes that were left out because they show only pages from the web. */
  readonly scenesOfWebPages?: readonly string[]
  /** Assets on this computer that can't be read for the moment. */
  readonly unreadable?: readonly UnreadableAsset[]
  /** Files of web pages that were left out because Windows would run them. */
  readonly harmful?: readonly string[]
  /** Items that were left out because they are pinned to a model. */
  readonly pinnedItems?: readonly PinnedItem[]
  /** Names of the models whose files are in the bundle. */
  readonly models?: readonly string[]
  /** Name of the model that the bundle's expressions belong to, if its files aren't in the bundle. */
  readonly neededModel?: string
}

/** An asset that can't be read, with the reason in all languages. */
export interface UnreadableAsset extends Failure {
  readonly name: string
}

export async function exportBundle(
  request: ExportRequest,
  installation: Installation,
  progress: (progress: Progress) => void,
): Promise<ExportedBundle> {
  requireBounds(request.manifest)
  const listed = request.include_assets ? request.assets : []
  const wanted = listed.filter(asset => !(request.skip_builtin_assets && asset.isBuiltinAsset))
  const pages: WebPage[] = []
  const { found, unreadable, ...notPacked } = await findAssets(wanted, installation, pages)
  const { packed, errors } = await writeArchive(request.output_path, async archive => {
    const packed = found.filter(({ asset }) => !archive.unreadable.has(asset))
    const assets = await packAssets(archive, packed, await progressReporter(packed, progress))
    archive.addRecord(assetsFile, { schema: 'cp_bundle_assets', assets })
    archive.addRecord(manifestFile, request.manifest, pages)
    return { packed, errors: archive.unreadable }
  })
  const notRead = found.filter(({ asset }) => errors.has(asset))
  return {
    assetCount: new Set(packed.map(contentKey)).size,
    skippedCount: listed.length - packed.length,
    ...(wanted.length < listed.length && { builtinCount: listed.length - wanted.length }),
    ...filledMembers({
      ...notPacked,
      unreadable: [...unreadable, ...notRead.map(({ asset }) => unreadableAsset(asset, errors.get(asset)))],
      harmful: packed.flatMap(page => page.harmful ?? []),
    }),
    ...changedPages(pages),
    ...(await describeModels(packed, request.manifest)),
  }
}

/** Packs the assets and returns their list for the archive. A file that several clips play is packed only once. */
async function packAssets(
  archive: NewArchive,
  found: readonly FoundAsset[],
  onChunk: (bytes: number) => void,
): Promise<readonly BundledAsset[]> {
  const packed = new Map<string, readonly PackedFile[]>()
  const assets: BundledAsset[] = []
  for (const [index, foundAsset] of found.entries()) {
    const { asset, source, entry } = foundAsset
    const fileName = entry ? path.parse(entry).name : path.basename(source.path).replace(/\.sealed$/, '')
    const key = contentKey(foundAsset)
    const files = packed.get(key) ?? (await packContent(archive, foundAsset, `assets/${index}/${fileName}`, onChunk))
    packed.set(key, files)
    assets.push({
      domain: asset.domain as BundledAsset['domain'],
      id: asset.id,
      name: asset.name,
      fileName,
      isFolder: source.isFolder,
      entry,
      isSealed: source.isSealed,
      files: [...files],
    })
  }
  return assets
}

/** Returns the same text for assets with the same content. */
function contentKey({ asset, source, entry }: FoundAsset): string {
  return asset.dataUrl || path.join(source.path, entry)
}

async function packContent(
  archive: NewArchive,
  { asset, source, files, content }: FoundAsset,
  target: string,
  onChunk: (bytes: number) => void,
): Promise<readonly PackedFile[]> {
  if (content) return [{ path: target, sha256: archive.addContent(target, content).sha256 }]
  return archive.tryToPack(asset, () => packFiles(archive, { source: source.path, files }, target, onChunk))
}

/** Returns the models in the bundle, what is pinned to them, and the model that the expressions still need. */
async function describeModels(packed: readonly FoundAsset[], manifest: UnknownRecord) {
  const models = packed.filter(({ asset }) => asset.domain === 'models')
  const pinnedItems = await Promise.all(models.map(({ asset, source }) => pinnedItemsOf(asset.name, source)))
  const { id, name } = recordOf(manifest.expressionModel)
  return filledMembers({
    models: models.map(({ asset }) => asset.name),
    pinnedItems: pinnedItems.flat(),
    neededModel: models.some(({ asset }) => asset.id === id) ? '' : textOf(name),
  })
}

interface FoundAsset {
  readonly asset: ListedAsset
  readonly source: AssetToShare
  /**
   * Listed before the archive is created, since the archive can be saved in the same folder. Empty if nothing of the
   * asset may leave this computer.
   */
  readonly files: readonly string[]
  /** Path of the web page within its folder. Empty for other assets. */
  readonly entry: string
  /** Files of the web page that are left out. */
  readonly harmful?: readonly string[]
  readonly missing?: readonly string[]
  /** Packed instead of the file: a scene without this computer's paths, or music that is stored in its workflow. */
  readonly content?: Buffer
}

async function findAssets(assets: readonly ListedAsset[], installation: Installation, pages: WebPage[]) {
  const found: FoundAsset[] = []
  const missing: string[] = []
  const scenesOfWebPages: string[] = []
  const unreadable: UnreadableAsset[] = []
  for (const asset of assets) {
    try {
      const foundAsset = await findContent(asset, installation, pages)
      if (foundAsset && foundAsset.files.length > 0) found.push(foundAsset)
      else if (foundAsset?.content && !foundAsset.missing?.length) scenesOfWebPages.push(nameOf(asset))
      missing.push(...(foundAsset ? (foundAsset.missing ?? []) : [nameOf(asset)]))
    } catch (error) {
      unreadable.push(unreadableAsset(asset, error))
    }
  }
  return { found, missing, scenesOfWebPages, unreadable }
}

function nameOf({ name, fileName }: ListedAsset): string {
  return name || fileName
}

function unreadableAsset(asset: ListedAsset, error: unknown): UnreadableAsset {
  return { ...anyFailureOf(error), name: nameOf(asset) }
}

async function findContent(
  asset: ListedAsset,
  installation: Installation,
  pages: WebPage[],
): Promise<FoundAsset | null> {
  const music = embeddedMusic(asset)
  if (music) {
    const source = { path: music.fileName, isFolder: false, isSealed: false }
    return { asset, source, files: [''], entry: '', content: music.content }
  }
  const source = await findAsset(asset, installation)
  if (!source) return null
  if (asset.domain === 'items' && isItemPage(source, installation)) {
    const { folder, files, harmful, hidden } = await filesOfPage(source.path, installation)
    await requireReadable(folder, files)
    const entry = path.relative(folder, source.path).split(path.sep).join('/')
    return { asset, source: { ...source, path: folder, isFolder: true }, files, entry, harmful, missing: hidden }
  }
  if (asset.domain === 'itemScenes') {
    const portable = await unlessDamaged(() => readPortableScene(source.path, installation))
    if (!portable) return null
    const { scene, lostLayers } = portable
    const files = scene.Items.every(isWebPage) ? [] : ['']
    const missing = lostLayers.map(layer => `${nameOf(asset)} (${layer})`)
    return { asset, source, files, entry: '', missing, content: Buffer.from(portableJson(scene, pages)) }
  }
  const files = (await isInstallable(asset.domain, source)) ? await filesOf(source) : []
  return files.length > 0 ? { asset, source, files, entry: '' } : null
}

async function progressReporter(found: readonly FoundAsset[], progress: (progress: Progress) => void) {
  const packed = found.filter(({ content }) => !content)
  const paths = packed.flatMap(({ source, files }) => files.map(file => path.join(source.path, file)))
  const sizes = await Promise.all([...new Set(paths)].map(async file => (await statIfReadable(file))?.size ?? 0))
  const total = sizes.reduce((sum, size) => sum + size, 0)
  return byteProgress({ key: 'progress.packingAssets', message: '正在打包素材...' }, total, progress)
}
