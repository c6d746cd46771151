import { createHash } from 'node:crypto'
import { once } from 'node:events'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { zipSync } from 'fflate'
import { afterAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { CommandArguments } from '../arguments.ts'
import { livePresetList } from '../commands/live-presets.ts'
import { takeWarnings } from '../notices.ts'
import { importPackage } from './install.ts'
import { describeStorage, earlierStoreFolders } from './location.ts'
import { clearEarlierStores, moveStore } from './move.ts'
import { checkPackages, listPresets, readPresetWorkflow } from './presets.ts'
import { clearStore, downloadPackage } from './remote.ts'
import { changeStore, folderOf, readStore, type StoredPackage } from './store.ts'

/** Tests that packages which can't be read for the moment are neither forgotten nor deleted nor downloaded again. */

/** Names of files that another program has locked. */
const held = vi.hoisted(() => ({ names: new Set<string>() }))

vi.mock('../../platform/file-lookup.ts', async importOriginal => {
  const files = await importOriginal<typeof import('../../platform/file-lookup.ts')>()
  const refusing =
    <Given extends unknown[], Result>(look: (file: string, ...given: Given) => Promise<Result>) =>
    async (file: string, ...given: Given): Promise<Result> => {
      // Node's error for a disk that isn't ready
      const error = Object.assign(new Error('held'), { code: 'UNKNOWN', syscall: 'open' })
      if ([...held.names].some(name => file.endsWith(name))) throw error
      return look(file, ...given)
    }
  return {
    ...files,
    statIfThere: refusing(files.statIfThere),
    readIfThere: refusing(files.readIfThere),
    firstBytesOf: refusing(files.firstBytesOf),
  }
})

const folder = mkdtempSync(path.join(os.tmpdir(), 'package-store-'))
process.env.APPDATA = folder
const disk = path.join(folder, 'disk')
const other = path.join(folder, 'other')
for (const place of [disk, other]) mkdirSync(place)
afterAll(() => rmSync(folder, { recursive: true }))
beforeEach(async () => {
  held.names.clear()
  await clearStore()
})

async function install(packageId: string): Promise<void> {
  const picture = Buffer.from(`picture of ${packageId}`)
  const sha256 = createHash('sha256').update(picture).digest('hex')
  const assets = [{ assetId: 'a', domain: 'items', payloadPath: 'payload/a.png', sha256 }]
  const livePresets = [{ livePresetId: packageId, workflowPath: 'payload/show.json' }]
  const described = { schema: 'official_live_preset_package', schemaVersion: 1, packageId, assets, livePresets }
  const file = path.join(folder, 'package.zip')
  const manifest = Buffer.from(JSON.stringify(described))
  const content = { 'manifest.json': manifest, 'payload/a.png': picture, 'payload/show.json': Buffer.from('{}') }
  writeFileSync(file, zipSync(content))
  await importPackage(file, false)
}

const pictures = async () => {
  const store = await readStore()
  return store.packages.map(stored => readFileSync(path.join(folderOf(store, stored), 'payload/a.png'), 'utf8')).sort()
}

test('after a crash, a package that was set aside is kept until it can be read', async () => {
  await install('show')
  const store = await readStore()
  const [stored] = store.packages
  const aside = '.old-0123456789ab'
  renameSync(path.join(store.root, stored?.folder ?? ''), path.join(store.root, aside))
  const index = { schema: 'live_preset_store', packages: [stored], replacing: { folder: stored?.folder, aside } }
  writeFileSync(path.join(store.root, 'live-preset-store.json'), JSON.stringify(index))
  held.names.add(aside)
  await expect(readStore()).rejects.toThrow('held')
  held.names.clear()
  expect(await pictures()).toEqual(['picture of show'])
})

test('packages on a disconnected disk are kept, and later move to the folder that was chosen meanwhile', async () => {
  await moveStore(path.join(disk, 'presets'))
  for (const name of ['show', 'song']) await install(name)
  renameSync(disk, `${disk} away`)
  await expect(readStore()).rejects.toThrow('Connect its disk')
  await expect(install('next')).rejects.toThrow('Connect its disk')
  expect(existsSync(disk)).toBe(false)

  await moveStore(path.join(other, 'presets'))
  await install('song')
  await clearEarlierStores()
  expect(await pictures()).toEqual(['picture of song'])

  renameSync(`${disk} away`, disk)
  await clearEarlierStores()
  expect(await pictures()).toEqual(['picture of show', 'picture of song'])
  expect(readdirSync(disk)).toEqual([])
  expect(await earlierStoreFolders()).toMatchObject({ earlier: [], unmoved: [] })
})

/** Makes the system refuse every access to a package's folder. Returns a function that ends this. */
async function refuse(packageId: string): Promise<() => void> {
  const store = await readStore()
  const packageFolder = folderOf(store, store.packages.find(stored => stored.packageId === packageId) as StoredPackage)
  renameSync(packageFolder, `${folder}/refused`)
  symlinkSync(packageFolder, packageFolder)
  return () => {
    rmSync(packageFolder)
    renameSync(`${folder}/refused`, packageFolder)
  }
}

test('a package that cannot be read does not keep the others from moving, and follows later', async () => {
  const [before, after] = [path.join(disk, 'presets'), path.join(other, 'presets')]
  await moveStore(before)
  for (const name of ['show', 'song', 'tea']) await install(name)
  const allow = await refuse('song')
  takeWarnings()
  await moveStore(after)
  expect(takeWarnings().warning_en).toMatch(/“song” is still in .*disk.presets.*“song” cannot be opened now/)
  expect(await pictures()).toEqual(['picture of show', 'picture of tea'])
  expect((await describeStorage()).unmoved).toEqual([])

  await changeStore(async store => store.remove(store.find('tea') as StoredPackage))
  await clearEarlierStores()
  expect(await pictures()).toEqual(['picture of show'])
  allow()
  const context = { args: new CommandArguments({}), log: () => {}, progress: () => {} }
  const listed = [{ packageId: 'show' }, { packageId: 'song' }]
  expect(await livePresetList(context)).toMatchObject({ success: true, livePresets: listed })
  expect(await pictures()).toEqual(['picture of show', 'picture of song'])
  expect(existsSync(before)).toBe(false)
})

test('without an index, a package that cannot be read hides no other, and is not forgotten', async () => {
  for (const name of ['show', 'song']) await install(name)
  const allow = await refuse('song')
  const { root } = await readStore()
  for (const file of readdirSync(root).filter(name => name.startsWith('live-preset-store.json'))) {
    rmSync(path.join(root, file))
  }
  expect((await listPresets(() => {})).livePresets).toMatchObject([{ packageId: 'show' }])
  await expect(install('next')).rejects.toThrow()
  allow()
  await install('next')
  expect(await pictures()).toEqual(['picture of next', 'picture of show', 'picture of song'])
})

test('the default folder for packages can be a link to a disconnected disk', async () => {
  await install('show')
  const { root } = await readStore()
  const linked = path.join(disk, 'linked')
  renameSync(root, linked)
  symlinkSync(linked, root)
  expect(await pictures()).toEqual(['picture of show'])
  renameSync(linked, `${linked} away`)
  await expect(readStore()).rejects.toThrow('Connect its disk')
  renameSync(`${linked} away`, linked)
  expect(await pictures()).toEqual(['picture of show'])
})

test('a package with a locked file does not count as damaged, and other damaged ones are still found', async () => {
  const log: string[] = []
  const logged = (text: string) => log.push(text)
  for (const name of ['show', 'song']) await install(name)
  const store = await readStore()
  writeFileSync(path.join(store.root, 'song', 'payload/a.png'), Buffer.alloc(20))
  held.names.add('show/payload/a.png')
  const damaged = async () => (await checkPackages(logged)).map(({ packageId, isDamaged }) => [packageId, isDamaged])
  expect(await damaged()).toEqual([
    ['show', undefined],
    ['song', true],
  ])
  expect(log).toEqual([expect.stringContaining('held')])

  held.names.add('show/manifest.json')
  expect((await damaged())[0]).toEqual(['show', undefined])
  expect((await listPresets(logged)).livePresets[0]).toMatchObject({ packageId: 'show', isDamaged: false })
  await expect(readPresetWorkflow({ livePresetId: 'show', packageId: 'show' }, logged)).rejects.toThrow(
    'cannot be opened now',
  )
})

test('a package that could not be stored is not downloaded again', async () => {
  await install('show')
  const archive = readFileSync(path.join(folder, 'package.zip'))
  const sentBytes: number[] = []
  const server = createServer(({ headers }, response) => {
    const start = Number(/^bytes=(\d+)-/.exec(headers.range ?? '')?.[1] ?? 0)
    const rest = archive.subarray(start)
    sentBytes.push(rest.length)
    if (rest.length === 0) return response.writeHead(416, { 'Content-Range': `bytes */${archive.length}` }).end()
    return response.writeHead(200, { ETag: '"1"', 'Content-Length': rest.length }).end(rest)
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void server.close())
  const downloadUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}/show.zip`
  const offer = { packageId: 'show', version: '', title: '', sha256: '', enabled: true, downloadUrl }
  const download = (onVerify: () => void) =>
    downloadPackage(offer, { timeout: 10, edition: 'cn' }, ({ message }) => {
      if (String(message).includes('校验')) onVerify()
    })
  const holdIndex = () => void held.names.add('live-preset-store.json')
  await expect(download(holdIndex)).rejects.toThrow('live-preset-store.json cannot be read now')
  held.names.clear()
  await download(() => {})
  expect(sentBytes).toEqual([archive.length, 0])
})
