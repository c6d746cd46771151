import path from 'node:path'
import * as v from 'valibot'
import { putInPlace, withModelDownload } from '../downloads/model-download.ts'
import type { DownloadWatch, PartialDownload } from '../downloads/partial-download.ts'
import { ask } from '../services/ask.ts'
import { text } from '../services/shapes.ts'
import { isWhole, type ProductData, readProductIfKnown } from './encrypted-models.ts'

export type RepairOutcome = 'repaired' | 'not damaged' | 'manual'

/**
 * Replaces a damaged model file by the maker's own copy. Only a file that still tells what it is can be matched to one;
 * the old file stays until the new one has proved whole and the same model.
 */
export async function repairModelFile(file: string, onProgress: DownloadWatch['onProgress']): Promise<RepairOutcome> {
  const product = readProductIfKnown(file)
  if (!product) return 'manual'
  if (isWhole(file)) return 'not damaged'
  const copy = await findCopy(product)
  if (!copy) return 'manual'
  return withModelDownload(copy, path.dirname(file), onProgress, download => replace(file, product, download))
}

async function replace(file: string, product: ProductData, download: PartialDownload): Promise<RepairOutcome> {
  const isRight = isSameModel(download.file, product)
  if (isRight) await putInPlace(download, file)
  await download.remove()
  return isRight ? 'repaired' : 'manual'
}

const copyOrNone = v.union([
  v.object({ url: text, sha256: v.pipe(v.string(), v.regex(/^[0-9a-f]{64}$/i)) }),
  v.object({ manual: v.literal(true) }),
])

/** The maker has no copy of every model, and not every launcher knows whom to ask. */
async function findCopy({ icon: _, ...product }: ProductData) {
  if (!process.env.QUOREL_MODEL_SERVICE) return null
  const question = { service: 'models', request: 'model-replacement', content: product, session: null } as const
  const answer = await ask({ ...question, answer: copyOrNone })
  return 'url' in answer ? answer : null
}

function isSameModel(file: string, product: ProductData): boolean {
  const found = readProductIfKnown(file)
  return found?.product_name === product.product_name && found.model_name === product.model_name && isWhole(file)
}
