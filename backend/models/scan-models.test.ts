/*
 * Scans a temporary VTube Studio folder of sample models and changes its files between scans, to
 * check what the list shows and when cached results are reused. The tests share this folder and
 * its scan cache, and some build on what earlier ones left there, such as a changed model name or
 * `big icon.png`, so their order matters. A scan queues the saving of its cache with
 * `setImmediate`; tests that need the saved cache await a `setImmediate` of their own, which runs
 * after it.
 */
import { randomBytes } from 'node:crypto'
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import UPNG from 'upng-js'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { ModelCatalogEntry } from '../../shared/model-catalog.ts'
import { makeSampleModels } from '../../simulators/models/index.ts'
import { installationAt } from '../vts/installation.ts'
import { scanCacheFolder } from './scan-cache.ts'
import { scanModels } from './scan-models.ts'

// Wraps the functions of `node:fs` in spies that still do the real work. The test of a locked
// model can then replace `readFileSync` or `readdirSync` for the scanning modules too, which
// import them on their own.
vi.mock('node:fs', { spy: true })

const home = mkdtempSync(path.join(os.tmpdir(), 'catalogue-'))
const vts = path.join(home, 'VTube Studio')
const { models } = installationAt(vts)
process.env.APPDATA = path.join(home, 'data')
afterAll(() => rmSync(home, { recursive: true }))

beforeAll(async () => {
  mkdirSync(models, { recursive: true })
  await makeSampleModels(vts)
})

test('lists encrypted, plain and damaged models', () => {
  const [mochi, bare, damaged] = ['Mochi', 'rig_test_04', 'aurora_v2'].map(find)
  expect(mochi).toMatchObject({
    path: path.join(vts, 'Mochi.dat'),
    product_name: '糯米兔',
    model_name: 'Mochi',
    source_type: 'encrypted',
    is_free: false,
    metadata: { product_name: '糯米兔' },
  })
  // A PNG starts with a byte outside ASCII, so the letters are at offsets 1 to 3.
  expect(pictureOf(mochi).toString('latin1', 1, 4)).toBe('PNG')
  expect(mochi?.size).toBe(statSync(path.join(vts, 'Mochi.dat')).size)
  expect(bare).toMatchObject({ source_type: 'plain', model_name: 'rig_test_04' })
  expect(bare).not.toHaveProperty('iconBase64')
  expect(damaged).toMatchObject({
    corrupted: true,
    corrupt_error: expect.any(String),
    corrupt_error_en: expect.any(String),
  })
})

test('of two models with the same product name, the one that was there first keeps it', async () => {
  const original = path.join(vts, 'Mochi.dat')
  const copies = ['Another Mochi.dat', 'Mochi (1).dat'].map(name => path.join(vts, name))
  const names = async () => {
    const found = scanModels(vts).filter(({ model_name }) => model_name === 'Mochi')
    await setImmediate() // saves the scan cache
    return found.map(({ name, product_name }) => `${name}: ${product_name}`)
  }
  expect(await names()).toEqual(['Mochi: 糯米兔'])
  for (const copy of copies) writeFileSync(copy, readFileSync(original))
  // The copies are listed before the original, but numbers are given in the order of the cache,
  // where new sources come last: the original keeps its name and the copies get 2 and 3. The
  // second scan shows that the saved order gives the same numbers.
  const numbered = ['Another Mochi: 糯米兔 (2)', 'Mochi (1): 糯米兔 (3)', 'Mochi: 糯米兔']
  expect([await names(), await names()]).toEqual([numbered, numbered])
  for (const copy of copies) rmSync(copy)
})

test('models are sorted with 2 before 10', () => {
  for (const name of ['Outfit 10', 'outfit 2', 'Outfit 1']) {
    mkdirSync(path.join(models, name))
    writeFileSync(path.join(models, name, `${name}.model3.json`), '{}')
  }
  const names = scanModels(vts).map(({ name }) => name)
  // Plain string order would put `Outfit 10` before `Outfit 2`, and the lower-case name last.
  expect(names.filter(name => /outfit/i.test(name))).toEqual(['Outfit 1', 'outfit 2', 'Outfit 10'])
  for (const name of ['Outfit 10', 'outfit 2', 'Outfit 1']) rmSync(path.join(models, name), { recursive: true })
})

