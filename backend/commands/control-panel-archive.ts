import { mkdir, readFile, stat, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { type UnzipFileInfo, unzipSync } from 'fflate'
import { isPlainFileName } from '../../platform/files.ts'
import { ActionFailure } from '../vts/errors.ts'

/** Far above any real model, and far below what would fill a disk or the memory. */
const limits = { archiveBytes: 2 * 1024 ** 3, unpackedBytes: 3 * 1024 ** 3, files: 20_000 }

interface Entry {
  /** As the archive names it. */
  readonly name: string
  /** Below the folder that it is unpacked to. */
  readonly path: string
  readonly size: number
}

/** Unpacks a ZIP archive from anywhere. Refuses it whole when one entry would land outside the folder. */
export async function unpackArchive(archive: string, folder: string): Promise<void> {
  if ((await stat(archive)).size > limits.archiveBytes) throw tooLarge()
  const bytes = await readFile(archive)
  const entries = listEntries(bytes)
  for (const batch of inBatches(entries)) {
    const wanted = new Map(batch.map(entry => [entry.name, entry]))
    const files = unzipSync(bytes, { filter: file => wanted.has(file.name) })
    for (const entry of batch) {
      const content = files[entry.name]
      if (content?.length !== entry.size) throw damaged()
      const target = path.join(folder, entry.path)
      await mkdir(path.dirname(target), { recursive: true })
      await writeFile(target, content)
    }
  }
}

function listEntries(bytes: Buffer): readonly Entry[] {
  const found: { name: string; size: number; readable: string }[] = []
  try {
    const isUnicode = unicodeMarks(bytes)
    const note = ({ name, originalSize }: UnzipFileInfo) => {
      const readable = isUnicode[found.length] === false ? nameFromBytes(name) : name
      found.push({ name, size: originalSize, readable })
      return false
    }
    unzipSync(bytes, { filter: note })
  } catch {
    throw damaged()
  }
  const files = found.filter(({ name }) => !/[\\/]$/.test(name) && !/(^|[\\/])(__MACOSX[\\/]|\.DS_Store$)/.test(name))
  if (files.length > limits.files) throw tooLarge()
  if (files.reduce((total, { size }) => total + size, 0) > limits.unpackedBytes) {
    throw tooLarge()
  }
  return files.map(({ name, size, readable }) => ({ name, size, path: safePath(readable) }))
}

function safePath(name: string): string {
  const parts = name.split(/[\\/]/)
  if (parts.every(isPlainFileName)) return path.join(...parts)
  throw new ActionFailure({
    zh: `压缩包中有不允许的文件名: ${name.slice(0, 80)}`,
    en: 'The archive holds a file name that is not allowed',
  })
}

/**
 * Older archives do not say in which code page their names are, and models name their textures in Chinese or Japanese.
 * Such a name arrives with one character for each byte.
 */
export function nameFromBytes(name: string): string {
  const high = name.replace(/[ -~]/g, '')
  const isChinese = /^([\u00a1-\u00f7][\u00a1-\u00fe])+$/.test(high)
  for (const encoding of ['utf-8', isChinese ? 'gb18030' : 'shift_jis']) {
    try {
      return new TextDecoder(encoding, { fatal: true }).decode(Buffer.from(name, 'latin1'))
    } catch {
      // not this one
    }
  }
  return name
}

/** For each entry, in the order of the archive's directory, whether its name is marked as Unicode. */
function unicodeMarks(bytes: Buffer): boolean[] {
  const end = bytes.lastIndexOf(Buffer.from([0x50, 0x4b, 0x05, 0x06]))
  const marks: boolean[] = []
  let at = bytes.readUInt32LE(end + 16)
  while (at + 46 <= bytes.length && bytes.readUInt32LE(at) === 0x02014b50) {
    marks.push((bytes.readUInt16LE(at + 8) & 0x800) !== 0)
    at += 46 + bytes.readUInt16LE(at + 28) + bytes.readUInt16LE(at + 30) + bytes.readUInt16LE(at + 32)
  }
  return marks
}

/** Some 64 MB at a time, so that a large model does not stand in memory twice. */
function inBatches(entries: readonly Entry[]): readonly (readonly Entry[])[] {
  const batches: Entry[][] = []
  let size = Number.POSITIVE_INFINITY
  for (const entry of entries) {
    if (size + entry.size > 64 * 1024 ** 2) {
      batches.push([])
      size = 0
    }
    batches.at(-1)?.push(entry)
    size += entry.size
  }
  return batches
}

function tooLarge(): ActionFailure {
  return new ActionFailure({ zh: '压缩包过大', en: 'The archive is too large' })
}

function damaged(): ActionFailure {
  return new ActionFailure({ zh: '不是 ZIP 压缩包，或文件已损坏', en: 'This is no ZIP archive, or it is damaged' })
}
