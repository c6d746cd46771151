/*
 * Downloads, imports, lists, plays, prunes and moves live-preset packages through the launcher's
 * commands, against a simulated release server. Tests queue faults on that server, or change the
 * store's files behind the launcher's back, and then ask the commands again what they see. All
 * tests share one store, which is emptied before each of them, and the server's log of sent files
 * is emptied with it. State is read through the helpers at the top, which take the store's folder
 * from a command, since one group of tests moves it.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { zipSync } from 'fflate'
import { beforeEach, describe, expect, test } from 'vitest'
import type { UnknownRecord } from '../../shared/records.ts'
import type { Fault } from '../../simulators/services/faults.ts'
import { withServices } from '../../simulators/services/with-services.ts'
import type { CommandName } from '../commands/index.ts'
import type { PresetList, StoredPackage } from '../commands/live-presets.ts'

const place = withServices()
/**
 * Passes no installation folder; the one test that installs something calls `place.run` itself to
 * add it.
 */
const run = (command: CommandName, record: object = {}) => place.run(command, { opts_json: record })

// The log is emptied by its length rather than replaced, because the server goes on writing to the
// same array.
beforeEach(async () => {
  await place.services.releases.ready()
  await run('official-package-clear')
  place.services.releases.sent.length = 0
})

async function catalogue(): Promise<UnknownRecord[]> {
  const catalogUrl = `${place.services.origin}/download/live-presets/manifest.json`
  const { packages } = await run('official-remote-catalog', { catalogUrl, includeDefaultCatalogFallback: false })
  return packages as UnknownRecord[]
}
/**
 * Asks for the catalogue anew at each call, so a fault queued for the catalogue would hit this
 * request. An unknown id gives undefined, which `download` replaces by an empty record.
 */
const offerOf = async (packageId: string) => (await catalogue()).find(offer => offer.packageId === packageId)
const download = (offer: object = {}) => run('official-remote-package-download', { package: offer })
const installed = async () => (await run('official-package-list')).packages as readonly StoredPackage[]
const store = async () => String((await run('official-storage-info')).storageRoot)
/**
 * Lists files and folders of all depths by relative path. Comparing two such lists shows what was
 * added or lost, but not whether a file's content has changed.
 */
const everythingIn = (folder: string) => readdirSync(folder, { recursive: true }).map(String).sort()
/** Returns the names of the packages' folders, without the index file. */
const packagesIn = (root: string) => readdirSync(root).filter(name => !name.startsWith('live-preset-store.json'))

test('a downloaded package has all its files, and its workflow can be read', async () => {
  expect(await download(await offerOf('stage_shows'))).toMatchObject({ success: true, package: { version: '1.2.0' } })
  const { livePresets } = (await run('official-live-preset-list')) as unknown as PresetList
  const concert = livePresets.find(({ livePresetId }) => livePresetId === 'night_concert')
  expect(concert).toMatchObject({ folder: 'Stage', packageVersion: '1.2.0', publisher: { name: 'Tavrin' } })
  // Assets without a path on disk add nothing here, so the check of the names below is what
  // notices a file that is lacking.
  const files = concert?.dependencyAssets.flatMap(({ resolvedPayloadPath = [] }) => resolvedPayloadPath) ?? []
  expect(files.map(file => path.basename(file))).toEqual(
    expect.arrayContaining(['night city.png', 'night concert.wav']),
  )
  // A missing cover becomes the text "undefined", which is no existing file, so it fails the check
  // too.
  expect([...files, concert?.resolvedCover.absolutePath].every(file => existsSync(String(file)))).toBe(true)
  const { workflow, livePreset } = await run('official-live-preset-workflow', { livePresetId: 'night_concert' })
  expect(workflow).toMatchObject({ name: 'Night concert', audios: [{ path: '' }] })
  expect(livePreset).toEqual(concert)
  expect(await run('official-live-preset-workflow', { livePresetId: 'gone' })).toMatchObject({ success: false })
})

