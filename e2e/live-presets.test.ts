/*
 * Drives one launcher through the `apiService` of its page and checks both the answers and what
 * ends up on disk. The simulated services, the simulated VTube Studio, the scripted dialogs and
 * the launcher are started once, so what one test imports is still there for the next. Answers
 * feed later calls: the release list gives the address of the catalogue, the catalogue gives the
 * package to download, and the preset list gives the assets to install. File dialogs get their
 * answers in advance from the script.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { CatalogEntry, LivePresetSummary } from '../app/bridge/live-presets.ts'
import type { UnknownRecord } from '../shared/records.ts'
import { type SimulatedServices, startServices } from '../simulators/services/index.ts'
import type { SimulatedVts } from '../simulators/vts/index.ts'
import { type Launcher, startLauncher, startSimulatedVts } from './launcher.ts'
import { BackendScript } from './script.ts'

/** Live-preset packages from the page to the disk and back, and shares between streamers. */

let services: SimulatedServices
let script: BackendScript
let vts: SimulatedVts
let launcher: Launcher

beforeAll(async () => {
  services = await startServices()
  await services.releases.ready()
  script = new BackendScript()
  vts = await startSimulatedVts()
  // The environment of the services is spread last, so it wins if both sides set the same
  // variable.
  const env = { ...script.answerDialogs({}), ...services.environment }
  launcher = await startLauncher({ vtsRoot: vts.folder, env })
})
afterAll(async () => {
  // The launcher goes first, while the services it talks to are still up. The script's folder goes
  // last, because the tests keep packages and the chosen storage in it.
  await launcher?.close()
  await Promise.all([services.stop(), vts.stop()])
  script.remove()
})

/**
 * Calls a method of the page's `apiService`. The arguments travel as JSON text, so a property that
 * is undefined disappears on the way, and a call without arguments becomes `(...[])`. The cast
 * checks nothing; the expectations of the tests do that.
 */
async function api(method: string, ...args: readonly unknown[]): Promise<UnknownRecord> {
  const answer = await launcher.evaluate(`apiService.${method}(...${JSON.stringify(args)})`)
  return answer as UnknownRecord
}

test('packages come from the catalogue, move, leave, and come back from a file', async () => {
  const { releases } = (await api('officialReleaseList', {
    address: `${JSON.parse(services.environment.LAUNCHER_ADDRESSES).globalReleaseApi}/releases`,
  })) as { releases: { assets: { browser_download_url: string }[] }[] }
  const catalogUrl = releases[1]?.assets[0]?.browser_download_url
  const catalogue = await api('officialRemoteCatalog', { timeout: 20, catalogUrl, fallbackUrls: [] })
  const offers = catalogue.packages as readonly CatalogEntry[]
  // Two clicks start only one download
  const [stage] = offers
  // Counts by file name what the service has sent so far. The test compares with an earlier count,
  // so downloads from before the two clicks don't matter.
  const downloads = () => services.releases.sent.filter(({ fileName }) => fileName === 'stage_shows.zip').length
  const before = downloads()
  // `map` starts both calls before either is awaited, so they overlap. Both must succeed although
  // one file is sent.
  const twice = [1, 2].map(() => api('officialRemotePackageDownload', { package: stage }))
  expect(await Promise.all(twice)).toMatchObject([{ success: true }, { success: true }])
  expect(downloads()).toBe(before + 1)

  const elsewhere = path.join(script.folder, 'elsewhere')
  mkdirSync(elsewhere, { recursive: true })
  script.answerDialogs({ 选择直播预设包位置: elsewhere })
  const storageRoot = path.join(elsewhere, 'TavrinLivePresets')
  // The storage becomes a folder inside the chosen one, and the package downloaded before the move
  // must now resolve to a path in there.
  expect(await api('officialStorageChoose')).toMatchObject({ success: true, storageRoot })
  const { livePresets } = (await api('officialLivePresetList')) as { livePresets: LivePresetSummary[] }
  expect(livePresets.map(({ livePresetId }) => livePresetId)).toEqual(['night_concert', 'beach_afternoon'])
  expect(livePresets[0]?.dependencyAssets[0]?.resolvedPayloadPath).toContain(storageRoot)
  expect(await api('officialLivePresetWorkflow', { livePresetId: 'night_concert' })).toMatchObject({ success: true })

  // Packages are counted, not presets: one package was downloaded, while two presets were listed.
  expect(await api('officialPackageClear')).toMatchObject({ clearedCount: 1 })
  const file = path.join(script.folder, 'tea.zip')
  writeFileSync(file, services.releases.files.get('tea_time.zip') ?? '')
  // The script has no answer for the import dialog yet, so this import counts as cancelled. The
  // next one gets the file.
  expect(await api('officialPackageImport')).toMatchObject({ success: false, cancelled: true })
  script.answerDialogs({ 导入直播预设包: file })
  expect(await api('officialPackageImport')).toMatchObject({ success: true, package: { origin: 'import' } })
})

