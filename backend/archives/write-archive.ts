import { createHash, randomBytes } from 'node:crypto'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { ZipFile } from 'yazl'
import { renamePatiently } from '../../platform/files.ts'
import { isMusic, isPictureOrVideo } from '../../shared/media-files.ts'
import { newFile, piecesOf } from '../large-files.ts'
import { withUnfinished } from '../unfinished.ts'

/** Writes a ZIP archive of any size. It appears under its name only when it is complete; a failure leaves what was there. */
export async function writeArchive<Result>(
  file: string,
  fill: (archive: NewArchive) => Promise<Result>,
): Promise<Result> {
  const aside = `${file}.${randomBytes(4).toString('hex')}.part`
  return withUnfinished(aside, async () => {
    const archive = new NewArchive()
    const written = pipeline(archive.output, newFile(aside))
    // a full disk must reach whoever is still filling the archive
    const result = await Promise.race([fill(archive), written.then(() => Promise.reject(new Error('Ended too early')))])
      .finally(() => archive.end())
      .catch(error => {
        archive.output.destroy()
        throw error
      })
    await written
    await renamePatiently(aside, file)
    return result
  })
}

export interface Packed {
  readonly size: number
  readonly sha256: string
}

/** The same files give the same archive at any time: what has not changed keeps its digest. */
const mtime = new Date(2000, 0, 1)

export class NewArchive {
  readonly #zip = new ZipFile()

  constructor() {
    this.#zip.once('error', error => this.output.destroy(error))
  }

  get output(): Readable {
    return this.#zip.outputStream as Readable
  }

  /** Gives size and digest of what was packed. `onPiece` hears of each piece, for a progress bar. */
  async addFile(path: string, file: string, onPiece = (_bytes: number) => {}): Promise<Packed> {
    return this.addPieces(path, piecesOf(file), onPiece)
  }

  addPieces(
    path: string,
    pieces: AsyncIterable<Buffer> | Iterable<Buffer>,
    onPiece = (_bytes: number) => {},
  ): Promise<Packed> {
    return new Promise((resolve, reject) => {
      const hash = createHash('sha256')
      let packed = 0
      const counted = async function* () {
        for await (const piece of pieces) {
          hash.update(piece)
          packed += piece.length
          onPiece(piece.length)
          // packing goes on while the next piece is read into the same buffer
          yield Buffer.from(piece)
        }
      }
      const content = Readable.from(counted(), { objectMode: false })
      content.once('end', () => resolve({ size: packed, sha256: hash.digest('hex') }))
      content.once('error', reject)
      this.#zip.addReadStream(content, path, { mtime, compress: !isCompressed(path) })
    })
  }

  addText(path: string, text: string): Packed {
    const content = Buffer.from(text)
    this.#zip.addBuffer(content, path, { mtime })
    return { size: content.length, sha256: createHash('sha256').update(content).digest('hex') }
  }

  end(): void {
    this.#zip.end()
  }
}

/** Packing these again would take minutes and gain nothing. */
function isCompressed(path: string): boolean {
  return isPictureOrVideo(path) || (isMusic(path) && !/\.wav$/i.test(path)) || /\.(zip|dat|sealed)$/i.test(path)
}
