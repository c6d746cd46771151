/*
 * Runs the real export and import commands between two simulated computers, `giver` and `taker`.
 * Typically, a test puts files on the giver, exports them to `bundle`, imports that on the taker,
 * and compares the answer and the files that arrived. Where a test needs a bundle that an export
 * wouldn't write, `forge` writes one to the same path. Both computers last for all tests, so files
 * of earlier tests are still there. That is why tests of refused imports compare `belongings`
 * before and after instead of expecting an empty folder.
 */
import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { zipSync } from 'fflate'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { makeSampleModels, writeModelFile } from '../../simulators/models/index.ts'
import { type SimulatedVts, startSimulatedVts } from '../../simulators/vts/index.ts'
import { type SampleModel, sampleModels } from '../../simulators/vts/sample-models.ts'
import { CommandArguments } from '../arguments.ts'
import { type CommandName, commands } from '../commands/index.ts'
import type { ImportedBundle } from '../commands/share.ts'
import { seal } from '../models/sealed-file.ts'
import { sealedPayload } from '../protected/sealed-payload.ts'
import { launcherHotkeyID } from '../vts/hotkey-marks.ts'
import { installationAt } from '../vts/installation.ts'

/** A simulated computer with its own launcher folder and VTube Studio. */
interface Streamer {
  readonly vts: SimulatedVts
  /**
   * Becomes `APPDATA` while a command runs for this streamer, so that the launcher's own data of
   * the two stays apart.
   */
  readonly data: string
}
let giver: Streamer
let taker: Streamer
let bundle: string

beforeAll(async () => {
  giver = await newStreamer()
  taker = await newStreamer()
  // Only the giver gets these models here, since the first test expects Mochi to arrive at the
  // taker as something new.
  await makeSampleModels(giver.vts.folder)
  bundle = path.join(giver.vts.folder, 'show.zip')
})
afterAll(() => Promise.all([giver, taker].map(({ vts }) => vts.stop())))

async function newStreamer(): Promise<Streamer> {
  const vts = await startSimulatedVts({ running: false })
  return { vts, data: path.join(vts.folder, 'AppData') }
}

/** Progress messages that the page gets. */
const told: object[] = []

async function run(name: CommandName, { vts, data }: Streamer, record: object) {
  // The variable holds for the whole process, so commands for the two streamers must run one after
  // the other. Await each run before starting the next.
  process.env.APPDATA = data
  const args = new CommandArguments({ vts: vts.folder, mount: 'O', opts_json: record })
  const command = await commands[name]()
  const result = await command({ args, progress: progress => told.push(progress), log: text => console.log(text) })
  // The round trip through JSON leaves what a page could receive: members that are undefined
  // vanish, and objects become plain ones.
  return JSON.parse(JSON.stringify(result))
}

const manifest = { schema: 'cp_bundle', type: 'cp_tab_share', tabId: 'items', exportedAt: 1 }
/**
 * `members` is spread last, so a test can replace any default, such as `output_path` or
 * `manifest`.
 */
const share = (assets: readonly object[], members: object = {}) =>
  run('cp-export-share', giver, { manifest, include_assets: true, assets, output_path: bundle, ...members })
/**
 * The expected type and tab fit `manifest`, so an import gets past that check unless a test asks
 * for something else.
 */
const take = (members: object = {}): Promise<ImportedBundle & { readonly success: boolean; readonly error?: string }> =>
  run('cp-import-share', taker, {
    bundle_path: bundle,
    expected_type: 'cp_tab_share',
    expected_tab_id: 'items',
    ...members,
  })

/** Returns all files that the receiving streamer has, with their content. */
function belongings(): Readonly<Record<string, string>> {
  // Links don't count as files here, so a link on the taker, even one that leads nowhere, is
  // neither listed nor read.
  const names = readdirSync(taker.vts.folder, { recursive: true, withFileTypes: true }).filter(entry => entry.isFile())
  const files = names.map(entry => path.join(entry.parentPath, entry.name))
  // With `latin1` each byte becomes one character, so that binary files can be compared exactly.
  // Decoding as UTF-8 would turn different invalid bytes into the same replacement character.
  return Object.fromEntries(files.map(file => [path.relative(taker.vts.folder, file), readFileSync(file, 'latin1')]))
}

/**
 * Creates the folders on the way and overwrites a file that is already there. `place` can be one
 * path with slashes or several parts.
 */
function newFile(streamer: Streamer, content: string | Uint8Array, ...place: string[]): string {
  const file = path.join(streamer.vts.folder, ...place)
  mkdirSync(path.dirname(file), { recursive: true })
  writeFileSync(file, content)
  return file
}
const items = (streamer: Streamer, name: string) => path.join(streamer.vts.folders.items, name)

