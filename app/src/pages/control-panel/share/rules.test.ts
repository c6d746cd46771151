import { expect, test, vi } from 'vitest'

const { bridge } = await vi.hoisted(() => import('../../../services/fake-bridge.ts'))

vi.mock('../../../utils/toast.ts')

import { useTexts } from '../../../i18n/use-texts.ts'
import { cameraStoreInstance } from '../cameras/camera-store.ts'
import { CPFolderStore } from '../folder-store.ts'
import type { TabResource } from '../resource.ts'
import { normalizedScript } from '../workflow/normalize.ts'
import { WorkflowScriptStore } from '../workflow/script-store.ts'
import { applyCameraConfigs } from './apply-cameras.ts'
import { applyOverlayConfigs, sameOverlay } from './apply-overlays.ts'
import { assetOf } from './bundle-assets.ts'
import { warnMismatch } from './import-coordinator.ts'
import { mergeFolders } from './merge-folders.ts'
import { readModelKindsBriefly } from './model-files.ts'
import { Selection } from './selection-dialog.ts'
import { freeName } from './workflows/imported-copy.ts'
import { cleanLivePresetWorkflowName, livePresetModelSpecificSummary } from './workflows/live-preset-facts.ts'
import { mergeImportedWorkflowLayout } from './workflows/merge-layout.ts'
import { sceneFilesOf } from './workflows/scene-files.ts'

const modelOnStage = { modelID: 'm', modelName: 'Kohaku', modelLoaded: true, vtsModelName: 'kohaku.vtube.json' }
const places = { vtsFolder: 'D:\\VTS\\', modelOnStage }
const resource = (type: string, id: string, raw?: unknown) => ({ type, id, name: id, raw }) as TabResource

test.each([
  {
    what: 'an item by its place in VTube Studio’s folders',
    tab: 'items',
    given: resource('item', 'hat.png', { isBuiltinAsset: true }),
    asset: {
      sourcePath: 'D:\\VTS/VTube Studio_Data/StreamingAssets/Items/hat.png',
      isBuiltinAsset: true,
      protection: 'plain',
      payload: {},
    },
  },
  {
    what: 'a protected background, which stays encrypted',
    tab: 'backgrounds',
    given: resource('background', 'stage', { fileName: 'stage.png', protected: true, filePath: 'O:\\stage.png' }),
    asset: {
      fileName: 'stage.png',
      sourcePath: 'O:\\stage.png',
      runtimeProtection: 'encrypted-vfs',
      protection: { mode: 'encrypted_payload', runtime: 'vfs', decryptPolicy: 'runtime_only' },
      payload: { encrypted: true },
    },
  },
  {
    what: 'effects by the file of their preset',
    tab: 'postfx',
    given: resource('postfx', 'haze', 'haze'),
    asset: { domain: 'effects', fileName: 'haze.effects.json' },
  },
  {
    what: 'an expression by its model',
    tab: 'expressions',
    given: resource('expression', 'smile'),
    asset: { domain: 'models', id: 'm', name: 'Kohaku', vtsModelName: 'kohaku.vtube.json' },
  },
])('a bundle brings $what', ({ tab, given, asset }) => {
  expect(assetOf(tab, given, places)).toMatchObject(asset)
})

test('what is no file needs none, and neither do expressions without a model', () => {
  for (const type of ['itemFolder', 'itemScene']) expect(assetOf('items', resource(type, 'x'), places)).toBeNull()
  const emptyStage = { ...places, modelOnStage: null }
  expect(assetOf('expressions', resource('expression', 'smile'), emptyStage)).toBeNull()
})

test.each([
  [{ bundleType: 'cp_workflow_list_share' }, 'a workflow list package'],
  [{ data: { manifest: { type: 'cp_tab_share', tabId: 'items' }, bundleType: 'cp_tab_share' } }, 'an items package'],
  [{ bundleType: 'cp_next_share' }, 'a package of an unknown type (cp_next_share)'],
])('%j in the wrong place is %s', async (bundle, name) => {
  await useTexts('en-US')
  warnMismatch(bundle, 'an apple')
  expect(bridge.journal.at(-1)).toBe(
    `warning You selected ${name}, but this area needs an apple. Import cancelled, nothing was changed.`,
  )
})

test('two colour overlays are the same by their id or by their light', () => {
  const rose = { id: 'custom_1', name: 'Rose', on: true, static_color: { r: 1 }, smoothing: 0 }
  const earlier = { name: ' Rose ', on: 1, static_color: { r: 1 } }
  expect(sameOverlay([rose], earlier)).toBe(rose)
  expect(sameOverlay([rose], { ...earlier, smoothing: 0.5 })).toBeUndefined()
  expect(sameOverlay([rose], { id: 'custom_1', name: 'Mine' })).toBe(rose)
})

