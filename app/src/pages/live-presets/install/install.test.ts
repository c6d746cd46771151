/*
 * Tests the dependency installer against a fake backend bridge and a fake control panel. Before
 * each test the tabs and the backend's answers are reset; a test then changes what it needs,
 * installs a preset, and checks three things: what was sent, what the result says, and which lists
 * were read again. Requests are read from `bridge.calls`, while `bridge.journal` shows requests
 * and list reloads in order.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { PresetDependency } from '../../../../bridge/live-presets.ts'

/**
 * `vi.hoisted` runs before the static imports, so the fake bridge is loaded before the installer
 * and the services behind it.
 */
const { bridge } = await vi.hoisted(() => import('../../../services/fake-bridge.ts'))

vi.mock('../../../utils/toast.ts')

import { features } from '../../../config/features.ts'
import type { Panel } from '../../control-panel/panel.ts'
import { assetOf, presetOf, settingOf } from '../fake-presets.ts'
import { DependencyInstaller } from './installer.ts'

/**
 * `getTab` looks in here at each call, so a test can change a tab after the installer was created.
 */
const tabs: Record<string, object> = {}
const panel = { getTab: (id: string) => tabs[id] } as unknown as Panel
const installer = new DependencyInstaller(() => panel)

beforeEach(() => {
  // Undoes the spy of the global edition's test; it has to run before the new spy is set.
  vi.restoreAllMocks()
  vi.spyOn(features, 'isGlobal').mockReturnValue(false)
  // By default no tab knows any asset, so each one counts as not listed.
  const none = { resolveWorkflowResource: () => null }
  const reads = (name: string) => async () => void bridge.journal.push(`reads ${name}`)
  // Replaces the tab objects themselves, so members that a test has put on them don't reach the
  // next test.
  Object.assign(tabs, {
    items: { ...none, readList: reads('items') },
    backgrounds: { ...none, _backgrounds: [], readList: reads('backgrounds') },
    postfx: { ...none, _presets: [], readList: reads('effects') },
    models: { ...none, _models: [{ modelID: 'mio' }], readList: reads('models') },
  })
  // The tab lists the model `mio`, but the backend reports `kohaku`. The tests below show which of
  // them counts: `mio` is sent, `kohaku` is not.
  bridge.reset({
    cpImportAssets: { success: true, results: [] },
    cpInstallBundleAssets: { success: true, results: [] },
    cpGetAvailableModels: { success: true, models: [{ modelID: 'kohaku' }] },
  })
})

const sealed = { runtimeProtection: 'encrypted-vfs' }
const binding = { configData: { type: 'itemSceneBinding' } }

/** Returns the assets that were sent to the backend, each with the request's name. */
const sent = () =>
  bridge.calls.flatMap(([name, payload]) => {
    // `Object` turns a missing payload into an empty object, so requests without assets add
    // nothing.
    const { source_paths = [], assets = [] } = Object(payload) as { source_paths?: object[]; assets?: object[] }
    // Bundle assets are reduced to their id. Sources of a plain import have none and are kept
    // whole, so that tests can check their name and overwrite rules.
    return [...source_paths, ...assets].map(asset => [name, 'assetId' in asset ? asset.assetId : asset])
  })

test.each([
  [
    'a picture, which never replaces one of the user',
    assetOf('items', 'hat.png'),
    'cpImportAssets',
    { overwrite: false },
  ],
  [
    'a model that VTube Studio had before its last start',
    assetOf('models', 'mio', { configData: { modelID: 'mio' } }),
    'cpImportAssets',
    { overwrite: true },
  ],
  ['an encrypted background', assetOf('backgrounds', 'sky', sealed), 'cpInstallBundleAssets', 'sky'],
  ['a part of an item scene', assetOf('items', 'cup', binding), 'cpInstallBundleAssets', 'cup'],
  ['a page', assetOf('webCompositions', 'clock'), 'cpInstallBundleAssets', 'clock'],
])('installing a preset sends the backend %s', async (_what, asset, request, told) => {
  await installer.installLivePresetDependencies(presetOf([asset]))
  // `toMatchObject` ignores further members of a source but not further entries, so this also
  // proves that nothing else was sent.
  expect(sent()).toMatchObject([[request, told]])
})

test.each([
  ['music, which plays from the package', assetOf('audio', 'song.wav')],
  ['a model that is there', assetOf('models', 'kohaku', { configData: { modelID: 'kohaku' } })],
  ['a camera', settingOf('cameras', 'close', { id: 'cam_1' })],
  ['an encrypted page, which nothing can show', assetOf('webCompositions', 'clock', sealed)],
  ['what has no file', assetOf('items', 'hat.png', { resolvedPayloadPath: '', resolvedPreview: {} })],
])('installing a preset does not send the backend %s', async (_what, asset) => {
  await installer.installLivePresetDependencies(presetOf([asset]))
  // Other requests may still be made, such as the one for the models; only files and assets are
  // counted.
  expect(sent()).toEqual([])
})