test('a bundle brings every kind of asset, and a second import changes nothing', async () => {
  newFile(giver, 'a new hat', 'VTube Studio_Data/StreamingAssets/Items/hat.png')
  newFile(giver, 'my stage', 'VTube Studio_Data/StreamingAssets/Backgrounds/my stage.png')
  newFile(giver, '{"PresetName":"haze"}', 'VTube Studio_Data/StreamingAssets/Effects/haze.effects.json')
  newFile(giver, '{}', 'VTube Studio_Data/StreamingAssets/Live2DModels/Owl/owl.model3.json')
  const smile = { HotkeyID: 'smile', Name: 'Smile' }
  // This hotkey has an id of the launcher's making, unlike `smile`. The export has to drop it,
  // since its name reveals a background of the sender.
  const stage = { HotkeyID: launcherHotkeyID('background', 'my stage'), Name: 'BG: my stage' }
  const owl = JSON.stringify({ ModelID: '7'.repeat(32), Hotkeys: [smile, stage] })
  newFile(giver, owl, 'VTube Studio_Data/StreamingAssets/Live2DModels/Owl/owl.vtube.json')
  const pinned = 'VTube Studio_Data/StreamingAssets/Live2DModels/Owl/items_pinned_to_model.json'
  newFile(giver, JSON.stringify({ Items: [{ ItemFileName: 'hat.png' }] }), pinned)
  const documents = ['LICENSE.txt', 'Terms of use.rtf', 'invoice.pdf', '利用規約.pdf']
  for (const name of documents) newFile(giver, name, 'VTube Studio_Data/StreamingAssets/Live2DModels/Owl', name)
  newFile(giver, 'wings', 'VTube Studio_Data/StreamingAssets/Items/Wings/wings.model3.json')
  const music = newFile(giver, 'la la la', 'Music/theme.mp3')
  // Eight assets are requested, but `clip1` and `clip2` name the same music file. It is packed
  // once, which makes the count 7.
  const assets = [
    { domain: 'items', id: 'hat.png', name: 'Hat', fileName: 'hat.png' },
    { domain: 'items', id: 'Wings', name: 'Wings', sourcePath: items(giver, 'Wings') },
    { domain: 'backgrounds', id: 'my stage', name: 'my stage', fileName: 'my stage' },
    { domain: 'effects', id: 'haze', name: 'haze', fileName: 'haze.effects.json' },
    { domain: 'models', id: '7'.repeat(32), name: 'Owl' },
    { domain: 'models', id: 'x', name: 'Mochi', vtsModelName: 'Mochi' },
    { domain: 'audio', id: 'clip1', name: 'theme', fileName: 'theme', sourcePath: music },
    { domain: 'audio', id: 'clip2', name: 'again', fileName: 'again', sourcePath: music },
  ]
  // `hat.png` is reported because the list in Owl's folder pins it to the model. That list itself
  // must not arrive.
  const [models, pinnedItems] = [['Owl', 'Mochi'], [{ model: 'Owl', name: 'hat.png' }]]
  expect(await share(assets)).toEqual({ success: true, assetCount: 7, skippedCount: 0, models, pinnedItems })
  // The page offers to cancel while the progress is below 100 %
  const isOnItsWay = (message: string) =>
    expect.objectContaining({ message, percent: expect.toSatisfy(part => part < 100) })
  // `told` collects the messages of all runs, so the test looks for one that fits instead of
  // comparing the whole list.
  expect(told).toContainEqual(isOnItsWay('正在打包素材...'))
  const first = await take()
  expect(told).toContainEqual(isOnItsWay('正在解压素材...'))
  expect(first).toMatchObject({
    success: true,
    importedCount: 7,
    skippedCount: 0,
    manifest,
    bundleType: 'cp_tab_share',
  })
  // Maps each id to the place where its asset arrived. Both clips have an entry, although they
  // count as one asset.
  const places = Object.fromEntries(first.imported.map(({ id, targetPath = '' }) => [id, targetPath]))
  expect(readFileSync(places['hat.png'] ?? '', 'utf8')).toBe('a new hat')
  expect(readFileSync(items(taker, 'Wings/wings.model3.json'), 'utf8')).toBe('wings')
  const model = readFileSync(path.join(places['7'.repeat(32)] ?? '', 'owl.vtube.json'), 'utf8')
  // Comparing the whole list shows both that the launcher's hotkey is gone and that the user's own
  // one is kept.
  expect(JSON.parse(model).Hotkeys).toEqual([smile])
  const arrived = documents.filter(name => existsSync(path.join(places['7'.repeat(32)] ?? '', name)))
  // One of the two PDF files arrives and the other doesn't, so the extension alone doesn't decide
  // about a document.
  expect(arrived).toEqual(['LICENSE.txt', 'Terms of use.rtf', '利用規約.pdf'])
  // The file lists the sender's pinned items. The receiver's items of the same names would be pinned
  expect(existsSync(path.join(places['7'.repeat(32)] ?? '', 'items_pinned_to_model.json'))).toBe(false)
  expect(readFileSync(places.clip1 ?? '', 'utf8')).toBe('la la la')
  expect(places.clip2).toBe(places.clip1)
  expect(first.imported.find(({ id }) => id === 'x')).toMatchObject({ installedAsEncryptedModel: true })
  expect(existsSync(path.join(taker.vts.folder, 'Mochi.dat'))).toBe(true)

  // Taken after the first import, so that any file which the second one adds, changes or removes
  // shows up as a difference.
  const before = belongings()
  const second = await take()
  expect(second).toMatchObject({ importedCount: 0, skippedCount: 7 })
  // Skipped assets must come in the same order and with the same places as the imported ones.
  // `Object.entries` keeps the order of insertion here, because an id of 32 digits is too large to
  // be sorted as an array index.
  expect(second.skipped.map(({ id, targetPath }) => [id, targetPath])).toEqual(Object.entries(places))
  expect(belongings()).toEqual(before)
})

test('a bundle that is saved into a folder that it packs leaves itself out, and items without files', async () => {
  newFile(giver, 'beak', 'VTube Studio_Data/StreamingAssets/Items/Duck/duck.model3.json')
  // An empty folder has nothing to pack. It is therefore named in `missing` and makes up the one
  // skipped asset, while `Duck` is the one that is packed.
  mkdirSync(items(giver, 'Hollow'))
  const saved = items(giver, 'Duck/duck.zip')
  const assets = ['Duck', 'Hollow'].map(name => ({ domain: 'items', id: name, fileName: name }))
  expect(await share(assets, { output_path: saved })).toEqual({
    ...{ success: true, assetCount: 1, skippedCount: 1 },
    missing: ['Hollow'],
  })
  expect(await take({ bundle_path: saved })).toMatchObject({ success: true, importedCount: 1 })
  // The exact list shows that `duck.zip` didn't get into the bundle, although it was saved beside
  // `duck.model3.json`.
  expect(readdirSync(items(taker, 'Duck'))).toEqual(['duck.model3.json'])
})