test('the catalogue of the release is complete, unless an entry is damaged; the one package of a file server is not', async () => {
  const catalogUrl = `${place.services.origin}/download/live-presets/manifest.json`
  // Leaves `includeDefaultCatalogFallback` out, unlike `catalogue` above, so that an answer can
  // still come when the release server fails.
  const read = async () => {
    const { isComplete, packages } = await run('official-remote-catalog', { catalogUrl })
    return [isComplete, (packages as unknown[]).length]
  }
  expect(await read()).toEqual([true, 3])
  // The second entry has no `packageId` and is dropped. One of two remains, and the list no longer
  // counts as complete, a difference that matters to whoever removes packages absent from it.
  place.services.faults.add('catalogue', {
    kind: 'lie',
    members: { packages: [{ packageId: 'tea_time' }, { title: 'Stage shows' }] },
  })
  expect(await read()).toEqual([false, 1])
  // With the release's catalogue answering 502, one package is still offered, but marked as an
  // incomplete list.
  place.services.faults.add('catalogue', { kind: 'broken', status: 502 })
  expect(await read()).toEqual([false, 1])
})

test('a package without an address lies beside the catalogue of its release', async () => {
  const catalogUrl = `${place.services.origin}/download/live-presets/manifest.json`
  const packageAssetUrls = [`${place.services.origin}/download/live-presets/tea_time.zip`]
  // The entry has neither an address nor `enabled`. The answer takes the address from the
  // release's list of files, and counts the package as enabled.
  const members = { packages: [{ packageId: 'tea_time', version: '1.0.0' }] }
  place.services.faults.add('catalogue', { kind: 'lie', members })
  const { packages } = await run('official-remote-catalog', { catalogUrl, packageAssetUrls })
  expect(packages).toMatchObject([{ packageId: 'tea_time', downloadUrl: packageAssetUrls[0], enabled: true }])
})

test('an older package replaces a newer one only when the user has agreed', async () => {
  // Imports the same package id under another version, and returns the outcome with all versions
  // in the store. A single version in each result shows that an import replaces the package
  // instead of adding a second one.
  const importVersion = async (version: string, keepsNewer: boolean) => {
    const packagePath = path.join(place.vts, 'own.zip')
    const manifest = {
      schema: 'official_live_preset_package',
      schemaVersion: 1,
      packageId: 'own',
      version,
      title: 'Own',
    }
    writeFileSync(packagePath, zipSync({ 'manifest.json': Buffer.from(JSON.stringify(manifest)) }))
    const { success, code } = await run('official-package-import', { packagePath, keepsNewer })
    return [success, code, (await installed()).map(stored => stored.version)]
  }
  expect(await importVersion('1.9', true)).toEqual([true, undefined, ['1.9']])
  // Versions are compared number by number: 1.10 is newer than 1.9, although it sorts before it as
  // text. The next import of 1.9 is therefore refused with a code of its own, and the last one
  // goes through because `keepsNewer` is false.
  expect(await importVersion('1.10', true)).toEqual([true, undefined, ['1.10']])
  expect(await importVersion('1.9', true)).toEqual([false, 'LIVE_PRESET_OLDER', ['1.10']])
  expect(await importVersion('1.9', false)).toEqual([true, undefined, ['1.9']])
})

