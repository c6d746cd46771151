/** Returns a short hash of a text (FNV-1a, 32 bits). Stored keys contain it, so it must not change. */
export function simpleHash(text: string): string {
  let hash = 2_166_136_261
  for (let index = 0; index < text.length; index += 1) hash = Math.imul(hash ^ text.charCodeAt(index), 16_777_619)
  return (hash >>> 0).toString(36)
}
