/*
 * Runs the export, import, list and install commands one after another, so that what one command
 * writes is what the next one reads. `newFile` gives source files a text equal to their own
 * relative path, by which a test can tell where a packed and unpacked file came from. The shared
 * `manifest` is a base into which each test spreads its own assets. `filesAfterImport` finds files
 * through the preset's dependencies, so assets that a test wants back from it need the ids red,
 * blue or green; tests that open the zip themselves use other ids as well.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { strToU8, unzipSync, zipSync } from 'fflate'
import { expect, test } from 'vitest'
import type { UnknownRecord } from '../../shared/records.ts'
import { withServices } from '../../simulators/services/with-services.ts'
import type { CommandName } from '../commands/index.ts'
import type { PresetList } from '../commands/live-presets.ts'
import { readModel } from '../models/encrypted-models.ts'
import { launcherHotkeyID } from '../vts/hotkey-marks.ts'
import { installationAt } from '../vts/installation.ts'

/** Tests that a package made by one streamer can be used in another streamer's VTube Studio. */

const place = withServices()
const run = (command: CommandName, record: object) =>
  place.run(command, { opts_json: record, vts: place.vts, mount: 'O' })

/**
 * Tests list their assets in the same order as `dependencies`, and then take the imported files
 * apart by position. Keep both orders alike when adding an id.
 */
const manifest = {
  schema: 'official_live_preset_package',
  schemaVersion: 1,
  packageId: 'own',
  version: '1',
  title: 'Own',
  livePresets: [{ livePresetId: 'own', workflowPath: 'payload/own.json', dependencies: ['red', 'blue', 'green'] }],
}

/**
 * Imports the package, then collects the asset paths of all listed presets, whichever package they
 * belong to. A missing path becomes the text "undefined", so reading it fails in the test instead
 * of being skipped.
 */
async function filesAfterImport(packagePath: string): Promise<string[]> {
  expect(await run('official-package-import', { packagePath })).toMatchObject({ success: true })
  const { livePresets } = (await run('official-live-preset-list', {})) as unknown as PresetList
  return livePresets.flatMap(({ dependencyAssets }) => dependencyAssets).map(asset => String(asset.resolvedPayloadPath))
}

// The two payload paths differ only in case, `mug.png` and `MUG.png`, which are two entries in a
// zip but one file in a Windows folder. Reading both files after the import shows that neither has
// overwritten the other.
test('an exported package has two images with the same name, and the answer names a missing one', async () => {
  const { items } = installationAt(place.vts)
  const inItems = (name: string) => newFile(path.join(path.relative(place.vts, items), name))
  const pictures = [
    { assetId: 'red', payloadPath: 'payload/items/mug.png', sourcePath: inItems('red/mug.png') },
    { assetId: 'blue', payloadPath: 'payload/items/MUG.png', sourcePath: inItems('blue/mug.png') },
    { assetId: 'gone', payloadPath: 'payload/items/gone.png', sourcePath: path.join(items, 'gone.png') },
  ]
  const outputPath = path.join(place.vts, 'own.zip')
  // The manifest's assets are written without `sourcePath`, which is a path on this computer. The
  // records beside it carry it, since the export finds the files by it.
  const exported = await run('official-package-export', {
    outputPath,
    manifest: { ...manifest, assets: pictures.map(({ sourcePath, ...asset }) => ({ ...asset, domain: 'items' })) },
    workflows: [{ workflowPath: 'payload/own.json', workflow: { name: 'Own' } }],
    assets: pictures.map(picture => ({ ...picture, domain: 'items', vtsRoot: place.vts })),
  })
  // Nothing has created `gone.png`, so three assets give two packed ones and one skipped. A
  // missing file doesn't make the whole export fail.
  expect(exported).toMatchObject({ assetCount: 2, skippedCount: 1, skippedAssets: [{ assetId: 'gone' }] })
  const contents = (await filesAfterImport(outputPath)).map(file => readFileSync(file, 'utf8'))
  // Each content is a path relative to `place.vts`, so joining the two and asking for the way from
  // `items` gives back `red/mug.png` and `blue/mug.png`.
  expect(contents.map(content => path.relative(items, path.join(place.vts, content)))).toEqual([
    path.join('red', 'mug.png'),
    path.join('blue', 'mug.png'),
  ])
  place.installVts()
})