test('a shared web item brings the files of its page, but no programs', async () => {
  // The page refers to a file beside it and to a script on the web. The script's address must not
  // keep the page from being imported.
  const page = '<video src="dance.webm"></video><script src="https://example.com/dance.js"></script>'
  newFile(giver, page, 'VTube Studio_Data/StreamingAssets/Items/dance.html')
  newFile(giver, 'a film', 'VTube Studio_Data/StreamingAssets/Items/dance.webm')
  // This page has a folder of its own below Items, so files that it doesn't mention, such as
  // `img/hands.svg`, come along too.
  newFile(giver, page, 'VTube Studio_Data/StreamingAssets/Items/Clock/index.html')
  for (const name of ['img/hands.svg', 'setup.exe']) {
    newFile(giver, name, 'VTube Studio_Data/StreamingAssets/Items/Clock', name)
  }
  const pages = ['dance.html', 'Clock/index.html']
  const packed = await share(pages.map(id => ({ domain: 'items', id, fileName: id, sourcePath: items(giver, id) })))
  // The program is named to the user but doesn't stop the export. The list of arrived files below
  // shows that it stayed behind.
  expect(packed).toMatchObject({ harmful: ['setup.exe'] })
  const { imported } = await take()
  // The new folder is named after the page, not after its former folder: `Clock/index.html`
  // arrives in `index`. Each page needs such a folder, because VTube Studio would take images
  // beside it for an animation.
  expect(imported.map(({ id, fileName }) => [id, fileName])).toEqual([
    ['dance.html', 'TVR_SCENE_WEB/dance/dance.html'],
    ['Clock/index.html', 'TVR_SCENE_WEB/index/index.html'],
  ])
  const arrived = readdirSync(items(taker, 'TVR_SCENE_WEB'), { recursive: true, encoding: 'utf8' })
  // Keeps only names with a dot, which drops the folders from the listing, and makes the
  // separators the same on all systems.
  const files = arrived.filter(name => name.includes('.')).map(name => name.replaceAll('\\', '/'))
  // `dance.html` lay directly in Items beside other items, such as `hat.png` from the first test.
  // Only the film that it shows may come with it, not its neighbours.
  expect(files.sort()).toEqual(['dance/dance.html', 'dance/dance.webm', 'index/img/hands.svg', 'index/index.html'])
  expect(await take()).toMatchObject({ importedCount: 0, skippedCount: 2 })
})

test('a shared model that the receiver has bought too is not installed twice, although their files differ', async () => {
  const mochi = sampleModels.find(({ folderName }) => folderName === 'Mochi') as SampleModel
  await writeModelFile(taker.vts.folder, mochi)
  const before = belongings()
  // The giver's file has the same `modelID` but another name and other bytes. Neither the file
  // name nor a checksum can tell that the taker already has this model.
  await writeModelFile(giver.vts.folder, { ...mochi, folderName: 'Mochi_gift' })
  await share([
    {
      domain: 'models',
      id: mochi.modelID,
      name: mochi.name,
      sourcePath: path.join(giver.vts.folder, 'Mochi_gift.dat'),
    },
  ])
  // The answer has to lead to the taker's own `Mochi.dat`, not to a place derived from the name
  // `Mochi_gift` in the bundle.
  const here = {
    fileName: 'Mochi',
    targetPath: path.join(taker.vts.folder, 'Mochi.dat'),
    installedAsEncryptedModel: true,
  }
  expect(await take()).toMatchObject({ importedCount: 0, skipped: [here] })
  expect(belongings()).toEqual(before)
})

test('a second import of a bundle keeps what the user has changed since the first', async () => {
  // The taker already has another preset with this file name, so the imported one has to go to a
  // place of its own.
  newFile(taker, '{"PresetName":"mine"}', 'VTube Studio_Data/StreamingAssets/Effects/dusk.effects.json')
  newFile(giver, '{"PresetName":"dusk"}', 'VTube Studio_Data/StreamingAssets/Effects/dusk.effects.json')
  await share([{ domain: 'effects', id: 'dusk', fileName: 'dusk.effects.json' }])
  const place = (await take()).imported[0]?.targetPath ?? ''
  // From here on the file differs from the one in the bundle. Comparing contents is no longer
  // enough to recognize it, yet the next import must neither overwrite it nor add a second copy.
  writeFileSync(place, '{"PresetName":"dusk","Bloom":1}')
  const before = belongings()
  expect((await take()).skipped).toMatchObject([{ targetPath: place }])
  expect(belongings()).toEqual(before)
})

test('a shared protected item stays encrypted, and the receiver’s VTube Studio shows it', async () => {
  const cape = newFile(giver, 'a red cape', 'VTube Studio_Data/StreamingAssets/Items/cape.png')
  const kept = path.join('AppData', 'TavrinLauncher', 'protected_assets', 'items', 'cape.png.sealed')
  // The launcher keeps the encrypted file in its own folder, while the readable copy lies in
  // Items. `sealedPayload` yields the encrypted content in pieces, which are joined here.
  newFile(giver, Buffer.concat([...sealedPayload(cape, false)]), kept)
  await share([{ domain: 'items', id: 'cape.png', fileName: 'cape.png' }])
  expect(readFileSync(bundle, 'latin1')).not.toContain('a red cape')
  // A damaged model file must not keep others from being shown
  newFile(taker, readFileSync(path.join(giver.vts.folder, kept)).subarray(0, -9), kept.replace('cape', 'aged'))
  expect(await take()).toMatchObject({ importedCount: 1 })
  expect(readFileSync(items(taker, 'cape.png'), 'utf8')).toBe('a red cape')
  // The file was cut short by 9 bytes, so it can't be decrypted. Nothing of it may appear among
  // the items, not even a part.
  expect(existsSync(items(taker, 'aged.png'))).toBe(false)
  // The receiving streamer has deleted the item and imports it again
  rmSync(items(taker, 'cape.png'))
  // The encrypted file is still there, so nothing is imported, but the import has to put the
  // deleted readable copy back.
  expect(await take()).toMatchObject({ skippedCount: 1 })
  expect(readFileSync(items(taker, 'cape.png'), 'utf8')).toBe('a red cape')
  // Without the encrypted file, only the decrypted copy could be shared
  rmSync(path.join(taker.vts.folder, kept))
  const assets = [{ domain: 'items', id: 'cape.png', fileName: 'cape.png' }]
  // Calls `run` directly, because `share` exports from the giver and this export has to come from
  // the taker. It succeeds with no asset rather than packing the decrypted copy.
  const sharedOn = await run('cp-export-share', taker, { manifest, include_assets: true, assets, output_path: bundle })
  expect(sharedOn).toMatchObject({ success: true, assetCount: 0 })
  await run('stop', taker, {})
})

