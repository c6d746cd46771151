/*
 * Tests how a preset is copied to the user's own workflows, with the import code running against a
 * fake host and a fake bridge. The setup before each test builds them afresh, so a test can change
 * the bridge's answers or `installation` for itself, as long as it does so before calling
 * `importForEditing`. Results are checked in the returned workflow, in the host's store and in the
 * bridge's journal, which also records the messages shown to the user.
 */
import { beforeEach, expect, test, vi } from 'vitest'

/**
 * Vitest runs hoisted code before the static imports, so the fake bridge is in place before the
 * tested modules load.
 */
const { bridge } = await vi.hoisted(() => import('../../../services/fake-bridge.ts'))

vi.mock('../../../utils/toast.ts')
vi.mock('../../../utils/loading-overlay.ts', () => ({ showLoading: () => {}, hideLoading: () => {} }))

import { useTexts } from '../../../i18n/use-texts.ts'
import { useFakeStorage } from '../../../services/fake-storage.ts'
import { overridesSchema } from '../../control-panel/items/scenes/scene-verdict.ts'
import { type FakeHost, fakeStage } from '../../control-panel/workflow/fake-host.ts'
import { writeItemSceneCalibration } from '../calibration/item-scene-calibration.ts'
import { itemSceneCalibrationTargets } from '../calibration/item-scene-targets.ts'
import { assetOf, presetOf, settingOf } from '../fake-presets.ts'
import type { DependencyInstallResult } from '../install/install-records.ts'
import { InstalledAssetMap } from '../install/installed-assets.ts'
import type { LivePresetsPage } from '../live-presets-page.ts'
import { importForEditing } from './import-for-editing.ts'
import { nameForEditing } from './workflow-name.ts'

/**
 * The packaged clip and the import result below must both use this path, because `withOwnMusic`
 * matches them by exact equality.
 */
const song = 'D:/Presets/stage/audio/song.wav'
const concert = presetOf([assetOf('items', 'guitar.png')], { livePresetId: 'concert', title: 'Concert（直播预设）' })
/**
 * The reload marker and the delay are set so that the first test can see both cleared.
 */
const step = { moduleId: 'items', type: 'item', targetId: 'guitar.png', requireReload: true, preDelayMs: 500 }
const packaged = { id: 'w1', steps: [step], audios: [{ id: 'a1', name: 'song', path: song }] }

let host: FakeHost
let page: LivePresetsPage
let installation: Partial<DependencyInstallResult>
beforeEach(async () => {
  await useTexts('en-US')
  host = fakeStage()
  const shown: string[] = []
  Object.assign(host.cp, { isActive: () => true, _switchTab: (id: string) => shown.push(id) })
  // The host also serves as the workflow tab, which `importForEditing` requests from the panel and
  // then stores the workflow in.
  host.tabs.set('workflow', host as never)
  // Comes after the workflow tab is registered, so that its `readList` is replaced as well.
  for (const tab of host.tabs.values()) Object.assign(tab, { readList: async () => {} })
  bridge.reset({
    officialLivePresetWorkflow: { success: true, workflow: packaged },
    cpImportAssets: {
      success: true,
      results: [{ success: true, source_path: song, targetPath: 'D:/Launcher/song.wav' }],
    },
  })
  const none = { failures: [], protectedFailures: [], blockingFailures: [] }
  installation = { installedAssets: new InstalledAssetMap(), ...none }
  // Reads the variable only when called, so a test can still replace `installation` after this
  // setup.
  const installLivePresetDependencies = async () => installation
  page = { cp: host.cp, assetRegistry: new Map(), installLivePresetDependencies } as unknown as LivePresetsPage
})

