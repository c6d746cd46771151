/*
 * Checks the rewriting of packaged workflows from end to end: a preset is built from fake assets,
 * the answers of the backend are registered as install records, and the resulting steps and clips
 * are compared with what they should lead to. The cases cover renamed files, assets with equal
 * file names, music, item scenes and the removal of reload pauses.
 */
import { expect, test, vi } from 'vitest'
import { features } from '../../../config/features.ts'

// Vitest lifts this above the static imports, so the fake bridge starts to load before the modules
// under test.
vi.hoisted(() => import('../../../services/fake-bridge.ts'))

import { dependenciesOf } from '../dependencies.ts'
import { assetOf, presetOf, settingOf } from '../fake-presets.ts'
import { buildInstalledAssetRecord } from '../install/asset-records.ts'
import { InstalledAssetMap } from '../install/installed-assets.ts'
import { packagedWorkflow } from '../show/packaged-workflow.ts'
import { clearWorkflowReloadMarkers, rewriteWorkflowAssetReferences } from './rewrite-workflow.ts'

type Preset = ReturnType<typeof presetOf>

/** Rewrites a workflow with the given results of the backend, by asset id. */
function rewritten(preset: Preset, told: Readonly<Record<string, object>>, workflow: object) {
  // An asset that is missing from `told` gets no record, which stands for one that isn't
  // installed.
  const installed = new InstalledAssetMap()
  for (const dependency of dependenciesOf(preset)) {
    const { assetId, domain } = dependency.listed
    const record = told[assetId]
    if (record) installed.register(dependency, buildInstalledAssetRecord(domain, dependency, { ...record }, ''))
  }
  // Fails here with a clear message instead of later on a missing script.
  const script = packagedWorkflow(workflow)
  if (!script) throw new Error('No workflow')
  return rewriteWorkflowAssetReferences(script, preset, installed)
}

// In the first case the author's layer comes from a separate place than the other settings: `load`
// gives size 0.3, `order.order` gives -5, and the step gets both as `{ size: 0.3, layer: -5 }`.
// The last case has a matching name, but a step of another domain, so it must stay unchanged.
test.each([
  {
    what: 'an item that got another name, with the way in which its author shows it',
    asset: assetOf('items', 'hat.png', { configData: { load: { size: 0.3 }, order: { order: -5 } } }),
    told: { fileName: 'TVR_hat.png', collisionRenamed: true, requestedName: 'hat.png' },
    step: { moduleId: 'items', type: 'item', targetId: 'hat.png' },
    becomes: { targetId: 'TVR_hat.png', targetName: 'TVR_hat.png', params: { loadSettings: { size: 0.3, layer: -5 } } },
  },
  {
    what: 'a background, which has no ending in the panel',
    asset: assetOf('backgrounds', 'backgrounds_stage', { payload: { originalName: 'stage.png' } }),
    told: { fileName: 'stage.png' },
    step: { moduleId: 'backgrounds', type: 'background', targetId: 'stage' },
    becomes: { targetId: 'stage', displayName: 'stage.png' },
  },
  {
    what: 'effects by the name of their preset',
    asset: assetOf('effects', 'effects_glow', { payload: { originalName: 'glow.effects.json' } }),
    told: { fileName: 'managed-glow.effects.json' },
    step: { moduleId: 'postfx', type: 'postfx', targetId: 'glow' },
    becomes: { targetId: 'managed-glow', targetName: 'managed-glow.effects.json' },
  },
  {
    what: 'nothing of a step that has no asset in the package',
    asset: assetOf('items', 'hat.png'),
    told: { fileName: 'hat.png' },
    step: { moduleId: 'expressions', type: 'expression', targetId: 'hat.png', targetName: 'Smile' },
    becomes: { targetId: 'hat.png', targetName: 'Smile' },
  },
])('a step of a package leads to $what', ({ asset, told, step, becomes }) => {
  const { steps } = rewritten(presetOf([asset]), { [asset.assetId]: told }, { steps: [step] })
  // Compares only the members given in `becomes`; others may differ.
  expect(steps[0]).toMatchObject(becomes)
})

