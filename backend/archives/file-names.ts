import { type Entry, getFileNameLowLevel } from 'yauzl'

const unicodeMark = 0x800
const unicodePath = 0x7075

/** The name of an entry as its author read it. */
export function readableName(entry: Entry): string {
  const isMarked =
    (entry.generalPurposeBitFlag & unicodeMark) !== 0 || entry.extraFields.some(({ id }) => id === unicodePath)
  return isMarked
    ? getFileNameLowLevel(entry.generalPurposeBitFlag, entry.fileNameRaw, entry.extraFields, false)
    : nameFromBytes(entry.fileNameRaw)
}

/** Older archives do not say in which code page their names are, and models name their textures in Chinese or Japanese. */
export function nameFromBytes(bytes: Uint8Array): string {
  const high = Buffer.from(bytes.filter(byte => byte < 0x20 || byte > 0x7e)).toString('latin1')
  const isChinese = /^([\u00a1-\u00f7][\u00a1-\u00fe])+$/.test(high)
  for (const encoding of ['utf-8', isChinese ? 'gb18030' : 'shift_jis']) {
    try {
      return new TextDecoder(encoding, { fatal: true }).decode(bytes)
    } catch {
      // not this one
    }
  }
  return Buffer.from(bytes).toString('latin1')
}
