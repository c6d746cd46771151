import { createCipheriv, createDecipheriv, createHash, hkdfSync, randomBytes } from 'node:crypto'
import { closeSync, fstatSync, openSync, readSync, statSync } from 'node:fs'
import { untilAllowedSync } from '../../platform/file-lookup.ts'
import { isRecord, type UnknownRecord } from '../../shared/records.ts'

/**
 * One file that holds a readable description and an encrypted set of files.
 *
 *   signature (8) | length (4) | description (JSON) | its SHA-256 (32) | salt (16) | sealed files
 *
 * The description has a digest of its own, so it can be read in a file whose rest is damaged. Each file is sealed with
 * AES-256-GCM: length (4) | name and content | tag (16). An empty one marks the end. The description's digest and the
 * position are authenticated with it, so that nothing can be exchanged, moved or cut off.
 */

/** Path inside the set, with `/` between its parts. The content is null when the file was removed. */
export interface SealedEntry {
  readonly path: string
  readonly content: Buffer | null
}

/** The file is damaged, or was encrypted with another key. */
export class DamagedFile extends Error {}

/** First bytes of the file, which name the version of the format. */
export const formatSignature = 'TVRMDL02'
const signature = Buffer.from(formatSignature)
const tagSize = 16
const maxDescriptionBytes = 4 * 1024 * 1024

/** Built-in key, which only keeps casual users out since it ships with the program. `QUOREL_MODEL_KEY` replaces it. */
const builtInKey = 'quorel-model-runtime'

export function seal(description: object, entries: readonly SealedEntry[]): Buffer {
  return Buffer.concat([...sealInChunks(description, entries)])
}

/** Like `seal`, but returns the file in chunks, so that large sets need little memory. */
export function* sealInChunks(description: object, entries: Iterable<SealedEntry>): Generator<Buffer> {
  const text = Buffer.from(JSON.stringify(description))
  const [digest, salt] = [digestOf(text), randomBytes(16)]
  const key = keyFor(salt)
  let index = 0
  const sealed = (content: Buffer) => {
    const cipher = createCipheriv('aes-256-gcm', key, nonceFor(index)).setAAD(digest)
    index += 1
    return Buffer.concat([lengthOf(content), cipher.update(content), cipher.final(), cipher.getAuthTag()])
  }
  yield Buffer.concat([signature, lengthOf(text), text, digest, salt])
  for (const entry of entries) yield sealed(pack(entry))
  yield sealed(Buffer.alloc(0))
}

/** Reads only the description. Throws `DamagedFile` when its digest doesn't match. */
export function readDescription(file: string): UnknownRecord {
  const opened = openSync(file, 'r')
  try {
    return readHead(opened).description
  } finally {
    closeSync(opened)
  }
}

/**
 * True when the file was written by another version or program. A file that a power cut has emptied or filled with
 * zeros doesn't count, nor does one on a bad sector.
 */
export function isOtherFormat(file: string): boolean {
  if (!statSync(file, { throwIfNoEntry: false })?.isFile()) return false
  const opened = untilAllowedSync(() => openSync(file, 'r'))
  try {
    const start = readAt(opened, 0, signature.length)
    return start.some(byte => byte !== 0) && !start.equals(signature.subarray(0, start.length))
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EIO') return false
    throw error
  } finally {
    closeSync(opened)
  }
}

/** Decrypts and verifies one file after the other. Throws `DamagedFile` at the first error. */
export function* readEntries(file: string): Generator<SealedEntry> {
  const opened = untilAllowedSync(() => openSync(file, 'r'))
  try {
    const { digest, end } = readHead(opened)
    const { size } = fstatSync(opened)
    const key = keyFor(readAt(opened, end, 16))
    let position = end + 16
    for (let index = 0; ; index += 1) {
      if (position + 4 + tagSize > size) throw new DamagedFile('The file ends too early')
      const length = readAt(opened, position, 4).readUInt32LE() + tagSize
      if (position + 4 + length > size) throw new DamagedFile('The file ends too early')
      const content = unseal(readAt(opened, position + 4, length), key, nonceFor(index), digest)
      position += 4 + length
      if (content.length === 0) break
      yield unpack(content)
    }
    if (position !== size) throw new DamagedFile('The file goes on too long')
  } finally {
    closeSync(opened)
  }
}

interface Head {
  readonly description: UnknownRecord
  readonly digest: Buffer
  readonly end: number
}

function readHead(opened: number): Head {
  const start = readAt(opened, 0, 16 * 1024)
  if (start.length < 12 || !start.subarray(0, 8).equals(signature)) throw new DamagedFile('Not a model file')
  const length = start.readUInt32LE(8)
  if (length > maxDescriptionBytes) throw new DamagedFile('The description is damaged')
  const end = 12 + length + 32
  const head = start.length >= end ? start : readAt(opened, 0, end)
  const text = head.subarray(12, 12 + length)
  const digest = head.subarray(12 + length, end)
  const description = digestOf(text).equals(digest) ? parse(text) : null
  if (!isRecord(description)) throw new DamagedFile('The description is damaged')
  return { description, digest: Buffer.from(digest), end }
}

function unseal(sealed: Buffer, key: Buffer, nonce: Buffer, digest: Buffer): Buffer {
  try {
    const decipher = createDecipheriv('aes-256-gcm', key, nonce, { authTagLength: tagSize })
    decipher.setAAD(digest).setAuthTag(sealed.subarray(-tagSize))
    const content = decipher.update(sealed.subarray(0, -tagSize))
    decipher.final()
    return content
  } catch {
    throw new DamagedFile('The encrypted part is damaged')
  }
}

interface PackedHead {
  readonly path: string
  readonly isRemoved: boolean
}

function pack({ path, content }: SealedEntry): Buffer {
  const head = Buffer.from(JSON.stringify({ path, isRemoved: content === null } satisfies PackedHead))
  return Buffer.concat([lengthOf(head), head, content ?? Buffer.alloc(0)])
}

/**
 * Splits a decrypted file into path and content. Validates it, since anybody who knows the key can write such files.
 */
function unpack(packed: Buffer): SealedEntry {
  const start = packed.length < 4 ? 0 : 4 + packed.readUInt32LE()
  const head = parse(packed.subarray(4, start))
  if (start > packed.length || !isPackedHead(head)) throw new DamagedFile('A file is not described as it should be')
  return { path: head.path, content: head.isRemoved ? null : packed.subarray(start) }
}

function isPackedHead(head: unknown): head is PackedHead {
  return isRecord(head) && typeof head.path === 'string' && typeof head.isRemoved === 'boolean'
}

function parse(text: Buffer): unknown {
  try {
    return JSON.parse(text.toString('utf8'))
  } catch {
    return null
  }
}

function lengthOf(content: Buffer): Buffer {
  const length = Buffer.alloc(4)
  length.writeUInt32LE(content.length)
  return length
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

/** The position is enough for a unique nonce, since each set of files has a key of its own. */
function nonceFor(index: number): Buffer {
  const nonce = Buffer.alloc(12)
  nonce.writeUInt32BE(index, 8)
  return nonce
}
