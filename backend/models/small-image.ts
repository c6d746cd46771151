import { readFileSync, type Stats, statSync } from 'node:fs'
import path from 'node:path'
import { deflateSync, inflateSync } from 'node:zlib'
import UPNG from 'upng-js'

/**
 * Returns an image as a small data URL: unchanged if it is small, otherwise shrunk to about the size of a card. Null
 * when the file can't be decoded here; the browser may still be able to.
 */
export function smallImage(file: string): string | null {
  return unchangedImage(file) ?? shrunkImage(file)
}

/** Returns a small image file as it is; null for a large one. */
function unchangedImage(file: string): string | null {
  const type = imageTypes[path.extname(file).toLowerCase()]
  try {
    return type && isSmall(statSync(file)) ? dataAddress(type, readFileSync(file)) : null
  } catch {
    return null
  }
}

export function isSmall({ size }: Pick<Stats, 'size'>): boolean {
  return size <= 24 * 1024
}

function shrunkImage(file: string): string | null {
  try {
    const content = statSync(file).size > maxFileBytes ? Buffer.alloc(0) : readFileSync(file)
    if (!isPng(content) || content.readUInt32BE(16) * content.readUInt32BE(20) > maxPixels) return null
    const { data, width, height } = shrinkTo(decoded(content), cardWidth)
    const small = Buffer.from(UPNG.encode([data], width, height, colours))
    // The encoder truncates some images, such as those one pixel high
    return small.includes('IEND', -8) ? dataAddress('image/png', small) : null
  } catch {
    return null
  }
}

const imageTypes: Readonly<Record<string, string>> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
}
const maxFileBytes = 32 * 1024 ** 2
const maxPixels = 16_000_000
const cardWidth = 192
const colours = 256

/** Decoded image with red, green, blue and opacity of each pixel in turn. */
interface Pixels {
  readonly data: ArrayBuffer
  readonly width: number
  readonly height: number
}

function decoded(content: Buffer): Pixels {
  const image = UPNG.decode(new Uint8Array(firstFrameOf(content)).buffer)
  const [data = new ArrayBuffer(0)] = UPNG.toRGBA8(image)
  return { data, width: image.width, height: image.height }
}

/**
 * Returns the first frame of a PNG file as a file of its own, since a file from outside can hold thousands of frames or
 * unpack to gigabytes. Throws when the file holds more data than its pixels need.
 */
function firstFrameOf(content: Buffer): Buffer {
  const pixels = content.readUInt32BE(16) * content.readUInt32BE(20)
  const header: Buffer[] = [content.subarray(0, headerEnd)]
  const packed: Buffer[] = []
  for (let at = headerEnd; at + 12 <= content.length; at += 12 + content.readUInt32BE(at)) {
    const type = content.toString('latin1', at + 4, at + 8)
    const end = at + 8 + content.readUInt32BE(at)
    if (type === 'PLTE' || type === 'tRNS') header.push(content.subarray(at, end + 4))
    if (type === 'IDAT') packed.push(content.subarray(at + 8, end))
  }
  const data = inflateSync(Buffer.concat(packed), { maxOutputLength: pixels * maxBytesPerPixel })
  return Buffer.concat([...header, chunk('IDAT', deflateSync(data, { level: 0 })), chunk('IEND', Buffer.alloc(0))])
}
/** Offset of the first chunk after the signature and the IHDR chunk. */
const headerEnd = 33
/** Four channels of two bytes, and up to two bytes for the filter at the beginning of a row. */
const maxBytesPerPixel = 10

/** Returns a PNG chunk with an empty checksum, which the decoder doesn't read. */
function chunk(type: string, data: Buffer): Buffer {
  const head = Buffer.alloc(8)
  head.writeUInt32BE(data.length)
  head.write(type, 4, 'latin1')
  return Buffer.concat([head, data, Buffer.alloc(4)])
}

/** Shrinks an image to this size on its longer side. Each new pixel is the mean of those that it covers. */
export function shrinkTo(image: Pixels, maxSide: number): Pixels {
  const scale = maxSide / Math.max(image.width, image.height)
  if (scale >= 1) return image
  const width = Math.max(1, Math.round(image.width * scale))
  const height = Math.max(1, Math.round(image.height * scale))
  const source = new Uint8Array(image.data)
  const pixels = new Uint8Array(width * height * 4)
  for (let y = 0; y < height; y += 1) {
    const rows = covered(y, height, image.height)
    for (let x = 0; x < width; x += 1) {
      pixels.set(meanOf(source, image.width, rows, covered(x, width, image.width)), (y * width + x) * 4)
    }
  }
  return { data: pixels.buffer, width, height }
}

/** Rows or columns of an image; `to` is exclusive. */
type Range = readonly [from: number, to: number]

function covered(index: number, newLength: number, length: number): Range {
  const from = Math.floor((index * length) / newLength)
  return [from, Math.max(from + 1, Math.floor(((index + 1) * length) / newLength))]
}

/** Returns the mean colour of a rectangle. Transparent pixels don't count for the colour. */
function meanOf(source: Uint8Array, width: number, [top, bottom]: Range, [left, right]: Range): readonly number[] {
  let red = 0
  let green = 0
  let blue = 0
  let opacity = 0
  for (let row = top; row < bottom; row += 1) {
    for (let at = (row * width + left) * 4; at < (row * width + right) * 4; at += 4) {
      const weight = source[at + 3] as number
      red += (source[at] as number) * weight
      green += (source[at + 1] as number) * weight
      blue += (source[at + 2] as number) * weight
      opacity += weight
    }
  }
  if (opacity === 0) return [0, 0, 0, 0]
  const pixels = (bottom - top) * (right - left)
  return [red / opacity, green / opacity, blue / opacity, opacity / pixels].map(Math.round)
}

function isPng(content: Buffer): boolean {
  return content.subarray(1, 4).toString('latin1') === 'PNG'
}

function dataAddress(type: string, content: Buffer): string {
  return `data:${type};base64,${content.toString('base64')}`
}
