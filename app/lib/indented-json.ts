import { isRecord } from '../../shared/records.ts'

/** Values below this depth, such as a workflow or a tab's cards, are serialised in one piece. */
const maxSplitDepth = 4

/**
 * Generates `JSON.stringify(value, null, 2)` in pieces, so that megabytes don't block the process. Pieces are cached by
 * object: replace an object to change it, never change it in place.
 */
export function* indentedJson(value: unknown, level = 0): Generator<Uint8Array> {
  if (level === maxSplitDepth || !hasParts(value)) {
    yield cachedBytes(value, level)
    return
  }
  const isList = Array.isArray(value)
  const lineBreak = `\n${'  '.repeat(level + 1)}`
  let before = isList ? '[' : '{'
  for (const [name, part] of Object.entries(value)) {
    yield Buffer.from(`${before}${lineBreak}${isList ? '' : `${JSON.stringify(name)}: `}`)
    yield* indentedJson(part, level + 1)
    before = ','
  }
  yield Buffer.from(`\n${'  '.repeat(level)}${isList ? ']' : '}'}`)
}

const cache = new WeakMap<object, Uint8Array>()

function cachedBytes(value: unknown, level: number): Uint8Array {
  if (typeof value !== 'object' || value === null) return serialize(value, level)
  const bytes = cache.get(value) ?? serialize(value, level)
  cache.set(value, bytes)
  return bytes
}

function serialize(value: unknown, level: number): Uint8Array {
  return Buffer.from(JSON.stringify(value, null, 2).replaceAll('\n', `\n${'  '.repeat(level)}`))
}

function hasParts(value: unknown): value is object {
  return (isRecord(value) || Array.isArray(value)) && Object.keys(value).length > 0
}
