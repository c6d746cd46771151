import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { zipSync } from 'fflate'
import * as v from 'valibot'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { catalogEntry } from './catalog.ts'
import { installPackage } from './install.ts'
import { saveStoreFolder } from './location.ts'
import { moveStore } from './move.ts'
import { clearStore, prunePackages } from './remote.ts'
import { folderOf, readStore } from './store.ts'

/** Makes the process fail at a given step on the disk and at all later steps, as if it had been killed. */
const disk = vi.hoisted(() => ({ steps: 0, cutAt: 0, isKilled: false }))

vi.mock('../../platform/files.ts', async importOriginal => {
  const files = await importOriginal<typeof import('../../platform/files.ts')>()
  const cutting =
    <Given extends unknown[], Result>(work: (...given: Given) => Promise<Result>) =>
    async (...given: Given): Promise<Result> => {
      disk.steps += 1
      const isCut = disk.steps === disk.cutAt || (disk.isKilled && disk.cutAt > 0 && disk.steps > disk.cutAt)
      if (isCut) throw Object.assign(new Error('cut off'), { code: 'EBUSY' })
      return work(...given)
    }
  return {
    ...files,
    replaceFile: cutting(files.replaceFile),
    replaceFileIf: cutting(files.replaceFileIf),
    renameWithRetry: cutting(files.renameWithRetry),
    removeWithRetry: cutting(files.removeWithRetry),
  }
})

const folder = mkdtempSync(path.join(os.tmpdir(), 'package-store-'))
const places = ['here', 'there'].map(name => path.join(folder, name, 'TavrinLivePresets'))
process.env.APPDATA = folder
afterAll(() => rmSync(folder, { recursive: true }))

async function install(packageId: string, version: string, origin: 'download' | 'import'): Promise<void> {
  const file = path.join(folder, 'package.zip')
  const manifest = { schema: 'official_live_preset_package', schemaVersion: 1, packageId, version, title: '' }
  const files = { 'manifest.json': JSON.stringify(manifest), 'payload/song.txt': `${packageId} ${version}` }
  writeFileSync(
    file,
    zipSync(Object.fromEntries(Object.entries(files).map(([name, text]) => [name, Buffer.from(text)]))),
  )
  await installPackage({ file, sha256: version, remoteSha256: '', origin, editions: ['cn'], promised: null })
}

/** Returns each stored package with its origin and content. */
async function stored(): Promise<readonly string[]> {
  const store = await readStore()
  const inside = store.packages.map(entry => {
    return `${entry.origin} ${readFileSync(path.join(folderOf(store, entry), 'payload/song.txt'), 'utf8')}`
  })
  return inside.sort()
}

const withdraw = (...kept: readonly string[]) =>
  prunePackages(
    kept.map(packageId => v.parse(catalogEntry, { packageId })),
    'cn',
  )

const others = ['download show 1', 'import own 1']

beforeAll(async () => {
  await install('own', '1', 'import')
  await install('show', '1', 'download')
})

test.each([
  ['an update', () => install('old', '2', 'download'), ['download old 2'], 1],
  ['a removal', () => withdraw('show'), [], 1],
  ['a move', moveAway, ['download old 1'], 7],
])(
  '%s of packages that is interrupted at any step loses none, and the next change works',
  async (_what, change, after, stride) => {
    for (const isKilled of [true, false]) {
      for (let cutAt = 1, isWhole = false; !isWhole; cutAt += stride) {
        await install('old', '1', 'download')
        Object.assign(disk, { steps: 0, cutAt, isKilled })
        await change().catch(() => {})
        isWhole = disk.steps < cutAt
        disk.cutAt = 0

        await install('next', '1', 'download')
        const now = await stored()
        const where = `${isKilled ? 'killed' : 'in use'} at step ${cutAt}`
        const ends = [['download old 1'], after].map(left => ['download next 1', ...left, ...others].sort())
        expect(isWhole ? [ends[1]] : ends, where).toContainEqual(now)
        const { root, packages } = await readStore()
        const folders = readdirSync(root).filter(name => !name.startsWith('live-preset-store.json'))
        expect(folders.sort(), where).toEqual(packages.map(entry => entry.folder).sort())
        await withdraw('show', 'old')
      }
    }
  },
  // Nothing waits in this test, but a hundred installations take long on a busy machine
  120_000,
)

test('a failed move of the package store deletes nothing that is in the new folder already', async () => {
  await moveAway()
  const { root } = await readStore()
  await clearStore()
  await install('resident', '1', 'download')
  await saveStoreFolder(places.find(place => place !== root) ?? '', true)
  await install('show', '1', 'download')
  Object.assign(disk, { steps: 0, cutAt: 1, isKilled: false })
  await expect(moveStore(root)).rejects.toThrow('cut off')
  await saveStoreFolder(root, true)
  expect(await stored()).toEqual(['download resident 1'])
})

async function moveAway(): Promise<void> {
  const { root } = await readStore()
  await moveStore(places.find(place => place !== root) ?? '')
}
