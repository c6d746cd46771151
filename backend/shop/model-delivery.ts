import path from 'node:path'
import { isThereSync } from '../../platform/file-lookup.ts'
import { insideFolder } from '../../platform/files.ts'
import { readEach } from '../../platform/read-each.ts'
import { isVtsFolder } from '../../platform/vts-search.ts'
import type { Progress } from '../command.ts'
import { digestFiles } from '../content-digest.ts'
import { installDownload, withModelDownload } from '../downloads/model-download.ts'
import type { StoredDownload } from '../downloads/stored-download.ts'
import { findModelFiles, type ProductData, readProduct, readProductIfKnown } from '../models/encrypted-models.ts'
import { ServiceFailure } from '../services/failures.ts'

/** A model file that a web service offers for download. */
export interface OfferedModel {
  readonly url: string
  readonly size: number
  /** SHA-256 of the whole file. A download with another hash is rejected. */
  readonly sha256: string
  readonly file_name: string
}

/** `kept`: the user already has the bought version of a model that is offered for free, and keeps it. */
export type Delivery = 'delivered' | 'kept'

/** Downloads a model file. An earlier file of the same model is replaced only once the new one is complete. */
export async function deliverModel(
  model: OfferedModel,
  vtsFolder: string,
  progress: (progress: Progress) => void,
): Promise<Delivery> {
  const file = modelPath(vtsFolder, model.file_name)
  const { size } = model
  if (await isInstalled(model, file)) {
    progress({ downloaded: size, total: size, percent: 100 })
    return 'delivered'
  }
  const report = (downloaded: number, _total: number, speed = 0) =>
    progress({ downloaded, total: size, percent: Math.floor((100 * downloaded) / size), speed })
  return withModelDownload(model, vtsFolder, report, download => {
    report(size, size)
    return install(download, file)
  })
}

/** Throws when the folder doesn't contain VTube Studio. */
export function requireVtsFolder(vtsFolder: string): void {
  if (!isVtsFolder(vtsFolder)) throw new ServiceFailure('folderUnknown')
}

function modelPath(vtsFolder: string, name: string): string {
  requireVtsFolder(vtsFolder)
  const file = insideFolder(vtsFolder, name)
  if (!file || !/[^.]\.dat$/i.test(name)) throw new ServiceFailure('notAModel')
  return file
}

/** False also for a file that can't be read: the model is then installed beside it. */
async function isInstalled({ size, sha256 }: OfferedModel, file: string): Promise<boolean> {
  if (!isThereSync(file)) return false
  const [found] = await digestFiles(path.dirname(file), [path.basename(file)]).catch(() => [])
  return found?.size === size && found.sha256 === sha256.toLowerCase()
}

async function install(download: StoredDownload, file: string): Promise<Delivery> {
  const product = readProductIfKnown(download.file)
  const earlier = product && (await findSameModel(path.dirname(file), product))
  const isKept = earlier && product.is_free && !earlier.product.is_free
  if (product && !isKept) {
    // Keep the old file name, which the user's hotkeys and settings belong to
    await installDownload(download, earlier?.file ?? unusedName(file))
  }
  await download.remove()
  if (!product) throw new ServiceFailure('notAModel')
  return isKept ? 'kept' : 'delivered'
}

/** Finds the file of an earlier download. A model file that can't be read is skipped, since it stays as it is. */
async function findSameModel(vtsFolder: string, wanted: ProductData) {
  const files = await findModelFiles(vtsFolder)
  const { found } = await readEach(files, async file => ({ file, product: readProduct(file) }))
  return found.find(({ product }) => isSameModel(product, wanted))
}

/** Compares the product data of two models. A free version may have another product name than the full one. */
function isSameModel(one: ProductData, other: ProductData): boolean {
  if (one.model_name === '' || one.model_name !== other.model_name) return false
  return one.product_name === other.product_name || one.is_free !== other.is_free
}

function unusedName(file: string): string {
  const { dir, name, ext } = path.parse(file)
  for (let number = 1; ; number += 1) {
    const candidate = number === 1 ? file : path.join(dir, `${name} (${number})${ext}`)
    if (!isThereSync(candidate)) return candidate
  }
}
