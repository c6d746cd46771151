/**
 * Returns the length of a text's first chunk. Chunks never end between the two halves of a surrogate pair, such as an
 * emoji.
 */
export function chunkLength(text: string, maxLength: number): number {
  if (text.length <= maxLength) return text.length
  const isHalf = /[\ud800-\udbff]/.test(text[maxLength - 1] ?? '')
  return isHalf ? maxLength - 1 : maxLength
}
