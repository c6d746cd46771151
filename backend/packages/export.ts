import * as v from 'valibot'
import { listOf, text } from '../../shared/outside-records.ts'
import { RUNTIME_DECRYPTION } from '../../shared/protected-assets.ts'
import { isRecord } from '../../shared/records.ts'
import { type NewArchive, writeArchive } from '../archives/write-archive.ts'
import type { Progress } from '../command.ts'
import {
  insidePackage,
  type PackageAsset,
  type PackagedPreset,
  type PackageManifest,
  packageManifest,
  payloadPathOf,
} from './manifest.ts'
import { exportRecord, type PackedPayload, packPayload } from './pack-payload.ts'
import { PackageMedia } from './package-media.ts'
import { distinctPaths } from './payload-paths.ts'

export const exportRequest = v.object({
  manifest: packageManifest,
  workflows: listOf(v.object({ workflowPath: text, workflow: v.looseObject({}) })),
  assets: listOf(exportRecord),
  outputPath: v.pipe(v.string(), v.minLength(1)),
})
export type ExportRequest = Readonly<v.InferOutput<typeof exportRequest>>

export interface ExportedPackage {
  readonly outputPath: string
  readonly assetCount: number
  readonly skippedCount: number
  /** Listed in the package, but without their files: such a package is not fit to be published. */
  readonly skippedAssets: readonly { readonly assetId: string; readonly reason: string }[]
  /** Files beside those of a page that Windows would run or look into. The package does without them. */
  readonly harmful?: readonly string[]
}

/** Packs workflows and their assets into one file. It appears only when it is complete. */
export async function exportPackage(
  request: ExportRequest,
  progress: (progress: Progress) => void,
): Promise<ExportedPackage> {
  const { manifest, outputPath } = request
  return writeArchive(outputPath, async archive => {
    const payloads = await packAssets(archive, request, progress)
    for (const { workflowPath, workflow } of request.workflows) {
      if (insidePackage('', workflowPath)) archive.addText(workflowPath, JSON.stringify(workflow))
    }
    const media = new PackageMedia(archive)
    const livePresets = []
    for (const preset of manifest.livePresets)
      livePresets.push(await media.take(withNewPaths(preset, manifest, payloads)))
    const assets = manifest.assets.map(asset => described(asset, payloads.get(asset.assetId)))
    const assetRegistry = manifest.assetRegistry.map(entry => described(entry, payloads.get(entry.assetId)))
    archive.addText('manifest.json', JSON.stringify({ ...manifest, assets, assetRegistry, livePresets }, null, 2))

    const missing = manifest.assets.filter(asset => payloadPathOf(asset) !== '' && !payloads.has(asset.assetId))
    const skippedAssets = [
      ...missing.map(({ assetId }) => ({ assetId, reason: '找不到素材文件' })),
      ...media.missing.map(file => ({ assetId: file, reason: '找不到该图片或视频，或其格式不受支持' })),
    ]
    const harmful = [...payloads.values()].flatMap(payload => payload.harmful ?? [])
    const counts = { assetCount: payloads.size, skippedCount: skippedAssets.length }
    return { outputPath, ...counts, skippedAssets, ...(harmful.length > 0 && { harmful }) }
  })
}

type Payloads = ReadonlyMap<string, PackedPayload>

async function packAssets(
  archive: NewArchive,
  { manifest, assets, outputPath }: ExportRequest,
  progress: (progress: Progress) => void,
): Promise<Payloads> {
  const records = new Map(assets.map(record => [record.assetId, record]))
  const payloads = new Map<string, PackedPayload>()
  const places = [...distinctPaths(manifest.assets)]
  for (const [index, [assetId, place]] of places.entries()) {
    const percent = Math.floor((100 * index) / places.length)
    progress({ scope: 'share_bundle', message: '正在打包直播预设...', percent })
    const asset = manifest.assets.find(candidate => candidate.assetId === assetId)
    const record = records.get(assetId)
    if (!asset || !record) continue
    const payload = await packPayload(archive, asset, record, place, `${outputPath}.${index}.part`)
    if (payload) payloads.set(assetId, payload)
  }
  return payloads
}

/** The asset as it lies in the package. What is protected on this computer stays so, whatever was chosen. */
function described(asset: PackageAsset, packed: PackedPayload | undefined): PackageAsset {
  const before = payloadPathOf(asset)
  const path = packed?.path ?? ''
  const sha256 = packed?.sha256 ?? ''
  const encrypted = packed?.isEncrypted ?? asset.payload.encrypted
  const marks = {
    runtimeProtection: 'encrypted-vfs',
    protection: { mode: 'encrypted_payload', runtime: 'vfs', decryptPolicy: RUNTIME_DECRYPTION },
  }
  return {
    ...asset,
    cover: withPath(asset.cover, before, path),
    preview: withPath(asset.preview, before, path),
    payload: { ...asset.payload, path, sha256, encrypted },
    payloadPath: path,
    sha256,
    ...(encrypted && marks),
  }
}

/** The card of a preset may show one of its backgrounds, which may have got another path. */
function withNewPaths(preset: PackagedPreset, { assets }: PackageManifest, payloads: Payloads): PackagedPreset {
  const own = assets.filter(({ assetId }) => preset.dependencies.includes(assetId))
  const shown = [...own, ...assets].find(asset => payloadPathOf(asset) === preset.preview.image)
  if (!shown) return preset
  return { ...preset, preview: { ...preset.preview, image: payloads.get(shown.assetId)?.path } }
}

function withPath(media: unknown, before: string, path: string): unknown {
  if (!isRecord(media) || before === '') return media
  return Object.fromEntries(Object.entries(media).map(([name, value]) => [name, value === before ? path : value]))
}
