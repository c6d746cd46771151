import { mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { unzipSync } from 'fflate'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { writeModelFile } from '../../simulators/models/index.ts'
import { type SimulatedVts, startSimulatedVts } from '../../simulators/vts/index.ts'
import { type SampleModel, sampleModels } from '../../simulators/vts/sample-models.ts'
import { CommandArguments } from '../arguments.ts'
import { commands } from '../commands/index.ts'
import { inky } from '../vts/fixtures/sample-models.ts'

/** Tests that a file or folder which the system refuses to read costs only itself when assets are shared. */

const refused = vi.hoisted(() => new Set<string>())

vi.mock('node:fs/promises', async importOriginal => {
  const files = await importOriginal<typeof import('node:fs/promises')>()
  const refusing = (call: (file: string, ...others: unknown[]) => unknown) => {
    return async (file: string, ...others: unknown[]) => {
      if (![...refused].some(name => String(file).endsWith(name))) return call(file, ...others)
      throw Object.assign(new Error(`EACCES: ${file}`), { code: 'EACCES', syscall: 'open', path: file })
    }
  }
  const names = ['readdir', 'readFile', 'open'] as const
  return { ...files, ...Object.fromEntries(names.map(name => [name, refusing(files[name] as never)])) }
})
afterEach(() => refused.clear())

/** Files of which the system reads only the first piece, as when their disk is pulled out. */
const brokenOff = vi.hoisted(() => new Set<string>())
vi.mock('../large-files.ts', async importOriginal => {
  const original = await importOriginal<typeof import('../large-files.ts')>()
  return {
    ...original,
    async *readChunks(file: string, ...range: readonly number[]) {
      for await (const chunk of original.readChunks(file, ...range)) {
        yield chunk
        if (!brokenOff.has(path.basename(file))) continue
        throw Object.assign(new Error('EIO: i/o error, read'), { code: 'EIO', syscall: 'read' })
      }
    },
  }
})
afterEach(() => brokenOff.clear())

let giver: SimulatedVts
let taker: SimulatedVts
beforeAll(async () => {
  giver = await startSimulatedVts({ running: false })
  taker = await startSimulatedVts({ running: false })
})
afterAll(() => Promise.all([giver, taker].map(vts => vts.stop())))

async function run(
  name: 'cp-export-share' | 'cp-import-share' | 'official-package-export',
  { folder }: SimulatedVts,
  record: object,
) {
  process.env.APPDATA = path.join(folder, 'AppData')
  const args = new CommandArguments({ vts: folder, mount: 'O', opts_json: record })
  return (await commands[name]())({ args, progress: () => {}, log: () => {} })
}

const bundle = () => path.join(giver.folder, 'show.zip')
const share = (assets: readonly object[]) => {
  const manifest = { schema: 'cp_bundle', type: 'cp_tab_share', tabId: 'items' }
  return run('cp-export-share', giver, { manifest, include_assets: true, assets, output_path: bundle() })
}
const take = () => run('cp-import-share', taker, { bundle_path: bundle() })

function put({ folders }: SimulatedVts, name: string, content = name): string {
  const file = path.join(folders.items, '..', name)
  mkdirSync(path.dirname(file), { recursive: true })
  writeFileSync(file, content)
  return file
}

const model = { domain: 'models', id: inky, name: 'Inky', vtsModelName: 'Inky.vtube.json' }

test('a file that cannot be read is left out of a bundle and named, and all others are shared', async () => {
  const song = put(giver, 'song.mp3')
  put(giver, 'Items/hat.png')
  put(giver, 'Items/cape.png')
  const assets = [
    { domain: 'audio', id: 'clip', name: 'song.mp3', sourcePath: song },
    { domain: 'items', id: 'cape.png', name: 'cape.png', fileName: 'cape.png' },
    { domain: 'items', id: 'hat.png', name: 'hat.png', fileName: 'hat.png' },
    model,
  ]
  for (const name of ['song.mp3', 'cape.png', 'Inky.moc3']) refused.add(name)
  const unreadable = ['song.mp3', 'cape.png', 'Inky'].map(name => ({ name, error: expect.any(String) }))
  expect(await share(assets)).toMatchObject({ success: true, assetCount: 1, unreadable })
  expect(await take()).toMatchObject({ success: true, imported: [{ id: 'hat.png' }] })
})

test('a file that breaks off while it is packed is left out of the bundle whole, and named', async () => {
  const items = ['mug.png', 'fan.png', 'wand.png']
  const assets = items.map(name => {
    put(giver, `Items/${name}`, name.repeat(100_000))
    return { domain: 'items', id: name, name, fileName: name }
  })
  for (const name of ['mug.png', 'wand.png', 'Inky.moc3']) brokenOff.add(name)
  const unreadable = ['mug.png', 'wand.png', 'Inky'].map(name => ({ name, error: expect.any(String) }))
  expect(await share([...assets, model])).toMatchObject({ assetCount: 1, skippedCount: 3, unreadable })
  expect(Object.keys(unzipSync(readFileSync(bundle())))).toEqual(['assets/0/fan.png', 'assets.json', 'manifest.json'])
  expect(await take()).toMatchObject({ success: true, imported: [{ id: 'fan.png' }] })
})

test('a file that breaks off while a live-preset package is written costs only its asset', async () => {
  const assets = ['song', 'tune'].map(assetId => {
    const sourcePath = put(giver, `${assetId}.mp3`, assetId.repeat(100_000))
    const payloadPath = `payload/audio/${assetId}.mp3`
    return { assetId, domain: 'audio', payloadPath, sourcePath, vtsRoot: giver.folder }
  })
  brokenOff.add('song.mp3')
  const manifest = { schema: 'official_live_preset_package', schemaVersion: 1, packageId: 'own', assets }
  const answer = await run('official-package-export', giver, { manifest, outputPath: bundle(), workflows: [], assets })
  const skippedAssets = [{ assetId: 'song', reason: expect.any(String) }]
  expect(answer).toMatchObject({ success: true, assetCount: 1, skippedAssets })
  expect(Object.keys(unzipSync(readFileSync(bundle())))).toEqual(['payload/audio/tune.mp3', 'manifest.json'])
})

test('models can be shared and imported while another model cannot be read', async () => {
  const mochi = sampleModels.find(({ folderName }) => folderName === 'Mochi') as SampleModel
  await writeModelFile(giver.folder, mochi)
  for (const vts of [giver, taker]) {
    put(vts, 'Live2DModels/Locked/locked.vtube.json')
    const file = path.join(vts.folder, 'Locked.dat')
    symlinkSync(file, file)
  }
  refused.add('locked.vtube.json')
  const own = { ...model, id: 'f'.repeat(32), name: 'Own', vtsModelName: 'own.vtube.json' }
  put(giver, 'Live2DModels/Own/own.vtube.json', JSON.stringify({ ModelID: own.id }))
  put(giver, 'Live2DModels/Own/own.model3.json', '{}')
  const bought = { domain: 'models', id: mochi.modelID, name: 'Mochi' }
  expect(await share([own, bought])).toMatchObject({ success: true, assetCount: 2 })
  expect(await take()).toMatchObject({ success: true, imported: [{ id: own.id }, { id: mochi.modelID }] })
})

test('an imported item folder is added beside one with the same name that cannot be read', async () => {
  for (const vts of [giver, taker]) for (const frame of ['1.png', '2.png']) put(vts, `Items/Cat/${frame}`)
  await share([{ domain: 'items', id: 'Cat', name: 'Cat', fileName: 'Cat' }])
  refused.add(path.join(path.basename(path.dirname(taker.folders.items)), 'Items', 'Cat'))
  expect(await take()).toMatchObject({ success: true, importedCount: 1 })
  expect(readdirSync(taker.folders.items).filter(name => name.startsWith('Cat'))).toHaveLength(2)
})
