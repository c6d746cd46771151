import { readFileSync, statSync } from 'node:fs'
import path from 'node:path'
import UPNG from 'upng-js'

/**
 * A picture as a data address that a list of a thousand models can carry: as it is when it is small, else shrunk to
 * about the size of a card. Null for one that cannot be read here; the browser may be able to show its file.
 */
export function smallPicture(file: string): string | null {
  const type = imageTypes[path.extname(file).toLowerCase()]
  try {
    if (!type || statSync(file).size > longestFile) return null
    const content = readFileSync(file)
    if (content.length <= smallEnough) return dataAddress(type, content)
    if (!isPng(content) || content.readUInt32BE(16) * content.readUInt32BE(20) > mostPixels) return null
    const { data, width, height } = shrunk(decoded(content), cardWidth)
    return dataAddress('image/png', Buffer.from(UPNG.encode([data], width, height, colours)))
  } catch {
    return null
  }
}

const imageTypes: Readonly<Record<string, string>> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
}
const smallEnough = 24 * 1024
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

/** Each new pixel is the mean of those that it covers; transparent ones do not colour it. */
export function shrunk(picture: Pixels, longestSide: number): Pixels {
  const scale = longestSide / Math.max(picture.width, picture.height)
  if (scale >= 1) return picture
  const [width, height] = [picture.width, picture.height].map(side => Math.max(1, Math.round(side * scale))) as [
    number,
    number,
  ]
  const source = new Uint8Array(picture.data)
  const target = new Uint8Array(width * height * 4)
  for (let y = 0; y < height; y += 1) {
    const top = Math.floor((y * picture.height) / height)
    const bottom = Math.max(top + 1, Math.floor(((y + 1) * picture.height) / height))
    for (let x = 0; x < width; x += 1) {
      const left = Math.floor((x * picture.width) / width)
      const right = Math.max(left + 1, Math.floor(((x + 1) * picture.width) / width))
      let [red, green, blue, opacity] = [0, 0, 0, 0]
      for (let row = top; row < bottom; row += 1) {
        for (let at = (row * picture.width + left) * 4; at < (row * picture.width + right) * 4; at += 4) {
          const weight = source[at + 3] as number
          red += (source[at] as number) * weight
          green += (source[at + 1] as number) * weight
          blue += (source[at + 2] as number) * weight
          opacity += weight
        }
      }
      if (opacity === 0) continue
      const mean = [red / opacity, green / opacity, blue / opacity, opacity / ((bottom - top) * (right - left))]
      target.set(mean.map(Math.round), (y * width + x) * 4)
    }
  }
  return { data: target.buffer, width, height }
}

function isPng(content: Buffer): boolean {
  return content.subarray(1, 4).toString('latin1') === 'PNG'
}

function dataAddress(type: string, content: Buffer): string {
  return `data:${type};base64,${content.toString('base64')}`
}