test('a light that cannot be saved is told', async () => {
  bridge.reset({
    cpCoListPresets: { success: true, all: [] },
    cpCoSaveCustom: { success: false, error: 'The disk is full' },
  })
  await applyOverlayConfigs([{ domain: 'colorOverlay', data: { id: 'rose', name: 'Rose' } }])
  expect(bridge.journal).toContain('warning Rose: The disk is full')
})

test('a camera folder whose id means something else to every object is left out', () => {
  const folder = (id: string) => ({ domain: 'cameras', type: 'cameraFolder', id, name: id, data: {} })
  applyCameraConfigs(['constructor', 'tour'].map(folder))
  expect(cameraStoreInstance.getFolders().map(({ id }) => [id, cameraStoreInstance.getMembers(id)])).toEqual([
    ['tour', []],
  ])
})

test('a folder that comes back with more in it leaves the own one as it was, if a click runs all of it', () => {
  const stores = { items: new CPFolderStore('items'), backgrounds: new CPFolderStore('backgrounds') }
  const key = '__global__'
  const give = {
    items: (folder: object) => mergeFolders({ tabId: 'items', store: stores.items, key }, [folder]),
    backgrounds: (folder: object) => mergeFolders({ tabId: 'backgrounds', store: stores.backgrounds, key }, [folder]),
    cameras: (data: object) => applyCameraConfigs([{ domain: 'cameras', type: 'cameraFolder', data }]),
  }
  const [own, grown] = [['one'], ['one', 'two']].map(members => ({ id: 'mine', name: 'Mine', members }))
  const names = Object.values(give).map(take =>
    [own, grown, grown, own].map(folder => [...take(folder ?? {}).values()]),
  )
  expect(names).toEqual([
    [[], ['mine_2'], ['mine_2'], []],
    [[], [], [], []],
    [[], ['mine_2'], ['mine_2'], []],
  ])
  const membersIn = (store: CPFolderStore) => store.getFolders(key).map(({ id }) => store.getMembers(key, id))
  expect(Object.values(stores).map(membersIn)).toEqual([[['one'], ['one', 'two']], [['one', 'two']]])
  expect(['mine', 'mine_2'].map(id => cameraStoreInstance.getMembers(id))).toEqual([['one'], ['one', 'two']])
})

test('a folder is ticked as its workflows are', () => {
  const [intro, chorus] = [{ name: 'Intro' }, { name: 'Chorus' }]
  const [folder, empty] = [
    { name: 'Song', members: [intro, chorus] },
    { name: 'Later', members: [] },
  ]
  const selection = new Selection([folder, empty])
  const states = () => [folder, intro, chorus, empty].map(row => selection.stateOf(row))
  expect([states(), selection.areAllTicked]).toEqual([['on', 'on', 'on', 'off'], true])
  selection.toggle(intro)
  expect([states(), selection.areAllTicked]).toEqual([['half', 'off', 'on', 'off'], false])
  selection.toggle(folder)
  expect(states()).toEqual(['on', 'on', 'on', 'off'])
  selection.toggleAll()
  expect(states()).toEqual(['off', 'off', 'off', 'off'])
  expect([folder, empty].filter(selection.choice().isChosen)).toEqual([])
})

test('a model goes along with what needs it only when the user says so', () => {
  const faces = { name: 'Smile', models: [{ name: 'Kohaku', kind: 'encrypted' }] } as const
  const show = { name: 'Show', models: [{ name: 'Inky', kind: 'plain' }, ...faces.models] } as const
  const selection = new Selection([faces, show])
  const state = () =>
    (['plain', 'encrypted'] as const).map(kind => [...selection.modelsOf(kind), selection.isIncluded(kind)])
  expect(state()).toEqual([
    ['Inky', false],
    ['Kohaku', false],
  ])
  selection.toggleModels('plain')
  selection.toggle(show)
  selection.toggleModels('encrypted')
  expect([state(), selection.choice().includedModels]).toEqual([
    [[true], ['Kohaku', true]],
    ['plain', 'encrypted'],
  ])
  selection.toggle(faces)
  expect(selection.modelsOf('encrypted')).toEqual([])
})

