import { existsSync } from 'node:fs'
import path from 'node:path'
import { availableBytes } from '../../platform/disk-space.ts'
import { insideFolder, renamePatiently } from '../../platform/files.ts'
import type { Progress } from '../command.ts'
import { digestFiles } from '../content-digest.ts'
import { explainDisk } from '../disk-faults.ts'
import { type DownloadWatch, PartialDownload, removeStaleDownloads } from '../downloads/partial-download.ts'
import { findModelFiles, type ProductData, readProduct } from '../models/encrypted-models.ts'
import { DamagedFile } from '../models/sealed-file.ts'
import { tryClaim } from '../runtime/claim.ts'
import { secureAddress } from '../services/addresses.ts'
import { ServiceFailure } from '../services/failures.ts'

/** A model file as a service offers it. */
export interface OfferedModel {
  readonly url: string
  readonly size: number
  /** Of the whole content; nothing else is taken for the model. */
  readonly sha256: string
  readonly file_name: string
}

/** `kept`: the user has bought what is offered for free here, and keeps that. */
export type Delivery = 'delivered' | 'kept'

/** Brings a model file into the VTube Studio folder. An earlier file of the same model stays until the new one is whole. */
export async function deliverModel(
  model: OfferedModel,
  vtsFolder: string,
  progress: (progress: Progress) => void,
): Promise<Delivery> {
  const file = modelPath(vtsFolder, model.file_name)
  const { size } = model
  if (await isThere(model, file)) {
    progress({ downloaded: size, total: size, percent: 100 })
    return 'delivered'
  }
  const claim = await tryClaim(`download-${model.sha256}`)
  if (!claim) throw new ServiceFailure('downloadRunning')
  try {
    // On the disk of the VTube Studio folder, so that the finished file only changes its name.
    const downloads = path.join(vtsFolder, '.launcher-downloads')
    await removeStaleDownloads(downloads)
    const partial = new PartialDownload(downloads, secureAddress(model.url), model.sha256)
    const watch: DownloadWatch = {
      onConnect: () => {},
      onProgress: (downloaded, _total, speed) =>
        progress({ downloaded, total: size, percent: Math.floor((100 * downloaded) / size), speed }),
      requireRoom: bytes => requireRoom(vtsFolder, bytes),
    }
    await partial.complete(patience, watch).catch(explainDisk)
    progress({ downloaded: size, total: size, percent: 100 })
    return await putInPlace(await proved(partial, model), file)
  } finally {
    await claim.release()
  }
}

/** Seconds without a single byte. */
const patience = 60

async function proved(partial: PartialDownload, { sha256 }: OfferedModel): Promise<PartialDownload> {
  if ((await partial.sha256()) === sha256.toLowerCase()) return partial
  await partial.remove()
  throw new ServiceFailure('downloadDamaged')
}

async function requireRoom(folder: string, bytes: number): Promise<void> {
  if ((await availableBytes(folder)) < bytes) throw new ServiceFailure('diskFull')
}

/** Throws when there is no folder to put a model into. */
export function requireVtsFolder(vtsFolder: string): void {
  if (!vtsFolder || !existsSync(vtsFolder)) throw new ServiceFailure('folderUnknown')
}

function modelPath(vtsFolder: string, name: string): string {
  requireVtsFolder(vtsFolder)
  const file = insideFolder(vtsFolder, name)
  if (!file || !/[^.]\.dat$/i.test(name)) throw new ServiceFailure('notAModel')
  return file
}

async function isThere({ size, sha256 }: OfferedModel, file: string): Promise<boolean> {
  if (!existsSync(file)) return false
  const [found] = await digestFiles(path.dirname(file), [path.basename(file)])
  return found?.size === size && found.sha256 === sha256.toLowerCase()
}

async function putInPlace(partial: PartialDownload, file: string): Promise<Delivery> {
  const product = productOf(partial.file)
  const earlier = product && (await findSameModel(path.dirname(file), product))
  const isKept = earlier && product.is_free && !earlier.product.is_free
  if (product && !isKept) {
    // Under its old name a model keeps the hotkeys and settings that the user made.
    await renamePatiently(partial.file, earlier?.file ?? unusedName(file)).catch(() => {
      throw new ServiceFailure('modelInUse')
    })
  }
  await partial.remove()
  if (!product) throw new ServiceFailure('notAModel')
  return isKept ? 'kept' : 'delivered'
}

async function findSameModel(vtsFolder: string, wanted: ProductData) {
  for (const file of await findModelFiles(vtsFolder)) {
    const product = productOf(file)
    if (product && isSameModel(product, wanted)) return { file, product }
  }
  return null
}

/** A free version may be sold under another name than the full one. */
function isSameModel(one: ProductData, other: ProductData): boolean {
  if (one.model_name === '' || one.model_name !== other.model_name) return false
  return one.product_name === other.product_name || one.is_free !== other.is_free
}

function productOf(file: string): ProductData | null {
  try {
    return readProduct(file)
  } catch (error) {
    if (error instanceof DamagedFile) return null
    throw error
  }
}

function unusedName(file: string): string {
  const { dir, name, ext } = path.parse(file)
  for (let number = 1; ; number += 1) {
    const candidate = number === 1 ? file : path.join(dir, `${name} (${number})${ext}`)
    if (!existsSync(candidate)) return candidate
  }
}
