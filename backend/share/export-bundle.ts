import { stat } from 'node:fs/promises'
import path from 'node:path'
import * as v from 'valibot'
import { flag, listOf } from '../../shared/outside-records.ts'
import { writeArchive } from '../archives/write-archive.ts'
import { belongsToPage } from '../assets/file-kinds.ts'
import type { Progress } from '../command.ts'
import type { Installation } from '../vts/installation.ts'
import { type AssetSource, findAsset, type ListedAsset, listedAsset } from './asset-source.ts'
import { assetsFile, type BundledAsset, manifestFile } from './bundle.ts'
import { isInstallable } from './installable.ts'
import { filesOfPage, isItemPage } from './item-page.ts'
import { readPortableScene } from './item-scene.ts'
import { filesOf, type PackedFile, packFiles } from './pack-asset.ts'

export const exportRequest = v.object({
  manifest: v.looseObject({}),
  include_assets: flag,
  skip_builtin_assets: flag,
  assets: listOf(listedAsset),
  output_path: v.pipe(v.string(), v.minLength(1)),
})
export type ExportRequest = Readonly<v.InferOutput<typeof exportRequest>>

export interface ExportedShare {
  /** Two workflows can play one file. */
  readonly assetCount: number
  /** Listed, but without their files. */
  readonly skippedCount: number
  /** Names of those that are not on this computer. */
  readonly missing?: readonly string[]
  /** Files beside those of a page that Windows would run or look into. The bundle does without them. */
  readonly harmful?: readonly string[]
}

export async function exportBundle(
  request: ExportRequest,
  installation: Installation,
  progress: (progress: Progress) => void,
): Promise<ExportedShare> {
  const listed = request.include_assets ? request.assets : []
  const wanted = listed.filter(asset => !(request.skip_builtin_assets && asset.isBuiltinAsset))
  const found = await findAll(wanted, installation)
  const onPiece = await progressOver(found, progress)
  const assetCount = await writeArchive(request.output_path, async archive => {
    const packedBefore = new Map<string, readonly PackedFile[]>()
    const assets: BundledAsset[] = []
    for (const [index, { asset, source, files: relative, entry, text }] of found.entries()) {
      const fileName = entry ? path.parse(entry).name : path.basename(source.path).replace(/\.sealed$/, '')
      const place = path.join(source.path, entry)
      const target = `assets/${index}/${fileName}`
      // two clips may play one file
      const files =
        packedBefore.get(place) ??
        (text
          ? [{ path: target, sha256: archive.addText(target, text).sha256 }]
          : await packFiles(archive, { source: source.path, files: relative }, target, onPiece))
      packedBefore.set(place, files)
      const { isFolder, isSealed } = source
      assets.push({
        domain: asset.domain as BundledAsset['domain'],
        id: asset.id,
        name: asset.name,
        fileName,
        isFolder,
        entry,
        isSealed,
        files: [...files],
      })
    }
    archive.addText(assetsFile, JSON.stringify({ schema: 'cp_bundle_assets', assets }))
    archive.addText(manifestFile, JSON.stringify(request.manifest, null, 2))
    return packedBefore.size
  })
  const packed = new Set(found.map(({ asset }) => asset))
  const missing = wanted.filter(asset => !packed.has(asset)).map(({ name, fileName }) => name || fileName)
  const counts = { assetCount, skippedCount: listed.length - found.length }
  const harmful = found.flatMap(page => page.harmful ?? [])
  return { ...counts, ...(missing.length > 0 && { missing }), ...(harmful.length > 0 && { harmful }) }
}

interface FoundAsset {
  readonly asset: ListedAsset
  readonly source: AssetSource
  /** Known before the archive is begun, which may come to lie in the same folder. */
  readonly files: readonly string[]
  /** Of a page, otherwise empty. */
  readonly entry: string
  /** What of the page stays out. */
  readonly harmful?: readonly string[]
  /** In place of the file, which tells where things lie on this computer. */
  readonly text?: string
}

async function findAll(assets: readonly ListedAsset[], installation: Installation): Promise<readonly FoundAsset[]> {
  const found: FoundAsset[] = []
  for (const asset of assets) {
    const source = await findAsset(asset, installation)
    if (!source) continue
    if (asset.domain === 'items' && isItemPage(source, installation)) {
      const { dir, base: entry } = path.parse(source.path)
      const parts = await filesOfPage(source.path, installation)
      const { files = [], harmful = [] } = Object.groupBy(parts, file => (belongsToPage(file) ? 'files' : 'harmful'))
      found.push({ asset, source: { ...source, path: dir, isFolder: true }, files, entry, harmful })
    } else if (asset.domain === 'itemScenes') {
      const scene = await readPortableScene(source.path, installation).catch(() => null)
      if (scene) found.push({ asset, source, files: [''], entry: '', text: JSON.stringify(scene) })
    } else if (await isInstallable(asset.domain, source)) {
      const files = await filesOf(source)
      if (files.length > 0) found.push({ asset, source, files, entry: '' })
    }
  }
  return found
}

/** Tells the page a few times a second how far the packing has come. */
async function progressOver(found: readonly FoundAsset[], progress: (progress: Progress) => void) {
  const paths = found.flatMap(({ source, files }) => files.map(file => path.join(source.path, file)))
  const sizes = await Promise.all([...new Set(paths)].map(async file => (await stat(file)).size))
  const total = sizes.reduce((sum, size) => sum + size, 0)
  let packed = 0
  let told = 0
  return (bytes: number) => {
    packed += bytes
    if (Date.now() - told < 200) return
    told = Date.now()
    const percent = Math.min(99, Math.floor((100 * packed) / total))
    progress({ scope: 'share_bundle', message: '正在打包素材...', percent, downloaded: packed, total })
  }
}
