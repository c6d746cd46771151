/**
 * The first frame of a picture that would move. One that moves somewhere in a long list keeps the browser drawing for as
 * long as the list is open.
 */
export function stillPicture(picture: Buffer): Buffer {
  if (picture.subarray(0, 4).equals(marks.gif)) return firstOfGif(picture)
  return picture.subarray(0, 4).equals(marks.png) ? withoutFrames(picture) : picture
}

const marks = { gif: Buffer.from('GIF8'), png: Buffer.from('\x89PNG', 'latin1') }

const gif = { extension: 0x21, frame: 0x2c, end: 0x3b }

/** A damaged one stays as it is: the browser shows what can be shown. */
function firstOfGif(picture: Buffer): Buffer {
  let at = 13 + colorsAfter(picture[10])
  while (picture[at] === gif.extension) at = endOfBlocks(picture, at + 2)
  if (picture[at] !== gif.frame) return picture
  const end = endOfBlocks(picture, at + 11 + colorsAfter(picture[at + 9]))
  return end < picture.length ? Buffer.concat([picture.subarray(0, end), Buffer.of(gif.end)]) : picture
}

function colorsAfter(flags = 0): number {
  return flags & 0x80 ? 3 * 2 ** ((flags & 7) + 1) : 0
}

/** Each block begins with its length, the last one has none. */
function endOfBlocks(picture: Buffer, start: number): number {
  let at = start
  for (let length = picture[at]; length; length = picture[at]) at += length + 1
  return at + 1
}

const chunksOfFrames: ReadonlySet<string> = new Set(['acTL', 'fcTL', 'fdAT'])

/** The first frame of a PNG is a picture of its own. */
function withoutFrames(picture: Buffer): Buffer {
  const kept = [picture.subarray(0, 8)]
  let start = 8
  let isMoving = false
  while (start + 8 <= picture.length) {
    const end = start + picture.readUInt32BE(start) + 12
    const isOfFrames = chunksOfFrames.has(picture.toString('latin1', start + 4, start + 8))
    isMoving ||= isOfFrames
    if (!isOfFrames) kept.push(picture.subarray(start, end))
    start = end
  }
  return isMoving ? Buffer.concat(kept) : picture
}
