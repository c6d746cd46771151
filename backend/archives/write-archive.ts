import { createHash, randomBytes } from 'node:crypto'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { ZipFile } from 'yazl'
import { renameWithRetry } from '../../platform/files.ts'
import { isImageOrVideo, isMusic } from '../../shared/media-files.ts'
import type { WebPage } from '../../shared/web-pages.ts'
import { isDiskFull } from '../disk-errors.ts'
import { newFile, readChunks } from '../large-files.ts'
import { withUnfinished } from '../unfinished.ts'
import { portableJson } from './portable-json.ts'

/**
 * Writes a ZIP archive of any size. The file appears only when it is complete. After a failure, an earlier file of this
 * name is still there. `fill` is called again if an asset must be left out: see `NewArchive.tryToPack`.
 */
export async function writeArchive<Result>(
  file: string,
  fill: (archive: NewArchive) => Promise<Result>,
): Promise<Result> {
  const unreadable = new Map<unknown, unknown>()
  for (;;) {
    const archive = new NewArchive(unreadable)
    const unreadableBefore = unreadable.size
    try {
      return await writeOnce(file, archive, fill)
    } catch (error) {
      if (unreadable.size === unreadableBefore) throw error
    }
  }
}

function writeOnce<Result>(
  file: string,
  archive: NewArchive,
  fill: (archive: NewArchive) => Promise<Result>,
): Promise<Result> {
  const temporaryFile = `${file}.${randomBytes(4).toString('hex')}.part`
  return withUnfinished(temporaryFile, async () => {
    const written = pipeline(archive.output, newFile(temporaryFile))
    // Stop at once when the disk is full: `fill` alone would wait forever
    const result = await Promise.race([fill(archive), written.then(() => Promise.reject(new Error('Ended too early')))])
      .finally(() => archive.end())
      .catch(error => {
        archive.output.destroy()
        throw error
      })
    await written
    await renameWithRetry(temporaryFile, file)
    return result
  })
}

export interface PackedFile {
  readonly size: number
  readonly sha256: string
}

/** A fixed date, so that the same files always give the same archive and the same digest. */
const mtime = new Date(2000, 0, 1)

export class NewArchive {
  readonly #zip = new ZipFile()
  readonly #unreadable: Map<unknown, unknown>
  readonly #readErrors = new Set<unknown>()

  constructor(unreadable: Map<unknown, unknown>) {
    this.#unreadable = unreadable
    // `addChunks` rejects with errors of the files that it reads
    this.#zip.on('error', error => this.#readErrors.has(error) || this.output.destroy(error))
  }

  /** Assets that couldn't be packed, with the errors. `fill` must leave them out. */
  get unreadable(): ReadonlyMap<unknown, unknown> {
    return this.#unreadable
  }

  /**
   * Packs an asset. If a file can't be read to its end, the whole archive is written again without this asset, since half
   * a file can't be removed from an archive.
   */
  async tryToPack<Packed>(asset: unknown, pack: () => Promise<Packed>): Promise<Packed> {
    try {
      return await pack()
    } catch (error) {
      if (!isDiskFull(error)) this.#unreadable.set(asset, error)
      throw error
    }
  }

  get output(): Readable {
    return this.#zip.outputStream as Readable
  }

  /** Adds a file and returns its size and SHA-256. `onChunk` gets the size of each chunk, for a progress bar. */
  async addFile(path: string, file: string, onChunk = (_bytes: number) => {}): Promise<PackedFile> {
    return this.addChunks(path, readChunks(file), onChunk)
  }

  addChunks(
    path: string,
    chunks: AsyncIterable<Buffer> | Iterable<Buffer>,
    onChunk = (_bytes: number) => {},
  ): Promise<PackedFile> {
    return new Promise((resolve, reject) => {
      const hash = createHash('sha256')
      let packed = 0
      const counted = async function* () {
        for await (const chunk of chunks) {
          hash.update(chunk)
          packed += chunk.length
          onChunk(chunk.length)
          // Copy the chunk: the next one is read into the same buffer while this one is still being packed
          yield Buffer.from(chunk)
        }
      }
      const content = Readable.from(counted(), { objectMode: false })
      content.once('end', () => resolve({ size: packed, sha256: hash.digest('hex') }))
      content.once('error', error => {
        this.#readErrors.add(error)
        reject(error)
      })
      this.#zip.addReadStream(content, path, { mtime, compress: !isCompressed(path) })
    })
  }

  /** Adds a record without what must not leave this computer. See `portableJson`. */
  addRecord(path: string, content: unknown, changed?: WebPage[]): PackedFile {
    return this.addContent(path, Buffer.from(portableJson(content, changed)))
  }

  addContent(path: string, content: Buffer): PackedFile {
    this.#zip.addBuffer(content, path, { mtime, compress: !isCompressed(path) })
    return { size: content.length, sha256: createHash('sha256').update(content).digest('hex') }
  }

  end(): void {
    this.#zip.end()
  }
}

/** Returns true for files that are compressed already. Packing them again would take minutes and save nothing. */
function isCompressed(path: string): boolean {
  return isImageOrVideo(path) || (isMusic(path) && !/\.wav$/i.test(path)) || /\.(zip|dat|sealed)$/i.test(path)
}
