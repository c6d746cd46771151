/**
 * Returns only the first frame of an animated image. An animation anywhere in a long list would keep the browser
 * rendering for as long as the list is open.
 */
export function stillImage(image: Buffer): Buffer {
  if (image.subarray(0, 4).equals(signatures.gif)) return firstFrameOfGif(image)
  return image.subarray(0, 4).equals(signatures.png) ? withoutAnimation(image) : image
}

const signatures = { gif: Buffer.from('GIF8'), png: Buffer.from('\x89PNG', 'latin1') }

const gif = { extension: 0x21, frame: 0x2c, end: 0x3b }

/** Returns a damaged GIF unchanged, since the browser shows what it can of it. */
function firstFrameOfGif(image: Buffer): Buffer {
  let at = 13 + colorsAfter(image[10])
  while (image[at] === gif.extension) at = endOfBlocks(image, at + 2)
  if (image[at] !== gif.frame) return image
  const end = endOfBlocks(image, at + 11 + colorsAfter(image[at + 9]))
  return end < image.length ? Buffer.concat([image.subarray(0, end), Buffer.of(gif.end)]) : image
}

function colorsAfter(flags = 0): number {
  return flags & 0x80 ? 3 * 2 ** ((flags & 7) + 1) : 0
}

/** Returns the position after a series of blocks. Each begins with its length, and a length of 0 ends the series. */
function endOfBlocks(image: Buffer, start: number): number {
  let at = start
  for (let length = image[at]; length; length = image[at]) at += length + 1
  return at + 1
}

const chunksOfFrames: ReadonlySet<string> = new Set(['acTL', 'fcTL', 'fdAT'])

/** Removes the animation from a PNG. Its first frame is stored as a normal image. */
function withoutAnimation(image: Buffer): Buffer {
  const kept = [image.subarray(0, 8)]
  let start = 8
  let isMoving = false
  while (start + 8 <= image.length) {
    const end = start + image.readUInt32BE(start) + 12
    const isOfFrames = chunksOfFrames.has(image.toString('latin1', start + 4, start + 8))
    isMoving ||= isOfFrames
    if (!isOfFrames) kept.push(image.subarray(start, end))
    start = end
  }
  return isMoving ? Buffer.concat(kept) : image
}
