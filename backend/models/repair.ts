import { createHash } from 'node:crypto'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { replaceFile } from '../../platform/files.ts'
import { isRecord, textOf } from '../../shared/records.ts'
import type { Progress } from '../command.ts'
import { SpeedMeter } from '../downloads/partial-download.ts'
import { secureAddress } from '../services/addresses.ts'
import { isWhole, type ProductData, readProduct } from './encrypted-models.ts'
import { DamagedFile } from './sealed-file.ts'

type Download = Required<Pick<Progress, 'downloaded' | 'total' | 'speed'>>

export type RepairOutcome = 'repaired' | 'not damaged' | 'manual'

/**
 * Replaces a damaged model file by the maker's own copy. Only a file that still tells what it is can be matched to one;
 * the old file stays until the new one has proved whole and the same model.
 */
export async function repairModelFile(file: string, onProgress: (download: Download) => void): Promise<RepairOutcome> {
  const product = readDamagedProduct(file)
  if (!product) return 'manual'
  if (isWhole(file)) return 'not damaged'
  const replacement = await findReplacement(product)
  if (!replacement) return 'manual'
  const content = await download(replacement, onProgress)
  if (!(await isSameModel(content, product))) return 'manual'
  await replaceFile(file, content)
  return 'repaired'
}

function readDamagedProduct(file: string): ProductData | null {
  try {
    return readProduct(file)
  } catch (error) {
    if (error instanceof DamagedFile) return null
    throw error
  }
}

interface Replacement {
  readonly url: URL
  readonly sha256: string
}

/** Asks the maker's service, whose address is the setting `QUOREL_MODEL_SERVICE`. It may have no file for this model. */
async function findReplacement({ icon: _, ...product }: ProductData): Promise<Replacement | null> {
  const service = process.env.QUOREL_MODEL_SERVICE
  if (!service) return null
  const answer = await fetch(secureAddress(`${service.replace(/\/$/, '')}/model-replacement`), {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(product),
    signal: AbortSignal.timeout(20_000),
  })
  if (!answer.ok) throw new Error(`The model service answered ${answer.status}`)
  const found: unknown = await answer.json()
  if (!isRecord(found) || !/^[0-9a-f]{64}$/i.test(textOf(found.sha256))) return null
  return { url: secureAddress(textOf(found.url)), sha256: textOf(found.sha256).toLowerCase() }
}

async function download({ url, sha256 }: Replacement, onProgress: (download: Download) => void): Promise<Buffer> {
  const answer = await fetch(url)
  if (!answer.ok || !answer.body) throw new Error(`The download failed with ${answer.status}`)
  const total = Number(answer.headers.get('content-length'))
  const pieces: Uint8Array[] = []
  const meter = new SpeedMeter((downloaded, speed) => total > 0 && onProgress({ downloaded, total, speed }))
  for await (const piece of answer.body) {
    pieces.push(piece)
    meter.add(piece.length)
  }
  const content = Buffer.concat(pieces)
  if (createHash('sha256').update(content).digest('hex') !== sha256) throw new Error('The downloaded file is damaged')
  return content
}

async function isSameModel(content: Buffer, product: ProductData): Promise<boolean> {
  const folder = await mkdtemp(path.join(os.tmpdir(), 'model-repair-'))
  try {
    const file = path.join(folder, 'model.dat')
    await writeFile(file, content)
    const found = readDamagedProduct(file)
    return found?.product_name === product.product_name && found.model_name === product.model_name && isWhole(file)
  } finally {
    await rm(folder, { recursive: true })
  }
}
