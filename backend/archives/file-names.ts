import { type Entry, getFileNameLowLevel } from 'yauzl'

const unicodeMark = 0x800
const unicodePath = 0x7075

/** Returns the name of an entry as the archive's author saw it. */
export function readableName(entry: Entry): string {
  const isMarked =
    (entry.generalPurposeBitFlag & unicodeMark) !== 0 || entry.extraFields.some(({ id }) => id === unicodePath)
  return isMarked
    ? getFileNameLowLevel(entry.generalPurposeBitFlag, entry.fileNameRaw, entry.extraFields, false)
    : nameFromBytes(entry.fileNameRaw)
}

/**
 * Decodes a name whose code page the archive doesn't tell: UTF-8, else Chinese or Japanese, since models name their
 * textures in these languages.
 */
export function nameFromBytes(bytes: Uint8Array): string {
  const high = Buffer.from(bytes.filter(byte => byte < 0x20 || byte > 0x7e)).toString('latin1')
  const isChinese = /^([\u00a1-\u00f7][\u00a1-\u00fe])+$/.test(high)
  for (const encoding of ['utf-8', isChinese ? 'gb18030' : 'shift_jis']) {
    try {
      return new TextDecoder(encoding, { fatal: true }).decode(bytes)
    } catch {
      // The name has another encoding
    }
  }
  return Buffer.from(bytes).toString('latin1')
}
