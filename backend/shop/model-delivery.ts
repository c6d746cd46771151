import { existsSync } from 'node:fs'
import path from 'node:path'
import { insideFolder } from '../../platform/files.ts'
import { isVtsFolder } from '../../platform/vts-search.ts'
import type { Progress } from '../command.ts'
import { digestFiles } from '../content-digest.ts'
import { putInPlace, withModelDownload } from '../downloads/model-download.ts'
import type { PartialDownload } from '../downloads/partial-download.ts'
import { findModelFiles, type ProductData, readProductIfKnown } from '../models/encrypted-models.ts'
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
  const tell = (downloaded: number, _total: number, speed = 0) =>
    progress({ downloaded, total: size, percent: Math.floor((100 * downloaded) / size), speed })
  return withModelDownload(model, vtsFolder, tell, download => {
    tell(size, size)
    return take(download, file)
  })
}

/** Throws when there is no VTube Studio to put a model into. */
export function requireVtsFolder(vtsFolder: string): void {
  if (!isVtsFolder(vtsFolder)) throw new ServiceFailure('folderUnknown')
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

async function take(partial: PartialDownload, file: string): Promise<Delivery> {
  const product = readProductIfKnown(partial.file)
  const earlier = product && (await findSameModel(path.dirname(file), product))
  const isKept = earlier && product.is_free && !earlier.product.is_free
  if (product && !isKept) {
    // Under its old name a model keeps the hotkeys and settings that the user made.
    await putInPlace(partial, earlier?.file ?? unusedName(file))
  }
  await partial.remove()
  if (!product) throw new ServiceFailure('notAModel')
  return isKept ? 'kept' : 'delivered'
}

async function findSameModel(vtsFolder: string, wanted: ProductData) {
  for (const file of await findModelFiles(vtsFolder)) {
    const product = readProductIfKnown(file)
    if (product && isSameModel(product, wanted)) return { file, product }
  }
  return null
}

/** A free version may be sold under another name than the full one. */
function isSameModel(one: ProductData, other: ProductData): boolean {
  if (one.model_name === '' || one.model_name !== other.model_name) return false
  return one.product_name === other.product_name || one.is_free !== other.is_free
}

function unusedName(file: string): string {
  const { dir, name, ext } = path.parse(file)
  for (let number = 1; ; number += 1) {
    const candidate = number === 1 ? file : path.join(dir, `${name} (${number})${ext}`)
    if (!existsSync(candidate)) return candidate
  }
}