test('a preset copied for editing becomes a workflow of the user, with its own copy of the music', async () => {
  const script = await importForEditing(page, concert)
  expect(script).toMatchObject({
    name: 'Concert',
    steps: [{ requireReload: false, preDelayMs: 0, meta: { source: 'official_package', livePresetId: 'concert' } }],
    audios: [{ path: 'D:/Launcher/song.wav', url: 'file:///D:/Launcher/song.wav' }],
    meta: { source: 'official_live_preset', importedFromLivePreset: true, importedFromWorkflowId: 'w1' },
  })
  expect(host.store.getActiveScriptId()).toBe(script?.id)
  // The first copy is still in the store, so the same preset now needs another name.
  expect((await importForEditing(page, concert))?.name).toBe('Concert 2')
  expect(bridge.journal).toContain('success Imported "Concert 2" to the workflow list')
})

test('a preset copied for editing has the item positions that the user has saved', async () => {
  useFakeStorage()
  const template = {
    schema: 'tvr_vts_item_scene_template_v1',
    templateSha256: 'w1',
    scene: { Items: [{ IsWeb: true, WebItemURL: 'file:///D:/snow.html' }] },
    bindings: [{ bindingId: 'snow' }],
  }
  const winter = presetOf([settingOf('itemScenes', 'winter', { template })])
  const [target] = itemSceneCalibrationTargets(winter)
  // The check satisfies the type of the destructured element and gives a clear failure if the
  // preset yields no scene.
  if (!target) throw new Error('The scene is missing')
  const items = [{ bindingId: 'snow', positionX: 0.4 }]
  // The saved positions carry the same hash and binding as the template above, `w1` and `snow`.
  writeItemSceneCalibration(target, { schema: overridesSchema, sourceTemplateSha256: 'w1', items })
  const scene = { moduleId: 'items', type: 'itemScene', meta: { assetId: 'winter' } }
  bridge.answers.officialLivePresetWorkflow = { success: true, workflow: { id: 'w1', steps: [scene] } }
  const script = await importForEditing(page, winter)
  expect(script?.steps[0]?.params.itemSceneConfig).toMatchObject({ itemOverrides: { items } })
})

test('further copies of a preset for editing get a number', async () => {
  const names = []
  // The copies must be made one after another, since each name depends on the workflows stored
  // before it.
  for (const _copy of [1, 2, 3]) names.push((await importForEditing(page, { ...concert, title: 'Beach' }))?.name)
  expect(names).toEqual(['Beach', 'Beach (2)', 'Beach (3)'])
})

test('copying a preset for editing warns of assets and music that fail, and copies the rest', async () => {
  installation = {
    ...installation,
    failures: [{ assetId: 'hat' }],
    protectedFailures: [{ assetId: 'sky', error: 'gone' }],
  }
  // This answer lists no results, so the clip keeps its path in the package and the answer's own
  // error becomes the reason shown.
  bridge.answers.cpImportAssets = { success: false, error: 'disk full' }
  expect((await importForEditing(page, concert))?.audios[0]?.path).toBe(song)
  // One ordinary and one protected failure make 2. Only the second has a reason, so that one is
  // shown.
  expect(bridge.journal).toContain("warning 2 of this live preset's assets could not be installed: gone")
  expect(bridge.journal).toContain("warning 1 of this live preset's assets could not be installed: disk full")
})

test('copying a preset for editing adds no workflow when its package cannot be read', async () => {
  bridge.answers.officialLivePresetWorkflow = { success: false, error: 'gone' }
  // The unreadable workflow ends the import before the store is touched, hence null and no
  // scripts.
  expect([await importForEditing(page, concert), host.store.listScripts().length]).toEqual([null, 0])
  expect(bridge.journal).toContain('error gone')
})

// Known endings are cut, even two in a row, as are outer spaces. A bare number such as "(2)" at
// the end stays, and a name of which nothing is left gets a default.
test.each([
  ['Show（直播预设）（导入 2）', 'Show'],
  [' Show (Imported 3) ', 'Show'],
  ['Show（imported）(2)', 'Show（imported）(2)'],
  ['（直播预设）', 'Live Presets'],
])('a copy of preset "%s" for editing is called "%s"', (name, cleaned) => {
  expect(nameForEditing(name)).toBe(cleaned)
})
