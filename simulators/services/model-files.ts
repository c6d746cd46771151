/*
 * Creates encrypted model files on demand and sends them over HTTP, also from a later byte.
 * `offer` builds a file and returns its address, size and digest; `send` answers requests for that
 * address. Both use one map by file name, so a file must be offered before it can be sent.
 */
import { createHash } from 'node:crypto'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { type ProductData, writeEncryptedModel } from '../../backend/models/encrypted-models.ts'
import { delay } from '../../shared/async/time-limit.ts'
import { artFolder, writeSampleModel } from '../vts/sample-models.ts'
import type { Faults } from './faults.ts'
import { newToken } from './mail-codes.ts'
import type { Visit } from './service.ts'

/** Description of a model file to create. */
export interface SoldModel {
  readonly fileName: string
  readonly productName: string
  readonly modelName: string
  readonly author: string
  /** Name of a sample PNG. */
  readonly art: string
  readonly isFree: boolean
}

interface ModelFile {
  readonly content: Buffer
  readonly sha256: string
}

/** Creates real model files, and sends them with the speed and faults that a test or the demo sets. */
export class ModelFiles {
  /** Download speed; 0 for no limit. */
  bytesPerSecond = 0
  /** Requested files, with the first requested byte. */
  readonly sent: { readonly fileName: string; readonly from: number }[] = []
  readonly #faults: Faults
  /**
   * Holds promises, so that offers made at the same time share one build and `send` can wait for
   * it.
   */
  readonly #files = new Map<string, Promise<ModelFile>>()

  constructor(faults: Faults) {
    this.#faults = faults
  }

  async offer(model: SoldModel, origin: string): Promise<object> {
    const { content, sha256 } = await this.#fileOf(model)
    const url = `${origin}/files/${encodeURIComponent(model.fileName)}?signature=${newToken()}`
    return { url, size: content.length, sha256, file_name: model.fileName }
  }

  async send({ address, request, response }: Visit): Promise<void> {
    // `/files/Inky_Painter.dat` splits into an empty string, `files` and the name, hence index 2.
    const fileName = decodeURIComponent(address.pathname.split('/')[2] ?? '')
    const fault = this.#faults.take('files')
    const file = await this.#files.get(fileName)
    if (!file || fault?.kind === 'broken') return void response.writeHead(file ? 503 : 404).end()
    // Only the start of a range counts. A missing header or a form such as `bytes=-500` gives 0,
    // which sends the file from its beginning.
    const from = Number(/^bytes=(\d+)-/.exec(request.headers.range ?? '')?.[1] ?? 0)
    const { length } = file.content
    // Returns before `sent` is extended, so refused ranges do not appear there.
    if (from >= length) return void response.writeHead(416, { 'Content-Range': `bytes */${length}` }).end()
    this.sent.push({ fileName, from })

    // The ETag and the offered digest remain those of the intact file, so the client can detect
    // the damage by its own digest.
    const content = fault?.kind === 'damage' ? damaged(file.content) : file.content
    // The percentage refers to the whole file, not to the requested rest: 40 % of 1000 bytes ends
    // at byte 400, even when the client resumes at 300. `Content-Length` still promises everything
    // up to the end.
    const end = fault?.kind === 'cut' ? Math.floor((content.length * fault.percent) / 100) : content.length
    response.writeHead(from > 0 ? 206 : 200, {
      'Content-Type': 'application/octet-stream',
      'Content-Length': content.length - from,
      ETag: `"${file.sha256}"`,
      ...(from > 0 ? { 'Content-Range': `bytes ${from}-${content.length - 1}/${content.length}` } : {}),
    })
    for await (const chunk of this.#chunks(content.subarray(from, end))) response.write(chunk)
    // `destroySoon` writes out pending data before it closes the connection, so the client keeps
    // the part before the cut.
    if (end < content.length) response.socket?.destroySoon()
    else response.end()
  }

  /**
   * Sends ten parts per second under a limit: 1,000,000 bytes per second means 100,000 bytes after
   * each pause of 100 ms. Without a limit, everything is one part.
   */
  async *#chunks(content: Buffer): AsyncGenerator<Buffer> {
    const size = this.bytesPerSecond > 0 ? Math.ceil(this.bytesPerSecond / 10) : content.length
    for (let start = 0; start < content.length; start += size) {
      if (this.bytesPerSecond > 0) await delay(100)
      yield content.subarray(start, start + size)
    }
  }

  #fileOf(model: SoldModel): Promise<ModelFile> {
    // The file name alone decides: another model with the same name gets the file made first.
    const made = this.#files.get(model.fileName) ?? makeFile(model)
    this.#files.set(model.fileName, made)
    return made
  }
}

async function makeFile({ fileName, productName, modelName, author, art, isFree }: SoldModel): Promise<ModelFile> {
  const folder = mkdtempSync(path.join(os.tmpdir(), 'sold-model-'))
  try {
    const folderName = path.parse(fileName).name
    // Derived from the name, so a model has the same ID in each run.
    const modelID = createHash('md5').update(modelName).digest('hex')
    const files = path.join(folder, 'model')
    writeSampleModel(files, { folderName, name: modelName, author, art, modelID, isPlain: false })
    writeFileSync(path.join(files, 'voice.wav'), silence(4 * 1024 * 1024))
    const icon = `data:image/png;base64,${readFileSync(path.join(artFolder, art)).toString('base64')}`
    const product: ProductData = { product_name: productName, model_name: modelName, author, is_free: isFree, icon }
    await writeEncryptedModel(files, product, path.join(folder, fileName))
    const content = readFileSync(path.join(folder, fileName))
    return { content, sha256: createHash('sha256').update(content).digest('hex') }
  } finally {
    rmSync(folder, { recursive: true })
  }
}

/** Returns a silent WAV file of this size, which makes a model file as large as a real one. */
function silence(bytes: number): Buffer {
  // Zeroed memory is already silence in 16-bit samples. 4 MiB at 44,100 bytes per second lasts
  // about 95 seconds.
  const wave = Buffer.alloc(44 + bytes)
  wave.write('RIFF\0\0\0\0WAVEfmt ', 'latin1')
  wave.writeUInt32LE(36 + bytes, 4)
  const [plain, channels, rate] = [1, 1, 22_050]
  for (const [offset, value] of [
    [16, 16],
    [24, rate],
    [28, rate * 2],
    [40, bytes],
  ] as const)
    wave.writeUInt32LE(value, offset)
  for (const [offset, value] of [
    [20, plain],
    [22, channels],
    [32, 2],
    [34, 16],
  ] as const)
    wave.writeUInt16LE(value, offset)
  wave.write('data', 36, 'latin1')
  return wave
}

function damaged(content: Buffer): Buffer {
  // Changes a copy, because the original stays in the map for later requests.
  const copy = Buffer.from(content)
  copy[copy.length - 100] = (copy[copy.length - 100] ?? 0) ^ 255
  return copy
}
