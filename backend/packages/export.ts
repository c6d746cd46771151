/*
 * Builds a package archive from a manifest, its workflows and the asset files on disk. The assets
 * are packed first, because the manifest must state the path, digest and encryption that each of
 * them ended up with; manifest.json is therefore the last record to be added. The map of payloads,
 * keyed by asset ID, carries these results from packAssets to the functions that rewrite the
 * manifest. An asset whose file isn't found doesn't stop the export but is reported as skipped.
 */
import * as v from 'valibot'
import { listOf, text } from '../../shared/outside-records.ts'
import { RUNTIME_DECRYPTION } from '../../shared/protected-assets.ts'
import { filledMembers, isRecord } from '../../shared/records.ts'
import { type ChangedPages, changedPages, type WebPage } from '../../shared/web-pages.ts'
import { type NewArchive, writeArchive } from '../archives/write-archive.ts'
import type { Progress } from '../command.ts'
import { anyFailureOf } from '../failures.ts'
import { type PinnedItem, pinnedItemsOf } from '../share/asset-files.ts'
import { requireBounds } from '../share/require-bounds.ts'
import {
  insidePackage,
  type PackageAsset,
  type PackagedPreset,
  type PackageManifest,
  packageManifest,
  payloadPathOf,
} from './manifest.ts'
import { exportRecord, findPayload, type PackedPayload, packPayload } from './pack-payload.ts'
import { PackageMedia } from './package-media.ts'
import { distinctPaths } from './payload-paths.ts'

export const exportRequest = v.object({
  manifest: packageManifest,
  workflows: listOf(v.object({ workflowPath: text, workflow: v.looseObject({}) })),
  assets: listOf(exportRecord),
  outputPath: v.pipe(v.string(), v.minLength(1)),
})
export type ExportRequest = Readonly<v.InferOutput<typeof exportRequest>>

export interface ExportedPackage extends ChangedPages {
  readonly outputPath: string
  readonly assetCount: number
  readonly skippedCount: number
  /** Assets that the manifest lists but whose files are missing. Such a package should not be published. */
  readonly skippedAssets: readonly SkippedAsset[]
  /** Files of a web page that were left out because Windows would run them. */
  readonly harmful?: readonly string[]
  /** Items that were left out because they are pinned to a model. */
  readonly pinnedItems?: readonly PinnedItem[]
  /** Names of the models whose files are in the package. */
  readonly models?: readonly string[]
}

interface SkippedAsset {
  /**
   * For a missing image or video of a preset, this holds the file as named by PackageMedia instead
   * of an asset ID.
   */
  readonly assetId: string
  readonly reason: string
}

/** Packs workflows and their assets into one file, which appears only when it is complete. */
export async function exportPackage(
  request: ExportRequest,
  progress: (progress: Progress) => void,
): Promise<ExportedPackage> {
  const { manifest, outputPath } = request
  // Comes before writeArchive, so a request that is refused here never starts an archive.
  requireBounds(manifest, ...request.workflows)
  // Shared by all addRecord calls below; changedPages must read it after the last of them.
  const pages: WebPage[] = []
  return writeArchive(outputPath, async archive => {
    const { payloads, skipped, pinnedItems } = await packAssets(archive, request, progress)
    for (const { workflowPath, workflow } of request.workflows) {
      if (insidePackage('', workflowPath)) archive.addRecord(workflowPath, workflow, pages)
    }
    const media = new PackageMedia(archive)
    const livePresets = []
    // The preview path is renewed before packPreset sees the preset, since an asset may lie
    // elsewhere in the package than the manifest said.
    for (const preset of manifest.livePresets)
      livePresets.push(await media.packPreset(withNewPaths(preset, manifest, payloads)))
    // Assets that weren't packed stay in the manifest, with an empty path and digest.
    const assets = manifest.assets.map(asset => withPackedFile(asset, payloads.get(asset.assetId)))
    const assetRegistry = manifest.assetRegistry.map(entry => withPackedFile(entry, payloads.get(entry.assetId)))
    const content = { ...manifest, assets, assetRegistry, livePresets }
    archive.addRecord('manifest.json', content, pages)

    const skippedAssets = [
      ...skipped,
      ...media.missing.map(file => ({ assetId: file, reason: '找不到该图片或视频，或其格式不受支持' })),
    ]
    const models = manifest.assets.filter(({ assetId, domain }) => domain === 'models' && payloads.has(assetId))
    // These two needn't add up to the number of assets, as missing preset media count as skipped
    // too. With five assets, four of them packed, and two missing images, they are 4 and 3.
    const counts = { assetCount: payloads.size, skippedCount: skippedAssets.length }
    return {
      outputPath,
      ...counts,
      skippedAssets,
      ...changedPages(pages),
      ...filledMembers({
        harmful: [...payloads.values()].flatMap(payload => payload.harmful ?? []),
        pinnedItems,
        models: models.map(({ title }) => title),
      }),
    }
  })
}

