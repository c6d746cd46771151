import { readFileSync, type Stats, statSync } from 'node:fs'
import path from 'node:path'
import UPNG from 'upng-js'

/**
 * A picture as a data address that a list of a thousand models can carry: as it is when it is small, else shrunk to
 * about the size of a card. Null for one that cannot be read here; the browser may be able to show its file.
 */
export function smallPicture(file: string): string | null {
  return pictureAsItIs(file) ?? shrunkPicture(file)
}

/** Null for a picture that is not small. */
function pictureAsItIs(file: string): string | null {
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

function shrunkPicture(file: string): string | null {
  try {
    const content = statSync(file).size > longestFile ? Buffer.alloc(0) : readFileSync(file)
    if (!isPng(content) || content.readUInt32BE(16) * content.readUInt32BE(20) > mostPixels) return null
    const { data, width, height } = shrunk(decoded(content), cardWidth)
    const small = Buffer.from(UPNG.encode([data], width, height, colours))
    // the encoder cuts off what does not fit into its buffer, as with a picture that is one pixel high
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
const longestFile = 32 * 1024 ** 2
const mostPixels = 16_000_000
const cardWidth = 192
const colours = 256

/** Red, green, blue and opacity of each pixel in turn. */
interface Pixels {
  readonly data: ArrayBuffer
  readonly width: number
  readonly height: number
}

function decoded(content: Buffer): Pixels {
  const bytes = content.buffer.slice(content.byteOffset, content.byteOffset + content.length) as ArrayBuffer
  const image = UPNG.decode(bytes)
  const [data = new ArrayBuffer(0)] = UPNG.toRGBA8(image)
  return { data, width: image.width, height: image.height }
}

/** Each new pixel is the mean of those that it covers. */
export function shrunk(picture: Pixels, longestSide: number): Pixels {
  const scale = longestSide / Math.max(picture.width, picture.height)
  if (scale >= 1) return picture
  const width = Math.max(1, Math.round(picture.width * scale))
  const height = Math.max(1, Math.round(picture.height * scale))
  const source = new Uint8Array(picture.data)
  const pixels = new Uint8Array(width * height * 4)
  for (let y = 0; y < height; y += 1) {
    const rows = covered(y, height, picture.height)
    for (let x = 0; x < width; x += 1) {
      pixels.set(meanOf(source, picture.width, rows, covered(x, width, picture.width)), (y * width + x) * 4)
    }
  }
  return { data: pixels.buffer, width, height }
}

/** From the first to behind the last. */
type Range = readonly [from: number, to: number]

function covered(index: number, newLength: number, length: number): Range {
  const from = Math.floor((index * length) / newLength)
  return [from, Math.max(from + 1, Math.floor(((index + 1) * length) / newLength))]
}

/** What is transparent gives no colour. */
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
