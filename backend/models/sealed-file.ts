import { createCipheriv, createDecipheriv, createHash, hkdfSync, randomBytes } from 'node:crypto'
import { closeSync, fstatSync, openSync, readSync } from 'node:fs'
import { isRecord, type UnknownRecord } from '../../app/shared/records.ts'

/**
 * One file that holds a readable description and an encrypted set of files.
 *
 *   mark (8) | length of the description (4) | description (JSON) | its SHA-256 (32) | salt (16) | sealed pieces
 *
 * The description has a digest of its own, so it can be read in a file whose rest is damaged. A sealed piece is 1 MiB,
 * the last one shorter, each with an AES-256-GCM tag. Position, end and description are authenticated with it: pieces
 * can be neither swapped nor cut off, nor can the description be exchanged.
 */

/** A file by its path inside the set, parts joined by `/`. No content: the file was removed. */
export interface SealedEntry {
  readonly path: string
  readonly content: Buffer | null
}

/** The file is not whole, or was sealed with another key. */
export class DamagedFile extends Error {}

const mark = Buffer.from('TVRMDL01')
const pieceSize = 1024 * 1024
const tagSize = 16
const longestDescription = 4 * 1024 * 1024

/** A mark against idle curiosity, not a secret of this program; `QUOREL_MODEL_KEY` replaces it. */
const builtInKey = 'quorel-model-runtime'

export function seal(description: object, entries: readonly SealedEntry[]): Buffer {
  const text = Buffer.from(JSON.stringify(description))
  const digest = digestOf(text)
  const length = Buffer.alloc(4)
  length.writeUInt32LE(text.length)
  const salt = randomBytes(16)
  const key = keyFor(salt)
  const content = Buffer.concat([...entries.flatMap(packed), Buffer.alloc(4)])
  const pieces = [mark, length, text, digest, salt]
  for (let start = 0, index = 0; start < content.length; start += pieceSize, index += 1) {
    const last = start + pieceSize >= content.length
    const cipher = createCipheriv('aes-256-gcm', key, nonceFor(index, last)).setAAD(digest)
    pieces.push(cipher.update(content.subarray(start, start + pieceSize)), cipher.final(), cipher.getAuthTag())
  }
  return Buffer.concat(pieces)
}

/** The description alone. Throws `DamagedFile` when it is not as it was written. */
export function readDescription(file: string): UnknownRecord {
  const opened = openSync(file, 'r')
  try {
    return readHead(opened).description
  } finally {
    closeSync(opened)
  }
}

/** The files one after the other, each checked before it is given. Throws `DamagedFile` at the first fault. */
export function* readEntries(file: string): Generator<SealedEntry> {
  const opened = openSync(file, 'r')
  try {
    const content = new Taker(unsealedPieces(opened, readHead(opened)))
    for (;;) {
      const length = content.take(4).readUInt32LE()
      if (length === 0) break
      const { path, size } = JSON.parse(content.take(length).toString('utf8')) as PackedHead
      yield { path, content: size === null ? null : content.take(size) }
    }
    content.expectEnd()
  } finally {
    closeSync(opened)
  }
}

interface PackedHead {
  readonly path: string
  readonly size: number | null
}

function packed({ path, content }: SealedEntry): Buffer[] {
  const head = Buffer.from(JSON.stringify({ path, size: content?.length ?? null } satisfies PackedHead))
  const length = Buffer.alloc(4)
  length.writeUInt32LE(head.length)
  return [length, head, content ?? Buffer.alloc(0)]
}

interface Head {
  readonly description: UnknownRecord
  readonly digest: Buffer
  readonly end: number
}

function readHead(opened: number): Head {
  const start = readAt(opened, 0, 16 * 1024)
  if (start.length < 12 || !start.subarray(0, 8).equals(mark)) throw new DamagedFile('Not a model file')
  const length = start.readUInt32LE(8)
  if (length > longestDescription) throw new DamagedFile('The description is damaged')
  const end = 12 + length + 32
  const head = start.length >= end ? start : readAt(opened, 0, end)
  const text = head.subarray(12, 12 + length)
  const digest = head.subarray(12 + length, end)
  if (digest.length < 32 || !digestOf(text).equals(digest)) throw new DamagedFile('The description is damaged')
  const description: unknown = JSON.parse(text.toString('utf8'))
  if (!isRecord(description)) throw new DamagedFile('The description is damaged')
  return { description, digest: Buffer.from(digest), end }
}

function* unsealedPieces(opened: number, { digest, end }: Head): Generator<Buffer> {
  const key = keyFor(readAt(opened, end, 16))
  const { size } = fstatSync(opened)
  let position = end + 16
  for (let index = 0; position < size; index += 1) {
    const sealed = readAt(opened, position, pieceSize + tagSize)
    position += sealed.length
    yield unsealed(sealed, key, nonceFor(index, position >= size), digest)
  }
}

function unsealed(sealed: Buffer, key: Buffer, nonce: Buffer, digest: Buffer): Buffer {
  try {
    const tag = sealed.subarray(sealed.length - tagSize)
    const decipher = createDecipheriv('aes-256-gcm', key, nonce, { authTagLength: tagSize })
    decipher.setAAD(digest).setAuthTag(tag)
    const content = decipher.update(sealed.subarray(0, sealed.length - tagSize))
    decipher.final()
    return content
  } catch {
    throw new DamagedFile('The encrypted part is damaged')
  }
}

/** Takes exact lengths from a stream of pieces. */
class Taker {
  readonly #pieces: Generator<Buffer>
  #rest: Buffer = Buffer.alloc(0)

  constructor(pieces: Generator<Buffer>) {
    this.#pieces = pieces
  }

  take(length: number): Buffer {
    const parts = [this.#rest]
    let held = this.#rest.length
    while (held < length) {
      const next = this.#pieces.next()
      if (next.done) throw new DamagedFile('The file ends too early')
      parts.push(next.value)
      held += next.value.length
    }
    const whole = parts.length === 1 ? this.#rest : Buffer.concat(parts)
    this.#rest = whole.subarray(length)
    return whole.subarray(0, length)
  }

  expectEnd(): void {
    if (this.#rest.length > 0 || !this.#pieces.next().done) throw new DamagedFile('The file goes on too long')
  }
}

function readAt(opened: number, position: number, length: number): Buffer {
  const buffer = Buffer.allocUnsafe(length)
  return buffer.subarray(0, readSync(opened, buffer, 0, length, position))
}

function digestOf(text: Buffer): Buffer {
  return createHash('sha256').update(text).digest()
}

function keyFor(salt: Buffer): Buffer {
  return Buffer.from(hkdfSync('sha256', process.env.QUOREL_MODEL_KEY || builtInKey, salt, 'model file', 32))
}

/** Each key seals one file only, so the piece's number is enough to make the nonce unique. */
function nonceFor(index: number, last: boolean): Buffer {
  const nonce = Buffer.alloc(12)
  nonce.writeUInt32BE(index, 7)
  nonce[11] = last ? 1 : 0
  return nonce
}