type Payloads = ReadonlyMap<string, PackedPayload>

async function packAssets(
  archive: NewArchive,
  { manifest, assets, outputPath }: ExportRequest,
  progress: (progress: Progress) => void,
) {
  const records = new Map(assets.map(record => [record.assetId, record]))
  const payloads = new Map<string, PackedPayload>()
  const skipped: SkippedAsset[] = []
  const pinnedItems: PinnedItem[] = []
  const paths = [...distinctPaths(manifest.assets)]
  for (const [index, [assetId, pathInPackage]] of paths.entries()) {
    // Counts the assets before this one: three assets give 0, 33 and 66, so packing never reports
    // 100 here.
    const percent = Math.floor((100 * index) / paths.length)
    progress({ scope: 'share_bundle', key: 'progress.packingPreset', message: '正在打包直播预设...', percent })
    const asset = manifest.assets.find(candidate => candidate.assetId === assetId)
    const record = records.get(assetId)
    // Being async, this turns the stored error of an unreadable asset into a rejection, which the
    // catch below handles like a failure of findPayload.
    const findSource = async () => {
      if (archive.unreadable.has(assetId)) throw archive.unreadable.get(assetId)
      return asset && record ? findPayload(asset, record) : null
    }
    // After an error the source is undefined, not null. The asset is thus listed once, with the
    // reason of the error, and the check for null doesn't add it again.
    const source = await findSource().catch(
      error => void skipped.push({ assetId, reason: anyFailureOf(error).error ?? '' }),
    )
    if (source === null) skipped.push({ assetId, reason: '找不到素材文件' })
    if (!asset || !record || !source) continue
    // The index keeps the temporary files of different assets apart: for "own.zip" and index 2 it
    // is "own.zip.2.part".
    const aside = `${outputPath}.${index}.part`
    const options = { asset, record, pathInPackage, temporaryFile: aside }
    payloads.set(assetId, await archive.tryToPack(assetId, () => packPayload(archive, source, options)))
    if (asset.domain === 'models' && source.kind === 'files') {
      pinnedItems.push(...(await pinnedItemsOf(asset.title, source)))
    }
  }
  return { payloads, skipped, pinnedItems }
}

/**
 * Returns the manifest's entry for a packed asset. An asset that is encrypted on this computer is always marked as
 * encrypted.
 */
function withPackedFile(asset: PackageAsset, packed: PackedPayload | undefined): PackageAsset {
  // The cover and preview may name the payload itself, so the old path is needed to find and
  // replace it there.
  const before = payloadPathOf(asset)
  const path = packed?.path ?? ''
  const sha256 = packed?.sha256 ?? ''
  // What happened during packing outweighs the manifest. The flag of the manifest stays only where
  // there is no such result.
  const encrypted = packed?.isEncrypted ?? asset.payload.encrypted
  const encryptionMembers = {
    runtimeProtection: 'encrypted-vfs',
    protection: { mode: 'encrypted_payload', runtime: 'vfs', decryptPolicy: RUNTIME_DECRYPTION },
  }
  // The encryption members come last to override those of the asset. If it isn't encrypted,
  // nothing is spread and its existing members stay as they are.
  return {
    ...asset,
    cover: withPath(asset.cover, before, path),
    preview: withPath(asset.preview, before, path),
    payload: { ...asset.payload, path, sha256, encrypted },
    payloadPath: path,
    sha256,
    ...(encrypted && encryptionMembers),
  }
}

/** Updates the path of the preset's preview image if the image is an asset that got another path in the package. */
function withNewPaths(preset: PackagedPreset, { assets }: PackageManifest, payloads: Payloads): PackagedPreset {
  const own = assets.filter(({ assetId }) => preset.dependencies.includes(assetId))
  // Two assets can have the same payload path, so the preset's own dependencies are searched
  // before all others.
  const shown = [...own, ...assets].find(asset => payloadPathOf(asset) === preset.preview.image)
  if (!shown) return preset
  return { ...preset, preview: { ...preset.preview, image: payloads.get(shown.assetId)?.path } }
}

function withPath(media: unknown, before: string, path: string): unknown {
  // Without the check for an empty path, every empty member would be overwritten with the new
  // path.
  if (!isRecord(media) || before === '') return media
  // Replaces whole values at the top level only. If "a.png" became "b.png", { image: "a.png",
  // width: 5 } turns into { image: "b.png", width: 5 }, while nested records are left alone.
  return Object.fromEntries(Object.entries(media).map(([name, value]) => [name, value === before ? path : value]))
}