test('a scan reads only changed models again', async () => {
  // The scan trusts stamps only when the last file is some seconds old
  vi.useFakeTimers({ now: Date.now() + 60_000, toFake: ['Date'] })
  const file = path.join(models, 'rig_test_04', 'rig_test_04.vtube.json')
  utimesSync(file, 1000, 1000)
  const before = scanModels(vts)
  await setImmediate() // saves the scan cache
  // The new name is as long as the old one, and the time is set back to 1000 below, so neither
  // size nor time gives the change away. The scan answers from its cache until the time becomes
  // 2000.
  const renamed = readFileSync(file, 'utf8').replace('"Name": "rig_test_04"', '"Name": "rig_test_05"')
  writeFileSync(file, renamed)
  utimesSync(file, 1000, 1000)
  expect(scanModels(vts)).toEqual(before)
  utimesSync(file, 1000, 2000)
  expect(find('rig_test_04')?.model_name).toBe('rig_test_05')
  vi.useRealTimers()
})

test('a model that another program has locked stays in the list, and is read at the next scan', async () => {
  vi.useFakeTimers({ now: Date.now() + 60_000, toFake: ['Date'] })
  const folder = path.join(models, 'rig_test_04')
  const file = path.join(folder, 'rig_test_04.vtube.json')
  // `refusing` replaces the spies, so it must pass other paths on to the real functions; through
  // the spies it would call itself.
  const system = await vi.importActual<typeof import('node:fs')>('node:fs')
  const scanWhileHeld = async (look: 'readFileSync' | 'readdirSync', place: string) => {
    const refusing = (...args: [string]) => {
      if (args[0] === place) throw Object.assign(new Error('Held'), { code: 'EBUSY' })
      return (system[look] as (...given: unknown[]) => unknown)(...args)
    }
    const mocked = vi.mocked({ readFileSync, readdirSync }[look]).mockImplementation(refusing as never)
    // Changes the stamp. With the old time, the scan could answer from its cache without touching
    // the held file.
    utimesSync(file, 1000, Date.now() / 1000 - 1000)
    const found = find('rig_test_04')
    await setImmediate()
    mocked.mockRestore()
    return found
  }
  expect(await scanWhileHeld('readFileSync', file)).toMatchObject({ corrupted: true })
  // The file is the same as during the refused read. It is read again because an unreadable
  // configuration leaves its folder with an empty stamp.
  expect(find('rig_test_04')).not.toHaveProperty('corrupted')
  expect(await scanWhileHeld('readdirSync', folder)).toBeDefined()
  vi.useRealTimers()
})

test('a scan fails when the folder of VTube Studio is missing', () => {
  expect(() => scanModels(path.join(home, 'on a disk that is away'))).toThrow('was not found')
})

test('a scan finds the pictures of models again after the cache was deleted', async () => {
  scanModels(vts)
  await setImmediate()
  expect(pictureOf(find('Mochi')).length).toBeGreaterThan(0)
  // Deletes the icons together with `models.json`. The copy of the cache in memory doesn't help
  // the next scan, since `loadScanCache` looks at the file first and returns an empty list when it
  // is missing.
  rmSync(scanCacheFolder(vts), { recursive: true })
  expect(pictureOf(find('Mochi')).length).toBeGreaterThan(0)
})

test('follows files that come and go, and leaves out the folders of the runtime', () => {
  writeFileSync(path.join(vts, 'Copy.dat'), readFileSync(path.join(vts, 'Yuzu.dat')))
  symlinkSync(path.join(models, 'rig_test_04'), path.join(models, 'linked by the user'))
  expect(find('Copy')?.is_free).toBe(true)
  // Both have this name because it comes from the configuration file, not from the folder or link.
  // `projected`, below, compares the name of the link instead.
  expect(scanModels(vts).filter(({ name }) => name === 'rig_test_04')).toHaveLength(2)
  rmSync(path.join(vts, 'Copy.dat'))
  expect(find('Copy')).toBeUndefined()
  const shown = scanModels(vts, new Set(['linked by the user'])).filter(({ name }) => name === 'rig_test_04')
  expect(shown).toHaveLength(1)
  // Removes the link, not the folder it leads to.
  rmSync(path.join(models, 'linked by the user'))
})

