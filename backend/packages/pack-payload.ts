import { readdirSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import path from 'node:path'
import * as v from 'valibot'
import { isInside, isPlainFileName, isSamePath } from '../../platform/files.ts'
import { flag, listOf, text } from '../../shared/outside-records.ts'
import { type NewArchive, type Packed, writeArchive } from '../archives/write-archive.ts'
import { belongsToPage } from '../assets/file-kinds.ts'
import { type ProductData, writeEncryptedModel } from '../models/encrypted-models.ts'
import { readPlainModels } from '../models/plain-models.ts'
import { smallPicture } from '../models/small-picture.ts'
import { sealedPayload } from '../protected/sealed-payload.ts'
import { type AssetSource, findAsset, listedAsset } from '../share/asset-source.ts'
import { filesBelow, packAsset, readForOthers } from '../share/pack-asset.ts'
import { withUnfinished } from '../unfinished.ts'
import { type Installation, installationAt } from '../vts/installation.ts'
import type { PackageAsset } from './manifest.ts'

const composition = v.looseObject({
  type: text,
  entry: text,
  contentManifest: v.fallback(v.looseObject({ files: listOf(v.looseObject({ relativePath: v.string() })) }), {
    files: [],
  }),
})

/** What the page says about an asset that is to be packed. */
export const exportRecord = v.looseObject({
  ...listedAsset.entries,
  assetId: v.string(),
  vtsRoot: text,
  /** The payload is written from `data`. */
  allowGeneratedPayload: flag,
  data: v.optional(v.unknown()),
})
export type ExportRecord = Readonly<v.InferOutput<typeof exportRecord>>

export interface PackedPayload extends Packed {
  readonly path: string
  readonly isEncrypted: boolean
  /** Files of a page that no launcher would unpack. */
  readonly harmful?: readonly string[]
}

/** Domains whose assets are settings, not files. */
const settingsDomains = ['cameras', 'colorOverlay', 'expressions']

/** Null when the asset is not on this computer. `aside` is a place for an archive that goes into the package. */
export async function packPayload(
  archive: NewArchive,
  asset: PackageAsset,
  record: ExportRecord,
  place: string,
  aside: string,
): Promise<PackedPayload | null> {
  if (record.allowGeneratedPayload || settingsDomains.includes(asset.domain)) {
    if (!record.data) return null
    return { path: place, isEncrypted: false, ...archive.addText(place, JSON.stringify(record.data, null, 2)) }
  }
  const installation = installationAt(record.vtsRoot)
  const source = isSceneFile(record) ? await findSceneFile(record, installation) : await findAsset(record, installation)
  if (!source) return null
  const { isFolder, isSealed } = source
  const seals = asset.payload.encrypted && !isSealed
  const add = async (file: string, ending: string): Promise<PackedPayload> => {
    const target = withEnding(place, ending)
    const packed =
      seals && ending !== '.dat'
        ? archive.addPieces(target, sealedPayload(file, isFolder))
        : archive.addFile(target, file)
    return { path: target, isEncrypted: seals || isSealed, ...(await packed) }
  }
  if (!isFolder) return add(source.path, path.extname(place))
  return withUnfinished(aside, async () => {
    if (seals && asset.domain === 'models') {
      await writeEncryptedModel(source.path, productOf(source.path), aside, readForOthers)
      return add(aside, '.dat')
    }
    const harmful = await writeArchive(aside, async folder => {
      if (asset.domain === 'webCompositions') return packPage(folder, source.path, record, installation)
      await packAsset(folder, source, path.basename(source.path), () => {})
      return []
    })
    return { ...(await add(aside, '.zip')), harmful }
  })
}

function isSceneFile({ domain, data }: ExportRecord): boolean {
  return domain === 'webCompositions' || v.parse(composition, data ?? {}).type === 'itemSceneBinding'
}

/** Saved scenes show files among VTube Studio's items, and no others. */
async function findSceneFile({ sourcePath }: ExportRecord, { items }: Installation): Promise<AssetSource | null> {
  const entry = isInside(items, sourcePath) ? await stat(sourcePath).catch(() => null) : null
  return entry && { path: sourcePath, isFolder: entry.isDirectory(), isSealed: false }
}

/** A page that lies among the items takes only its own files along. Gives those that stay out. */
async function packPage(
  archive: NewArchive,
  folder: string,
  { data }: ExportRecord,
  { items }: Installation,
): Promise<readonly string[]> {
  const { entry, contentManifest } = v.parse(composition, data ?? {})
  const listed = contentManifest.files.map(({ relativePath }) => relativePath)
  // A film of gigabytes may not have been looked at yet, and what a package has brought has a folder of its own
  const files = listed.length > 0 ? listed : isSamePath(folder, items) ? [entry] : await filesBelow(folder)
  const belongs = (file: string) => file.split('/').every(isPlainFileName) && belongsToPage(file)
  for (const file of files.filter(belongs)) await archive.addFile(file, path.join(folder, file))
  return files.filter(file => !belongs(file))
}

function productOf(folder: string): ProductData {
  const [model] = readPlainModels(folder, readdirSync(folder))
  const name = model?.entry.model_name ?? path.basename(folder)
  const icon = model?.icon ? smallPicture(model.icon) : null
  return { product_name: name, model_name: name, author: '', is_free: false, icon: icon ?? '' }
}

/** What follows a dot in the name of a folder may be all that tells it from another. */
function withEnding(place: string, ending: string): string {
  return place.endsWith(ending) ? place : place.replace(/\.dat$/, '') + ending
}
