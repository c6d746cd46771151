/*
 * Feeds hand-built pixels and PNG files to the shrinking code. The first tests pass raw pixels to
 * `shrinkTo`; the others assemble a PNG from chunks, write it to a temporary folder and go through
 * `smallImage`, so that its limits on frames and unpacked data take part.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { crc32, deflateSync } from 'node:zlib'
import UPNG from 'upng-js'
import { expect, onTestFinished, test } from 'vitest'
import { shrinkTo, smallImage } from './small-image.ts'

const red = [255, 0, 0, 255]
const green = [0, 255, 0, 255]
const clear = [0, 0, 255, 0]

test.each([
  ['keeps what is small enough', [red, green], [2, 1], 2, [red, green]],
  ['mixes the colours of what it joins', [red, green, red, green], [2, 2], 1, [[128, 128, 0, 255]]],
  ['lets transparent pixels fade, not colour', [red, clear, red, clear], [2, 2], 1, [[255, 0, 0, 128]]],
  ['keeps the proportions, with at least one pixel', [red, red, green, green], [4, 1], 2, [red, green]],
] as const)('%s', (_name, pixels, [width, height], side, expected) => {
  const picture = { data: new Uint8Array(pixels.flat()).buffer, width, height }
  expect([...new Uint8Array(shrinkTo(picture, side).data)]).toEqual(expected.flat())
})

// Each frame unpacks to 4,001,000 bytes, so all 501 would come to about 2 GB. The time limit holds
// only if the `fdAT` chunks are dropped before decoding.
test('of many frames only the first is unpacked', () => {
  const size = 1000
  // Each row begins with one filter byte, followed by four bytes per pixel.
  const frame = deflateSync(Buffer.alloc((1 + size * 4) * size))
  const others = Array.from({ length: 500 }, () => [
    chunk('fcTL', frameHead(size)),
    chunk('fdAT', Buffer.alloc(4), frame),
  ])
  const startedAt = Date.now()
  const small = smallPictureOf(png(size, chunk('acTL', Buffer.alloc(8)), chunk('IDAT', frame), ...others.flat()))
  expect(Date.now() - startedAt).toBeLessThan(3000)
  expect(UPNG.decode(new Uint8Array(small ?? []).buffer)).toMatchObject({ width: 192, height: 192, frames: [] })
})

// 100 × 100 pixels allow 100,000 unpacked bytes, so inflating 30 MiB throws and the result is
// null. Even packed, the zeros exceed 24 KiB; a smaller file would be returned unchanged.
test('a file that unpacks to more than its pixels is left to the browser', () => {
  const tooMuch = deflateSync(Buffer.alloc(30 * 1024 ** 2))
  expect(smallPictureOf(png(100, chunk('IDAT', tooMuch)))).toBeNull()
})

function smallPictureOf(content: Buffer): Buffer | null {
  const folder = mkdtempSync(path.join(os.tmpdir(), 'small-picture-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const file = path.join(folder, 'icon.png')
  writeFileSync(file, content)
  const address = smallImage(file)
  return address === null ? null : Buffer.from(address.slice(address.indexOf(',') + 1), 'base64')
}

/** Returns a square PNG with 8 bits for red, green, blue and opacity. */
function png(size: number, ...chunks: readonly Buffer[]): Buffer {
  const head = Buffer.from([0, 0, 0, 0, 0, 0, 0, 0, 8, 6, 0, 0, 0])
  head.writeUInt32BE(size)
  head.writeUInt32BE(size, 4)
  return Buffer.concat([Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'), chunk('IHDR', head), ...chunks, chunk('IEND')])
}

function frameHead(size: number): Buffer {
  const head = Buffer.alloc(26)
  head.writeUInt32BE(size, 4)
  head.writeUInt32BE(size, 8)
  return head
}

function chunk(type: string, ...parts: readonly Buffer[]): Buffer {
  const content = Buffer.concat([Buffer.from(type), ...parts])
  const [length, sum] = [Buffer.alloc(4), Buffer.alloc(4)]
  // The length counts only the data, without the four bytes of the type, while the checksum covers
  // both.
  length.writeUInt32BE(content.length - 4)
  sum.writeUInt32BE(crc32(content))
  return Buffer.concat([length, content, sum])
}
