/*
 * Tries file names and paths at the edges of what `insideFolder` and `isInside` accept, without
 * touching the disk, and replaces `rename` to check how long a refusal is endured.
 */
import { rename } from 'node:fs/promises'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { insideFolder, isInside, renameWithRetry } from './files.ts'

vi.mock('node:fs/promises', { spy: true })

const folder = path.resolve('models')

test.each(['Mochi.dat', '糯米兔 · 夏.png', '.hidden', '..a', 'console.txt', 'a'.repeat(255)])(
  'a plain file name stays in its folder: %s',
  name => expect(insideFolder(folder, name)).toBe(path.join(folder, name)),
)

test.each([
  ...['', '.', '..', '../a', 'a/b', 'a\\b', '/a', 'C:a', 'C:\\a', 'a:stream', 'a\0b', 'a\nb'],
  ...['a.', 'a ', 'a*', 'con', 'NUL.txt', 'com1.png', 'LPT².txt', 'aux .txt', 'a'.repeat(256), null, 7],
])('the name %j is refused as a file name', name => expect(insideFolder(folder, name)).toBeNull())

// `a/../..` climbs out of `models` to its parent, while `..a` is an ordinary name that merely
// begins with dots.
test.each<[string, boolean]>([
  ['a', true],
  ['', true],
  ['..a', true],
  ['a/../..', false],
  ['../models2', false],
  [path.parse(folder).root, false],
])('the path %j is recognised as inside or outside a folder', (way, expected) =>
  expect(isInside(folder, path.resolve(folder, way))).toBe(expected),
)

test('a file that an antivirus program holds for a moment is still renamed', async () => {
  // Two seconds need many attempts 40 ms apart, but stay below the 10 s allowed for anything but a
  // folder.
  const release = Date.now() + 2000
  vi.mocked(rename).mockImplementation(async () => {
    if (Date.now() < release) throw Object.assign(new Error('Held'), { code: 'EPERM' })
  })
  await renameWithRetry('new.exe', 'launcher.exe')
  expect(Date.now()).toBeGreaterThanOrEqual(release)
})