test('a bought model in use is shared encrypted, also if VTube Studio’s folder is a link', async () => {
  // Brings the bought model into use, so that a `Mochi` folder among the models can be named as
  // the source below.
  await run('prepare-encrypted-runtime', giver, {})
  const link = path.join(taker.vts.folder, 'link')
  symlinkSync(giver.vts.folder, link)
  // The request names the folder of the model in use, reached through the link. The export has to
  // trace it back to `Mochi.dat`, although the path as written isn't below the giver's real
  // folder.
  const sourcePath = path.join(installationAt(link).models, 'Mochi')
  const record = { manifest, include_assets: true, output_path: bundle, assets: [{ domain: 'models', sourcePath }] }
  // `run` reads nothing but `folder` from the simulated VTube Studio, so an object with this one
  // member is enough.
  const linked = { vts: { folder: link } as SimulatedVts, data: giver.data }
  expect(await run('cp-export-share', linked, record)).toMatchObject({ assetCount: 1 })
  // A ZIP archive stores the names of its files uncompressed, so the name can be found in the raw
  // bytes.
  expect(readFileSync(bundle, 'latin1')).toMatch(/Mochi\.dat/)
  // Removes just the link, not the giver's folder that it leads to.
  rmSync(link)
  await run('stop', giver, {})
})

test('a protected item that cannot be read is left out of a bundle and named with the reason', async () => {
  const shown = newFile(giver, 'a blue cloak', 'VTube Studio_Data/StreamingAssets/Items/cloak.png')
  const sealed = path.join(giver.data, 'TavrinLauncher', 'protected_assets', 'items', 'cloak.png.sealed')
  mkdirSync(path.dirname(sealed), { recursive: true })
  // The link points to itself, so opening it fails for every user. Taking away the permission to
  // read wouldn't do, since an administrator could still open the file.
  symlinkSync(path.basename(sealed), sealed)
  const ribbon = newFile(giver, 'a ribbon', 'VTube Studio_Data/StreamingAssets/Items/ribbon.png')
  const assets = [shown, ribbon].map(file => ({
    domain: 'items',
    id: file,
    name: path.basename(file),
    sourcePath: file,
  }))
  // The readable `cloak.png` exists, but it must not take the place of the encrypted file that
  // can't be read. Only the ribbon is packed.
  expect(await share(assets)).toMatchObject({
    assetCount: 1,
    unreadable: [{ name: 'cloak.png', error: expect.any(String) }],
  })
  expect(await take()).toMatchObject({ success: true, importedCount: 1 })
  expect(existsSync(items(taker, 'cloak.png'))).toBe(false)
  rmSync(sealed)
})

test('a bundle has music from inside a workflow as a file', async () => {
  const dataUrl = `data:audio/x-wav;base64,${Buffer.from('do re mi').toString('base64')}`
  // One clip has no extension and the other has a wrong one. Both hold the same content, so the
  // bundle needs a single file for them.
  const clips = ['Opening', 'theme.mp3'].map(name => ({ domain: 'audio', id: name, name, fileName: name, dataUrl }))
  expect(await share(clips)).toMatchObject({ success: true, assetCount: 1 })
  const { imported } = await take()
  // The extension comes from the `audio/x-wav` in the data URL, so even `theme.mp3` arrives as
  // `.wav`. Each clip gets an entry of its own in the answer.
  expect(imported.map(({ targetPath = '' }) => [path.extname(targetPath), readFileSync(targetPath, 'utf8')])).toEqual([
    ['.wav', 'do re mi'],
    ['.wav', 'do re mi'],
  ])
})

test('exporting a bundle removes paths of this computer, and fails if no launcher could import it', async () => {
  // More scripts than an import would accept. The export has to fail already, or else the user
  // would send a bundle that nobody can open.
  const scripts = Array(3000).fill({ name: 'Show' })
  expect(await share([], { manifest: { ...manifest, scripts } })).toMatchObject({ success: false })
  // The text contains `C:` but is no path, so it must stay as it is. The other two members are
  // whole paths, one in the Windows style and one below the giver's data folder, and have to come
  // back empty.
  const notes = [{ text: 'File: C:', media: { image: 'C:\\Users\\me\\note.png' }, file: `${giver.data}/note.png` }]
  await share([], { manifest: { ...manifest, notes } })
  expect((await take()).manifest.notes).toEqual([{ text: 'File: C:', media: { image: '' }, file: '' }])
})

