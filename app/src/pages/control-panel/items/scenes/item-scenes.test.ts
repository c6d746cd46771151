/*
 * Checks how item scenes are loaded, how their failures are explained to the user, and how edited
 * layers are turned into data to save. The loading tests run a ScenePlayer, in one case behind
 * SceneRuns, against a fake bridge and a panel with just the methods for the reload. Bridge calls,
 * status checks, reloads and toasts end up in one journal, so the tests can compare their order.
 * The remaining tests call plain functions with tables of outcomes, error texts and rows.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'

// The user refuses each restart in these tests. Tests that expect a reload must therefore not set
// `needsRestart`.
vi.mock('../../live/ask-before-restart.ts', () => ({ askBeforeRestart: async () => false }))

/**
 * Runs before the static imports, so that the fake bridge is loaded ahead of the modules under
 * test.
 */
const { bridge } = await vi.hoisted(() => import('../../../../services/fake-bridge.ts'))

vi.mock('../../../../utils/toast.ts')

import { useTexts } from '../../../../i18n/use-texts.ts'
import { cleanStatus } from '../../live/reload-status-rules.ts'
import type { Panel } from '../../panel.ts'
import { savedScene as scene, startItemsTest } from '../fake-items.ts'
import { validationSummary, warningAbout } from './scene-outcome.ts'
import { ScenePlayer } from './scene-player.ts'
import { sceneResource } from './scene-resource.ts'
import { editsOf, rowOf } from './scene-rows.ts'
import { SceneRuns } from './scene-runs.ts'

/**
 * The fake panel reads this variable when it is asked, so a test can still change it after the
 * player was made.
 */
let status = cleanStatus
let player: ScenePlayer

