/*
 * Builds minimal image headers byte by byte and writes them to a file, so that `isTooLargeToShow`
 * must find the size in each format. Each header takes width and height as parameters, which lets
 * one test run the same three sizes through all formats. No pixels follow, since only the header
 * is read.
 */
import { mkdtempSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { expect, test } from 'vitest'
import { isTooLargeToShow } from './image-size.ts'

type Bytes = readonly (number | string)[]

/** Converts texts to Latin-1 bytes, and numbers to one byte each. */
const bytes = (...parts: Bytes) =>
  Buffer.concat(parts.map(part => (typeof part === 'string' ? Buffer.from(part, 'latin1') : Buffer.of(part))))
/**
 * Most significant byte first: `big(8000)` gives 31 and 64, since 31 * 256 + 64 = 8000.
 */
const big = (value: number, length = 2) => [...Array(length).keys()].map(i => (value >> (8 * (length - 1 - i))) & 255)
const little = (value: number, length = 2) => big(value, length).reverse()

const jpegFrame = (width: number, height: number) => [0xff, 0xc2, 0, 11, 8, ...big(height), ...big(width), 1, 1, 17, 0]
/** A colour profile or a preview can precede the size of the image. */
const longSegments = Array(3).fill(`\xff\xe1\xff\xff${'\xff\xc0'.repeat(32766)}\0`)

const headers: Readonly<Record<string, (width: number, height: number) => Bytes>> = {
  PNG: (width, height) => ['\x89PNG\r\n\x1a\n\0\0\0\rIHDR', ...big(width, 4), ...big(height, 4), 1, 0, 0, 0, 0],
  // The segment's length of 4 includes its own two bytes, so the reader moves from 2 to 8, where
  // the frame begins.
  JPEG: (width, height) => ['\xff\xd8\xff\xe0\0\x04ab', ...jpegFrame(width, height)],
  'JPEG with much before its size': (width, height) => ['\xff\xd8', ...longSegments, ...jpegFrame(width, height)],
  'JPEG with rubbish between its segments': (width, height) => [
    '\xff\xd8\xff\xe1\0\x04ab?\xff\0!',
    ...jpegFrame(width, height),
  ],
  GIF: (width, height) => ['GIF89a', ...little(width), ...little(height), 0, 0, 0, ';'],
  'GIF with a frame larger than its screen': (width, height) => [
    ...['GIF89a\x01\0\x01\0\x80\0\0', 'colors', '!\xf9\x04\0\0\0\0\0', ','],
    ...[...little(100), ...little(0), ...little(width - 100), ...little(height), 0],
  ],
  'WebP with losses': (width, height) => [
    'RIFF\0\0\0\0WEBPVP8 \0\0\0\0\0\0\0\x9d\x01\x2a',
    ...little(width),
    ...little(height),
  ],
  'WebP without losses': (width, height) => [
    'RIFF\0\0\0\0WEBPVP8L\0\0\0\0/',
    ...little((width - 1) | ((height - 1) << 14), 4),
  ],
  'WebP with more': (width, height) => [
    ...['RIFF\0\0\0\0WEBPVP8X\x0a\0\0\0\0\0\0\0', ...little(width - 1, 3), ...little(height - 1, 3)],
  ],
  // A negative height marks rows stored from top to bottom; the reader must drop the sign.
  BMP: (width, height) => [`BM${'\0'.repeat(12)}\x28\0\0\0`, ...little(width, 4), ...little(-height, 4)],
  // The box `free` contains a decoy `ispe` ahead of `meta`, so a search from the start of the file
  // would read a wrong size.
  AVIF: (width, height) => [
    ...['\0\0\0\x14ftypmif1\0\0\0\0avif', '\0\0\0\x10freeispe\0\0\0\0', '\0\0\0\x1cmeta'],
    ...['\0\0\0\x14ispe\0\0\0\0', ...big(width, 4), ...big(height, 4)],
  ],
}

const folder = mkdtempSync(path.join(os.tmpdir(), 'pictures-'))

test.each(Object.entries(headers))('a picture counts as too large above 64 million pixels: %s', async (_, header) => {
  const file = path.join(folder, 'hat.png')
  const isTooLarge = (width: number, height: number) => {
    writeFileSync(file, bytes(...header(width, height)))
    return isTooLargeToShow(file)
  }
  // 8000 * 8000 is exactly the limit and still allowed. One more on either side gives 64,008,000,
  // which shows that both sides are read.
  expect(await isTooLarge(8000, 8000)).toBe(false)
  expect(await isTooLarge(8001, 8000)).toBe(true)
  expect(await isTooLarge(8000, 8001)).toBe(true)
})

// `GIF8` and the JPEG start match a signature but end before the size, at whatever length is read;
// the other two match none and count as 0 pixels.
test.each(['', 'GIF8', '\xff\xd8\xff\xe0', 'no picture at all'])(
  'a file with %j, which is no picture, does not count as too large',
  async content => {
    const file = path.join(folder, 'other.png')
    // In UTF-8, `\xff` would become two bytes and the JPEG signature would be lost.
    writeFileSync(file, content, 'latin1')
    expect(await isTooLargeToShow(file)).toBe(false)
  },
)
