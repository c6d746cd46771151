/*
 * Seals a description and some files into one buffer, writes it to a temporary file and checks
 * what can be read back, first unchanged and then after damage of many kinds. The helpers at the
 * end compute positions from the sealed lengths, so that a cut or swap falls exactly between two
 * files. Each test writes the shared file itself before reading it.
 */
import { createHash } from 'node:crypto'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, afterEach, expect, test } from 'vitest'
import { DamagedFile, readDescription, readEntries, type SealedEntry, seal } from './sealed-file.ts'

const folder = mkdtempSync(path.join(os.tmpdir(), 'sealed-file-'))
const file = path.join(folder, 'model.dat')
afterAll(() => rmSync(folder, { recursive: true }))
// Runs after a failed test too, so a changed key can't reach the tests that follow.
afterEach(() => {
  delete process.env.QUOREL_MODEL_KEY
})

/**
 * The long icon makes the description far longer than 500 bytes, so the cut at 500 falls inside
 * it.
 */
const description = { product_name: '琥珀狐', icon: 'x'.repeat(20_000) }
const entries = [
  { path: 'a/texture.png', content: Buffer.alloc(2_500_000, 'texture') },
  { path: 'removed.json', content: null },
  { path: 'empty', content: Buffer.alloc(0) },
]

test('gives back what was sealed, with changes and removals', () => {
  writeFileSync(file, seal(description, entries))
  expect(readDescription(file)).toEqual(description)
  expect(digests(readEntries(file))).toEqual(digests(entries))
})

test('shows neither names nor contents of the files', () => {
  // The word occurs in a path as well as in a content, so one search covers both.
  const sealed = seal(description, entries)
  expect(sealed.includes('texture')).toBe(false)
})

/** Offset of the first sealed file, and the length of the sealed file at an offset. */
const bodyStart = 8 + 4 + Buffer.byteLength(JSON.stringify(description)) + 32 + 16
/**
 * Counts the four bytes of the length, the bytes it announces and 16 more: a stored 1000 gives
 * 1020.
 */
const sealedLength = (sealed: Buffer, start: number) => 4 + sealed.readUInt32LE(start) + 16

// The last value tells whether the description is still readable, as it is when only the part
// behind it is damaged. In the row with a changed length, the flipped bit is in the highest of
// four bytes and adds 16,777,216 to a smaller length, more than the whole file has.
test.each<[string, (sealed: Buffer) => Buffer, boolean]>([
  ['cut off in the encrypted part', sealed => sealed.subarray(0, -100_000), true],
  ['cut off after a whole file', sealed => sealed.subarray(0, bodyStart + sealedLength(sealed, bodyStart)), true],
  ['cut off in the description', sealed => sealed.subarray(0, 500), false],
  ['one byte of the encrypted part changed', sealed => flipped(sealed, sealed.length - 200), true],
  ['a length changed', sealed => flipped(sealed, bodyStart + 3), true],
  ['one byte of the description changed', sealed => flipped(sealed, 40), false],
  ['two files swapped', sealed => swapped(sealed), true],
  ['something added at the end', sealed => Buffer.concat([sealed, Buffer.alloc(50)]), true],
  ['another kind of file', () => Buffer.from('PK\u0003\u0004 not a model'), false],
  ['empty', () => Buffer.alloc(0), false],
])('finds out: %s', (_name, damage, isReadable) => {
  writeFileSync(file, damage(seal(description, entries)))
  if (isReadable) expect(readDescription(file)).toEqual(description)
  else expect(() => readDescription(file)).toThrow(DamagedFile)
  // Spreading reads to the end, so damage behind the first files is found too.
  expect(() => [...readEntries(file)]).toThrow(DamagedFile)
})

test('another description cannot be put on sealed files', () => {
  const [ours, other] = [seal({ name: 'a' }, entries), seal({ name: 'b' }, entries)]
  // Both descriptions are equally long, so one offset fits both buffers: 8 + 4 + 12 + 32 = 56.
  const head = 8 + 4 + JSON.stringify({ name: 'a' }).length + 32
  writeFileSync(file, Buffer.concat([other.subarray(0, head), ours.subarray(head)]))
  expect(() => [...readEntries(file)]).toThrow(DamagedFile)
})

test('needs the key that it was sealed with', () => {
  writeFileSync(file, seal(description, entries))
  process.env.QUOREL_MODEL_KEY = 'another key'
  // The description can be read whatever the key is; only the files depend on it.
  expect(readDescription(file)).toEqual(description)
  expect(() => [...readEntries(file)]).toThrow(DamagedFile)
  writeFileSync(file, seal(description, entries))
  expect(digests(readEntries(file))).toEqual(digests(entries))
  expect(readFileSync(file).includes('another key')).toBe(false)
})

/** Replaces contents by their digests: the test runner takes seconds to compare megabytes. */
function digests(list: Iterable<SealedEntry>) {
  // Null, a removed file, stays null, while an empty Buffer is truthy and gets a digest, so the
  // two remain distinct.
  return [...list].map(({ path: name, content }) => [name, content && createHash('md5').update(content).digest('hex')])
}

/**
 * Changes the given buffer itself. XOR with 1 gives a different byte whatever was there, which a
 * fixed value would not.
 */
function flipped(sealed: Buffer, position: number): Buffer {
  sealed[position] = (sealed[position] ?? 0) ^ 1
  return sealed
}

function swapped(sealed: Buffer): Buffer {
  const second = bodyStart + sealedLength(sealed, bodyStart)
  const third = second + sealedLength(sealed, second)
  const parts = [sealed.subarray(0, bodyStart), sealed.subarray(second, third), sealed.subarray(bodyStart, second)]
  return Buffer.concat([...parts, sealed.subarray(third)])
}
