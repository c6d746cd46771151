import { readdirSync, readFileSync } from 'node:fs'
import path from 'node:path'

/**
 * Reads local storage from the profile of a Chromium browser, by origin of the page. The folder is a LevelDB database:
 * tables, and logs with the newest changes.
 */
export function readLocalStorage(folder: string): ReadonlyMap<string, ReadonlyMap<string, string>> {
  const origins = new Map<string, Map<string, string>>()
  for (const [key, { value }] of newestEntries(folder)) {
    const [, origin, name] = /^_([^\0]+)\0(.+)$/s.exec(key) ?? []
    if (origin === undefined || name === undefined || value === null) continue
    const items = origins.get(origin) ?? new Map<string, string>()
    origins.set(origin, items.set(textOf(Buffer.from(name, 'latin1')), textOf(value)))
  }
  return origins
}

interface Entry {
  readonly key: string
  /** Null when the change deleted the key. */
  readonly value: Buffer | null
  readonly number: bigint
}

/**
 * Returns the newest entry of each key. Each change has a number, and the highest one counts, whichever file it is in.
 */
function newestEntries(folder: string): ReadonlyMap<string, Entry> {
  const newest = new Map<string, Entry>()
  for (const name of readdirSync(folder)) {
    const entriesIn = { '.ldb': entriesOfTable, '.log': entriesOfLog }[path.extname(name)]
    for (const entry of entriesIn?.(readFileSync(path.join(folder, name))) ?? []) {
      if (entry.number >= (newest.get(entry.key)?.number ?? 0n)) newest.set(entry.key, entry)
    }
  }
  return newest
}

/** Decodes a text, whose first byte names its encoding. */
function textOf(bytes: Buffer): string {
  return bytes.toString(bytes[0] === 0 ? 'utf16le' : 'latin1', 1)
}

/** Reads values from a buffer, one after the other. */
class Reader {
  readonly #bytes: Buffer
  position = 0

  constructor(bytes: Buffer) {
    this.#bytes = bytes
  }

  get isAtEnd(): boolean {
    return this.position >= this.#bytes.length
  }

  /** Reads a number that is stored in groups of seven bits, the lowest first. */
  number(): number {
    for (let value = 0, factor = 1; ; factor *= 128) {
      const byte = this.byte()
      value += (byte & 127) * factor
      if (byte < 128) return value
    }
  }

  byte(): number {
    return this.read(1).readUInt8()
  }

  read(length: number): Buffer {
    if (this.position + length > this.#bytes.length) throw new Error('The file ends too early')
    this.position += length
    return this.#bytes.subarray(this.position - length, this.position)
  }

  text(): Buffer {
    return this.read(this.number())
  }
}

const footerLength = 48
/** Last bytes of a complete table. The changes of an incomplete table are still in the logs. */
const tableEnd = Buffer.from('57fb808b247547db', 'hex')

function* entriesOfTable(file: Buffer): Generator<Entry> {
  if (!file.subarray(-tableEnd.length).equals(tableEnd)) return
  const footer = new Reader(file.subarray(-footerLength))
  blockAt(file, footer)
  for (const [, handle] of itemsOf(blockAt(file, footer))) {
    for (const [key, value] of itemsOf(blockAt(file, new Reader(handle)))) {
      const keySuffix = key.readBigUInt64LE(key.length - 8)
      const name = key.toString('latin1', 0, key.length - 8)
      yield { key: name, value: (keySuffix & 255n) === 0n ? null : value, number: keySuffix >> 8n }
    }
  }
}

function blockAt(file: Buffer, handle: Reader): Buffer {
  const [start, length] = [handle.number(), handle.number()]
  const block = file.subarray(start, start + length)
  return file[start + length] === 1 ? unpacked(block) : block
}

/** Lists the items of a block. Each key is stored as its difference from the previous one. */
function* itemsOf(block: Buffer): Generator<readonly [key: Buffer, value: Buffer]> {
  const restarts = block.readUInt32LE(block.length - 4)
  const reader = new Reader(block.subarray(0, block.length - 4 * (restarts + 1)))
  let key = Buffer.alloc(0)
  while (!reader.isAtEnd) {
    const [shared, own, length] = [reader.number(), reader.number(), reader.number()]
    key = Buffer.concat([key.subarray(0, shared), reader.read(own)])
    yield [key, reader.read(length)]
  }
}

/** Decompresses Snappy data, which consists of literal bytes and copies of earlier output. */
function unpacked(bytes: Buffer): Buffer {
  const reader = new Reader(bytes)
  const output = Buffer.alloc(reader.number())
  let end = 0
  while (!reader.isAtEnd) {
    const tag = reader.byte()
    const kind = tag & 3
    if (kind === 0) {
      const size = tag >> 2
      const length = 1 + (size < 60 ? size : reader.read(size - 59).readUIntLE(0, size - 59))
      end += reader.read(length).copy(output, end)
      continue
    }
    const length = kind === 1 ? 4 + ((tag >> 2) & 7) : 1 + (tag >> 2)
    const distance =
      kind === 1 ? ((tag >> 5) << 8) | reader.byte() : reader.read(kind === 2 ? 2 : 4).readUIntLE(0, kind === 2 ? 2 : 4)
    // A copy may overlap its own output, so copy byte by byte
    for (const stop = end + length; end < stop; end += 1) output[end] = output[end - distance] ?? 0
  }
  return output
}

const blockLength = 32_768
const headerLength = 7

function* entriesOfLog(file: Buffer): Generator<Entry> {
  for (const batch of batchesOf(file)) {
    const reader = new Reader(batch)
    let number = reader.read(8).readBigUInt64LE()
    reader.read(4)
    for (; !reader.isAtEnd; number += 1n) {
      const isThere = reader.byte() === 1
      yield { key: reader.text().toString('latin1'), value: isThere ? reader.text() : null, number }
    }
  }
}

/**
 * Joins batches that span several blocks. A batch that is cut off at the end is left out: the browser never confirmed
 * it.
 */
function* batchesOf(file: Buffer): Generator<Buffer> {
  let parts: Buffer[] = []
  for (let position = 0; position + headerLength <= file.length; ) {
    const left = blockLength - (position % blockLength)
    const length = left < headerLength ? 0 : file.readUInt16LE(position + 4)
    const kind = left < headerLength ? 0 : file.readUInt8(position + 6)
    const start = position + headerLength
    position = kind === 0 ? position + left : start + length
    if (kind === 0 || position > file.length) continue
    parts = [...(kind === 1 || kind === 2 ? [] : parts), file.subarray(start, position)]
    if (kind === 1 || kind === 4) yield Buffer.concat(parts)
  }
}