test('the global edition installs encrypted assets as plain files', async () => {
  vi.spyOn(features, 'isGlobal').mockReturnValue(true)
  await installer.installLivePresetDependencies(presetOf([assetOf('backgrounds', 'sky.png', sealed)]))
  // The asset has the same protection mark as in the table above, yet it goes through the plain
  // import and gets a target name.
  expect(sent()).toMatchObject([['cpImportAssets', { target_name: 'sky.png' }]])
})

test.each([
  ['is there already', ['Dreamy glow'], 'Dreamy glow'],
  ['has come with an earlier version', ['Dreamy_glow'], 'Dreamy_glow'],
  ['is new', [], 'Dreamy glow'],
])('an effect preset with a space in its name is installed once, if it %s', async (_what, _presets, target_name) => {
  // `_presets` holds the effect presets that the panel lists. If `Dreamy_glow` is among them, that
  // spelling is used again; otherwise the space stays.
  Object.assign(tabs.postfx ?? {}, { _presets })
  await installer.installLivePresetDependencies(presetOf([assetOf('effects', 'Dreamy glow.effects.json')]))
  expect(sent()).toMatchObject([['cpImportAssets', { target_name }]])
})

test('an encrypted background is installed again when VTube Studio shows another file with its name, or none', async () => {
  // The tab holds this very array, so emptying it later also empties the tab's list.
  const shown = [{ nameNoExt: 'sky', fileName: 'sky.webm', isProtectedRuntimeSource: true }]
  Object.assign(tabs.backgrounds ?? {}, { _backgrounds: shown })
  const told = {
    assetId: 'sky',
    success: true,
    installedAsProtected: true,
    runtimeReady: true,
    runtimeName: 'sky.webm',
  }
  bridge.answers.cpInstallBundleAssets = { success: true, results: [told] }
  // Each call builds a new preset, so no install state is carried over on the asset itself.
  // Whether or not something is sent, the asset must end up among the installed ones.
  const isSent = async (sha256: string) => {
    bridge.calls = []
    const preset = presetOf([assetOf('backgrounds', 'sky', { ...sealed, sha256 })])
    const { installedAssets } = await installer.installLivePresetDependencies(preset)
    expect(installedAssets.get('sky')).toMatchObject({ runtimeName: 'sky.webm' })
    return sent().length > 0
  }
  // The calls run one after another and build on each other. `a1` is new and is sent; `A1` is the
  // same digest in capitals and is not; `b2` differs and is sent. The last `a1` is sent again
  // because `b2` has taken its place.
  expect([await isSent('a1'), await isSent('A1'), await isSent('b2'), await isSent('a1')]).toEqual([
    true,
    false,
    true,
    true,
  ])
  // The digest `a1` still matches from the last call, but the background is no longer shown, so it
  // has to be sent once more.
  shown.splice(0)
  expect(await isSent('a1')).toBe(true)
})

test('installing a preset reloads a tab’s list only if an asset was missing there', async () => {
  // The result must carry the same path as the asset, as that is how the two are matched.
  const path = assetOf('items', 'hat.png').resolvedPayloadPath
  const told = { source_path: path, success: true, fileName: 'hat.png', wasThere: true }
  bridge.answers.cpImportAssets = { success: true, results: [told] }
  const use = () => installer.installLivePresetDependencies(presetOf([assetOf('items', 'hat.png')]))
  await use()
  // The file was there, but the tab can't resolve it yet, so its list is read.
  expect(bridge.journal).toContain('reads items')
  // Now the tab resolves the file. With `wasThere` also true, neither reason for a reload is left.
  Object.assign(tabs.items ?? {}, { resolveWorkflowResource: () => ({ id: 'hat.png' }) })
  bridge.journal = []
  await use()
  expect(bridge.journal).toEqual(['cpImportAssets'])
})