test('files of item scenes are installed only from the package store, and only under names of the launcher', async () => {
  const packagePath = path.join(place.vts, 'scene.zip')
  const assets = [
    { assetId: 'red', domain: 'items', payloadPath: 'payload/mug.png' },
    { assetId: 'blue', domain: 'webCompositions', payloadPath: 'payload/page.zip' },
    { assetId: 'green', domain: 'items', payloadPath: 'payload/other.png' },
  ]
  const files = {
    'manifest.json': strToU8(JSON.stringify({ ...manifest, assets })),
    'payload/mug.png': strToU8('mug'),
    'payload/other.png': strToU8('another picture'),
    'payload/page.zip': zipSync({ 'site/index.html': strToU8('page') }),
  }
  writeFileSync(packagePath, zipSync(files))
  const [mugFile, pageFile, otherFile] = await filesAfterImport(packagePath)
  const { items } = installationAt(place.vts)
  mkdirSync(items, { recursive: true })
  // `mug` and `page` are requests that succeed further down. The refused ones are copies of them
  // with one member changed, so that each refusal has a single cause.
  const mug = {
    assetId: 'red',
    domain: 'items',
    resolvedPayloadPath: mugFile,
    configData: { runtimeFileName: 'TVR_SCENE_mug.png' },
  }
  const page = {
    assetId: 'blue',
    domain: 'webCompositions',
    resolvedPayloadPath: pageFile,
    configData: { entry: 'site/index.html' },
  }

  // This file lies where a page would go if its folder were named after the asset id alone. Its
  // text is its own path, so it shows later whether an installation has written over it.
  const shared = newFile(path.join(path.relative(place.vts, items), 'TVR_SCENE_WEB/blue/site/index.html'))
  // In order: a file outside the package store, a digest that doesn't match, a name without the
  // launcher's prefix, a name that has the prefix but climbs out of the folder, the name of the
  // web folder in other case, an entry that the archive lacks, and an entry that climbs out.
  const refused = [
    { ...mug, resolvedPayloadPath: newFile('secret.png') },
    { ...mug, sha256: 'f'.repeat(64) },
    { ...mug, configData: { runtimeFileName: 'mug.png' } },
    { ...mug, configData: { runtimeFileName: 'TVR_SCENE_/../../mug.png' } },
    { ...mug, configData: { runtimeFileName: 'TVR_SCENE_Web' } },
    { ...page, configData: { entry: 'site/gone.html' } },
    { ...page, configData: { entry: '../../../secret.png' } },
  ]
  const answer = await run('cp-install-bundle-assets', { assets: refused })
  expect(answer).toMatchObject({ success: false, partialSuccess: false, failedCount: refused.length })
  // The answer as a whole carries the message for the first request, the file from outside the
  // store.
  expect([answer.error_en, answer.error_ja]).toEqual([
    'The live-preset package does not have this asset',
    'ライブプリセットパッケージにこの素材がありません',
  ])
  // Results keep the order of the requests, so index 1 is the one with the wrong digest.
  expect((answer.results as readonly UnknownRecord[])[1]?.error_en).toContain('download it again')
  // The one name left is the folder that `newFile` made above, so no refused request has put a
  // file among the items.
  expect(readdirSync(items)).toEqual(['TVR_SCENE_WEB'])

  const installed = await run('cp-install-bundle-assets', { assets: [mug, page] })
  expect(installed).toMatchObject({
    success: true,
    results: [{ targetPath: path.join(items, 'TVR_SCENE_mug.png') }, {}],
  })
  const [, { entryPath }] = installed.results as readonly [unknown, { readonly entryPath: string }]
  expect(readFileSync(entryPath, 'utf8')).toBe('page')
  // The dot in the pattern matches the path separator of either platform. The underscore shows
  // that the folder's name goes on after the asset id, which keeps it apart from `blue`.
  expect(path.relative(items, entryPath)).toMatch(/^TVR_SCENE_WEB.blue_/)
  expect(readFileSync(shared, 'utf8')).not.toBe('page')

  // Another preset has its own image under the same name
  const other = { ...mug, assetId: 'green', resolvedPayloadPath: otherFile }
  // Both assets ask for `TVR_SCENE_mug.png` with different contents. The second round shows that
  // files already installed aren't mixed up when the same request comes again.
  for (const _use of [1, 2]) {
    const { results: shown } = await run('cp-install-bundle-assets', { assets: [other, mug] })
    const places = (shown as readonly { readonly targetPath: string }[]).map(({ targetPath }) => targetPath)
    // The files are read after both are installed, so an overwritten one would show the other's
    // text. Inside the arrow function, `place` is one of the target paths and hides the outer
    // `place`.
    expect(places.map(place => readFileSync(place, 'utf8'))).toEqual(['another picture', 'mug'])
  }
})