test('a protected background is in VTube Studio only while the runtime is up, unless it is wanted as a plain file', async () => {
  const file = path.join(script.folder, 'winter.zip')
  writeFileSync(file, services.releases.files.get('winter_lights.zip') ?? '')
  // A given path takes the place of the dialog.
  await api('officialPackageImport', { packagePath: file })
  const { livePresets } = (await api('officialLivePresetList')) as { livePresets: LivePresetSummary[] }
  // The list also holds presets from earlier imports. The filter must leave one asset, since
  // `toMatchObject` also compares the length of the results.
  const assets = livePresets.flatMap(({ dependencyAssets }) => dependencyAssets).filter(isEncrypted)
  const { results } = await api('cpInstallBundleAssets', { assets })
  expect(results).toMatchObject([{ success: true, installedAsProtected: true, runtimeReady: true }])
  const shown = path.join(vts.folders.backgrounds, 'backgrounds_snowy_night_webm.webm')
  expect(existsSync(shown)).toBe(true)
  const { backgrounds } = await api('cpListBackgrounds')
  expect(backgrounds).toContainEqual(expect.objectContaining({ filePath: shown, isProtectedRuntimeSource: true }))
  // Stopping the runtime must take the protected file out of the folder again.
  expect(await api('stopModel', vts.folder, true)).toMatchObject({ success: true })
  expect(existsSync(shown)).toBe(false)

  // The global edition can therefore install the file
  const source = { path: assets[0]?.resolvedPayloadPath, target_name: 'plain night.webm', collision_key: 'winter' }
  await api('cpImportAssets', { domain: 'backgrounds', source_paths: [source] })
  const [plain, original] = ['plain night.webm', 'snowy night.webm'].map(name =>
    path.join(vts.folders.backgrounds, name),
  )
  expect(readFileSync(String(plain)).equals(readFileSync(String(original)))).toBe(true)
})

test.each(['cp_tab_share', 'cp_control_panel_share', 'cp_workflow_share', 'cp_workflow_list_share'])(
  'a bundle of the type %s goes out and comes in',
  async type => {
    const bundle = path.join(script.folder, `${type}.zip`)
    // Both titles lead to the same file, so the import reads what the export has just written.
    script.answerDialogs({ 'Export it': bundle, 'Import it': bundle })
    const manifest = { schema: 'cp_bundle', type, tabId: 'items', note: '夏日' }
    const assets = [{ domain: 'items', id: 'mug', name: 'Mug', fileName: 'mug.png' }]
    const share = { title: 'Export it', manifest, include_assets: true, assets, skip_builtin_assets: false }
    expect(await api('cpExportShare', share)).toMatchObject({ success: true, assetCount: 1 })
    const wish = { title: 'Import it', expected_type: type, expected_tab_id: 'items' }
    // The manifest must come back unchanged, including the note that isn't ASCII. The mug is
    // reported as skipped, with its path in the items folder.
    expect(await api('cpImportShare', wish)).toMatchObject({
      success: true,
      manifest,
      selectedFilePath: bundle,
      skipped: [{ id: 'mug', targetPath: path.join(vts.folders.items, 'mug.png') }],
    })
  },
)

/**
 * Needs an asset with a `payload`. Anything but the boolean true counts as not encrypted.
 */
function isEncrypted({ payload }: UnknownRecord): boolean {
  return (payload as UnknownRecord).encrypted === true
}