test('a large icon is made small once, and the size of a plain model is that of its folder', () => {
  const folder = path.join(models, 'rig_test_04')
  const icon = path.join(folder, 'big icon.png')
  writeFileSync(icon, noise(700))
  const file = path.join(folder, 'rig_test_04.vtube.json')
  const content = JSON.parse(readFileSync(file, 'utf8'))
  writeFileSync(
    file,
    JSON.stringify({ ...content, FileReferences: { ...content.FileReferences, Icon: 'big icon.png' } }),
  )
  expect(statSync(icon).size).toBeGreaterThan(1_000_000)

  const shown = find('rig_test_04')
  expect(pictureOf(shown).length).toBeLessThan(60_000)
  const files = readdirSync(folder, { recursive: true }).map(name => statSync(path.join(folder, String(name))))
  expect(shown?.size).toBe(files.filter(entry => entry.isFile()).reduce((total, { size }) => total + size, 0))

  const decode = vi.spyOn(UPNG, 'decode')
  // Relies on the name that the test of changed models has written. The folder has just changed
  // and is read again, so a missing call of `decode` means that the small icon was reused.
  writeFileSync(file, readFileSync(file, 'utf8').replace('rig_test_05', 'rig_test_06'))
  expect(find('rig_test_04')?.iconBase64).toBe(shown?.iconBase64)
  expect(decode).not.toHaveBeenCalled()
  decode.mockRestore()
})

test('a model that was seen while it was copied has its whole size afterwards', async () => {
  const textures = path.join(models, 'rig_test_04', 'late textures')
  mkdirSync(textures)
  const before = find('rig_test_04')?.size ?? 0
  await setImmediate()
  // A file in a subfolder doesn't change the stamp. The next scan counts it only because the
  // model's newest file was less than 5000 ms old at the scan before, which therefore kept no
  // stamp.
  writeFileSync(path.join(textures, 'texture_00.png'), Buffer.alloc(5000))
  expect(find('rig_test_04')?.size).toBe(before + 5000)
})

test('what cannot be made small is shown from its own file, and a new picture has a new address', () => {
  const icon = path.join(models, 'rig_test_04', 'big icon.png')
  writeFileSync(icon, Buffer.alloc(100_000, 'not a picture'))
  const before = find('rig_test_04')
  expect(pictureOf(before)).toEqual(readFileSync(icon))
  writeFileSync(icon, noise(20))
  expect(pictureOf(find('rig_test_04'))).toEqual(readFileSync(icon))
  // A browser may go on showing the picture it has stored for a known address.
  expect(find('rig_test_04')?.iconBase64).not.toBe(before?.iconBase64)
})

/** Returns a PNG of random pixels, which compresses as badly as a painted image or worse. */
function noise(side: number): Buffer {
  // Six random bits are left in each byte. For a side of 700 that makes 1,960,000 bytes, which can
  // shrink to about 1,470,000, still above the million that the icon test expects.
  const pixels = randomBytes(side * side * 4).map(value => value & 0x3f)
  // A Buffer can be a view into a larger ArrayBuffer, hence the slice from its offset. The last 0
  // asks UPNG for lossless colours.
  return Buffer.from(UPNG.encode([pixels.buffer.slice(pixels.byteOffset) as ArrayBuffer], side, side, 0))
}

function pictureOf(entry: ModelCatalogEntry | undefined): Buffer {
  return readFileSync(fileURLToPath(entry?.iconBase64 ?? ''))
}

/**
 * Scans anew at each call, so a call also picks up changes on disk and queues the saving of the
 * cache. `name` is the file's stem and stays the same when the configuration gets another `Name`.
 */
function find(name: string): ModelCatalogEntry | undefined {
  return scanModels(vts).find(entry => entry.name === name)
}