test('web pages are packed and installed with all files except those that Windows runs or reads by itself', async () => {
  const { items } = installationAt(place.vts)
  const inItems = path.relative(place.vts, items)
  // Written in the order that `sort` gives, capitals first, because it is compared with sorted
  // names below.
  const site = ['LICENSE', 'app.webmanifest', 'art/snow.apng', 'index', 'wind.opus']
  // Covers a file in a subfolder and an extension in capitals, so a check of the top folder or of
  // lower case alone would fail here.
  const harmful = ['art/desktop.ini', 'more.LNK', 'run.exe']
  for (const name of ['film.mov', 'hat.png', ...[...site, ...harmful].map(file => `Site/${file}`)]) {
    newFile(path.join(inItems, name))
  }
  // The film lies directly among the items, so its source folder is the whole items folder. Its
  // archive must still hold just `film.mov`, without `hat.png` or the other site.
  const pages = [
    { assetId: 'film', sourcePath: items, data: { entry: 'film.mov', contentManifest: { files: [] } } },
    { assetId: 'site', sourcePath: path.join(items, 'Site'), data: { entry: 'index', contentManifest: null } },
  ].map(page => ({
    ...page,
    domain: 'webCompositions',
    payloadPath: `payload/${page.assetId}.zip`,
    vtsRoot: place.vts,
  }))
  const outputPath = path.join(place.vts, 'pages.zip')
  const request = { outputPath, manifest: { ...manifest, assets: pages }, workflows: [], assets: pages }
  const answer = await run('official-package-export', request)
  expect(answer).toMatchObject({ assetCount: 2, skippedCount: 0, harmful: expect.arrayContaining(harmful) })
  const packed = unzipSync(readFileSync(outputPath))
  const filesIn = (archive: string) => Object.keys(unzipSync(packed[archive] ?? new Uint8Array())).sort()
  expect(filesIn('payload/film.zip')).toEqual(['film.mov'])
  expect(filesIn('payload/site.zip')).toEqual(site)

  // A package from another creator must have its pages checked again
  const archive = zipSync(Object.fromEntries([...site, ...harmful].map(name => [name, strToU8(name)])))
  const packagePath = path.join(place.vts, 'strange.zip')
  const assets = [{ assetId: 'blue', domain: 'webCompositions', payloadPath: 'payload/page.zip' }]
  const strange = { 'manifest.json': strToU8(JSON.stringify({ ...manifest, assets })), 'payload/page.zip': archive }
  writeFileSync(packagePath, zipSync(strange))
  const [resolvedPayloadPath] = await filesAfterImport(packagePath)
  const page = { ...assets[0], resolvedPayloadPath, configData: { entry: 'index' } }
  const { results } = await run('cp-install-bundle-assets', { assets: [page] })
  const [{ targetPath }] = results as readonly [{ readonly targetPath: string }]
  // A recursive listing has folders such as `art` too, which aren't among the expected names.
  const arrived = readdirSync(targetPath, { recursive: true, withFileTypes: true }).filter(entry => entry.isFile())
  // Entries have bare names, so `art/snow.apng` arrives as `snow.apng`. That changes the order,
  // and the expected names are sorted again.
  expect(arrived.map(({ name }) => name).sort()).toEqual(site.map(file => path.basename(file)).sort())
})

