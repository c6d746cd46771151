import { readdirSync, readFileSync } from 'node:fs'
import path from 'node:path'

/**
 * What a Chromium has left on disk of its pages' local storage, by their origin. The folder is a LevelDB: tables, and the
 * newest changes in logs.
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
  /** Null: removed. */
  readonly value: Buffer | null
  readonly number: bigint
}

/** Each change has a number; the highest one counts, wherever it stands. */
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

/** The first byte tells how the text is written. */
function textOf(bytes: Buffer): string {
  return bytes.toString(bytes[0] === 0 ? 'utf16le' : 'latin1', 1)
}

/** Reads one value after the other. */
class Reader {
  readonly #bytes: Buffer
  place = 0

  constructor(bytes: Buffer) {
    this.#bytes = bytes
  }

  get isAtEnd(): boolean {
    return this.place >= this.#bytes.length
  }

  /** Seven bits in each byte, the lowest first. */
  number(): number {
    for (let value = 0, factor = 1; ; factor *= 128) {
      const byte = this.byte()
      value += (byte & 127) * factor
      if (byte < 128) return value
    }
  }

  byte(): number {
    return this.take(1).readUInt8()
  }

  take(length: number): Buffer {
    if (this.place + length > this.#bytes.length) throw new Error('The file ends too early')
    this.place += length
    return this.#bytes.subarray(this.place - length, this.place)
  }

  text(): Buffer {
    return this.take(this.number())
  }
}

const footerLength = 48
/** Ends a table that is whole. The logs still have what was being written into another. */
const tableEnd = Buffer.from('57fb808b247547db', 'hex')

function* entriesOfTable(file: Buffer): Generator<Entry> {
  if (!file.subarray(-tableEnd.length).equals(tableEnd)) return
  const footer = new Reader(file.subarray(-footerLength))
  blockAt(file, footer)
  for (const [, place] of itemsOf(blockAt(file, footer))) {
    for (const [key, value] of itemsOf(blockAt(file, new Reader(place)))) {
      const mark = key.readBigUInt64LE(key.length - 8)
      const name = key.toString('latin1', 0, key.length - 8)
      yield { key: name, value: (mark & 255n) === 0n ? null : value, number: mark >> 8n }
    }
  }
}

function blockAt(file: Buffer, handle: Reader): Buffer {
  const [start, length] = [handle.number(), handle.number()]
  const block = file.subarray(start, start + length)
  return file[start + length] === 1 ? unpacked(block) : block
}

/** Each key has only what differs from the one before. */
function* itemsOf(block: Buffer): Generator<readonly [key: Buffer, value: Buffer]> {
  const restarts = block.readUInt32LE(block.length - 4)
  const reader = new Reader(block.subarray(0, block.length - 4 * (restarts + 1)))
  let key = Buffer.alloc(0)
  while (!reader.isAtEnd) {
    const [shared, own, length] = [reader.number(), reader.number(), reader.number()]
    key = Buffer.concat([key.subarray(0, shared), reader.take(own)])
    yield [key, reader.take(length)]
  }
}

/** Snappy: pieces that stand here, and copies of what came before. */
function unpacked(bytes: Buffer): Buffer {
  const reader = new Reader(bytes)
  const output = Buffer.alloc(reader.number())
  let end = 0
  while (!reader.isAtEnd) {
    const tag = reader.byte()
    const kind = tag & 3
    if (kind === 0) {
      const size = tag >> 2
      const length = 1 + (size < 60 ? size : reader.take(size - 59).readUIntLE(0, size - 59))
      end += reader.take(length).copy(output, end)
      continue
    }
    const length = kind === 1 ? 4 + ((tag >> 2) & 7) : 1 + (tag >> 2)
    const distance =
      kind === 1 ? ((tag >> 5) << 8) | reader.byte() : reader.take(kind === 2 ? 2 : 4).readUIntLE(0, kind === 2 ? 2 : 4)
    // The copy may reach into what it writes itself
    for (const stop = end + length; end < stop; end += 1) output[end] = output[end - distance] ?? 0
  }
  return output
}

const blockLength = 32_768
const headerLength = 7

function* entriesOfLog(file: Buffer): Generator<Entry> {
  for (const batch of batchesOf(file)) {
    const reader = new Reader(batch)
    let number = reader.take(8).readBigUInt64LE()
    reader.take(4)
    for (; !reader.isAtEnd; number += 1n) {
      const isThere = reader.byte() === 1
      yield { key: reader.text().toString('latin1'), value: isThere ? reader.text() : null, number }
    }
  }
}

/** A batch may go over several blocks. What was cut off at the end had not been confirmed to anybody. */
function* batchesOf(file: Buffer): Generator<Buffer> {
  let parts: Buffer[] = []
  for (let place = 0; place + headerLength <= file.length; ) {
    const left = blockLength - (place % blockLength)
    const length = left < headerLength ? 0 : file.readUInt16LE(place + 4)
    const kind = left < headerLength ? 0 : file.readUInt8(place + 6)
    const start = place + headerLength
    place = kind === 0 ? place + left : start + length
    if (kind === 0 || place > file.length) continue
    parts = [...(kind === 1 || kind === 2 ? [] : parts), file.subarray(start, place)]
    if (kind === 1 || kind === 4) yield Buffer.concat(parts)
  }
}
