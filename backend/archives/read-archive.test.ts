/*
 * Feeds `unpackArchive` real ZIP files that are damaged by one byte or hold forbidden entries. The
 * tests share one archive path and one target folder, so a folder left behind by one would disturb
 * the next.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { zipSync } from 'fflate'
import { afterAll, expect, test } from 'vitest'
import { unpackArchive } from './read-archive.ts'

const home = mkdtempSync(path.join(os.tmpdir(), 'read-archive-'))
const archive = path.join(home, 'model.zip')
const folder = path.join(home, 'unpacked')
afterAll(() => rmSync(home, { recursive: true }))

const content = Buffer.from(Array.from({ length: 300 }, (_, index) => (index * index) % 251))

test.each([
  ['stored', 0],
  ['packed', 9],
] as const)('no single damaged byte of a %s entry gets through', async (_name, level) => {
  const whole = Buffer.from(zipSync({ 'a.bin': [content, { level }] }))
  const accepted: number[] = []
  for (const index of whole.keys()) {
    const damaged = Buffer.from(whole)
    damaged[index] = (damaged[index] ?? 0) ^ 0x10
    writeFileSync(archive, damaged)
    const isRefused = await unpackArchive(archive, folder, () => true).then(
      () => false,
      () => true,
    )
    if (!isRefused && !isContentWhole()) accepted.push(index)
    // Files are created with `wx`, so a leftover would make the next round fail and pass for a
    // refusal.
    rmSync(folder, { recursive: true, force: true })
  }
  expect(accepted).toEqual([])
})

test.each([
  ['link', 0o120777],
  ['device', 0o020666],
])('a %s is refused, and nothing is unpacked', async (_kind, mode) => {
  // The Unix mode sits in the upper 16 bits, and `>>> 0` keeps the result unsigned. The top four
  // bits are then 10 for the link and 2 for the device, while only 0 and 8 are accepted.
  const special = [Buffer.from('/etc/passwd'), { os: 3, attrs: (mode << 16) >>> 0 }] as const
  writeFileSync(archive, zipSync({ 'a.bin': content, b: [...special] }))
  await expect(unpackArchive(archive, folder, () => true)).rejects.toThrow('not allowed')
  expect(existsSync(folder)).toBe(false)
})

// The first name has 30 levels, above the limit of 20. The second case needs 1 + 3 × 2000 = 6001
// folders, but 2000 files allow only 3000.
test.each([
  ['folders in each other', [Array(30).fill('a').join('/')], 'not allowed'],
  ['a folder for every few bytes', Array.from({ length: 2000 }, (_, index) => `a/${index}/b/c/d`), 'too large'],
])('%s fill no disk', async (_what, names, reason) => {
  writeFileSync(archive, zipSync(Object.fromEntries(names.map(name => [name, content.subarray(0, 1)]))))
  await expect(unpackArchive(archive, folder, () => true)).rejects.toThrow(reason)
  expect(existsSync(folder)).toBe(false)
})

/** Sets a wrong date or name in the archive, which leaves the files' content unharmed. */
function isContentWhole(): boolean {
  const names = readdirSync(folder)
  return names.length === 1 && readFileSync(path.join(folder, String(names[0]))).equals(content)
}
