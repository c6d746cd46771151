/*
 * Exercises the placing of assets on real files in a temporary home folder, so that renames, locks
 * and listings behave as they do in use. The file system functions are spied on, not replaced:
 * they do their real work until a test makes a listing fail or lie. Each test prepares a source
 * and a folder of its own, places the source once or more, and then reads the disk to see what was
 * kept, replaced or left behind.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { open, readdir, rename } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { afterAll, expect, onTestFinished, test, vi } from 'vitest'
import { placeAsset, replaceEntry } from './placing.ts'

vi.mock('node:fs/promises', { spy: true })

const home = mkdtempSync(path.join(os.tmpdir(), 'placing-'))
process.env.APPDATA = path.join(home, 'data')
afterAll(() => rmSync(home, { recursive: true }))

test('assets of one name that arrive at the same time are all kept', async () => {
  const folder = path.join(home, 'Items')
  mkdirSync(folder)
  const contents = ['a', 'b', 'c', 'd', 'e']
  // All five calls may list the folder while `hat.png` is still free. The check that `placeAsset`
  // repeats under the folder's lock sends the latecomers round again with a new listing, so none
  // overwrites another.
  const placed = await Promise.all(
    contents.map(content => {
      const source = path.join(home, content)
      writeFileSync(source, content)
      return placeAsset(
        source,
        { folder, stem: 'hat', extension: '.png' },
        { renameOnConflict: true, collisionKey: '' },
      )
    }),
  )
  expect(placed.map(({ path: file }) => readFileSync(file, 'utf8'))).toEqual(contents)
  expect(readdirSync(folder)).toHaveLength(contents.length)
})

test('an asset reaches a folder that lies on another disk, and replaces its earlier version there', async () => {
  // On Linux `/dev/shm` is a file system of its own in memory, so a plain rename from the home
  // folder to it fails.
  const disk = mkdtempSync('/dev/shm/placing-')
  onTestFinished(() => rmSync(disk, { recursive: true }))
  const folder = path.join(home, 'Live2DModels')
  symlinkSync(disk, folder)
  // The first round finds no target and moves the source straight in. The second finds a folder
  // there, so the old one is set aside in `home`, two levels above the target, and deleted last.
  for (const content of ['first', 'second']) {
    const source = path.join(home, 'model')
    mkdirSync(source)
    writeFileSync(path.join(source, 'owl.model3.json'), content)
    await replaceEntry(source, path.join(folder, 'Owl'))
    expect(readFileSync(path.join(disk, 'Owl', 'owl.model3.json'), 'utf8')).toBe(content)
  }
  expect(readdirSync(disk)).toEqual(['Owl'])
  expect(readdirSync(home).filter(name => name.startsWith('.') || name === 'model')).toEqual([])
})

test('a file is on disk before it takes its place, where a power cut would leave it blank', async () => {
  const [source, folder] = [path.join(home, 'sky'), path.join(home, 'Skies')]
  mkdirSync(folder)
  writeFileSync(source, 'blue')
  await placeAsset(source, { folder, stem: 'sky', extension: '.png' }, { renameOnConflict: false, collisionKey: '' })
  // Vitest numbers the calls of all mocks in one sequence, so an `open` and a `rename` can be
  // compared. The result is undefined if no call had the source as its first argument; the `?? 0`
  // below then makes the test fail.
  const orderOf = ({ mock }: { mock: { calls: unknown[][]; invocationCallOrder: number[] } }) =>
    mock.invocationCallOrder[mock.calls.findIndex(([file]) => file === source)]
  expect(orderOf(vi.mocked(open))).toBeLessThan(orderOf(vi.mocked(rename)) ?? 0)
})

test("a folder that can't be listed takes no asset: the user may have changed the one that is there", async () => {
  const folder = path.join(home, 'Hats')
  mkdirSync(folder)
  writeFileSync(path.join(folder, 'cap.png'), 'a cap of my own')
  const bring = () => {
    const source = path.join(home, 'cap')
    writeFileSync(source, 'a cap')
    const rules = { renameOnConflict: true, collisionKey: 'shared', keepsChanges: true } as const
    return placeAsset(source, { folder, stem: 'cap', extension: '.png' }, rules)
  }
  const placed = await bring()
  writeFileSync(placed.path, 'the same cap in blue')
  // If this error passed for an empty folder, the package's own name would seem free and the move
  // would overwrite the blue cap.
  vi.mocked(readdir).mockRejectedValue(Object.assign(new Error('held'), { code: 'EIO' }))
  await expect(bring()).rejects.toThrow('held')
  vi.mocked(readdir).mockReset()
  expect(await bring()).toEqual({ ...placed, wasThere: true })
  expect(readFileSync(placed.path, 'utf8')).toBe('the same cap in blue')
})

test('the short name of a file of the user leads to no other content', async () => {
  const folder = path.join(home, 'Backgrounds')
  mkdirSync(folder)
  // Here the short name is simply the file's real name. The listing hides it, so only the direct
  // lookup of the path can find the conflict.
  writeFileSync(path.join(folder, 'MYSTAG~1.PNG'), 'my stage')
  // Windows lists only the long name
  vi.mocked(readdir).mockResolvedValue(['my stage at home.png'] as never)
  const source = path.join(home, 'stranger')
  writeFileSync(source, 'another stage')
  const destination = { folder, stem: 'MYSTAG~1', extension: '.PNG' }
  const placed = await placeAsset(source, destination, { renameOnConflict: true, collisionKey: '' })
  expect([placed.name, readFileSync(path.join(folder, 'MYSTAG~1.PNG'), 'utf8')]).toEqual(['MYSTAG~1_2.PNG', 'my stage'])
})