test.each([
  ['zh-CN', '', [], true, '新工作流（导入）'],
  ['zh-CN', 'Show', ['Show（导入）', 'Show（导入 2）'], true, 'Show（导入 3）'],
  ['ja-JP', '新工作流', ['新しいワークフロー（インポート）'], true, '新しいワークフロー（インポート 2）'],
  ['en-US', 'Show', ['Show (Imported)'], true, 'Show (Imported 2)'],
  ['en-US', 'Show (Imported)', ['Show'], true, 'Show (Imported)'],
  ['ja-JP', 'Show (Imported 2)', ['Show（インポート）'], true, 'Show（インポート 2）'],
  ['en-US', 'Show', [], false, 'Show'],
  ['en-US', 'Show', ['Show'], false, 'Show 2'],
] as const)('in %s, "%s" beside %j is called %5$s', async (language, wanted, taken, hasMark, name) => {
  await useTexts(language)
  expect(freeName(wanted, new Set(taken), hasMark)).toBe(name)
})

test.each([
  ['Song（直播预设）（导入 2）', 'Song'],
  ['Song (Imported 3)', 'Song'],
  ['Song（インポート 2）', 'Song'],
  ['Song（Imported）', 'Song（Imported）'],
  ['（直播预设）', '（直播预设）'],
  ['  ', ''],
])('the preset of "%s" is called "%s"', (given, name) => {
  expect(cleanLivePresetWorkflowName(given)).toBe(name)
})

test('a preset tells which models its styles and scenes are made for', () => {
  const modelStyleSnapshot = { modelID: 'b', groups: [{ selector: { modelID: 'a', modelName: 'Ink' } }] }
  const template = {
    hasModelSpecificItems: true,
    bindings: [{ isPinned: true, targetModelID: 'c' }, { targetModelID: 'x' }],
  }
  const summaryOf = (...steps: readonly object[]) => livePresetModelSpecificSummary(normalizedScript({ steps }))
  const style = { type: 'modelStyle', moduleId: 'modelStyles', params: { modelStyleSnapshot } }
  const scene = { type: 'itemScene', moduleId: 'items', params: { itemSceneConfig: { template } } }
  expect(summaryOf(style, scene)).toEqual({
    hasModelSpecificEffects: true,
    targetModelIDs: ['a', 'b', 'c'],
    targetModelNames: ['Ink'],
  })
  const none = { hasModelSpecificEffects: false, targetModelIDs: [], targetModelNames: [] }
  expect(summaryOf({ ...style, enabled: false })).toEqual(none)
})

test('a scene of a stranger takes along nothing but items', () => {
  const files = ['hat.png', 'film/a.html', '../Backgrounds/b.png', 'a\\..\\..\\secret.png', '']
  const bindings = files.map((sourceRelativePath, index) => ({ bindingId: `${index}`, sourceRelativePath }))
  const itemSceneConfig = { template: {}, bindings }
  const script = normalizedScript({ steps: [{ type: 'itemScene', moduleId: 'items', params: { itemSceneConfig } }] })
  expect(script.steps.flatMap(sceneFilesOf)).toEqual(['hat.png', 'film/a.html'])
})

test('imported workflows join folders of the same name, below what the user has', () => {
  const store = new WorkflowScriptStore()
  const [mine, one, two, three] = ['mine', 'one', 'two', 'three'].map(name => store.createScript(name))
  const show = store.createFolder('show')
  store.moveScriptToFolder(mine?.id ?? '', show.id)
  const newIds = new Map([one, two, three].map(script => [`old ${script?.name}`, script?.id ?? '']))
  const folders = [
    { id: 'f', name: ' Show ', scriptIds: ['old one', 'gone'] },
    // Some versions store members under this name
    { id: 'new', name: 'New', children: ['old two'] },
    { id: 'nameless', scriptIds: ['old three'] },
  ]
  const order = ['folder:new', 'folder:f', 'folder:nameless', 'script:gone']
  mergeImportedWorkflowLayout(
    { store },
    { order, folders },
    newIds,
    [one, two, three].flatMap(script => script ?? []),
  )
  const list = store
    .listRootEntries()
    .map(entry =>
      entry.type === 'folder' ? [entry.folder.name, ...entry.scripts.map(({ name }) => name)] : entry.script.name,
    )
  expect(list).toEqual([['New', 'two'], ['show', 'mine', 'one'], 'three'])
})

test('the choice of what to share opens within a second even if VTube Studio does not answer', async () => {
  const models = { _hasFetched: false, _fetchModels: () => new Promise<void>(() => {}) }
  const begin = performance.now()
  await readModelKindsBriefly({ getTab: () => models as never })
  expect(performance.now() - begin).toBeLessThan(1000)
})