describe('a download of a package', () => {
  test('goes on where the connection broke, also in the next run', async () => {
    const { faults, releases } = place.services
    faults.add('packages', { kind: 'cut', percent: 60 })
    expect(await download(await offerOf('tea_time'))).toMatchObject({ success: true })
    const size = releases.files.get('tea_time.zip')?.length ?? 0
    // The offsets at which the server began to send this file, one for each answer that sent any
    // of it.
    const starts = () => releases.sent.filter(({ fileName }) => fileName === 'tea_time.zip').map(({ from }) => from)
    // For a file of 1000 bytes, the connection breaks after 600 and the second request asks for
    // the rest from byte 600. Beginning again would show as a second 0.
    expect(starts()).toEqual([0, Math.floor(size * 0.6)])

    await run('official-package-clear')
    releases.sent.length = 0
    faults.add('packages', { kind: 'cut', percent: 30 })
    // The cut and the three errors after it exhaust the first command's attempts. The part already
    // received has to outlive that command, since the next one starts at 30 percent and not at 0.
    faults.add('packages', { kind: 'broken', status: 502 }, 3)
    expect(await download(await offerOf('tea_time'))).toMatchObject({ success: false })
    expect(await download(await offerOf('tea_time'))).toMatchObject({ success: true })
    expect(starts()).toEqual([0, Math.floor(size * 0.3)])
  })

  // Each case has a fault of the server and members that change the offer. Where the offer itself
  // is what's wrong, the fault is a mere delay of a millisecond, so the refusal comes from the
  // changed member.
  test.each<[string, Fault, object]>([
    ['with a damaged byte', { kind: 'damage' }, {}],
    ['that is an error page', { kind: 'lie', members: { sorry: true } }, {}],
    ['of another version than promised', { kind: 'slow', milliseconds: 1 }, { version: '9.9.9' }],
    ['with another digest than promised', { kind: 'slow', milliseconds: 1 }, { sha256: 'f'.repeat(64) }],
    ['over an open connection', { kind: 'slow', milliseconds: 1 }, { downloadUrl: 'http://files.example/tea.zip' }],
  ])('%s leaves the earlier version as it was', async (_case, fault, members) => {
    const offer = await offerOf('tea_time')
    await download(offer)
    const before = [await installed(), everythingIn(await store())]
    place.services.faults.add('packages', fault)
    // For the damaged byte the offer's digest is taken out, so the damage has to be noticed
    // without it. The other cases keep it.
    const { sha256: _, ...unsigned } = offer ?? {}
    // `members` is spread last, so the version 9.9.9 of one case wins over the 1.0.0 set before
    // it.
    expect(
      await download({ ...(fault.kind === 'damage' ? unsigned : offer), version: '1.0.0', ...members }),
    ).toMatchObject({
      success: false,
      error: expect.stringContaining('('),
    })
    // Compares the package list and the names of all files in the store, so a partial download
    // left behind would fail this as well.
    expect([await installed(), everythingIn(await store())]).toEqual(before)
  })

  test('that does not fit tells how much room it needs', async () => {
    // Promises 1e15 bytes, sends one and doesn't end the answer, so the launcher has to decide by
    // the announced length.
    const server = createServer((_request, response) => response.writeHead(200, { 'Content-Length': 1e15 }).write('x'))
    // Port 0 lets the system choose a free port, which is read from `address()` afterwards.
    await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
    const downloadUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}/big.zip`
    // The room needed is twice the announced size: 1e15 bytes give 2e15.
    expect(await download({ packageId: 'big', downloadUrl })).toMatchObject({
      code: 'LIVE_PRESET_DISK_SPACE_LOW',
      requiredBytes: 2e15,
      availableBytes: expect.any(Number),
      storageRoot: await store(),
    })
    // The answer was never ended, so its connection may still be open, and `close` alone would
    // wait for it.
    server.closeAllConnections()
    server.close()
  })
})

describe('a package from anywhere', () => {
  // A manifest that can be imported as it stands. Members given by a test replace those above
  // them.
  const manifest = (members: object = {}) => ({
    schema: 'official_live_preset_package',
    schemaVersion: 1,
    packageId: 'guest',
    version: '1',
    title: 'Guest',
    assets: [],
    livePresets: [],
    ...members,
  })
  const asset = (payloadPath: string, sha256 = '') => ({ assetId: 'a', domain: 'items', payloadPath, sha256 })
  // Strings go into the zip as they are and objects as JSON, so a test can put in both raw content
  // and a manifest.
  const importZip = (files: Readonly<Record<string, string | object>>) => {
    const entries = Object.entries(files).map(([name, content]) => [
      name,
      Buffer.from(typeof content === 'string' ? content : JSON.stringify(content)),
    ])
    const packagePath = path.join(place.vts, 'guest.zip')
    writeFileSync(packagePath, zipSync(Object.fromEntries(entries)))
    return run('official-package-import', { packagePath })
  }

  // Two cases share a digest that the content can't match: in one the file is there with other
  // content, in the other it is absent. The rest fail by the manifest or by an entry's path.
  test.each<[string, Readonly<Record<string, string | object>>]>([
    ['that is something else', { 'manifest.json': { schema: 'cp_bundle' } }],
    ['without a manifest', { 'payload/items/a.png': 'x' }],
    ['of a later format', { 'manifest.json': manifest({ schemaVersion: 2 }) }],
    ['with a way out', { 'manifest.json': manifest(), 'payload/../../../evil.txt': 'x' }],
    [
      'whose file is not the one that it was',
      {
        'manifest.json': manifest({ assets: [asset('payload/items/a.png', 'f'.repeat(64))] }),
        'payload/items/a.png': 'x',
      },
    ],
    [
      'that lacks a file with a digest',
      { 'manifest.json': manifest({ assets: [asset('payload/items/a.png', 'f'.repeat(64))] }) },
    ],
  ])('%s is refused and leaves nothing', async (_case, files) => {
    expect(await importZip(files)).toMatchObject({ success: false, error: expect.any(String) })
    // Temporary folders count as packages for `packagesIn`, so an empty list also means that no
    // half-unpacked folder was left.
    expect(packagesIn(await store())).toEqual([])
  })

  test('names no file outside itself, and claims nothing about this computer', async () => {
    const secret = path.join(place.vts, 'secret.png')
    writeFileSync(secret, 'mine')
    // Members that the launcher fills in itself for files it has found. Coming from a package they
    // would be claims about this computer, so they are put both on the asset and inside
    // `assetRegistry`.
    const claims = { resolvedPayloadPath: secret, installedResourceId: 'mug.png', installedPath: secret }
    const lies = { ...claims, assetRegistry: claims }
    // Two ways to name a file outside the package: an absolute path, and one that climbs out with
    // `..`.
    const assets = [
      { ...asset(secret), ...lies },
      { ...asset('payload/../../secret.png'), assetId: 'b', ...lies },
    ]
    const preset = {
      livePresetId: 'p',
      dependencies: ['a', 'b'],
      workflowPath: '../secret.png',
      preview: { image: secret },
      notes: [{ media: { image: secret } }],
    }
    expect(await importZip({ 'manifest.json': manifest({ assets, livePresets: [preset] }) })).toMatchObject({
      success: true,
    })
    // The import succeeds, so the check is on what the list gives out. Returning undefined leaves
    // a member out at any depth; these three are set aside, and everything else, including the
    // notes' media, must be free of the foreign names.
    const list = JSON.stringify((await run('official-live-preset-list')).livePresets, (name, value) =>
      ['payloadPath', 'preview', 'workflowPath'].includes(name) ? undefined : value,
    )
    expect(list).not.toMatch(/secret|mug/)
    // The preset's workflow path leads out of the package, so playing it fails although the file
    // exists.
    expect(await run('official-live-preset-workflow', { livePresetId: 'p' })).toMatchObject({ success: false })
  })

  test('plays no music that it does not bring itself', async () => {
    const livePresets = [{ livePresetId: 'show', workflowPath: 'payload/show.json' }]
    // One entry names a share on another computer, the other a file on this one. Both lose their
    // address, but the entries themselves stay in the workflow.
    const audios = [{ url: 'file://attacker.example/share/s.mp3' }, { path: 'C:\\Users\\me\\diary.mp3' }]
    await importZip({ 'payload/show.json': { audios }, 'manifest.json': manifest({ livePresets }) })
    const { workflow } = await run('official-live-preset-workflow', { livePresetId: 'show' })
    expect(workflow).toMatchObject({ audios: [{ url: '' }, { path: '' }] })
  })

  test('with a workflow that no page could draw says so', async () => {
    const livePresets = [{ livePresetId: 'show', workflowPath: 'payload/show.json' }]
    // The array holds one object 20,000 times, but JSON writes it out each time, so the package
    // really has that many steps.
    const steps = Array(20_000).fill({ type: 'wait' })
    await importZip({ 'payload/show.json': { steps }, 'manifest.json': manifest({ livePresets }) })
    expect(await run('official-live-preset-workflow', { livePresetId: 'show' })).toMatchObject({
      success: false,
      error: expect.stringContaining('more than anybody could use'),
    })
  })

  test('may have a preset of the same id as another package, and plays its own', async () => {
    const livePresets = [{ livePresetId: 'show', workflowPath: 'payload/show.json' }]
    // Both packages have a preset `show`, and each workflow is named after its package, which
    // shows whose workflow was played.
    for (const packageId of ['first', 'second']) {
      const content = {
        'payload/show.json': { name: packageId },
        'manifest.json': manifest({ packageId, livePresets }),
      }
      expect(await importZip(content)).toMatchObject({ success: true })
    }
    const played = async (packageId?: string) =>
      (await run('official-live-preset-workflow', { livePresetId: 'show', packageId })).workflow
    // Without a package id, the preset of the package imported first is played.
    expect([await played('second'), await played()]).toEqual([{ name: 'second' }, { name: 'first' }])
  })

  test('stays when the catalogue does not know it; a downloaded one goes, but not for an empty catalogue', async () => {
    await importZip({ 'manifest.json': manifest() })
    await download(await offerOf('tea_time'))
    await download(await offerOf('winter_lights'))
    const prune = (packages: readonly object[]) => run('official-remote-prune', { packages })
    // An empty catalogue removes nothing, so a failed or blank answer can't cost the user all
    // downloaded packages.
    expect(await prune([])).toMatchObject({ prunedCount: 0 })
    // Of the two packages missing from this list, `winter_lights` was downloaded and goes, while
    // `guest` was imported from a file and stays.
    expect(await prune([{ packageId: 'tea_time' }])).toMatchObject({ pruned: [{ packageId: 'winter_lights' }] })
    expect((await installed()).map(({ packageId }) => packageId).sort()).toEqual(['guest', 'tea_time'])
  })
})

describe('a package that has lost', () => {
  // Overwrites the file with zeros but keeps its size, so comparing sizes wouldn't notice the
  // damage.
  const blank = (file: string) => writeFileSync(file, Buffer.alloc(statSync(file).size))
  const list = async () => ((await run('official-live-preset-list')) as unknown as PresetList).livePresets
  const play = () => run('official-live-preset-workflow', { livePresetId: 'tea_time', packageId: 'tea_time' })

  // Each case picks a path within the package's folder and says how to damage it. An empty path
  // stands for the folder itself.
  test.each<[string, (file: string) => boolean, (file: string) => void]>([
    ['its manifest', file => file === 'manifest.json', blank],
    ['its folder', file => file === '', file => rmSync(file, { recursive: true })],
    ['a picture', file => /\.png$/.test(file), rmSync],
    ['the content of a picture', file => /\.png$/.test(file), blank],
    ['its workflow', file => /workflow.*\.json$/.test(file), file => writeFileSync(file, '{"steps":')],
  ])('%s is listed as damaged until it is downloaded again', async (_what, isMeant, damage) => {
    await download(await offerOf('tea_time'))
    const folder = path.join(await store(), 'tea_time')
    const before = everythingIn(folder)
    const meant = ['', ...before].find(isMeant)
    // Compared with undefined because the empty path is a valid find. It throws when the simulated
    // package has no such file, since the case would otherwise test nothing.
    if (meant === undefined) throw new Error(`None of ${before}`)
    damage(path.join(folder, meant))
    // Some damage doesn't stop the workflow from being read. Then playing must already have marked
    // the package, which is why this is checked before the presets are listed.
    if ((await play()).success) expect(await installed()).toMatchObject([{ isDamaged: true }])
    expect(await list()).toMatchObject([{ packageId: 'tea_time', title: expect.stringMatching(/./), isDamaged: true }])
    expect(await installed()).toMatchObject([{ isDamaged: true }])
    // The version is the same as before, so a download must not be skipped just because the store
    // already has that version.
    await download(await offerOf('tea_time'))
    expect(everythingIn(folder)).toEqual(before)
    expect([(await list()).map(({ isDamaged }) => isDamaged), (await play()).success]).toEqual([[false], true])
    // A whole package has no `isDamaged` member at all in the package list, while its presets
    // carry it as false.
    expect((await installed())[0]).not.toHaveProperty('isDamaged')
  })

  test('half of an image refuses to install it until it is downloaded again', async () => {
    await download(await offerOf('tea_time'))
    const file = path.join(await store(), 'tea_time', 'payload', 'backgrounds', 'evening room.png')
    // Installs the picture straight from its path in the store, without going through the preset,
    // and needs the installation folder that `run` doesn't pass.
    const use = () =>
      place.run('cp-import-assets', {
        vts: place.vts,
        opts_json: { domain: 'backgrounds', source_paths: [{ path: file, collision_key: 'tea_time' }] },
      })
    mkdirSync(path.join(place.vts, 'VTube Studio_Data', 'StreamingAssets', 'Backgrounds'), { recursive: true })
    const whole = readFileSync(file)
    // The file still begins like an image, so looking at its first bytes wouldn't be enough.
    writeFileSync(file, whole.subarray(0, whole.length / 2))
    expect(await use()).toMatchObject({ success: false, error_en: expect.stringContaining('download it again') })
    // The refused installation also marks the package as damaged, without a listing of presets in
    // between.
    expect(await installed()).toMatchObject([{ isDamaged: true }])
    await download(await offerOf('tea_time'))
    expect(await use()).toMatchObject({ success: true, importedCount: 1 })
  })
})

test('removing packages that left one edition’s catalogue keeps those in the other’s', async () => {
  // Sends one edition's catalogue as a list of ids, and returns the ids of the packages removed
  // because of it.
  const sync = async (edition: string, ...ids: readonly string[]) => {
    const { pruned } = await run('official-remote-prune', { packages: ids.map(packageId => ({ packageId })), edition })
    return (pruned as readonly StoredPackage[]).map(({ packageId }) => packageId)
  }
  for (const [edition, id] of [
    ['cn', 'tea_time'],
    ['global', 'winter_lights'],
  ] as const) {
    await run('official-remote-package-download', { package: await offerOf(id), edition })
  }
  // `winter_lights` isn't in this catalogue, but it was downloaded for the other edition and
  // stays.
  expect(await sync('cn', 'tea_time')).toEqual([])
  // From here on `tea_time` is known in both editions. It therefore survives leaving the first
  // catalogue in the next step, and goes when it has left the second one too.
  expect(await sync('global', 'winter_lights', 'tea_time')).toEqual([])
  expect(await sync('cn', 'other')).toEqual([])
  expect(await sync('global', 'winter_lights')).toEqual(['tea_time'])

  // Indexes of earlier versions don't say which edition's catalogue had the package
  const index = path.join(await store(), 'live-preset-store.json')
  // Takes out the first list of editions, which is enough because `winter_lights` is the one
  // package left. Without that list, any edition's catalogue that lacks the package removes it.
  writeFileSync(index, readFileSync(index, 'utf8').replace(/,\s*"editions": \[[^\]]*\]/, ''))
  expect(await sync('cn', 'tea_time')).toEqual(['winter_lights'])
})

describe('the package store', () => {
  const elsewhere = () => path.join(place.vts, 'elsewhere', 'TavrinLivePresets')
  // Puts the store back under the application data folder, so that later tests don't work in the
  // folder chosen here.
  const back = async () => run('official-storage-set', { storageRoot: path.join(String(process.env.APPDATA), 'store') })

  test('moves with its packages and leaves other files as they are, in both folders', async () => {
    await download(await offerOf('tea_time'))
    const before = await store()
    const files = everythingIn(path.join(before, 'tea_time'))
    // The new place already has a folder named `tea_time` with somebody's file in it. The package
    // moves to `tea_time-2` instead of being mixed with it.
    mkdirSync(path.join(elsewhere(), 'tea_time'), { recursive: true })
    writeFileSync(path.join(elsewhere(), 'tea_time', 'diary.txt'), 'mine')
    writeFileSync(path.join(before, 'holiday.jpg'), 'mine')
    expect(await run('official-storage-set', { storageRoot: elsewhere() })).toMatchObject({
      success: true,
      storageRoot: elsewhere(),
    })
    // Packages and index have both left the old folder, and the foreign file has stayed.
    expect(everythingIn(before)).toEqual(['holiday.jpg'])
    expect(everythingIn(path.join(elsewhere(), 'tea_time-2'))).toEqual(files)
    // Clearing removes the package that the index knows and leaves the folder `tea_time`, which
    // merely has a package's name.
    expect(await run('official-package-clear')).toMatchObject({ clearedCount: 1 })
    expect(readFileSync(path.join(elsewhere(), 'tea_time', 'diary.txt'), 'utf8')).toBe('mine')
    await back()
  })

  test('stays where it is when the new folder cannot be used', async () => {
    await download(await offerOf('tea_time'))
    const before = [await store(), everythingIn(await store())]
    writeFileSync(path.join(place.vts, 'a file'), '')
    // A folder below a plain file can't be created, a relative path has no fixed place, and the
    // last one lies inside a package of the store that would be moved.
    for (const storageRoot of [path.join(place.vts, 'a file', 'x'), 'relative', path.join(await store(), 'tea_time')]) {
      expect(await run('official-storage-set', { storageRoot })).toMatchObject({ success: false })
    }
    expect([await store(), everythingIn(await store())]).toEqual(before)
  })

  // The copy of the index still knows how each package came. Rebuilt from the folders, both count
  // as imported, and pruning leaves imported packages alone.
  test.each([
    ['that was damaged comes back from its copy', 'damaged', 'import,download'],
    ['that is gone with its copy is made again from the package folders', 'gone', 'import,import'],
  ])('has all its packages again: an index %s', async (_case, fault, origins) => {
    const packagePath = path.join(place.vts, 'stage.zip')
    writeFileSync(packagePath, place.services.releases.files.get('stage_shows.zip') ?? '')
    await run('official-package-import', { packagePath })
    await download(await offerOf('tea_time'))
    const folders = async () => (await installed()).map(({ folder }) => folder)
    const before = await folders()
    const index = path.join(await store(), 'live-preset-store.json')
    // Zeros aren't JSON, so the index can't be read, but its copy beside it is untouched. In the
    // other case both files are removed.
    if (fault === 'damaged') writeFileSync(index, Buffer.alloc(300))
    else for (const file of [index, `${index}.bak`]) rmSync(file)
    // The template joins the origins with commas, to compare them with the text in the table.
    expect([await folders(), `${(await installed()).map(({ origin }) => origin)}`]).toEqual([before, origins])
    // A restored index must also be usable for writing: the download replaces the package in its
    // own folder instead of adding another.
    const downloaded = await download(await offerOf('tea_time'))
    expect([downloaded.success, await folders()]).toEqual([true, before])
  })

  test('has the earlier version again when a process was ended while it exchanged a package', async () => {
    await download(await offerOf('tea_time'))
    const root = await store()
    const index = path.join(root, 'live-preset-store.json')
    const content = JSON.parse(readFileSync(index, 'utf8'))
    // Builds the state in the middle of an exchange: the earlier version is set aside under
    // `.old-`, an empty folder has taken its place, a `.new-` folder is left over, and `replacing`
    // in the index says which folder belongs where.
    const aside = `.old-${'a'.repeat(12)}`
    renameSync(path.join(root, 'tea_time'), path.join(root, aside))
    mkdirSync(path.join(root, 'tea_time'))
    mkdirSync(path.join(root, `.new-${'b'.repeat(12)}`))
    writeFileSync(index, JSON.stringify({ ...content, replacing: { folder: 'tea_time', aside } }))
    // Listing the presets is the first command after the interruption, and it is enough to put the
    // earlier version back.
    const { livePresets } = (await run('official-live-preset-list')) as unknown as PresetList
    expect(livePresets).toMatchObject([{ livePresetId: 'tea_time' }])
    // Neither the folder set aside nor the unfinished one remains.
    expect(packagesIn(root)).toEqual(['tea_time'])
  })
})
