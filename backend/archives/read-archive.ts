import { createHash } from 'node:crypto'
import { closeSync, mkdirSync, openSync } from 'node:fs'
import { readFile, stat } from 'node:fs/promises'
import path from 'node:path'
import type { Readable } from 'node:stream'
import { text } from 'node:stream/consumers'
import { crc32 } from 'node:zlib'
import { type Entry, openPromise, type ZipFile } from 'yauzl'
import { availableBytes } from '../../platform/disk-space.ts'
import { isPlainFileName } from '../../platform/files.ts'
import { isDiskError } from '../disk-errors.ts'
import { ActionFailure } from '../failures.ts'
import { readChunks, writeFully } from '../large-files.ts'
import { readableName } from './file-names.ts'
import { listsModelParts, maxRecordBytes, refuseRemoteReferences } from './remote-references.ts'

export interface ArchivedFile {
  /** Relative path with `/`. Safe to join to any folder: it has no `..` and no names that Windows forbids. */
  readonly path: string
  readonly size: number
}

/**
 * Opens a ZIP archive from any source. Throws an `ActionFailure` if the archive is damaged, or if one of its entries is
 * unsafe.
 */
export async function withArchive<Result>(file: string, use: (archive: Archive) => Promise<Result>): Promise<Result> {
  const options = { lazyEntries: true, autoClose: false, decodeStrings: false }
  const [{ size }, zip] = await Promise.all([stat(file), openPromise(file, options).catch(refuseDamaged)])
  try {
    if (zip.entryCount > limits.entries) throw tooLarge()
    const entries = await listEntries(zip).catch(refuseDamaged)
    return await use(new Archive(file, zip, checkedEntries(entries, size)))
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

  /** Returns the text of a file in the archive. Null if the file is missing or larger than 64 MB. */
  async readText(file: string): Promise<string | null> {
    const entry = this.#entries.get(file)
    if (!entry || entry.uncompressedSize > 64 * 1024 ** 2) return null
    return text(verifiedContent(await this.#open(entry), entry)).catch(refuseDamaged)
  }

  /** Unpacks a file and returns its SHA-256. `onBytes` gets the size of each chunk, for a progress bar. */
  async unpack(file: ArchivedFile, target: string, onBytes = (_bytes: number) => {}): Promise<string> {
    const entry = this.#entries.get(file.path)
    if (!entry) throw damagedArchive()
    if (isParsedLater(file.path) && file.size > maxRecordBytes) throw tooLarge()
    mkdirSync(path.dirname(target), { recursive: true })
    const hash = createHash('sha256')
    const output = openSync(target, 'wx')
    try {
      const content = entry.compressionMethod === 0 ? this.#stored(entry) : await this.#open(entry)
      for await (const chunk of verifiedContent(content, entry)) {
        hash.update(chunk)
        writeFully(output, chunk)
        onBytes(chunk.length)
      }
    } catch (error) {
      refuseDamaged(error as NodeJS.ErrnoException)
    } finally {
      closeSync(output)
    }
    if (listsModelParts(file.path)) refuseRemoteReferences(file.path, await readFile(target, 'utf8'))
    return hash.digest('hex')
  }

  async #open(entry: Entry): Promise<Readable> {
    return this.#zip.openReadStreamPromise(entry).catch(refuseDamaged)
  }

  /** Reads an uncompressed entry, such as a video, straight from the archive's file. */
  async *#stored(entry: Entry): AsyncGenerator<Buffer> {
    const { fileDataStart } = await this.#zip.readLocalFileHeaderPromise(entry, { minimal: true })
    yield* readChunks(this.#file, fileDataStart, fileDataStart + entry.uncompressedSize)
  }
}

/** Unpacks the files that `isWanted` accepts. After a failure, the caller must delete the folder. */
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
const limits = {
  entries: 300_000,
  growth: 100,
  minUnpackedBytes: 64 * 1024 ** 2,
  pathLength: 1000,
  levels: 20,
  folders: 1000,
}

/** Returns true for the records of models, effect presets and item scenes. */
function isParsedLater(file: string): boolean {
  return listsModelParts(file) || /\.(effects|itemscene)\.json$/i.test(file)
}

function checkedEntries(entries: readonly Entry[], archiveSize: number): ReadonlyMap<string, Entry> {
  const named = entries.map(entry => ({ entry, name: readableName(entry) }))
  const files = named.filter(({ name }) => !/[\\/]$/.test(name) && !/(^|[\\/])(__MACOSX[\\/]|\.DS_Store$)/.test(name))
  const packed = files.reduce((total, { entry }) => total + entry.compressedSize, 0)
  const unpacked = files.reduce((total, { entry }) => total + entry.uncompressedSize, 0)
  // Entries that share their bytes could unpack to any size
  if (packed > archiveSize) throw damagedArchive()
  if (unpacked > limits.minUnpackedBytes + limits.growth * archiveSize) throw tooLarge()
  const found = new Map(files.map(({ entry, name }) => [safePath(name, entry), entry]))
  const folders = foldersOf([...found.keys()])
  if (found.size < files.length || hasClash([...found.keys()], folders)) throw damagedArchive()
  // Creating a folder for each few bytes would keep the disk busy for minutes
  if (folders.size > limits.folders + found.size) throw tooLarge()
  return found
}

function foldersOf(files: readonly string[]): ReadonlySet<string> {
  return new Set(
    files.flatMap(file => [...file.matchAll(/\//g)].map(({ index }) => file.slice(0, index).toLowerCase())),
  )
}

function safePath(name: string, entry: Entry): string {
  const parts = name.split(/[\\/]/)
  const isShort = name.length <= limits.pathLength && parts.length <= limits.levels
  if (isShort && parts.every(isPlainFileName) && isOrdinaryFile(entry)) return parts.join('/')
  throw new ActionFailure({
    zh: `压缩包中有不允许的文件名: ${name.slice(0, 80)}`,
    en: 'The archive holds a file name that is not allowed',
    ja: 'アーカイブに許可されていないファイル名があります',
  })
}

/** Refuses the links and devices that archives made on Unix can hold. */
function isOrdinaryFile({ externalFileAttributes }: Entry): boolean {
  const kind = (externalFileAttributes >>> 28) & 0xf
  return kind === 0 || kind === 8
}

/**
 * Returns true if two paths differ only in case, which is the same to Windows, or if a file has the name of a folder.
 */
function hasClash(paths: readonly string[], folders: ReadonlySet<string>): boolean {
  const known = new Set(paths.map(file => file.toLowerCase()))
  return known.size < paths.length || !known.isDisjointFrom(folders)
}

/** Passes the content on and throws if its checksum is wrong: the ZIP library checks only the length. */
async function* verifiedContent(content: AsyncIterable<Buffer>, entry: Entry): AsyncGenerator<Buffer> {
  let checksum = 0
  for await (const chunk of content) {
    checksum = crc32(chunk, checksum)
    yield chunk
  }
  if (checksum !== entry.crc32) throw damagedArchive()
}

/** Throws errors of the disk, which have a code, as they are. Any other error means that the archive is damaged. */
function refuseDamaged(error: NodeJS.ErrnoException): never {
  throw isDiskError(error) || error instanceof ActionFailure ? error : damagedArchive()
}

export function tooLarge(): ActionFailure {
  return new ActionFailure({ zh: '压缩包过大', en: 'The archive is too large', ja: 'アーカイブが大きすぎます' })
}

function damagedArchive(): ActionFailure {
  return new ActionFailure({
    zh: '不是 ZIP 压缩包，或文件已损坏',
    en: 'This is no ZIP archive, or it is damaged',
    ja: 'これは ZIP アーカイブではないか、破損しています',
  })
}