// To `path.extname`, `.2` and `.3` are extensions. Replacing them would turn both folders into
// `Bear v1.zip`; appending gives `Bear v1.2.zip` and `Bear v1.3.zip`.
test('item folders whose names differ only after a dot are packed separately', async () => {
  const { items } = installationAt(place.vts)
  const folders = ['Bear v1.2', 'Bear v1.3'].map(fileName => {
    newFile(path.join(path.relative(place.vts, items), fileName, '1.png'))
    return {
      assetId: fileName,
      domain: 'items',
      fileName,
      payloadPath: `payload/items/${fileName}`,
      vtsRoot: place.vts,
    }
  })
  const outputPath = path.join(place.vts, 'bears.zip')
  const request = { outputPath, manifest: { ...manifest, assets: folders }, workflows: [], assets: folders }
  expect(await run('official-package-export', request)).toMatchObject({ assetCount: 2, skippedCount: 0 })
  expect(Object.keys(unzipSync(readFileSync(outputPath)))).toEqual(
    expect.arrayContaining(['payload/items/Bear v1.2.zip', 'payload/items/Bear v1.3.zip']),
  )
})

// The song has no file on disk, just a data URL. On packing, `.dat` is taken off
// `payload/audio/red.dat` and the music's own extension added, which is why a `.wav` arrives.
test('an exported package has music from inside a workflow as a file, and fails if no launcher could import it', async () => {
  const song = { assetId: 'red', domain: 'audio', payloadPath: 'payload/audio/red.dat' }
  const dataUrl = `data:audio/x-wav;base64,${Buffer.from('do re mi').toString('base64')}`
  const outputPath = path.join(place.vts, 'song.zip')
  const workflows = [{ workflowPath: 'payload/own.json', workflow: { name: 'Own' } }]
  const request = { outputPath, manifest: { ...manifest, assets: [song] }, workflows, assets: [{ ...song, dataUrl }] }
  expect(await run('official-package-export', request)).toMatchObject({ assetCount: 1, skippedCount: 0 })
  const [file = ''] = await filesAfterImport(outputPath)
  expect([path.extname(file), readFileSync(file, 'utf8')]).toEqual(['.wav', 'do re mi'])

  const endless = [{ workflowPath: 'payload/own.json', workflow: { steps: Array(20_000).fill({}) } }]
  // Differs from the successful request in its workflow and output path, so the failure comes from
  // the 20,000 steps.
  const refused = { ...request, workflows: endless, outputPath: path.join(place.vts, 'endless.zip') }
  expect(await run('official-package-export', refused)).toMatchObject({ success: false })
  expect(readdirSync(place.vts)).not.toContain('endless.zip')
})

/** Creates a file whose content is its own name. */
function newFile(name: string): string {
  // Callers pass a path relative to `place.vts` and get the absolute one back, while the file's
  // text stays the relative one.
  const file = path.join(place.vts, name)
  mkdirSync(path.dirname(file), { recursive: true })
  writeFileSync(file, name)
  return file
}

test('an exported encrypted model has no private files and launcher hotkeys of its author', async () => {
  const folder = path.join(installationAt(place.vts).models, 'Owl')
  mkdirSync(folder, { recursive: true })
  // One hotkey belongs to the model's author, the other has an id made by the launcher's own
  // function. The export tells them apart and keeps the first.
  const smile = { HotkeyID: 'smile', Name: 'Smile' }
  const stage = { HotkeyID: launcherHotkeyID('background', 'my stage'), Name: 'BG: my stage' }
  writeFileSync(path.join(folder, 'owl.vtube.json'), JSON.stringify({ ModelID: 'owl', Hotkeys: [smile, stage] }))
  writeFileSync(path.join(folder, 'commission.pdf'), 'an invoice with an address')
  const outputPath = path.join(place.vts, 'owl.zip')
  const asset = {
    assetId: 'owl',
    domain: 'models',
    payloadPath: 'payload/models/owl.dat',
    payload: { encrypted: true },
  }
  await run('official-package-export', {
    outputPath,
    manifest: { ...manifest, assets: [asset] },
    workflows: [{ workflowPath: 'payload/own.json', workflow: { name: 'Own' } }],
    assets: [{ ...asset, id: 'owl', vtsRoot: place.vts }],
  })
  const files = unzipSync(readFileSync(outputPath))
  // `readModel` takes a path, so the entry is first written out of the zip to a file of its own.
  const sealed = path.join(place.vts, 'owl.dat')
  writeFileSync(sealed, files['payload/models/owl.dat'] ?? '')
  // Each entry is parsed as JSON, so a packed `commission.pdf` would already throw here, before
  // the comparison.
  const packed = [...readModel(sealed)].map(entry => [entry.path, JSON.parse(entry.content.toString()).Hotkeys])
  expect(packed).toEqual([['owl.vtube.json', [smile]]])
})
