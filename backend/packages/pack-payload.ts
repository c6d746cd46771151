import { readdirSync } from 'node:fs'
import path from 'node:path'
import * as v from 'valibot'
import { isInside } from '../../platform/files.ts'
import { rulesOfDomain } from '../../shared/asset-domains.ts'
import { flag, text } from '../../shared/outside-records.ts'
import { portableJson } from '../archives/portable-json.ts'
import { type NewArchive, type PackedFile, writeArchive } from '../archives/write-archive.ts'
import { type ProductData, writeEncryptedModel } from '../models/encrypted-models.ts'
import { readPlainModels } from '../models/plain-models.ts'
import { smallImage } from '../models/small-image.ts'
import { sealedPayload } from '../protected/sealed-payload.ts'
import { requireReadable } from '../share/asset-files.ts'
import { type AssetToShare, findAsset, listedAsset } from '../share/asset-source.ts'
import { embeddedMusic } from '../share/embedded-music.ts'
import { isInstallable } from '../share/installable.ts'
import { filesOfPage } from '../share/item-page.ts'
import { packAsset, readShareableModel } from '../share/pack-asset.ts'
import { withUnfinished } from '../unfinished.ts'
import { type Installation, installationAt } from '../vts/installation.ts'
import type { PackageAsset } from './manifest.ts'

/** Names the file in a web item's folder that VTube Studio opens. */
const composition = v.looseObject({ entry: text })

/** The page's record of an asset to be packed. */
export const exportRecord = v.looseObject({
  ...listedAsset.entries,
  assetId: v.string(),
  vtsRoot: text,
  /** True if the asset has no file of its own: the launcher packs `data` as JSON. */
  allowGeneratedPayload: flag,
  data: v.optional(v.unknown()),
})
export type ExportRecord = Readonly<v.InferOutput<typeof exportRecord>>

export interface PackedPayload extends PackedFile {
  readonly path: string
  readonly isEncrypted: boolean
  /** Files of a web page that were left out, since launchers refuse to unpack them. */
  readonly harmful?: readonly string[]
}

/** What is packed for an asset: a JSON record, music from a workflow, or files on this computer. */
export type PayloadSource =
  | { readonly kind: 'content'; readonly content: Buffer; readonly extension: string }
  | (AssetToShare & { readonly kind: 'files' | 'page' })

/** Returns null if the asset isn't on this computer. Throws if the disk can't be read. */
export async function findPayload({ domain }: PackageAsset, record: ExportRecord): Promise<PayloadSource | null> {
  if (record.allowGeneratedPayload || rulesOfDomain(domain)?.payload === 'record') {
    return record.data ? { kind: 'content', content: Buffer.from(portableJson(record.data)), extension: '' } : null
  }
  const music = embeddedMusic(record)
  if (music) return { kind: 'content', content: music.content, extension: path.extname(music.fileName) }
  const installation = installationAt(record.vtsRoot)
  if (domain === 'webCompositions') {
    const page = await findPage(record, installation)
    if (!page) return null
    const { folder, files } = await filesOfPage(page.path, installation)
    await requireReadable(folder, files)
    return { ...page, kind: 'page' }
  }
  const source = await findAsset(record, installation)
  return source && (await isInstallable(record.domain, source)) ? { ...source, kind: 'files' } : null
}

/**
 * Packs an asset and returns its path in the package. `temporaryFile` is a path for the archive that a folder is packed
 * into first.
 */
export async function packPayload(
  archive: NewArchive,
  source: PayloadSource,
  { asset, record, pathInPackage, temporaryFile }: PackOptions,
): Promise<PackedPayload> {
  if (source.kind === 'content') {
    const target = withExtension(pathInPackage, source.extension)
    return { path: target, isEncrypted: false, ...archive.addContent(target, source.content) }
  }
  const { isFolder, isSealed } = source
  const seals = asset.payload.encrypted && !isSealed
  const add = async (file: string, extension: string): Promise<PackedPayload> => {
    const target = withExtension(pathInPackage, extension)
    const packed =
      seals && extension !== '.dat'
        ? archive.addChunks(target, sealedPayload(file, isFolder))
        : archive.addFile(target, file)
    return { path: target, isEncrypted: seals || isSealed, ...(await packed) }
  }
  if (!isFolder && source.kind === 'files') return add(source.path, path.extname(pathInPackage))
  return withUnfinished(temporaryFile, async () => {
    if (seals && asset.domain === 'models') {
      await writeEncryptedModel(source.path, productOf(source.path), temporaryFile, readShareableModel)
      return add(temporaryFile, '.dat')
    }
    const harmful = await writeArchive(temporaryFile, async folder => {
      if (source.kind === 'page') return packPage(folder, source.path, record)
      await packAsset(folder, source, path.basename(source.path), () => {})
      return []
    })
    return { ...(await add(temporaryFile, '.zip')), harmful }
  })
}

export interface PackOptions {
  readonly asset: PackageAsset
  readonly record: ExportRecord
  /** Path in the package. */
  readonly pathInPackage: string
  readonly temporaryFile: string
}

/** Finds the page of a web item. The item's record names its folder among VTube Studio's items, and the file in it. */
async function findPage(record: ExportRecord, installation: Installation): Promise<AssetToShare | null> {
  const { entry } = v.parse(composition, record.data ?? {})
  const page = path.join(record.sourcePath, ...entry.split('/'))
  const source = await findAsset({ ...record, domain: 'items', sourcePath: page, fileName: '' }, installation)
  return source && !source.isFolder && !source.isSealed ? source : null
}

/**
 * Packs the page of a web item with its files, if they are in the item's folder. Returns the files that were left out.
 */
async function packPage(archive: NewArchive, page: string, record: ExportRecord): Promise<readonly string[]> {
  const { folder, files, harmful, hidden } = await filesOfPage(page, installationAt(record.vtsRoot))
  const ownFiles = files.map(name => path.join(folder, name)).filter(file => isInside(record.sourcePath, file))
  for (const file of ownFiles) {
    await archive.addFile(path.relative(record.sourcePath, file).split(path.sep).join('/'), file)
  }
  return [...harmful, ...hidden]
}

function productOf(folder: string): ProductData {
  const [model] = readPlainModels(folder, readdirSync(folder))
  const name = model?.entry.model_name ?? path.basename(folder)
  const icon = model?.icon ? smallImage(model.icon) : null
  return { product_name: name, model_name: name, author: '', is_free: false, icon: icon ?? '' }
}

/**
 * Appends the extension instead of replacing what follows a dot: in folder names, this part can be all that differs.
 */
function withExtension(pathInPackage: string, extension: string): string {
  return pathInPackage.endsWith(extension) ? pathInPackage : pathInPackage.replace(/\.dat$/, '') + extension
}
