import path from 'node:path'
import * as v from 'valibot'
import { installDownload, withModelDownload } from '../downloads/model-download.ts'
import type { DownloadWatch, StoredDownload } from '../downloads/stored-download.ts'
import { ask } from '../services/ask.ts'
import { text } from '../services/shapes.ts'
import { isIntact, type ProductData, readProductIfKnown } from './encrypted-models.ts'

export type RepairOutcome = 'repaired' | 'not damaged' | 'manual'

/**
 * Replaces a damaged model file by the maker's copy, if its product data are readable. The old file stays until the
 * download is verified and proves to be the same model.
 */
export async function repairModelFile(file: string, onProgress: DownloadWatch['onProgress']): Promise<RepairOutcome> {
  const product = readProductIfKnown(file)
  if (!product) return 'manual'
  if (isIntact(file)) return 'not damaged'
  const copy = await findCopy(product)
  if (!copy) return 'manual'
  return withModelDownload(copy, path.dirname(file), onProgress, download => replace(file, product, download))
}

async function replace(file: string, product: ProductData, download: StoredDownload): Promise<RepairOutcome> {
  const isSameModelIntact = isSameModel(download.file, product)
  if (isSameModelIntact) await installDownload(download, file)
  await download.remove()
  return isSameModelIntact ? 'repaired' : 'manual'
}

const copyOrNone = v.union([
  v.object({ url: text, sha256: v.pipe(v.string(), v.regex(/^[0-9a-f]{64}$/i)) }),
  v.object({ manual: v.literal(true) }),
])

/** Asks the maker's service for a copy. Null when it has none, or when no service is configured. */
async function findCopy({ icon: _, ...product }: ProductData) {
  if (!process.env.QUOREL_MODEL_SERVICE) return null
  const question = { service: 'models', request: 'model-replacement', content: product, session: null } as const
  const answer = await ask({ ...question, answer: copyOrNone })
  return 'url' in answer ? answer : null
}

function isSameModel(file: string, product: ProductData): boolean {
  const found = readProductIfKnown(file)
  return found?.product_name === product.product_name && found.model_name === product.model_name && isIntact(file)
}
