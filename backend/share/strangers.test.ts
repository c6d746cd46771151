/*
 * Plants private files, a symlink and a sealed image in a simulated VTube Studio folder, then
 * exports records that point at them and checks what lands in the archives. The setup runs the
 * decrypting command once, and the tests share the resulting folder. In most tests a record goes
 * through `leavingWith`, which runs both export commands through `run` and unpacks each archive
 * with `filesIn` to plain content strings. Comparing contents instead of names means that a leak
 * shows up even if the file was renamed. The last test also imports and installs the package that
 * `leavingWith` leaves on disk.
 */
import { mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { strFromU8, unzipSync } from 'fflate'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { makeSampleModels } from '../../simulators/models/index.ts'
import { type SimulatedVts, startSimulatedVts } from '../../simulators/vts/index.ts'
import { CommandArguments } from '../arguments.ts'
import { type CommandName, commands } from '../commands/index.ts'
import { sealedPayload } from '../protected/sealed-payload.ts'
import { inky } from '../vts/fixtures/sample-models.ts'

/** Tests that records from strangers can't make the launcher share files that the control panel doesn't offer. */

let vts: SimulatedVts
/**
 * Path of a decrypted picture relative to the Mochi folder, known only once the setup has run.
 */
let texture: string

// The order matters: APPDATA has to point into the simulated folder before a command runs, and the
// sealed cape has to be in place before the command that decrypts it.
beforeAll(async () => {
  vts = await startSimulatedVts({ running: false })
  process.env.APPDATA = path.join(vts.folder, 'AppData')
  await makeSampleModels(vts.folder)
  newFile('passport.png', 'a passport')
  newFile('talk.mp3', 'a private talk')
  newFile(inItems('own.png'), 'a hat of the user')
  newFile(inItems('stage.html'), page)
  // The link itself lies in the items folder but its target doesn't, so a check of the link's own
  // path alone would let the passport out.
  symlinkSync(path.join(vts.folder, 'passport.png'), path.join(vts.folder, inItems('link.png')))
  const cape = newFile('cape.png', 'a red cape')
  const kept = path.join('AppData', 'TavrinLauncher', 'protected_assets', 'items', 'cape.png.sealed')
  newFile(kept, Buffer.concat([...sealedPayload(cape, false)]))
  // Puts the decrypted files of models and items into VTube Studio's folders
  expect(await run('prepare-encrypted-runtime', { slow_mode: true })).toMatchObject({ success: true })
  // Without a readable cape in the items folder, the later checks that it stays out of archives
  // would prove nothing.
  expect(readFileSync(path.join(vts.folders.items, 'cape.png'), 'utf8')).toBe('a red cape')
  texture = readdirSync(inMochi(), { recursive: true, encoding: 'utf8' }).find(name => name.endsWith('.png')) ?? ''
})
afterAll(async () => {
  await run('stop', {})
  await vts.stop()
})

/**
 * Refers to a decrypted protected image and to the link to the passport, the two files that must
 * not follow the page into an archive.
 */
const page = '<img src="cape.png"><img src="link.png">'
/**
 * Gives a path relative to the simulated folder, as `newFile` expects, while `inMochi` gives a
 * full one.
 */
const inItems = (name: string) => path.join('VTube Studio_Data/StreamingAssets/Items', name)
const inMochi = (...names: string[]) => path.join(vts.folders.models, 'Mochi', ...names)

function newFile(name: string, content: string | Uint8Array): string {
  const file = path.join(vts.folder, name)
  mkdirSync(path.dirname(file), { recursive: true })
  writeFileSync(file, content)
  return file
}

/**
 * Members of `given` override the default folder and mount, and `record` becomes the command's
 * JSON options. The round trip through JSON leaves only what a caller could receive as JSON, so
 * members that are undefined disappear.
 */
async function run(name: CommandName, given: object, record: object = {}) {
  const args = new CommandArguments({ vts: vts.folder, mount: 'O', ...given, opts_json: record })
  const command = await commands[name]()
  return JSON.parse(JSON.stringify(await command({ args, progress: () => {}, log: () => {} })))
}

interface Asset {
  readonly domain: string
  readonly [member: string]: unknown
}

/**
 * Returns the files that a share bundle and a live-preset package would contain, including those in nested archives.
 */
async function leavingWith(asset: Asset): Promise<readonly (readonly string[])[]> {
  const file = path.join(vts.folder, 'out.zip')
  // The asset comes last so that it can replace the defaults: a record with an empty name keeps it
  // empty instead of getting 'x'.
  const known = { id: 'x', name: 'x', ...asset }
  const manifest = { schema: 'cp_bundle', type: 'cp_workflow_list_share' }
  const shared = { manifest, include_assets: true, assets: [known], output_path: file }
  expect(await run('cp-export-share', {}, shared)).toMatchObject({ success: true })
  // Must be read before the second export, which writes to the same path.
  const inShare = filesIn(readFileSync(file))
  const payload = { path: 'payload/x.dat', originalName: 'cape.png' }
  const packaged = { assetId: 'x', domain: asset.domain, payload }
  const preset = { schema: 'official_live_preset_package', schemaVersion: 1, packageId: 'p', assets: [packaged] }
  const record = { ...packaged, ...known, vtsRoot: vts.folder }
  const request = { manifest: preset, workflows: [], assets: [record], outputPath: file }
  expect(await run('official-package-export', {}, request)).toMatchObject({ success: true })
  return [inShare, filesIn(readFileSync(file))]
}

/**
 * Returns one string per file, with one character per byte, so that binary content can be searched
 * too. An entry that starts with the ZIP signature 'PK' is unpacked in turn, so a zip with two
 * files inside a bundle counts as two strings. The manifest and asset lists at the top of each
 * archive are skipped.
 */
function filesIn(archive: Uint8Array): readonly string[] {
  return Object.entries(unzipSync(archive)).flatMap(([name, content]) => {
    if (/^(manifest|assets)\.json$/.test(name)) return []
    return strFromU8(content.subarray(0, 2), true) === 'PK' ? filesIn(content) : strFromU8(content, true)
  })
}

/**
 * One empty list for the bundle and one for the package. Both exports must still report success,
 * so an asset that is left out doesn't make them fail.
 */
const nothing = [[], []]

// The assets are functions because this table is built before the setup assigns `vts` and
// `texture`.
test.each<[string, () => Asset]>([
  ['an item that leads out of its folder', () => ({ domain: 'items', fileName: '../../../passport.png' })],
  ['an item from elsewhere', () => ({ domain: 'items', sourcePath: path.join(vts.folder, 'passport.png') })],
  ['the folder of all items', () => ({ domain: 'items', fileName: '.', sourcePath: `${vts.folders.items}/.` })],
  ['an item that is a texture of a bought model', () => ({ domain: 'items', sourcePath: inMochi(texture) })],
  ['a background from elsewhere', () => ({ domain: 'backgrounds', path: path.join(vts.folder, 'passport.png') })],
  ['an effect that leads out of its folder', () => ({ domain: 'effects', fileName: '../../../passport.png' })],
  ['the folder of all models', () => ({ domain: 'models', sourcePath: vts.folders.models, name: '' })],
  ['music that is a picture', () => ({ domain: 'audio', sourcePath: path.join(vts.folder, 'passport.png') })],
  ['a page from elsewhere', () => ({ domain: 'webCompositions', sourcePath: vts.folder, data: { entry: 'talk.mp3' } })],
])('bundles and packages leave out %s', async (_what, asset) => {
  expect(await leavingWith(asset())).toEqual(nothing)
})

test('bundles and packages have only the encrypted file of a bought model or protected item', async () => {
  // Latin-1 gives one character per byte, as `filesIn` does, so the texture's bytes would be found
  // inside a longer file.
  const decrypted = ['a red cape', readFileSync(inMochi(texture), 'latin1')]
  for (const asset of [
    { domain: 'models', sourcePath: inMochi() },
    { domain: 'models', sourcePath: path.dirname(inMochi(texture)) },
    { domain: 'models', name: 'Mochi' },
    { domain: 'items', fileName: 'cape.png' },
    { domain: 'items', fileName: 'CAPE.png', sourcePath: path.join(vts.folders.items, 'cape.png') },
  ]) {
    for (const files of await leavingWith(asset)) {
      // An empty archive would pass the next check, so this makes sure that the encrypted file is
      // really there.
      expect(files).toHaveLength(1)
      expect(decrypted.filter(content => files[0]?.includes(content))).toEqual([])
    }
  }
})

test('a user’s own model is shared, whether its id or only its file name is known', async () => {
  // The first record has no file name, and the second keeps the default id 'x', so each has to be
  // found by its one real clue.
  for (const known of [{ id: inky }, { vtsModelName: 'Inky' }]) {
    const [inShare] = await leavingWith({ domain: 'models', name: '', ...known })
    expect(inShare?.filter(content => content.includes(inky))).toHaveLength(1)
  }
})

test('a shared web page has only its own files, whatever its record lists, and no protected images', async () => {
  // The record claims own.png, which the page never mentions, so the claim alone must not add it.
  const own = { contentManifest: { files: [{ relativePath: 'own.png' }] } }
  const stage = { domain: 'webCompositions', sourcePath: vts.folders.items, data: { entry: 'stage.html', ...own } }
  const [, inPackage] = await leavingWith(stage)
  expect(inPackage).toEqual([page])
  const [inShare] = await leavingWith({ domain: 'items', fileName: 'stage.html' })
  expect(inShare).toEqual([page])
})

test('a protected item of a scene is packed encrypted, and VTube Studio shows it after the installation', async () => {
  // Run for the package it leaves in out.zip, which the import below reads.
  await leavingWith({ domain: 'items', fileName: 'cape.png' })
  const packagePath = path.join(vts.folder, 'out.zip')
  expect(await run('official-package-import', {}, { packagePath })).toMatchObject({ success: true })
  const { assetRegistry } = await run('official-live-preset-list', {})
  const assets = assetRegistry.map((asset: Asset) => ({ ...asset, configData: { runtimeFileName: 'TVR_SCENE_x.png' } }))
  const { results } = await run('cp-install-bundle-assets', {}, { assets })
  expect(results).toMatchObject([{ success: true, installedAsProtected: true }])
  // Plain text at the target shows that the installed item can be read again, though it was packed
  // encrypted.
  expect(readFileSync(results[0].targetPath, 'utf8')).toBe('a red cape')
})