test("importing a bundle keeps the user's own file, and adds both of two files with its name", async () => {
  newFile(taker, 'my own scarf', 'VTube Studio_Data/StreamingAssets/Items/scarf.png')
  const inItems = 'VTube Studio_Data/StreamingAssets/Items'
  const files = ['red', 'blue'].map(colour => newFile(giver, colour, inItems, colour, 'scarf.png'))
  // Name and file name are equal for both, so only the full path used as `id` tells the two
  // scarves apart.
  await share(
    files.map(sourcePath => ({ domain: 'items', id: sourcePath, name: 'scarf', fileName: 'scarf.png', sourcePath })),
  )
  const { imported } = await take()
  // With the user's own scarf, three files want the name `scarf.png`. The contents show that
  // neither import took the place of the other.
  expect(imported.map(({ targetPath = '' }) => readFileSync(targetPath, 'utf8'))).toEqual(['red', 'blue'])
  expect(readFileSync(items(taker, 'scarf.png'), 'utf8')).toBe('my own scarf')
})

test('a bundle has no files from outside VTube Studio, and built-in ones only if the user wants them', async () => {
  const secret = newFile(giver, 'password', 'secret.txt')
  const builtin = { domain: 'items', id: 'mug', fileName: 'mug.png', isBuiltinAsset: true }
  // The file belongs to no kind of asset, but the request names it as the source for four domains.
  // Each domain has to refuse it by itself.
  const planted = ['audio', 'items', 'effects', 'models'].map(domain => ({ domain, id: 'x', sourcePath: secret }))
  const counts = (assetCount: number, skippedCount: number) => ({ success: true, assetCount, skippedCount })
  // The four planted assets and the built-in one make 5 skipped. The built-in one is also counted
  // separately, so that the page can tell why it was left out.
  expect(await share([...planted, builtin], { skip_builtin_assets: true })).toMatchObject({
    ...counts(0, 5),
    builtinCount: 1,
  })
  expect(readFileSync(bundle, 'latin1')).not.toContain('password')
  // If the user wants no assets at all, none of them counts as skipped either.
  expect(await share([builtin], { include_assets: false })).toEqual(counts(0, 0))
  // No test writes `mug.png` for the giver, so it has to come with the simulated VTube Studio.
  expect(await share([builtin])).toEqual(counts(1, 0))
})

test('importing a bundle for another tab installs nothing and returns its type', async () => {
  await share([{ domain: 'items', id: 'fan', fileName: 'fan.png' }])
  const before = belongings()
  // `expected_type` can name several types, separated by `|`. The first wish fails because neither
  // of its types fits, the second because only the tab differs.
  for (const wish of [{ expected_type: 'cp_workflow_share|cp_workflow_list_share' }, { expected_tab_id: 'cameras' }]) {
    // Type and manifest are returned despite the refusal, so that the page can say which tab the
    // bundle belongs to.
    expect(await take(wish)).toMatchObject({ success: false, bundleType: 'cp_tab_share', manifest: { tabId: 'items' } })
  }
  expect(belongings()).toEqual(before)
})

test('importing a bundle that is cut off or damaged anywhere changes nothing', async () => {
  // The bytes vary, so that a change in the middle of a file really concerns its content and the
  // files can be found in the archive by how they begin.
  const noise = Buffer.from(Array.from({ length: 4000 }, (_, index) => (index * 7919) % 251))
  await share(
    ['one', 'two', 'three'].map(name => ({
      domain: 'items',
      id: name,
      fileName: path.basename(
        newFile(
          giver,
          Buffer.concat([Buffer.from(name), noise]),
          'VTube Studio_Data/StreamingAssets/Items',
          `${name}.png`,
        ),
      ),
    })),
  )
  const whole = readFileSync(bundle)
  const before = belongings()
  // Cuts the bundle at twelve lengths, from an empty file up to 99 % of the whole, so that the end
  // falls within files as well as within the records after them.
  for (let part = 0; part < 1; part += 0.09) {
    writeFileSync(bundle, whole.subarray(0, Math.floor(whole.length * part)))
    expect(await take()).toMatchObject({ success: false, error: expect.any(String) })
  }
  // Damages one file at a time. When it is the last one, the two intact files before it must not
  // be left behind.
  for (const name of ['one', 'two', 'three']) {
    const damaged = Buffer.from(whole)
    // The offset of 2000 lies well inside the content of about 4000 bytes. The damage therefore
    // hits neither the file's name nor the structure of the archive.
    const at = whole.indexOf(Buffer.concat([Buffer.from(name), noise.subarray(0, 20)])) + 2000
    // Flips a single bit, so the length stays the same and only a checksum can reveal the change.
    damaged[at] = (damaged[at] ?? 0) ^ 1
    writeFileSync(bundle, damaged)
    expect(await take()).toMatchObject({ success: false, error: expect.stringContaining('damaged') })
  }
  expect(belongings()).toEqual(before)
})

test('damaged files are left out of a bundle, so that all others can be imported', async () => {
  newFile(giver, 'tail', 'VTube Studio_Data/StreamingAssets/Items/Fox/fox.model3.json')
  newFile(giver, 'no preset', 'VTube Studio_Data/StreamingAssets/Effects/torn.effects.json')
  newFile(giver, 'no model', 'Torn.dat')
  // The first two names belong to files with the right extension but useless content. They are the
  // two skipped assets, and the Fox is the one that remains.
  const names = { models: 'Torn', effects: 'torn', items: 'Fox' }
  const assets = Object.entries(names).map(([domain, name]) => ({ domain, id: name, name, fileName: name }))
  expect(await share(assets)).toMatchObject({ assetCount: 1, skippedCount: 2 })
  expect(await take()).toMatchObject({ success: true, importedCount: 1 })
})

interface ForgedAsset {
  readonly files: readonly string[]
  readonly [member: string]: unknown
}

