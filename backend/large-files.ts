import { createHash } from 'node:crypto'
import { closeSync, openSync, readSync, writeSync } from 'node:fs'
import { Writable } from 'node:stream'
import { setImmediate as turn } from 'node:timers/promises'

/**
 * Commands that move gigabytes do nothing else meanwhile. Without handing each piece from thread to thread they need a
 * fraction of the time, above all beside a game. Not for the live bridge, which must answer at any moment.
 */

const pieceSize = 256 * 1024

/** All pieces share one buffer: each is gone when the next one is asked for. */
export async function* piecesOf(file: string, start = 0, end = Number.POSITIVE_INFINITY): AsyncGenerator<Buffer> {
  const opened = openSync(file, 'r')
  try {
    const buffer = Buffer.allocUnsafe(pieceSize)
    for (let position = start; position < end; ) {
      const length = readSync(opened, buffer, 0, Math.min(pieceSize, end - position), position)
      if (length === 0) return
      yield buffer.subarray(0, length)
      position += length
      // signals and timers get their turn now and then
      if (position % (64 * pieceSize) < length) await turn()
    }
  } finally {
    closeSync(opened)
  }
}

export async function sha256Of(file: string): Promise<string> {
  const hash = createHash('sha256')
  for await (const piece of piecesOf(file)) hash.update(piece)
  return hash.digest('hex')
}

/** A new file; it must not exist yet. */
export function newFile(file: string): Writable {
  const opened = openSync(file, 'wx')
  return new Writable({
    highWaterMark: pieceSize,
    write(piece: Buffer, _encoding, done) {
      try {
        writeWhole(opened, piece)
        done()
      } catch (error) {
        done(error as Error)
      }
    },
    destroy(error, done) {
      closeSync(opened)
      done(error)
    },
  })
}

export function writeWhole(opened: number, piece: Buffer): void {
  for (let written = 0; written < piece.length; ) written += writeSync(opened, piece, written)
}
