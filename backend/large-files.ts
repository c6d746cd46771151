import { createHash } from 'node:crypto'
import { closeSync, openSync, readSync, writeSync } from 'node:fs'
import { Writable } from 'node:stream'
import { setImmediate as turn } from 'node:timers/promises'

/**
 * Reads and writes files of gigabytes synchronously. This takes a fraction of the time that streams need, above all
 * while a game is running, but blocks the process: never use it in the live bridge, which must answer at any moment.
 */

const chunkSize = 256 * 1024

/** Reads a file piece by piece. All pieces share one buffer, so use each before you ask for the next. */
export async function* readChunks(file: string, start = 0, end = Number.POSITIVE_INFINITY): AsyncGenerator<Buffer> {
  const opened = openSync(file, 'r')
  try {
    const buffer = Buffer.allocUnsafe(chunkSize)
    for (let position = start; position < end; ) {
      const length = readSync(opened, buffer, 0, Math.min(chunkSize, end - position), position)
      if (length === 0) return
      yield buffer.subarray(0, length)
      position += length
      // Lets signals and timers run now and then
      if (position % (64 * chunkSize) < length) await turn()
    }
  } finally {
    closeSync(opened)
  }
}

export async function sha256Of(file: string): Promise<string> {
  const hash = createHash('sha256')
  for await (const chunk of readChunks(file)) hash.update(chunk)
  return hash.digest('hex')
}

/** Creates a file and returns a stream that writes to it. Throws when the file exists. */
export function newFile(file: string): Writable {
  const opened = openSync(file, 'wx')
  return new Writable({
    highWaterMark: chunkSize,
    write(chunk: Buffer, _encoding, done) {
      try {
        writeFully(opened, chunk)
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

export function writeFully(opened: number, chunk: Buffer): void {
  for (let written = 0; written < chunk.length; ) written += writeSync(opened, chunk, written)
}