/** Creates a bundle as no launcher would. All its files have the same content. */
function forge(
  assets: readonly ForgedAsset[],
  { description = JSON.stringify(manifest), content = Buffer.from('x') as Uint8Array } = {},
): void {
  // The checksum is correct for each forged file, so when an import is refused, a wrong checksum
  // can't be the reason.
  const sha256 = createHash('sha256').update(content).digest('hex')
  const listed = assets.map(({ files, ...members }) => {
    return {
      domain: 'items',
      id: 'a',
      fileName: 'a.png',
      ...members,
      files: files.map(file => ({ path: file, sha256 })),
    }
  })
  const records = {
    'assets.json': Buffer.from(JSON.stringify({ schema: 'cp_bundle_assets', assets: listed })),
    'manifest.json': Buffer.from(description),
  }
  // The object has one entry per path, so a path that several assets name is packed only once.
  const files = Object.fromEntries(assets.flatMap(asset => asset.files.map(file => [file, content])))
  // The records are spread last. A forged asset that lists `manifest.json` as its file therefore
  // can't replace the real manifest.
  writeFileSync(bundle, zipSync({ ...files, ...records }))
}

test('importing a bundle without an asset list installs the files that it recognises, and names the others', async () => {
  // There is no `assets.json`, so each asset has to be recognized by its path. `Items` is written
  // with a capital letter on purpose, and `music` isn't the name of a domain.
  const files = {
    'manifest.json': JSON.stringify(manifest),
    'items/kite.png': 'a kite',
    'assets/Items/Cat/cat.model3.json': '{}',
    'assets/Items/Cat/setup.exe': 'a program',
    'backgrounds/hill.png': 'a hill',
    'music/tune.mp3': 'a tune',
    'effects/torn.effects.json': 'no preset',
    'notes.doc': 'notes',
  }
  writeFileSync(
    bundle,
    zipSync(Object.fromEntries(Object.entries(files).map(([file, text]) => [file, Buffer.from(text)]))),
  )
  const { imported, unread } = await take()
  // The kite, the cat and the hill are known by their folders, the tune by its extension alone.
  expect(imported.map(({ domain, id }) => `${domain} ${id}`)).toEqual([
    'items kite.png',
    'items Cat',
    'backgrounds hill.png',
    'audio tune.mp3',
  ])
  // The first two couldn't be assigned to any asset. The torn preset was recognized by its name
  // and turned out to be useless only later, so it comes last. It doesn't stop the others, as it
  // would in a bundle with a list.
  expect(unread).toEqual(['setup.exe', 'notes.doc', 'torn.effects.json'])
  expect(readFileSync(items(taker, 'kite.png'), 'utf8')).toBe('a kite')
})

const withMembers = (members: object) => JSON.stringify({ ...manifest, ...members })

test('when one asset of a bundle cannot be installed, those before it are removed again', async () => {
  const content = Buffer.from('no effect preset')
  // The taker's own file has the same name and content as the first forged asset. Undoing the
  // import must not remove it, although the bundle contained it too.
  newFile(taker, content, 'VTube Studio_Data/StreamingAssets/Items/mine.png')
  // The order matters: the preset that can't be installed comes last, when `new.png` has already
  // been dealt with.
  const assets = [
    { files: ['assets/0/mine.png'] },
    { files: ['assets/1/new.png'] },
    { files: ['assets/2/bad.effects.json'], domain: 'effects' },
  ]
  forge(assets, { content })
  const before = belongings()
  expect(await take()).toMatchObject({ success: false })
  expect(belongings()).toEqual(before)
})

// Each row has a description, the path of the only file, and the members that replace the defaults
// of `forge`. `TVR_Scene_Web` differs from the real folder name only in its case, which Windows
// ignores, so it has to be refused as well.
test.each<[string, string, object]>([
  ['a way out of the archive', 'assets/0/../../../evil.png', {}],
  ['a file of another asset', 'manifest.json', {}],
  ['a domain of its own', 'assets/0/a.png', { domain: 'system32' }],
  ['a program', 'assets/0/a.exe', {}],
  ['a program as music', 'assets/0/a.exe', { domain: 'audio' }],
  ['a folder of nothing but programs', 'assets/0/Hat/a.exe', { isFolder: true }],
  ['a page that opens something else', 'assets/0/page/a.html', { isFolder: true, entry: '../../a.html' }],
  ['images for the folder of all pages', 'assets/0/TVR_Scene_Web/a.png', { isFolder: true }],
  ['something else as a scene', 'assets/0/a.png', { domain: 'itemScenes' }],
  ['a page outside its folder', 'assets/0/a.html', { entry: 'a.html' }],
  ['a model that is no folder', 'assets/0/a.png', { domain: 'models' }],
  ['a background that is one', 'assets/0/a.png/b.png', { domain: 'backgrounds', isFolder: true }],
])('importing %s is refused', async (_case, file, members) => {
  forge([{ files: [file], ...members }])
  const before = belongings()
  const { importedCount = 0, error = '' } = await take()
  expect(importedCount).toBe(0)
  // A text such as `ENOENT:` would mean that the import had tried to use the file and failed by
  // chance. The refusal has to come from a check.
  expect(error).not.toMatch(/E[A-Z]+:/)
  expect(belongings()).toEqual(before)
})

