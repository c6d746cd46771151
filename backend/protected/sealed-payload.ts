import { createHash } from 'node:crypto'
import { closeSync, createWriteStream, openSync, readSync } from 'node:fs'
import path from 'node:path'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { untilAllowedSync } from '../../platform/file-lookup.ts'
import type { UnknownRecord } from '../../shared/records.ts'
import { DamagedFile, readDescription, readEntries, type SealedEntry, sealInChunks } from '../models/sealed-file.ts'

/**
 * Encrypts a file piece by piece, in the format of the model files, so that it never has to fit into memory. For a
 * folder, pass the archive of its files.
 */
export function* sealedPayload(file: string, isFolder: boolean): Generator<Buffer> {
  yield* sealInChunks({ payload: path.basename(file), isFolder }, chunksOf(file))
}

/**
 * Decrypts a payload into `target`. Throws `DamagedFile` when the payload is damaged; the caller then deletes what was
 * written.
 */
export async function unsealPayload(sealed: string, target: string): Promise<void> {
  await pipeline(Readable.from(contentOf(sealed)), createWriteStream(target))
}

/** Returns the content of a small payload as text. Null when it is damaged. */
export function decryptedText(sealed: string): string | null {
  try {
    return Buffer.concat([...contentOf(sealed)]).toString()
  } catch (error) {
    if (error instanceof DamagedFile) return null
    throw error
  }
}

/** False when the payload is damaged, so that VTube Studio can never show it. */
export function isWholePayload(sealed: string): boolean {
  try {
    for (const chunk of contentOf(sealed)) void chunk
    return isSealedPayload(sealed)
  } catch (error) {
    if (error instanceof DamagedFile) return false
    throw error
  }
}

/**
 * Compares the decrypted content, since encrypting the same file twice gives different bytes. False when either is
 * damaged.
 */
export function haveSameContent(one: string, other: string): boolean {
  try {
    return digestOfContent(one) === digestOfContent(other)
  } catch (error) {
    if (error instanceof DamagedFile) return false
    throw error
  }
}

function digestOfContent(sealed: string): string {
  const hash = createHash('sha256')
  for (const content of contentOf(sealed)) hash.update(content)
  return hash.digest('hex')
}

/** True when `file` has exactly the content that was encrypted in `sealed`. */
export function holdsPayload(file: string, sealed: string): boolean {
  const chunks = chunksOf(file)
  try {
    for (const content of contentOf(sealed)) {
      const chunk = chunks.next().value?.content
      if (!chunk?.equals(content)) return false
    }
    return chunks.next().done === true
  } catch {
    return false
  } finally {
    chunks.return(undefined)
  }
}

export function isSealedPayload(file: string): boolean {
  return 'payload' in descriptionOf(file)
}

export function isSealedFolder(file: string): boolean {
  return descriptionOf(file).isFolder === true
}

/** Empty for any other file or a folder. Throws when the system refuses, since the file may be encrypted. */
function descriptionOf(file: string): UnknownRecord {
  try {
    return untilAllowedSync(() => readDescription(file))
  } catch (error) {
    if (error instanceof DamagedFile || (error as NodeJS.ErrnoException).code === 'EISDIR') return {}
    throw error
  }
}

function* chunksOf(file: string): Generator<SealedEntry> {
  const opened = openSync(file, 'r')
  try {
    for (;;) {
      const chunk = Buffer.allocUnsafe(1024 ** 2)
      const length = readSync(opened, chunk)
      if (length === 0) return
      yield { path: 'payload', content: chunk.subarray(0, length) }
    }
  } finally {
    closeSync(opened)
  }
}

function* contentOf(sealed: string): Generator<Buffer> {
  for (const { content } of readEntries(sealed)) if (content) yield content
}
