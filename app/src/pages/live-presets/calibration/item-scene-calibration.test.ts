/*
 * Checks that the user can adjust item scenes, that the changes reach the workflow that plays, and
 * that they are ignored once they no longer fit the scene. The editor dialog is replaced by a mock
 * that only keeps its options in a shared variable, so a test has to open the calibration before
 * it saves or restores. Saved records go to a fake storage that is new for each test.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { useTexts } from '../../../i18n/use-texts.ts'
import { useFakeStorage } from '../../../services/fake-storage.ts'
import { ItemSceneEditorDialog, type SceneEditorOptions } from '../../control-panel/items/scenes/scene-editor-dialog.ts'
import { editsOf, rowOf, type SceneEditorItem } from '../../control-panel/items/scenes/scene-rows.ts'
import { presetOf, settingOf } from '../fake-presets.ts'
import { packagedWorkflow } from '../show/packaged-workflow.ts'
import { applyItemSceneCalibrations, openItemSceneCalibration } from './item-scene-calibration.ts'
import { livePresetNeedsItemCalibration } from './item-scene-targets.ts'

vi.mock('../../../utils/toast.ts')

/**
 * A web page, which is what makes a scene adjustable. The %20 in its address checks that names are
 * decoded.
 */
const snow = {
  IsWeb: true,
  WebItemURL: 'file:///D:/Items/snow%20fall.html',
  Position: { x: 1, y: 2 },
  Size: 23,
  Order: 30,
}
const mug = { ItemName: 'mug.png', Size: 0.3, PinnedTo: 'Hand', PinnedModel_Live2D: 'Kohaku' }

function templateOf(templateSha256: string, Items: readonly object[]) {
  // The second binding has no id, so the mug's row gets item_0001, made from its index 1.
  const bindings = [{ bindingId: 'snow' }, {}].slice(0, Items.length)
  return { schema: 'tvr_vts_item_scene_template_v1', templateSha256, scene: { Items }, bindings }
}
const winter = templateOf('w1', [snow, mug])
const spring = templateOf('s1', [snow])
const preset = presetOf([
  settingOf('itemScenes', 'winter', { template: winter }),
  settingOf('itemScenes', 'spring', { template: spring }),
])

let shown: SceneEditorOptions
let storage: ReturnType<typeof useFakeStorage>
beforeEach(async () => {
  storage = useFakeStorage()
  await useTexts('en-US')
  vi.spyOn(ItemSceneEditorDialog, 'open').mockImplementation(async options => {
    shown = options
    return true
  })
})

/** Changes layers in the scene editor and saves them, as the user would. */
function save(change: (item: SceneEditorItem) => SceneEditorItem) {
  return shown.onSave?.(editsOf((shown.items ?? []).map(item => rowOf(change(item)))) ?? [])
}

/** Returns the layers that a run shows. */
function shownLayers(template: object) {
  const step = { type: 'itemScene', moduleId: 'items', params: { itemSceneConfig: { template } } }
  const workflow = packagedWorkflow({ id: 'w', steps: [step] })
  const config = workflow && applyItemSceneCalibrations(workflow, preset).steps[0]?.params.itemSceneConfig
  return (config as { itemOverrides?: { items: readonly object[] } })?.itemOverrides?.items
}

test('the layer dialog shows items by their file names and saves each item scene separately', async () => {
  expect(await openItemSceneCalibration(preset)).toBe(true)
  // Two scenes can be adjusted, so their count stands here in place of a single scene's title.
  expect(shown.fileName).toBe('2 Item Scenes')
  expect(shown.items).toMatchObject([
    { name: 'snow fall.html', bindingId: 'snow', positionX: 1, order: 30, isWeb: true, pinned: false },
    { name: 'mug.png', bindingId: 'item_0001', pinned: true, pinnedModel: 'Kohaku', pinnedArtMesh: 'Hand' },
    { name: 'snow fall.html', bindingId: 'snow' },
  ])
  // Both snow layers move, one in each scene, and the mug is unpinned.
  expect(save(item => (item.name === 'mug.png' ? { ...item, pinned: false } : { ...item, positionX: 9 }))).toEqual({
    success: true,
  })
  expect(shownLayers(winter)).toEqual([
    expect.objectContaining({ bindingId: 'snow', positionX: 9, muted: false }),
    expect.not.objectContaining({ muted: false, targetKey: expect.anything() }),
  ])
  // Spring has one layer, so getting one back shows that winter's edits were not stored with it,
  // although both scenes use the binding id snow.
  expect(shownLayers(spring)).toHaveLength(1)

  await openItemSceneCalibration(preset)
  expect(shown.items).toMatchObject([{ positionX: 9 }, { pinned: false }, { positionX: 9 }])
  shown.onRestore?.()
  expect(shownLayers(winter)).toBeUndefined()
})

test('an item scene keeps its author’s layout if the saved one is damaged or for another version', async () => {
  await openItemSceneCalibration(preset)
  // Saves the layers unchanged, so that a record exists and the missing layers below can't be due
  // to empty storage.
  save(item => item)
  expect(shownLayers({ ...winter, templateSha256: 'w2' })).toBeUndefined()
  // The records stay valid JSON, but their identity no longer equals the scene's.
  for (const key of Object.keys(storage.local)) storage.local[key] = '{"identity":{}}'
  expect(shownLayers(winter)).toBeUndefined()
})

// Each case takes away one thing that a scene needs to be adjustable.
test.each([
  ['without a web page', templateOf('w1', [mug])],
  ['without its digest', templateOf('', [snow])],
  ['without bindings', { ...winter, bindings: undefined }],
])('a scene %s cannot be calibrated', async (_what, template) => {
  const other = presetOf([settingOf('itemScenes', 'winter', { template })])
  expect([livePresetNeedsItemCalibration(other), await openItemSceneCalibration(other)]).toEqual([false, false])
})
