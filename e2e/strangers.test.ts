/*
 * Builds share packages with harmful contents, imports them through the page of a running
 * launcher, and checks both the message and the traces left behind. `wrap` turns a short
 * description into a workflow bundle and `archive` zips it; a local web server and a replaced
 * `xdg-open` record whatever the launcher visits or opens. All tests share one launcher and one
 * set of folders. The last test looks at what the earlier ones left on disk, in the settings and
 * in those records, so it has to stay last and says little when run alone.
 */
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { chmodSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { strFromU8, unzipSync, zipSync } from 'fflate'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { type SealedEntry, seal } from '../backend/models/sealed-file.ts'
import type { SimulatedVts } from '../simulators/vts/index.ts'
import { forgetMessages, type Launcher, startLauncher, startSimulatedVts, userOf } from './launcher.ts'
import { eventually } from './panel.ts'
import { BackendScript } from './script.ts'

/** Streamers import files from people they don't know. The files must not reach or change anything else. */

const script = new BackendScript()
const userData = path.join(script.folder, 'user')
const visits: string[] = []
/**
 * Answers every request and notes its path. The gifts carry addresses of this server, so a single
 * entry in `visits` means that an import followed one of them.
 */
const trap = createServer((request, response) => {
  visits.push(String(request.url))
  response.end()
})
let vts: SimulatedVts
let launcher: Launcher
let address: string
let registered: string

beforeAll(async () => {
  // Port 0 lets the system choose a free port, so the address can be put together only after the
  // server listens.
  await once(trap.listen(0, '127.0.0.1'), 'listening')
  address = `http://127.0.0.1:${(trap.address() as AddressInfo).port}/`
  vts = await startSimulatedVts({ settings: { modelLoadTime: 50, modelLoadPause: 0 } })
  const env = script.answerDialogs({})
  const opener = path.join(script.folder, 'programs', 'xdg-open')
  // Writes down its first argument instead of opening it. The file `opened` comes into being with
  // the first call, so its absence at the end proves that there was none.
  writeFileSync(opener, `#!/bin/sh\necho "$1" >> '${script.folder}/opened'\n`)
  chmodSync(opener, 0o755)
  launcher = await startLauncher({ edition: 'global', userData, vtsRoot: vts.folder, env })
  // Gives the user settings of his own: size 0.1, a folder "My tour" with one camera, and wind of
  // strength 1.5. `otherSettings` aims at the same ids with other values. The commas make all
  // calls one expression.
  await page(`(
    cpUserData.setMeta('items', 'load:mug.png', { size: 0.1 }),
    cameraStoreInstance.addFolder({ id: 'tour', name: 'My tour' }),
    cameraStoreInstance.setMembers('tour', ['close']),
    cpStateStore.setUi('backgroundPhysicsWind', { strength: 1.5 }),
    controlPanelPage.currentTab = 'workflow',
    controlPanelPage.enterControlPanel()
  )`)
  // Kept as text after the setup has made its changes, and compared character by character in the
  // last test.
  registered = registry()
})
// Each import is expected to leave exactly one toast, so those of the test before must be gone.
beforeEach(() => page(forgetMessages))
afterAll(async () => {
  await launcher.close()
  await vts.stop()
  trap.close()
  script.remove()
})

const page = (expression: string) => launcher.evaluate(expression)
const toasts = () => page(`[...document.querySelectorAll('.toast')].map(({ textContent }) => textContent)`)
const registry = () => readFileSync(path.join(userData, 'registry.json'), 'utf8')
/**
 * Gives paths relative to the folder at every depth, sorted so that the order on disk doesn't
 * matter.
 */
const filesIn = (folder: string) => readdirSync(folder, { recursive: true }).map(String).sort()

interface Gift {
  readonly script?: object
  /** Files of a single item that is a folder. */
  readonly files?: readonly string[]
  /** The files of an encrypted model. */
  readonly model?: readonly object[]
  /** Settings for the control panel of the user who imports the file. */
  readonly settings?: readonly object[]
}

const content = Buffer.from('x')

/**
 * Builds a bundle from the parts that a gift names. For example, `{ files: ['a.exe'] }` gives the
 * entry `assets/0/Owl/a.exe` and a single asset of the domain `items`; the asset for the model has
 * no files and is filtered out. A gift with neither files nor model has an empty asset list.
 */
function wrap({ script: workflow = { steps: [] }, files = [], model, settings = [] }: Gift): string {
  const ofItem = files.map(file => [`assets/0/Owl/${file}`, content] as const)
  // The cast lets a test seal entries that the type forbids, such as a path that is the number 5
  // or content that is null.
  const sealed = model && seal({ product_name: 'Owl' }, model as readonly SealedEntry[])
  const ofModel = sealed ? [['assets/1/Owl.dat', sealed] as const] : []
  const assets = [
    { domain: 'items', fileName: 'Owl', isFolder: true, files: ofItem.map(digested) },
    { domain: 'models', fileName: 'Owl.dat', isSealed: true, files: ofModel.map(digested) },
  ]
  // Every setting is marked with `preserveExisting: false`, so the bundle itself asks for the
  // user's values to be replaced.
  return archive({
    ...Object.fromEntries([...ofItem, ...ofModel]),
    'assets.json': { schema: 'cp_bundle_assets', assets: assets.filter(asset => asset.files.length > 0) },
    'manifest.json': {
      schema: 'cp_bundle',
      type: 'cp_workflow_share',
      script: workflow,
      resourceConfigs: settings.map(config => ({ ...config, preserveExisting: false })),
    },
  })
}

/**
 * The digest is taken from the real bytes, so a wrong checksum can't be the reason why a gift is
 * refused.
 */
function digested([place, file]: readonly [string, Buffer]) {
  return { path: place, sha256: createHash('sha256').update(file).digest('hex') }
}

/**
 * Buffers are packed as they are, everything else as JSON. Each call overwrites the same
 * `gift.zip`, so a gift must be imported before the next one is made.
 */
function archive(files: Readonly<Record<string, object>>): string {
  const gift = path.join(script.folder, 'gift.zip')
  const packed = Object.entries(files).map(([name, file]) => [
    name,
    Buffer.isBuffer(file) ? file : Buffer.from(JSON.stringify(file)),
  ])
  writeFileSync(gift, zipSync(Object.fromEntries(packed)))
  return gift
}

/** Returns the user's own settings and those that an import could have changed. */
const ownSettings = `(() => {
  const folder = cameraStoreInstance.getFolder('tour')
  const tour = [folder.name, ...cameraStoreInstance.getMembers('tour')]
  return [cpUserData.getMeta('items', 'load:mug.png').size, tour, cpStateStore.getUi('backgroundPhysicsWind').strength]
})()`
/**
 * Had these been applied, the last test would find 0.9 instead of 0.1, "Theirs" with two cameras
 * instead of "My tour" with one, and 0.2 instead of 1.5.
 */
const otherSettings = [
  { domain: 'items', id: 'mug.png', data: { load: { size: 0.9 } } },
  {
    domain: 'cameras',
    type: 'cameraFolder',
    id: 'tour',
    data: { id: 'tour', name: 'Theirs', members: ['close', 'far'] },
  },
  { domain: 'physicsWind', id: 'physics_wind', data: { strength: 0.2 } },
]

const imported = 'Workflow imported as'
const noModel = 'Owl.dat is no model file that can be used, or it is damaged'
const tooMuch = 'The share package holds more than anybody could use; nothing was imported'

// The gifts are functions because vitest reads this table before `beforeAll` has set `address`.
// The third column is part of the expected toast: some gifts are imported without their harmful
// parts, others are refused as a whole.
test.each<[string, () => Gift, string]>([
  [
    'music on a computer of theirs',
    () => ({ script: { audios: [{ url: 'file://attacker.example/share/s.mp3' }, { url: `${address}s.mp3` }] } }),
    imported,
  ],
  ['a program beside an item', () => ({ files: ['owl.model3.json', 'a.exe', 'desktop.ini'] }), imported],
  ['nothing but a program', () => ({ files: ['a.exe'] }), 'The share package is damaged; nothing was imported'],
  ['an encrypted model whose file has no name', () => ({ model: [{ path: 5, content }] }), noModel],
  ['an encrypted model that takes a file away', () => ({ model: [{ path: 'owl.moc3', content: null }] }), noModel],
  ['settings that are to replace his own', () => ({ settings: otherSettings }), imported],
  ['a step for each second of a day', () => ({ script: { steps: Array(86_400).fill({ type: 'wait' }) } }), tooMuch],
  ['a thousand songs at once', () => ({ script: { audios: Array(1000).fill({ url: `${address}s.mp3` }) } }), tooMuch],
  [
    'a picture from elsewhere in each text',
    () => ({ script: { name: `<img src="${address}name.png">`, notes: `<script src="${address}notes.js"></script>` } }),
    imported,
  ],
])('importing a workflow of a stranger harms nobody: %s', async (_gift, give, told) => {
  const bundlePath = JSON.stringify(wrap(give()))
  await page(`controlPanelPage.getTab('workflow')._importWorkflow({ bundlePath: ${bundlePath} })`)
  await eventually(toasts).toEqual([expect.stringContaining(told)])
})

test('a stranger’s workflow that is shared again contains no file of the user', async () => {
  const own = path.join(vts.folder, 'passport.png')
  writeFileSync(own, 'a passport')
  // The id stands in two places, `targetId` and `meta.assetId`, so that neither can lead the
  // export to a file.
  const step = (moduleId: string, type: string, targetId: string) => {
    return { moduleId, type, targetId, targetName: 'Party hat', meta: { assetId: targetId } }
  }
  // The third step tries to climb out of the items folder to the passport, and the fourth names
  // the folder itself.
  const steps = [
    step('expressions', 'expression', 'nobody'),
    step('models', 'model', 'Inky'),
    step('items', 'item', '../../../passport.png'),
    step('items', 'item', '.'),
  ]
  const gift = wrap({ script: { name: 'Gift', steps, audios: [{ id: 'a', path: [own] }], notes: own } })
  await page(`controlPanelPage.getTab('workflow')._importWorkflow({ bundlePath: ${JSON.stringify(gift)} })`)
  const file = path.join(script.folder, 'passed-on.zip')
  script.answerDialogs({ 'Export Workflow List': file })
  const user = userOf(launcher)
  await user.clickOn('.cp-wf-export-select')
  await user.clickOn('.cp-dialog-btn.primary')
  // The export tells of other things too, so this looks for one toast among several.
  await eventually(toasts).toContainEqual(expect.stringContaining('Not found, so not included: Party hat'))
  const packed = unzipSync(readFileSync(file))
  expect(Object.keys(packed).sort()).toEqual(['assets.json', 'manifest.json'])
  // The song and the notes both held the full path of the passport, which would tell others where
  // the user keeps his files.
  expect(strFromU8(packed['manifest.json'] ?? new Uint8Array())).not.toContain(vts.folder)
})

test('a live-preset package cannot pass for the folder of all pages', async () => {
  const shared = path.join(vts.folders.items, 'TVR_SCENE_WEB', 'dance', 'dance.html')
  mkdirSync(path.dirname(shared), { recursive: true })
  writeFileSync(shared, 'a friend has shared it')
  const asset = { assetId: 'hat', domain: 'items', payloadPath: 'payload/hat.png' }
  const manifest = { schema: 'official_live_preset_package', schemaVersion: 1, packageId: 'guest', assets: [asset] }
  const packagePath = archive({ 'manifest.json': manifest, 'payload/hat.png': content })
  // The package is imported properly first, and only then does its registry entry get the name
  // `TVR_SCENE_Web`. That differs from the existing folder just in the case of its letters, so on
  // a disk that ignores case both are the same folder.
  const installed = await page(`(async () => {
    await apiService.officialPackageImport({ packagePath: ${JSON.stringify(packagePath)} })
    const { assetRegistry } = await apiService.officialLivePresetList()
    const assets = assetRegistry.map(asset => ({ ...asset, configData: { runtimeFileName: 'TVR_SCENE_Web' } }))
    return apiService.cpInstallBundleAssets({ assets })
  })()`)
  expect(installed).toMatchObject({ success: false, results: [{ assetId: 'hat', success: false }] })
  expect(readFileSync(shared, 'utf8')).toBe('a friend has shared it')
})

test('no file or address of the bundle was opened or written where it must not be', async () => {
  expect(await page(ownSettings)).toEqual([0.1, ['My tour', 'close'], 1.5])
  expect(readdirSync(vts.folder)).not.toContain('Owl.dat')
  // Left from the gift with three files: the model file was kept, the program and the
  // `desktop.ini` were not.
  expect(filesIn(path.join(vts.folders.items, 'Owl'))).toEqual(['owl.model3.json'])
  const everything = [...filesIn(vts.folder), ...filesIn(userData)]
  // The program of VTube Studio belongs in its folder and is the one exception.
  expect(everything.filter(file => /\.(exe|ini)$/.test(file) && !/VTube Studio\.exe$/.test(file))).toEqual([])
  expect(registry()).toBe(registered)
  expect(visits).toEqual([])
  expect(filesIn(script.folder)).not.toContain('opened')
  const clips = `controlPanelPage.getTab('workflow').store.listScripts().flatMap(({ audios }) => audios)`
  const places = await page(`${clips}.map(({ path, url, missing }) => JSON.stringify([path, url, missing]))`)
  // The set folds equal clips into one, so this says that every imported clip lost both path and
  // address and is marked as missing. It would also fail if no clip had been imported at all.
  expect(new Set(places as string[])).toEqual(new Set(['["","",true]']))
  expect(await page(`apiService.cpPlayableFile('file://attacker.example/share/s.mp3')`)).toMatchObject({
    success: false,
  })
})
