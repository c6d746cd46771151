import { isRecord } from '../../shared/records.ts'

/** Parts of parts are written out together from here on: a workflow, a tab's cards. */
const finestLevel = 4

/**
 * `JSON.stringify(value, null, 2)` in pieces, so that megabytes hold nobody up. A part that was written out before is not
 * written out again; so whoever changes something must put a new object in the place of the old one.
 */
export function* indentedJson(value: unknown, level = 0): Generator<Uint8Array> {
  if (level === finestLevel || !hasParts(value)) {
    yield remembered(value, level)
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

const known = new WeakMap<object, Uint8Array>()

function remembered(value: unknown, level: number): Uint8Array {
  if (typeof value !== 'object' || value === null) return written(value, level)
  const bytes = known.get(value) ?? written(value, level)
  known.set(value, bytes)
  return bytes
}

function written(value: unknown, level: number): Uint8Array {
  return Buffer.from(JSON.stringify(value, null, 2).replaceAll('\n', `\n${'  '.repeat(level)}`))
}

function hasParts(value: unknown): value is object {
  return (isRecord(value) || Array.isArray(value)) && Object.keys(value).length > 0
}
