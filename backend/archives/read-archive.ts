import { createHash } from 'node:crypto'
import { closeSync, mkdirSync, openSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import path from 'node:path'
import type { Readable } from 'node:stream'
import { text } from 'node:stream/consumers'
import { crc32 } from 'node:zlib'
import { type Entry, openPromise, type ZipFile } from 'yauzl'
import { availableBytes } from '../../platform/disk-space.ts'
import { isPlainFileName } from '../../platform/files.ts'
import { piecesOf, writeWhole } from '../large-files.ts'
import { ActionFailure } from '../vts/errors.ts'
import { readableName } from './file-names.ts'

export interface ArchivedFile {
  /** Plain names joined by slashes: below whatever folder it is unpacked to. */
  readonly path: string
  readonly size: number
}

/** Opens a ZIP archive from anywhere. Throws an `ActionFailure` when it is damaged, or when one entry is not harmless. */
export async function withArchive<Result>(file: string, use: (archive: Archive) => Promise<Result>): Promise<Result> {
  const options = { lazyEntries: true, autoClose: false, decodeStrings: false }
  const [{ size }, zip] = await Promise.all([stat(file), openPromise(file, options).catch(refuseDamaged)])
  try {
    if (zip.entryCount > limits.entries) throw tooLarge()
    const entries = await listEntries(zip).catch(refuseDamaged)
    return await use(new Archive(file, zip, harmless(entries, size)))
  } finally {
    zip.close()
  }
}

export class Archive {
  readonly files: readonly ArchivedFile[]
  readonly #file: string
  readonly #zip: ZipFile
  readonly #entries: ReadonlyMap<string, Entry>

  constructor(file: string, zip: ZipFile, entries: ReadonlyMap<string, Entry>) {
    this.#file = file
    this.#zip = zip
    this.#entries = entries
    this.files = [...entries].map(([name, { uncompressedSize }]) => ({ path: name, size: uncompressedSize }))
  }

  /** The text of a small file; null when there is none of this path, or a large one. */
  async readText(file: string): Promise<string | null> {
    const entry = this.#entries.get(file)
    if (!entry || entry.uncompressedSize > 64 * 1024 ** 2) return null
    return text(whole(await this.#open(entry), entry)).catch(refuseDamaged)
  }

  /** Gives the SHA-256 of the content. `onBytes` hears of each piece, for a progress bar. */
  async unpack(file: ArchivedFile, target: string, onBytes = (_bytes: number) => {}): Promise<string> {
    const entry = this.#entries.get(file.path)
    if (!entry) throw damaged()
    mkdirSync(path.dirname(target), { recursive: true })
    const hash = createHash('sha256')
    const output = openSync(target, 'wx')
    try {
      const content = entry.compressionMethod === 0 ? this.#stored(entry) : await this.#open(entry)
      for await (const piece of whole(content, entry)) {
        hash.update(piece)
        writeWhole(output, piece)
        onBytes(piece.length)
      }
    } catch (error) {
      refuseDamaged(error as NodeJS.ErrnoException)
    } finally {
      closeSync(output)
    }
    return hash.digest('hex')
  }

  async #open(entry: Entry): Promise<Readable> {
    return this.#zip.openReadStreamPromise(entry).catch(refuseDamaged)
  }

  /** Films lie in the archive as they are. */
  async *#stored(entry: Entry): AsyncGenerator<Buffer> {
    const { fileDataStart } = await this.#zip.readLocalFileHeaderPromise(entry, { minimal: true })
    yield* piecesOf(this.#file, fileDataStart, fileDataStart + entry.uncompressedSize)
  }
}

/** Unpacks what is wanted into a folder of its own, which the caller removes when this fails. */
export async function unpackArchive(file: string, folder: string, isWanted: (path: string) => boolean): Promise<void> {
  await withArchive(file, async archive => {
    const files = archive.files.filter(entry => isWanted(entry.path))
    await requireSpace(folder, files)
    for (const entry of files) await archive.unpack(entry, path.join(folder, entry.path))
  })
}

export async function requireSpace(folder: string, files: readonly ArchivedFile[]): Promise<void> {
  const required = files.reduce((total, { size }) => total + size, 0)
  if (required <= (await availableBytes(folder))) return
  throw new ActionFailure({
    zh: '磁盘空间不足',
    en: 'There is not enough space on the disk',
    ja: 'ディスクの空き容量が足りません',
  })
}

async function listEntries(zip: ZipFile): Promise<readonly Entry[]> {
  const entries: Entry[] = []
  for await (const entry of zip.eachEntry()) entries.push(entry)
  return entries
}

/** Far above any real archive, and far below what would fill a disk. */
const limits = { entries: 300_000, growth: 100, smallest: 64 * 1024 ** 2, pathLength: 1000 }

function harmless(entries: readonly Entry[], archiveSize: number): ReadonlyMap<string, Entry> {
  const named = entries.map(entry => ({ entry, name: readableName(entry) }))
  const files = named.filter(({ name }) => !/[\\/]$/.test(name) && !/(^|[\\/])(__MACOSX[\\/]|\.DS_Store$)/.test(name))
  const packed = files.reduce((total, { entry }) => total + entry.compressedSize, 0)
  const unpacked = files.reduce((total, { entry }) => total + entry.uncompressedSize, 0)
  // entries that share their bytes would unpack to any size
  if (packed > archiveSize) throw damaged()
  if (unpacked > limits.smallest + limits.growth * archiveSize) throw tooLarge()
  const found = new Map(files.map(({ entry, name }) => [safePath(name, entry), entry]))
  if (found.size < files.length || hasClash([...found.keys()])) throw damaged()
  return found
}

function safePath(name: string, entry: Entry): string {
  const parts = name.split(/[\\/]/)
  if (name.length <= limits.pathLength && parts.every(isPlainFileName) && isOrdinaryFile(entry)) return parts.join('/')
  throw new ActionFailure({
    zh: `压缩包中有不允许的文件名: ${name.slice(0, 80)}`,
    en: 'The archive holds a file name that is not allowed',
    ja: 'アーカイブに許可されていないファイル名があります',
  })
}

/** Archives made on Unix can hold links and devices. */
function isOrdinaryFile({ externalFileAttributes }: Entry): boolean {
  const kind = (externalFileAttributes >>> 28) & 0xf
  return kind === 0 || kind === 8
}

/** Two names that Windows takes for one, or a file where another one needs a folder. */
function hasClash(paths: readonly string[]): boolean {
  const known = new Set(paths.map(file => file.toLowerCase()))
  if (known.size < paths.length) return true
  return [...known].some(file => [...file.matchAll(/\//g)].some(({ index }) => known.has(file.slice(0, index))))
}

/** The library checks the length, but not the checksum. */
async function* whole(content: AsyncIterable<Buffer>, entry: Entry): AsyncGenerator<Buffer> {
  let checksum = 0
  for await (const piece of content) {
    checksum = crc32(piece, checksum)
    yield piece
  }
  if (checksum !== entry.crc32) throw damaged()
}

/** What the disk refuses has a code; all else is the archive's fault. */
function refuseDamaged(error: NodeJS.ErrnoException): never {
  throw /^E[A-Z]+$/.test(error.code ?? '') || error instanceof ActionFailure ? error : damaged()
}

export function tooLarge(): ActionFailure {
  return new ActionFailure({ zh: '压缩包过大', en: 'The archive is too large', ja: 'アーカイブが大きすぎます' })
}

function damaged(): ActionFailure {
  return new ActionFailure({
    zh: '不是 ZIP 压缩包，或文件已损坏',
    en: 'This is no ZIP archive, or it is damaged',
    ja: 'これは ZIP アーカイブではないか、破損しています',
  })
}
