/*
 * Checks when a preset counts as having effects for the loaded model, how that model is found, and
 * how the user's choice to switch such effects off is stored and applied. The first tests pass
 * small presets and panels straight to the functions. The later ones go through a fake storage,
 * which is new for each test, so the order of switching matters only within a test.
 */
import { beforeEach, expect, test } from 'vitest'
import { useFakeStorage } from '../../../services/fake-storage.ts'
import type { Panel } from '../../control-panel/panel.ts'
import { presetOf, settingOf } from '../fake-presets.ts'
import { packagedWorkflow } from '../show/packaged-workflow.ts'
import {
  applyLivePresetModelEffectPreference,
  livePresetHasModelEffectsFor,
  livePresetModelEffectsEnabled,
  switchModelEffects,
} from './model-effects.ts'
import { currentLivePresetModelIdentity } from './model-on-stage.ts'

let storage: ReturnType<typeof useFakeStorage>
beforeEach(() => {
  storage = useFakeStorage()
})

/**
 * The name starts with a full-width letter, so it equals kohAKU only after width and case are
 * normalized.
 */
const kohaku = { modelID: 'k1', modelName: 'Ｋohaku' }
const style = {
  moduleId: 'modelStyles',
  params: { modelStyleSnapshot: { modelID: 'x', groups: [{ selector: kohaku }] } },
}
const pinned = { template: { bindings: [{ isPinned: true, targetModelID: 'k1' }] } }
const scene = (config: object) => ({ type: 'itemScene', params: { itemSceneConfig: config } })
const template = { schema: 'tvr_vts_item_scene_template_v1', hasModelSpecificItems: true }

// A preset needs both an effect and a matching id or name. The cases that expect false lack one of
// the two.
test.each<[string, boolean, object]>([
  ['whose summary names its id', true, { hasModelSpecificEffects: true, targetModelIDs: ['k1'] }],
  [
    'whose summary names it in other letters',
    true,
    { compatibility: { hasModelSpecificEffects: true, targetModelName: 'kohAKU' } },
  ],
  ['that names it, and has no effects', false, { targetModelIDs: ['k1'] }],
  ['with effects for nobody in particular', false, { hasModelSpecificEffects: true }],
  ['that colours its hair', true, { workflow: { steps: [style] } }],
  ['that colours its hair no more', false, { workflow: { steps: [{ ...style, enabled: false }] } }],
  ['with an item in its hand', true, { script: { steps: [scene(pinned)] } }],
  ['that leaves out such items', false, { script: { steps: [scene({ ...pinned, includeModelSpecific: false })] } }],
  ['whose items do not say whose they are', false, { script: { steps: [scene({ template })] } }],
  ['that brings such a scene along', true, { dependencyAssets: [settingOf('itemScenes', 's', pinned)] }],
])('a preset %s has effects for the loaded model: %s', (_what, isForIt, members) => {
  expect(livePresetHasModelEffectsFor(presetOf([], members), kohaku)).toBe(isForIt)
  // With neither id nor name there is no loaded model, so even a preset with effects has none for
  // it.
  expect(livePresetHasModelEffectsFor(presetOf([], members), { modelID: '', modelName: '' })).toBe(false)
})

test('the loaded model is taken from VTube Studio’s last answer, or else from the tabs', () => {
  // The list of models lacks the current id, old, so the expected name Old can only come from the
  // catalog.
  const tabs = {
    modelStyles: { catalog: { model: { id: 'old', name: 'Old' } } },
    models: { _currentModelID: 'old', _models: [{ modelID: 'k1', modelName: 'Kohaku' }] },
  }
  const panel = (members: object) =>
    ({
      modelInfo: null,
      _currentModelId: null,
      getTab: (id: keyof typeof tabs) => tabs[id],
      ...members,
    }) as unknown as Panel
  const nobody = { modelID: '', modelName: '' }
  // An empty id means that no model is loaded and gives nobody. With null, as in the last case,
  // the tabs are asked.
  expect(currentLivePresetModelIdentity(panel({ _currentModelId: '' }))).toEqual(nobody)
  expect(currentLivePresetModelIdentity(panel({ modelInfo: { ...kohaku, modelLoaded: false } }))).toEqual(nobody)
  expect(currentLivePresetModelIdentity(panel({ modelInfo: { ...kohaku, modelLoaded: true } }))).toEqual(kohaku)
  expect(currentLivePresetModelIdentity(panel({}))).toEqual({ modelID: 'old', modelName: 'Old' })
})

test('effects for one model are left out of the playing workflow when the user has switched them off', () => {
  const preset = presetOf([])
  const steps = [style, scene({ ...pinned, template }), { type: 'item', moduleId: 'items' }]
  const workflow = packagedWorkflow({ id: 'w', steps }) ?? expect.unreachable()
  // While effects are on, the very same object comes back, not a copy.
  expect(applyLivePresetModelEffectPreference(workflow, preset)).toBe(workflow)
  // A stored list holds no entry for the preset, so the effects stay on as they are by default.
  storage.local.live_preset_model_effect_preferences_v1 = '["damaged"]'
  expect(livePresetModelEffectsEnabled(preset)).toBe(true)
  expect(switchModelEffects(preset, [preset])).toBe(true)
  const playing = applyLivePresetModelEffectPreference(workflow, preset)
  // The model style is skipped as a whole. The item scene still plays and only leaves out its
  // items for one model, and the ordinary item is untouched.
  expect(playing).toMatchObject({
    meta: { modelSpecificEffectsDisabledByUser: true },
    steps: [
      { enabled: false, meta: { skippedByUserModelEffectPreference: true } },
      { enabled: true, params: { includeModelSpecific: false, itemSceneConfig: { includeModelSpecific: false } } },
      { enabled: true },
    ],
  })
  // The effects are switched off in a copy, so the given workflow can play with them again later.
  expect(workflow.steps[0]?.enabled).toBe(true)
})

test('model effects are switched separately for presets with the same id in two packages', () => {
  const both = ['stage', 'other'].map(packageId => presetOf([], { packageId }))
  const switched = (place: number) => {
    switchModelEffects(both[place] ?? expect.unreachable(), both)
    return both.map(livePresetModelEffectsEnabled)
  }
  // An entry under the bare id holds for both packages as long as neither has one of its own.
  storage.local.live_preset_model_effect_preferences_v1 = '{"show":false}'
  expect(both.map(livePresetModelEffectsEnabled)).toEqual([false, false])
  // The first switch gives the other package its own false and then sets the shared entry to true,
  // hence true and false. The second gives the first package its own true, removes the other's
  // entry and sets the shared one to true. In the third, the shared entry becomes false for the
  // first package, while the other keeps true in an entry of its own.
  expect([switched(0), switched(1), switched(0), switched(0)]).toEqual([
    [true, false],
    [true, true],
    [false, true],
    [true, true],
  ])
})