test('a step gets its own asset, although another one in the package has the same file name', () => {
  const named = { payload: { originalName: 'star.png' } }
  // Red comes first and both assets answer to `star.png`, so a search by name alone would return
  // red. Only the asset id in the step's `meta` leads to blue and thus to `star_2.png`.
  const preset = presetOf([assetOf('items', 'red', named), assetOf('items', 'blue', named)])
  const step = { moduleId: 'items', type: 'item', targetId: 'star.png', meta: { assetId: 'blue' } }
  const told = { red: { fileName: 'star.png' }, blue: { fileName: 'star_2.png', requestedName: 'star.png' } }
  expect(rewritten(preset, told, { steps: [step] }).steps[0]?.targetId).toBe('star_2.png')
})

test('a preset’s music plays from its package, but protected music only once it is installed', () => {
  vi.spyOn(features, 'isGlobal').mockReturnValue(false)
  const song = assetOf('audio', 'song', { resolvedPayloadPath: 'D:\\Presets\\my song.wav' })
  const clip = { id: 'clip', name: 'Song', path: 'C:\\Author\\song.wav', url: 'file:///old', meta: { assetId: 'song' } }
  // Nothing is registered for the song, so a path can come only from the package.
  const playing = (asset: typeof song) => rewritten(presetOf([asset]), {}, { audios: [clip] }).audio
  expect(playing(song)).toMatchObject({ path: 'D:\\Presets\\my song.wav', url: 'file:///D:/Presets/my%20song.wav' })
  // With protection, the package's file isn't offered as a path, so the clip keeps its old
  // address.
  expect(playing({ ...song, runtimeProtection: 'encrypted-vfs' })).toMatchObject({ url: 'file:///old' })
})

test('an item scene gets the paths of its files, and is ready only when all are there', () => {
  const template = { schema: 'tvr_vts_item_scene_template_v1', scene: { Items: [] }, bindings: [] }
  const bindings = [{ assetId: 'cup' }, { assetId: 'page' }]
  const scene = settingOf('itemScenes', 'table', { template, bindings })
  const preset = presetOf([scene, assetOf('items', 'cup'), assetOf('webCompositions', 'page')])
  const step = { moduleId: 'items', type: 'itemScene', targetId: 'Tea_Time', meta: { assetId: 'table' } }
  const sceneWith = (told: Readonly<Record<string, object>>) =>
    rewritten(preset, told, { steps: [step] }).steps[0]?.params.itemSceneConfig
  // The cup has a full path, while the page first has only a name. A web composition needs an
  // entry path, so its binding isn't ready, and neither is the scene.
  const cup = { targetPath: 'E:/VTS/Items/cup.png', runtimeName: 'cup.png' }
  expect(sceneWith({ cup, page: { runtimeName: 'page' } })).toMatchObject({
    bindings: [{ runtimePath: 'E:/VTS/Items/cup.png', ready: true }, { ready: false }],
    installReady: false,
  })
  expect(sceneWith({ cup, page: { entryPath: 'E:/VTS/Items/page/index.html' } })).toMatchObject({ installReady: true })
})

test('a preset’s steps lose their pauses only if these were for a reload', () => {
  // Step `a` asks for a reload, so its 5000 ms go to 0. Step `b` doesn't, so its 300 ms are a
  // pause that belongs to the show and must remain.
  const steps = [
    { id: 'a', type: 'background', requireReload: true, preDelayMs: 5000 },
    { id: 'b', type: 'model', preDelayMs: 300 },
  ]
  const cleared = clearWorkflowReloadMarkers(packagedWorkflow({ steps }) as never)
  expect(cleared.steps.map(({ requireReload, preDelayMs }) => [requireReload, preDelayMs])).toEqual([
    [false, 0],
    [false, 300],
  ])
})