test('importing a bundle of an earlier version leaves out the sender’s alerts, and names them', async () => {
  newFile(taker, 'my own hat', 'VTube Studio_Data/StreamingAssets/Items/own.png')
  const alerts = { IsWeb: true, ItemName: 'Alerts', WebItemURL: 'https://alerts.example/box?key=1' }
  // `FileMetadata` is declared further down. That works because this function isn't called before
  // the whole module has been loaded.
  const sceneOf = (...Items: readonly object[]) => ({ FileMetadata, SceneName: 'Theirs', Items })
  // Wraps the same scene in a workflow step, with one binding per layer. The alerts have to
  // disappear from the manifest as well as from the scene file.
  const stepOf = (scene: ReturnType<typeof sceneOf>) => {
    const bindings = scene.Items.map((_, index) => ({ bindingId: `item_${index}` }))
    return { type: 'itemScene', params: { itemSceneConfig: { template: { scene, bindings }, bindings } } }
  }
  // The first scene still shows the hat without the alerts. The second one shows nothing else, so
  // neither its file nor its step may remain.
  const scenes = [sceneOf(alerts, { ItemFileName: 'own.png' }), sceneOf(alerts)]
  for (const scene of scenes) {
    const description = JSON.stringify({ ...manifest, script: { steps: [stepOf(scene)] } })
    const content = Buffer.from(JSON.stringify(scene))
    forge([{ files: ['assets/0/theirs.itemscene.json'], domain: 'itemScenes' }], { description, content })
    const { manifest: taken, imported, webPages } = await take()
    // True only for the first scene, for which one step and one file are expected. For the second
    // one both lists have to be empty.
    const hasHat = scene === scenes[0]
    expect(webPages).toEqual(['Alerts'])
    expect(taken.script).toMatchObject({ steps: Array(hasHat ? 1 : 0).fill({ type: 'itemScene' }) })
    const files = imported.map(({ targetPath = '' }) => readFileSync(targetPath, 'utf8'))
    expect(files).toEqual(hasHat ? [expect.stringContaining('own.png')] : [])
    // Searches the whole manifest and all installed files, because the address contains the
    // sender's key and must not survive in any member.
    expect(JSON.stringify([taken, files])).not.toContain('alerts.example')
  }
})

/**
 * As a value this starts with two backslashes, which is how Windows writes a path on another
 * computer. Merely opening such a path makes Windows connect to that computer.
 */
const remote = '\\\\attacker.example\\share\\hat.png'
const FileMetadata = { LastSavedVTubeStudioVersion: '1.35.10' }

// The rows put such an address into different kinds of files and different members, including
// `ItemFileName` of a layer that shows a harmless page. The last rows try other spellings of the
// address in the same model file.
test.each<[string, string, object, object]>([
  ['a scene', 'a.itemscene.json', { domain: 'itemScenes' }, { FileMetadata, Items: [{ ItemFileName: remote }] }],
  [
    'a scene that shows a page',
    'a.itemscene.json',
    { domain: 'itemScenes' },
    { FileMetadata, Items: [{ IsWeb: true, WebItemURL: 'file://attacker.example/share/a.html' }] },
  ],
  ['a model', 'Owl/owl.vtube.json', { domain: 'models', isFolder: true }, { FileReferences: { Icon: remote } }],
  [
    'an item that is pinned to a model',
    'Owl/items_pinned_to_model.json',
    { domain: 'models', isFolder: true },
    { Items: [{ ItemFileName: remote }] },
  ],
  ['a Live2D item', 'Owl/owl.model3.json', { isFolder: true }, { FileReferences: { Textures: [remote] } }],
  ['an encrypted model', 'Owl.dat', { domain: 'models', isSealed: true }, { FileReferences: { Moc: remote } }],
  ['an effect preset', 'glow.effects.json', { domain: 'effects' }, { Configs: [{ Value: remote }] }],
  [
    'a scene that shows a page of the web',
    'a.itemscene.json',
    { domain: 'itemScenes' },
    { FileMetadata, Items: [{ IsWeb: true, WebItemURL: 'https://example.com/', ItemFileName: remote }] },
  ],
  ...['\\??\\UNC\\attacker\\share\\a.png', '\\\\\\attacker\\a.png', 'file://///attacker/share/a.png'].map(
    (Icon): [string, string, object, object] => [
      `a model that writes ${Icon}`,
      'Owl/owl.vtube.json',
      { domain: 'models', isFolder: true },
      { FileReferences: { Icon } },
    ],
  ),
])('importing %s that has Windows sign in at another computer is refused', async (_what, file, members, record) => {
  const text: Buffer = Buffer.from(JSON.stringify(record))
  // In an encrypted model the address can't be seen in the bytes of the bundle, so the import has
  // to look at the decrypted content.
  const content = file.endsWith('.dat')
    ? seal({ model_name: 'Owl' }, [{ path: 'owl.model3.json', content: text }])
    : text
  forge([{ files: [`assets/0/${file}`], ...members }], { content })
  const before = belongings()
  expect(await take()).toMatchObject({ success: false, error: expect.any(String) })
  expect(belongings()).toEqual(before)
})

// The last column turns the record into bytes in which a simple search or a strict JSON parser
// would miss the address: as UTF-16, with a superfluous comma, or encrypted.
test.each<[string, string, object, (record: string) => Uint8Array]>([
  ['a model in UTF-16', 'Owl/owl.vtube.json', { isFolder: true }, record => Buffer.from(`\uFEFF${record}`, 'utf16le')],
  [
    'a model with a comma too many',
    'Owl/owl.vtube.json',
    { isFolder: true },
    record => Buffer.from(record.replace('}', ',}')),
  ],
  [
    'an encrypted effect preset',
    'glow.effects.json',
    { domain: 'effects', isSealed: true },
    record => Buffer.concat([...sealedPayload(newFile(giver, record, 'glow.effects.json'), false)]),
  ],
])('an imported model cannot hide a file on another computer: %s', async (_what, file, members, contentOf) => {
  const record = JSON.stringify({ Icon: remote })
  forge([{ files: [`assets/0/${file}`], domain: 'models', ...members }], { content: contentOf(record) })
  const before = belongings()
  // The message has to name the other computer. A general complaint about a damaged file would
  // mean that the address itself went unnoticed.
  expect(await take()).toMatchObject({ success: false, error: expect.stringContaining('another computer') })
  expect(belongings()).toEqual(before)
})

