/*
 * Builds tiny GIF and PNG files byte by byte and checks that `stillImage` returns exactly the
 * bytes of the first frame, with the file's end intact.
 */
import { deflateSync } from 'node:zlib'
import { expect, test } from 'vitest'
import { stillImage } from './still-image.ts'

/**
 * Latin-1 turns each character into one byte; for arrays the encoding has no effect.
 */
const bytes = (...parts: readonly (string | readonly number[])[]) =>
  Buffer.concat(parts.map(part => Buffer.from(part as string, 'latin1')))

/**
 * The flags 0x80 announce 3 * 2 ** 1 = 6 bytes of colours, so the first block starts at 13 + 6 =
 * 19.
 */
const head = bytes('GIF89a', [2, 0, 2, 0, 0x80, 0, 0], [0, 0, 0, 255, 255, 255])
const loops = bytes([0x21, 0xff, 11], 'NETSCAPE2.0', [3, 1, 0, 0, 0])
const delay = [0x21, 0xf9, 4, 0, 10, 0, 0, 0]
const place = [0x2c, 0, 0, 0, 0, 2, 0, 2, 0]
const dots = [2, 2, 0x44, 0x0a, 0]
const firstFrame = bytes(delay, place, [0], dots)
const ownColors = bytes(delay, place, [0x80], [1, 2, 3, 4, 5, 6], dots)
const end = Buffer.of(0x3b)

test.each([
  ['moves', [head, loops, firstFrame, ownColors, end], [head, loops, firstFrame, end]],
  ['brings other colours for each frame', [head, ownColors, firstFrame, end], [head, ownColors, end]],
  ['has one frame', [head, firstFrame, end], [head, firstFrame, end]],
  ['was cut off', [head, firstFrame.subarray(0, 20)], [head, firstFrame.subarray(0, 20)]],
])('a still image has only the first frame of a GIF that %s', (_case, picture, still) => {
  expect(stillImage(Buffer.concat(picture))).toEqual(Buffer.concat(still))
})

test('a still image has only the first frame of an animated PNG', () => {
  const chunk = (name: string, data: Buffer) => {
    const length = Buffer.alloc(4)
    length.writeUInt32BE(data.length)
    // The checksum stays zero, as `stillImage` steps over it without checking.
    return Buffer.concat([length, Buffer.from(name), data, Buffer.alloc(4)])
  }
  const mark = Buffer.from('\x89PNG\r\n\x1a\n', 'latin1')
  const header = chunk('IHDR', Buffer.alloc(13))
  const dots = chunk('IDAT', deflateSync(Buffer.alloc(5)))
  const last = chunk('IEND', Buffer.alloc(0))
  const [count, timing, other] = [chunk('acTL', Buffer.alloc(8)), chunk('fcTL', Buffer.alloc(26)), chunk('fdAT', dots)]
  // The second `fcTL` and the `fdAT` form the second frame; the first is the plain `IDAT`, which
  // must survive.
  const moving = Buffer.concat([mark, header, count, timing, dots, timing, other, last])
  expect(stillImage(moving)).toEqual(Buffer.concat([mark, header, dots, last]))
})
