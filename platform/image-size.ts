import { stat } from 'node:fs/promises'
import { firstBytesOf } from './file-lookup.ts'

/** The browser needs 4 bytes for each pixel, however small the file is, and ends the page when that is too much. */
const maxShownPixels = 64_000_000

/** True for an image that needs so much memory that the page could crash. Throws when the file can't be read. */
export async function isTooLargeToShow(file: string): Promise<boolean> {
  const { size } = await stat(file)
  for (const length of headerLengths) {
    const pixels = pixelsIn(await firstBytesOf(file, Math.min(length, size)))
    if (pixels !== null) return pixels > maxShownPixels
  }
  return false
}
/**
 * Bytes to read, tried in turn until the size is found. Most images have it at the start, but a preview can precede it.
 * The page gets no file above 64 MB.
 */
const headerLengths = [4096, 256 * 1024, 64 * 1024 ** 2]

/**
 * Returns an image's number of pixels from its header. Like the browser, goes by the content, not by the file's name. 0
 * for other files. Null when `content` ends before the size.
 */
function pixelsIn(content: Buffer): number | null {
  const reader = readers.find(
    ({ signature, at = 0 }) => content.toString('latin1', at, at + signature.length) === signature,
  )
  try {
    return reader ? reader.pixels(content) : 0
  } catch (error) {
    if (error instanceof RangeError) return null
    throw error
  }
}

interface ImageReader {
  /** Characters at which the browser recognises an image format. */
  readonly signature: string
  /** Position of the format's signature in the file. */
  readonly at?: number
  /** Returns the number of pixels. Throws a `RangeError` when `content` ends before the image's size. */
  pixels(content: Buffer): number
}

const readers: readonly ImageReader[] = [
  { signature: '\x89PNG', pixels: content => content.readUInt32BE(16) * content.readUInt32BE(20) },
  { signature: '\xff\xd8\xff', pixels: jpegPixels },
  { signature: 'GIF8', pixels: gifPixels },
  { signature: 'WEBP', at: 8, pixels: webpPixels },
  { signature: 'BM', pixels: bmpPixels },
  { signature: 'ftyp', at: 4, pixels: avifPixels },
]

/**
 * Finds the first segment that begins a frame, since it has the size. Like browsers, skips bytes between two segments.
 */
function jpegPixels(content: Buffer): number {
  let at = 2
  for (;;) {
    while (content.readUInt8(at) !== 0xff || [0, 0xff].includes(content.readUInt8(at + 1))) at += 1
    const kind = content.readUInt8(at + 1)
    const isFrame = kind >= 0xc0 && kind <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(kind)
    if (isFrame) return content.readUInt16BE(at + 5) * content.readUInt16BE(at + 7)
    const hasLength = kind !== 1 && (kind < 0xd0 || kind > 0xd8)
    at += 2 + (hasLength ? content.readUInt16BE(at + 2) : 0)
  }
}

/** Browsers enlarge the image when its first frame is larger than the header says. */
function gifPixels(content: Buffer): number {
  let at = 13 + gifColorBytes(content.readUInt8(10))
  while (content.readUInt8(at) === 0x21) {
    at += 2
    while (content.readUInt8(at) !== 0) at += content.readUInt8(at) + 1
    at += 1
  }
  const isFrame = content.readUInt8(at) === 0x2c
  const sideOf = (screen: number, frame: number) =>
    Math.max(content.readUInt16LE(screen), isFrame ? content.readUInt16LE(frame) + content.readUInt16LE(frame + 4) : 0)
  return sideOf(6, at + 1) * sideOf(8, at + 3)
}

function gifColorBytes(flags: number): number {
  return flags & 0x80 ? 3 * 2 ** ((flags & 7) + 1) : 0
}

function webpPixels(content: Buffer): number {
  const kind = content.toString('latin1', 12, 16)
  if (kind === 'VP8X') return (content.readUIntLE(24, 3) + 1) * (content.readUIntLE(27, 3) + 1)
  if (kind === 'VP8 ') return (content.readUInt16LE(26) & 0x3fff) * (content.readUInt16LE(28) & 0x3fff)
  const sides = content.readUInt32LE(21)
  return ((sides & 0x3fff) + 1) * (((sides >>> 14) & 0x3fff) + 1)
}

/** The height is negative when the rows are stored from top to bottom. */
function bmpPixels(content: Buffer): number {
  const isOldest = content.readUInt32LE(14) === 12
  if (isOldest) return content.readUInt16LE(18) * content.readUInt16LE(20)
  return Math.abs(content.readInt32LE(18) * content.readInt32LE(22))
}

/** The box `meta` has a size for each image in the file. Returns the largest. */
function avifPixels(content: Buffer): number {
  const isAvif = /avi[fs]/.test(content.toString('latin1', 8, content.readUInt32BE(0)))
  if (!isAvif) return 0 // a video, not an image
  let at = 0
  while (content.readUInt32BE(at + 4) !== avifMeta) at += Math.max(content.readUInt32BE(at), 8)
  const end = at + content.readUInt32BE(at)
  let maxPixels = 0
  for (at = content.indexOf('ispe', at); at !== -1 && at < end; at = content.indexOf('ispe', at + 4)) {
    maxPixels = Math.max(maxPixels, content.readUInt32BE(at + 8) * content.readUInt32BE(at + 12))
  }
  return maxPixels
}
const avifMeta = Buffer.from('meta').readUInt32BE()