test('a failed asset keeps a show from starting only if an item scene needs it', async () => {
  const parts = ['there', 'failed', 'nameless', 'unused'].map(assetId => assetOf('items', assetId, binding))
  // `there` is the only one with a path. `nameless` succeeds but names no file, and `unused` fails
  // without being required below.
  const results = [
    { assetId: 'there', success: true, targetPath: 'E:/VTS/Items/there.png' },
    { assetId: 'failed', success: false, reason: 'install_failed', error: 'disk full' },
    { assetId: 'nameless', success: true, installedResourceId: 'nameless' },
    { assetId: 'unused', success: false, error: 'disk full' },
  ]
  bridge.answers.cpInstallBundleAssets = { success: false, partialSuccess: true, results }
  // `absent` is required but not part of the preset, which gives a reason of its own.
  const { blockingFailures } = await installer.installLivePresetDependencies(presetOf(parts), {
    requiredManagedAssetIds: ['there', 'failed', 'nameless', 'absent'],
  })
  // `failed` appears twice because blocking failures are kept per id and reason. `unused` is left
  // out, since no item scene needs it.
  expect(blockingFailures.map(({ assetId, reason }) => `${assetId}: ${reason}`)).toEqual([
    'failed: install_failed',
    'failed: item_scene_dependency_not_ready',
    'nameless: item_scene_dependency_not_ready',
    'absent: item_scene_dependency_missing',
  ])
})

test('installing a preset names the files that its package lacks', async () => {
  // Clears the resolved path and the preview's path as well, since `assetOf` fills in both.
  const lacking = (file: string, members: object) =>
    assetOf('items', file, {
      resolvedPayloadPath: '',
      resolvedPreview: {},
      payload: { originalName: file },
      ...members,
    })
  const preset = presetOf([lacking('hat.png', {}), lacking('Cups/red.png', binding)])
  const { failures, blockingFailures } = await installer.installLivePresetDependencies(preset, {
    requiredManagedAssetIds: ['Cups/red.png'],
  })
  // Each missing file is reported in one place: the plain one as an ordinary failure, the one that
  // an item scene requires as a blocking failure.
  expect([failures, blockingFailures]).toMatchObject([[{ missingFile: 'hat.png' }], [{ missingFile: 'Cups/red.png' }]])
})

test('an encrypted asset that VTube Studio does not see counts as failed, and is installed again the next time', async () => {
  // The backend reports success here; `runtimeReady: false` alone makes it a failure.
  const hidden = { assetId: 'sky', success: true, installedAsProtected: true, runtimeReady: false, error: 'no drive' }
  bridge.answers.cpInstallBundleAssets = { success: true, results: [hidden] }
  const preset = presetOf([assetOf('backgrounds', 'sky', sealed)])
  const first = await installer.installLivePresetDependencies(preset)
  // Uses the same preset object, so the state that the first run wrote onto the asset is still
  // there. It has no id and therefore doesn't count as an earlier installation.
  await installer.installLivePresetDependencies(preset)
  expect(first.protectedFailures).toMatchObject([{ assetId: 'sky', error: 'no drive' }])
  expect(sent()).toHaveLength(2)
})

test('installed files with the same name are told apart by their folders', async () => {
  // Backslashes here and forward slashes in the results check that paths are compared in one
  // notation.
  const at = (folder: string): PresetDependency =>
    assetOf('items', folder, { resolvedPayloadPath: `D:\\Presets\\${folder}\\star.png` })
  const results = ['red', 'blue'].map(folder => ({
    source_path: `D:/Presets/${folder}/star.png`,
    success: true,
    fileName: `star_${folder}.png`,
  }))
  bridge.answers.cpImportAssets = { success: true, results }
  // The preset lists blue first, the backend red. Matching by order would swap the names, and
  // matching by file name alone would give both assets `star_red.png`.
  const { installedAssets } = await installer.installLivePresetDependencies(presetOf([at('blue'), at('red')]))
  expect(['red', 'blue'].map(id => installedAssets.get(id)?.runtimeName)).toEqual(['star_red.png', 'star_blue.png'])
})

test('installing a list of presets sends each shared background once and changes no settings; one failure does not stop it', async () => {
  // Both presets hold the same `sky` asset.
  const [sky, sea] = [assetOf('backgrounds', 'sky.png'), assetOf('backgrounds', 'sea.png')]
  const config = { domain: 'backgrounds', id: 'f', data: { type: 'backgroundFolder', name: 'Mine' } }
  const presets = [presetOf([sky], { resourceConfigs: [config] }), presetOf([sky, sea])]
  // The first import fails and the second succeeds.
  bridge.answers.cpImportAssets = [new Error('no backend'), { success: true, results: [] }]
  const totals = await installer.installLivePresetDependenciesForList(presets, ['backgrounds'])
  // `sky.png` is not sent again with the second preset, even though its import failed.
  expect(sent().map(([, source]) => (source as { target_name: string }).target_name)).toEqual(['sky.png', 'sea.png'])
  // The count covers files sent, including the failed one. The list is read after the last import.
  expect([totals.fileCount, bridge.journal.at(-1)]).toEqual([2, 'reads backgrounds'])
})