test('an item scene whose items are missing is installed once, however often it is imported', async () => {
  // `gone.png` exists nowhere, so the scenes can't be compared by the contents of their files.
  // `findIncompleteScene` has to recognize the installed one by its layers.
  const scene = { FileMetadata, SceneName: 'Party', Items: [{ ItemFileName: 'gone.png', ItemName: 'gone.png' }] }
  const content = Buffer.from(JSON.stringify(scene))
  forge([{ files: ['assets/0/Party.itemscene.json'], domain: 'itemScenes' }], { content })
  expect(await take()).toMatchObject({ importedCount: 1 })
  const before = belongings()
  expect(await take()).toMatchObject({ importedCount: 0, skippedCount: 1 })
  expect(belongings()).toEqual(before)
})

test('two imported item scenes with the same name get different names in VTube Studio', async () => {
  // Both bundles use the same file name and `SceneName`, but the scenes show different items. The
  // second one is therefore no duplicate and has to be installed.
  for (const file of ['mug.png', 'fan.png']) {
    const scene = { FileMetadata, SceneName: 'Show', Items: [{ ItemFileName: file, ItemName: file }] }
    const content = Buffer.from(JSON.stringify(scene))
    forge([{ files: ['assets/0/Show.itemscene.json'], domain: 'itemScenes' }], { content })
    expect(await take()).toMatchObject({ importedCount: 1 })
  }
  const files = readdirSync(taker.vts.folders.itemScenes).filter(name => name.startsWith('Show'))
  const scenes = files.map(name => JSON.parse(readFileSync(path.join(taker.vts.folders.itemScenes, name), 'utf8')))
  // `installScene` starts counting at 2, so the fan gets `Show 2`. It comes first in the sorted
  // list because a space sorts before a colon.
  expect(scenes.map(({ SceneName, Items }) => `${SceneName}: ${Items[0].ItemFileName}`).sort()).toEqual([
    'Show 2: fan.png',
    'Show: mug.png',
  ])
})

test('an imported effect preset of more than 16 MB is refused before it is read', async () => {
  // 17 MB is just above the limit. The content is nothing but opening brackets, so reading it as
  // JSON would end in a different error than the expected one about the size.
  forge([{ files: ['assets/0/a.effects.json'], domain: 'effects' }], { content: Buffer.alloc(17 * 1024 ** 2, '[') })
  expect(await take()).toMatchObject({ success: false, error: expect.stringContaining('too large') })
})

test('importing an item folder leaves out programs and other files that no item needs', async () => {
  const files = ['owl.model3.json', 'textures/owl.png', 'a.exe', 'textures/b.lnk', 'desktop.ini'].map(
    file => `assets/0/Snow owl/${file}`,
  )
  forge([{ files, isFolder: true }])
  // Unwanted files don't spoil the folder as long as something useful remains. A folder with
  // nothing but programs is refused in the table above.
  expect(await take()).toMatchObject({ success: true, importedCount: 1 })
  expect(readdirSync(items(taker, 'Snow owl'), { recursive: true }).sort()).toEqual([
    'owl.model3.json',
    'textures',
    path.join('textures', 'owl.png'),
  ])
})

test('importing an encrypted program is refused', async () => {
  const program = newFile(giver, 'a program', 'a.exe')
  // Encryption hides what the file contains, so the refusal has to rest on its name. The expected
  // message shows that its kind was the reason, not a failed decryption.
  const content = Buffer.concat([...sealedPayload(program, false)])
  forge([{ files: ['assets/0/a.exe'], isSealed: true }], { content })
  const before = belongings()
  expect(await take()).toMatchObject({ success: false, error: expect.stringContaining('Files of this kind') })
  expect(belongings()).toEqual(before)
})

// The first row drops the closing brace of the manifest to append arrays that are nested 50,000
// deep. In the last row each note is far shorter than the name in the row before, but 300 notes of
// 99,000 characters add up to almost 30 million, so the total has to be limited too.
test.each([
  ['nested beyond measure', `${withMembers({}).slice(0, -1)},"a":${'['.repeat(50_000)}${']'.repeat(50_000)}}`],
  ['with 20,000 steps', withMembers({ script: { steps: Array(20_000).fill({}) } })],
  ['with a name that fills books', withMembers({ script: { name: 'x'.repeat(1e6) } })],
  ['with many notes that each fill a book', withMembers({ notes: Array(300).fill('x'.repeat(99_000)) })],
])('importing a bundle %s is refused before its files are unpacked', async (_case, description) => {
  // The listed file is an ordinary item, so only the description can be the reason for the
  // refusal.
  forge([{ files: ['assets/0/new.png'] }], { description })
  const before = belongings()
  expect(await take()).toMatchObject({ success: false, error: expect.stringContaining('more than anybody could use') })
  expect(belongings()).toEqual(before)
})

test('paths and addresses of music in a bundle are never opened', async () => {
  const url = 'file://attacker.example/share/s.mp3'
  // The name looks like the start of a Windows path but has to be kept. The path is wrapped in an
  // array, so a check that expects a text there would overlook it.
  const clip = { name: 'C: major', path: ['\\\\attacker.example\\share\\s.mp3'], url }
  // A data URL holds the music itself and opens nothing, so this clip has to stay unchanged.
  const inside = { url: 'data:audio/wav;,' }
  const scripts = [{ audios: [clip, inside], audio: clip }]
  forge([], { description: withMembers({ tabs: { workflowScripts: { scripts } } }) })
  // What remains of a clip whose music can't be used: path and address are emptied, and `missing`
  // tells the page that a file is needed.
  const silent = { name: 'C: major', path: '', url: '', missing: true }
  const { manifest: taken } = await take()
  // The same clip stands in the list and in the single `audio` member, and has to be cleared in
  // both.
  expect(taken.tabs).toEqual({ workflowScripts: { scripts: [{ audios: [silent, inside], audio: silent }] } })
})
