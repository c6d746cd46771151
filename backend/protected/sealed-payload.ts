import { closeSync, createWriteStream, openSync, readSync } from 'node:fs'
import path from 'node:path'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { UnknownRecord } from '../../shared/records.ts'
import { DamagedFile, readDescription, readEntries, type SealedEntry, sealPieces } from '../models/sealed-file.ts'

/**
 * One file of any kind in the sealed form of the models, in pieces, so that it never stands in memory whole. A folder
 * travels as the archive of its files.
 */
export function* sealedPayload(file: string, isFolder: boolean): Generator<Buffer> {
  yield* sealPieces({ payload: path.basename(file), isFolder }, piecesOf(file))
}

/** Throws `DamagedFile` when it is not whole; what was written until then is left to the caller. */
export async function unsealPayload(sealed: string, target: string): Promise<void> {
  await pipeline(Readable.from(contentOf(sealed)), createWriteStream(target))
}

/** False for one that VTube Studio could never be shown. */
export function isWholePayload(sealed: string): boolean {
  try {
    for (const piece of contentOf(sealed)) void piece
    return isSealedPayload(sealed)
  } catch (error) {
    if (error instanceof DamagedFile) return false
    throw error
  }
}

/** True when the file is exactly what was sealed. */
export function holdsPayload(file: string, sealed: string): boolean {
  const pieces = piecesOf(file)
  try {
    for (const content of contentOf(sealed)) {
      const piece = pieces.next().value?.content
      if (!piece?.equals(content)) return false
    }
    return pieces.next().done === true
  } catch {
    return false
  } finally {
    pieces.return(undefined)
  }
}

export function isSealedPayload(file: string): boolean {
  return 'payload' in descriptionOf(file)
}

export function isSealedFolder(file: string): boolean {
  return descriptionOf(file).isFolder === true
}

function descriptionOf(file: string): UnknownRecord {
  try {
    return readDescription(file)
  } catch {
    return {}
  }
}

function* piecesOf(file: string): Generator<SealedEntry> {
  const opened = openSync(file, 'r')
  try {
    for (;;) {
      const piece = Buffer.allocUnsafe(1024 ** 2)
      const length = readSync(opened, piece)
      if (length === 0) return
      yield { path: 'payload', content: piece.subarray(0, length) }
    }
  } finally {
    closeSync(opened)
  }
}

function* contentOf(sealed: string): Generator<Buffer> {
  for (const { content } of readEntries(sealed)) if (content) yield content
}
