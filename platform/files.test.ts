import { mkdtempSync, symlinkSync, writeFileSync } from 'node:fs'
import { readdir, readFile, rename } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import {
  insideFolder,
  isDeleted,
  isInside,
  namesIn,
  namesOnConnectedDisk,
  readIfThere,
  renameWithRetry,
  statIfThere,
  statOnConnectedDisk,
} from './files.ts'

vi.mock('node:fs/promises', { spy: true })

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

test('a file that a guard of the computer holds for a while is renamed all the same', async () => {
  const release = Date.now() + 2000
  vi.mocked(rename).mockImplementation(async () => {
    if (Date.now() < release) throw Object.assign(new Error('Held'), { code: 'EPERM' })
  })
  await renameWithRetry('new.exe', 'launcher.exe')
  expect(Date.now()).toBeGreaterThanOrEqual(release)
})

test('a file that is just being replaced is neither missing nor a failure', async () => {
  const refusal = Object.assign(new Error('Held'), { code: 'EPERM' })
  vi.mocked(readFile).mockRejectedValueOnce(refusal).mockRejectedValueOnce(refusal).mockResolvedValueOnce('new')
  expect(await readIfThere('list.json')).toBe('new')
})

test('only a missing folder has no names; one that refuses or fails is a failure', async () => {
  const folder = mkdtempSync(path.join(os.tmpdir(), 'names-'))
  writeFileSync(path.join(folder, 'hat.png'), '')
  expect(await namesIn(folder)).toEqual(['hat.png'])
  expect(await namesIn(path.join(folder, 'none'))).toEqual([])
  expect(await statIfThere(path.join(folder, 'hat.png', 'below a file'))).toBeNull()
  for (const code of ['EIO', 'EPERM']) {
    vi.mocked(readdir).mockImplementation(async () => Promise.reject(Object.assign(new Error('No'), { code })))
    await expect(namesIn(folder)).rejects.toThrow('No')
    expect(await isDeleted(path.join(folder, 'gone.png'))).toBe(false)
  }
  vi.mocked(readdir).mockRestore()
})

test('a file is deleted only when its folder was seen without it', async () => {
  const folder = mkdtempSync(path.join(os.tmpdir(), 'deleted-'))
  writeFileSync(path.join(folder, 'Hat.png'), '')
  expect(await isDeleted(path.join(folder, 'hat.png'))).toBe(false)
  expect(await isDeleted(path.join(folder, 'scarf.png'))).toBe(true)
  expect(await isDeleted(path.join(folder, 'disk that is away', 'scarf.png'))).toBe(false)
})

test('a folder that was deleted is empty; one on a disk that is away throws', async () => {
  const home = mkdtempSync(path.join(os.tmpdir(), 'away-'))
  const link = path.join(home, 'Items')
  symlinkSync(path.join(home, 'no such disk'), link)
  expect(await namesOnConnectedDisk(path.join(home, 'deleted', 'with its parent'))).toEqual([])
  expect(await statOnConnectedDisk(path.join(home, 'gone.png'))).toBeNull()
  await expect(namesOnConnectedDisk(link)).rejects.toThrow('ENOENT')
  await expect(statOnConnectedDisk(path.join(link, 'hat.png'))).rejects.toThrow('ENOENT')
})