beforeEach(async () => {
  // Several tests compare whole English sentences, so the language has to be fixed.
  await useTexts('en-US')
  const panel = {
    ...startItemsTest(),
    _buildModelConfigReloadPayload: () => ({ expression_updates: {} }),
    refreshModelConfigReloadState: async ({ payload = {} } = {}) => {
      // Notes only the names of the payload's fields, joined by commas. That shows what the player
      // asked for without its values.
      bridge.journal.push(`status ${Object.keys(payload)}`)
      return status
    },
    applyUnifiedModelConfigReload: async () => {
      bridge.journal.push('reload')
      return { success: true, reloadDone: true, restartDone: false, applyMode: 'reload' }
    },
  }
  // A test may have left another status behind.
  status = cleanStatus
  player = new ScenePlayer(panel as unknown as Panel, () => {})
})
afterEach(() => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

/**
 * The answer that makes the player check the model's configuration and try the scene again.
 */
const noHotkey = { success: false, reason: 'toggle_item_scene_hotkey_required' }
const apply = () => player.apply('tea', { step: sceneResource(scene) })

test('a saved scene takes along what others need to show it', async () => {
  bridge.answers.cpPrepareItemScene = { success: true }
  expect(sceneResource(scene)).toMatchObject({
    id: 'tea',
    type: 'itemScene',
    canTrigger: true,
    meta: { targetModelID: 'inky', targetModelName: 'Inky', sceneKey: 'tea' },
    params: { itemSceneConfig: { allowSourceRelativeBindings: true }, itemSceneBindings: [{ bindingId: 'mug' }] },
  })
  expect(await apply()).toMatchObject({ success: true })
  expect(bridge.calls).toMatchObject([
    ['cpPrepareItemScene', { sceneId: 'tea', includeModelSpecific: true, config: { targetModelID: 'inky' } }],
  ])
})

// The status needs both a reload and a restart, so the question comes first. Refusing it has to
// end both ways in, a single scene and the preparation for a workflow, with the same result and no
// reload.
test('a scene that would restart VTube Studio does nothing when the user refuses, nor does a workflow with it', async () => {
  bridge.answers.cpPrepareItemScene = noHotkey
  status = { ...cleanStatus, needsReload: true, needsRestart: true }
  const refused = { success: false, cancelled: true }
  expect([await apply(), await player.ensureRuntimeReady({})]).toEqual([refused, refused])
  expect(bridge.journal).not.toContain('reload')
})

test('a model without the hotkey for item scenes gets it, and the scene is loaded once more', async () => {
  // An array is used up one answer per call: the first attempt fails and the second succeeds.
  bridge.answers.cpPrepareItemScene = [noHotkey, { success: true }]
  status = { ...cleanStatus, needsReload: true }
  expect(await apply()).toMatchObject({ success: true })
  // The player adds the last two fields to the panel's own payload, which has only
  // `expression_updates` here.
  const check = 'status expression_updates,ensure_item_scene_runtime,item_scene_config'
  expect(bridge.journal).toEqual(['cpPrepareItemScene', check, 'reload', 'cpPrepareItemScene'])

  // With nothing to reload, the scene is still tried a second time. The second refusal is final:
  // it is returned and the user is warned, so there is no endless loop.
  status = cleanStatus
  bridge.reset({ cpPrepareItemScene: noHotkey })
  expect(await apply()).toMatchObject(noHotkey)
  expect(bridge.journal).toEqual(['cpPrepareItemScene', check, 'cpPrepareItemScene', expect.stringMatching(/^warning/)])
})

test('a step without an item scene changes nothing, and two scenes load one after the other', async () => {
  expect(await player.apply('tea', { step: { params: {} } })).toMatchObject({ reason: 'missing_item_scene_config' })
  expect(bridge.calls).toEqual([])

  // Stays open until the test resolves it, which holds the first scene in the middle of loading.
  const first = Promise.withResolvers()
  bridge.answers.cpPrepareItemScene = [first.promise, { success: true }]
  const both = [apply(), apply()]
  // Gives the second scene time to start wrongly. One call after the wait shows that it is queued.
  await new Promise(resolve => setTimeout(resolve, 5))
  expect(bridge.calls).toHaveLength(1)
  // The first scene fails on purpose: the one behind it must still get its turn.
  first.resolve({ success: false, code: 'ITEM_SCENE_TRIGGER_FAILED' })
  expect(await Promise.all(both)).toMatchObject([{ success: false }, { success: true }])
})

// Unlike the player, which queues scenes, SceneRuns turns a second click away with a warning. The
// journal has the warning first, because the second click is handled before the first scene
// reaches the bridge.
test('a click on a second item scene is ignored while the first loads, and a damaged scene is refused', async () => {
  const resolve = vi.fn(() => sceneResource(scene))
  const stage = { layersOnStage: () => [], isOutdated: () => false, noteRemoved: () => {} }
  const runs = new SceneRuns({ ...stage, player, refresh: async () => false, resolve, onChange: () => {} })
  bridge.answers.cpPrepareItemScene = { success: true }
  const [one, other] = [runs.run('tea'), runs.run('other')]
  expect(runs.sceneId).toBe('tea')
  // `toBe` compares identity: the ignored click gets the very outcome of the running scene, not
  // one of its own.
  expect(await one).toBe(await other)
  expect(bridge.journal).toEqual([
    'warning An item scene is being loaded. One moment, please.',
    'cpPrepareItemScene',
    'success Item scene loaded',
  ])
  resolve.mockReturnValue({ ...sceneResource(scene), canTrigger: false })
  expect(await runs.run('tea')).toMatchObject({ reason: 'invalid_item_scene' })
  // The id is released after a refusal too, so that the next click isn't ignored.
  expect(runs.sceneId).toBeNull()
})

/**
 * A negative count stands for no confirmed items here, and the message shows it as 0. If no items
 * were expected either, the message leaves the count out.
 */
const incomplete = { success: false, code: 'ITEM_SCENE_ASSET_LOAD_FAILED', confirmedInstanceCount: -1 }

test.each([
  [{ success: true }, ''],
  [{ success: true, downgradedBindingIds: ['a'], downgradedBindings: [{}, {}, {}] }, '3 model-pinned items'],
  [{ ...incomplete, expectedInstanceCount: 4 }, '(loaded 0/4)'],
  [{ ...incomplete, expectedInstanceCount: 0 }, 'could not read all files of the item scene. The scene'],
  [{ success: false, code: 'ITEM_SCENE_TRIGGER_FAILED', reason: 'vts_version_unsupported' }, 'did not start'],
  [{ success: false, code: 'BRIDGE_GONE', error: ' no bridge ' }, 'no bridge'],
  [{ success: false, cancelled: true, error: 'User cancelled' }, ''],
])('the user is told of %j', (outcome, text) => {
  // For pinned items, the number comes from the three entries of `downgradedBindings`, not from
  // the single id. An unfamiliar code falls back to the error text, and a cancelled scene gives no
  // warning.
  const warning = warningAbout(outcome)
  expect(warning).toContain(text)
  // Needed besides the line above, because each string contains the empty text.
  expect(warning === '').toBe(text === '')
})

test.each([
  ['Web Item source escapes the VTS Items root', 'The files of this scene must be in VTube Studio’s Items folder'],
  ['unsupported Item Scene file version 1.30', 'This scene is from a VTube Studio version that is not supported yet'],
  ['failed to read JSON: file is missing', 'The file of this scene cannot be read'],
  ['Item Scene source does not exist: hat.png', 'A file that this scene uses is missing'],
  ['', 'Something that this scene needs is missing'],
])('"%s" means: %s', (validationError, summary) => {
  expect(validationSummary(validationError)).toBe(summary)
})

/**
 * A complete web item layer, on which the cases below change single numbers.
 */
const row = rowOf({
  index: 3,
  itemKey: 'k',
  isWeb: true,
  positionX: 5000,
  size: 80,
  order: 2,
  pinned: true,
  muted: true,
})
const typed = (numbers: object) => [{ ...row, numbers: { ...row.numbers, ...numbers } }]

// An empty position counts as 0, but an empty size is an error. A layer must be a whole number
// within its range, which 2.5 and 31 are not, and 1e999 overflows to infinity. One such number
// makes the whole result null, so nothing is saved in part.
test('layers are saved as they were typed, and not at all with a number that cannot be', () => {
  expect(editsOf(typed({ positionY: '' }))).toEqual([
    expect.objectContaining({ index: 3, positionX: 5000, positionY: 0, size: 80, unpinFromModel: false, muted: true }),
  ])
  // Without an index, the row gets 0, and an item that isn't pinned is saved as unpinned. `muted`
  // is left out for this row, which isn't marked as a web item.
  expect(editsOf([rowOf({ size: 1 })])?.[0]).toMatchObject({ index: 0, unpinFromModel: true })
  expect(editsOf([rowOf({ size: 1 })])?.[0]).not.toHaveProperty('muted')
  for (const wrong of [{ size: '' }, { order: '2.5' }, { order: '31' }, { rotation: '1e999' }]) {
    expect(editsOf(typed(wrong))).toBeNull()
  }
})
