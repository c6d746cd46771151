import path from 'node:path'
import { expect, test } from 'vitest'
import { insideFolder, isInside } from './files.ts'

const folder = path.resolve('models')

test.each(['Mochi.dat', '糯米兔 · 夏.png', '.hidden', '..a', 'console.txt', 'a'.repeat(255)])(
  'a plain file name stays in its folder: %s',
  name => expect(insideFolder(folder, name)).toBe(path.join(folder, name)),
)

test.each([
  ...['', '.', '..', '../a', 'a/b', 'a\\b', '/a', 'C:a', 'C:\\a', 'a:stream', 'a\0b', 'a\nb'],
  ...['a.', 'a ', 'a*', 'con', 'NUL.txt', 'com1.png', 'LPT².txt', 'aux .txt', 'a'.repeat(256), null, 7],
])('refuses %j', name => expect(insideFolder(folder, name)).toBeNull())

test.each<[string, boolean]>([
  ['a', true],
  ['', true],
  ['..a', true],
  ['a/../..', false],
  ['../models2', false],
  [path.parse(folder).root, false],
])('knows whether %j lies inside', (way, expected) =>
  expect(isInside(folder, path.resolve(folder, way))).toBe(expected),
)
