/*
 * Checks the rules of sharing that users notice: which files a bundle takes along, what counts as
 * already present on import, how copies are named and how messages read. The tests call the real
 * functions with small hand-made records, while a fake bridge stands in for the launcher's backend
 * and its journal records the warnings. Some tests set the language first, because the expected
 * texts depend on it. The camera store is a single instance for the whole file, whereas the folder
 * and script stores are created inside the tests that use them.
 */
import { expect, test, vi } from 'vitest'

/**
 * Hoisted above the static imports, so that the fake bridge is in place before the modules under
 * test are loaded.
 */
const { bridge } = await vi.hoisted(() => import('../../../services/fake-bridge.ts'))

// Warnings don't reach a real toast. The tests find them in bridge.journal, as the word "warning"
// followed by the text.
vi.mock('../../../utils/toast.ts')

import { useTexts } from '../../../i18n/use-texts.ts'
import { cameraStoreInstance } from '../cameras/camera-store.ts'
import { applyCameraConfigs } from '../cameras/resource-configs.ts'
import { CPFolderStore } from '../folder-store.ts'
import { applyOverlayConfigs, sameOverlay } from '../postfx/overlay/resource-configs.ts'
import type { TabResource } from '../resource.ts'
import { normalizedScript } from '../workflow/normalize.ts'
import { WorkflowScriptStore } from '../workflow/script-store.ts'
import { assetOf } from './bundle-assets.ts'
import { warnMismatch } from './import-coordinator.ts'
import { mergeFolders } from './merge-folders.ts'
import { readModelKindsBriefly } from './model-files.ts'
import { leftOutTexts } from './outcome.ts'
import { Selection } from './selection-dialog.ts'
import { freeName } from './workflows/imported-copy.ts'
import { cleanLivePresetWorkflowName, livePresetModelSpecificSummary } from './workflows/live-preset-facts.ts'
import { mergeImportedWorkflowLayout } from './workflows/merge-layout.ts'
import { sceneFilesOf } from './workflows/scene-files.ts'

const modelOnStage = { modelID: 'm', modelName: 'Kohaku', modelLoaded: true, vtsModelName: 'kohaku.vtube.json' }
/**
 * The trailing backslash is deliberate input: the first case below expects it to be dropped before
 * the rest is joined with a slash, which gives "D:\VTS/VTube Studio_Data/…".
 */
const places = { vtsFolder: 'D:\\VTS\\', modelOnStage }
/**
 * Uses the id as the name too. The cast allows records without the other fields of a card.
 */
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
  // Compares only the fields that a case lists, so an asset may have more.
  expect(assetOf(tab, given, places)).toMatchObject(asset)
})

test('folders, and expressions without a loaded model, add no file to a bundle', () => {
  for (const type of ['itemFolder', 'itemScene']) expect(assetOf('items', resource(type, 'x'), places)).toBeNull()
  const emptyStage = { ...places, modelOnStage: null }
  expect(assetOf('expressions', resource('expression', 'smile'), emptyStage)).toBeNull()
})

// The type can stand at the top or inside data. In the second case, the manifest's tabId turns the
// general tab type into "an items package". An unknown type is quoted in the message, so that the
// user can report it.
test.each([
  [{ bundleType: 'cp_workflow_list_share' }, 'a workflow list package'],
  [{ data: { manifest: { type: 'cp_tab_share', tabId: 'items' }, bundleType: 'cp_tab_share' } }, 'an items package'],
  [{ bundleType: 'cp_next_share' }, 'a package of an unknown type (cp_next_share)'],
])('the warning about a bundle in the wrong place calls %j %s', async (bundle, name) => {
  await useTexts('en-US')
  warnMismatch(bundle, 'an apple')
  // Reads the newest entry only, so messages from earlier tests don't matter.
  expect(bridge.journal.at(-1)).toBe(
    `warning You selected ${name}, but this area needs an apple. Import cancelled, nothing was changed.`,
  )
})

// The two records differ in form but not in meaning: spaces around the name are ignored, 1 counts
// as true, and a missing smoothing equals 0. A smoothing of 0.5 is a real difference. In the last
// case the id alone decides, although the name is another one.
test('an imported colour overlay counts as known if its id or its settings are the same', () => {
  const rose = { id: 'custom_1', name: 'Rose', on: true, static_color: { r: 1 }, smoothing: 0 }
  const earlier = { name: ' Rose ', on: 1, static_color: { r: 1 } }
  expect(sameOverlay([rose], earlier)).toBe(rose)
  expect(sameOverlay([rose], { ...earlier, smoothing: 0.5 })).toBeUndefined()
  expect(sameOverlay([rose], { id: 'custom_1', name: 'Mine' })).toBe(rose)
})

// The empty list of presets makes Rose new, so a save is attempted. Its failure has to appear with
// the overlay's name, since one import can bring several.
test('the user is warned when an imported colour overlay cannot be saved', async () => {
  bridge.reset({
    cpCoListPresets: { success: true, all: [] },
    cpCoSaveCustom: { success: false, error: 'The disk is full' },
  })
  await applyOverlayConfigs([{ domain: 'colorOverlay', data: { id: 'rose', name: 'Rose' } }])
  expect(bridge.journal).toContain('warning Rose: The disk is full')
})

// Plain objects inherit a property called "constructor", so looking up members under this id would
// find a function instead of nothing. The valid folder beside it shows that only the bad entry is
// dropped.
test('an imported camera folder with the id “constructor” is left out', () => {
  const folder = (id: string) => ({ domain: 'cameras', type: 'cameraFolder', id, name: id, data: {} })
  applyCameraConfigs(['constructor', 'tour'].map(folder))
  expect(cameraStoreInstance.getFolders().map(({ id }) => [id, cameraStoreInstance.getMembers(id)])).toEqual([
    ['tour', []],
  ])
})

test('an imported folder with more members is added beside the user’s own one, if a click runs all members', () => {
  const stores = { items: new CPFolderStore('items'), backgrounds: new CPFolderStore('backgrounds') }
  const key = '__global__'
  const give = {
    items: (folder: object) => mergeFolders({ tabId: 'items', store: stores.items, key }, [folder]),
    backgrounds: (folder: object) => mergeFolders({ tabId: 'backgrounds', store: stores.backgrounds, key }, [folder]),
    cameras: (data: object) => applyCameraConfigs([{ domain: 'cameras', type: 'cameraFolder', data }]),
  }
  // Both versions have the same id and name, and only the members differ. Thus the id alone can't
  // tell whether the folder is already there.
  const [own, grown] = [['one'], ['one', 'two']].map(members => ({ id: 'mine', name: 'Mine', members }))
  // Each store gets the four folders in turn and keeps what it got before. The returned maps
  // contain only folders whose id has changed, so an empty list means that the id "mine" still
  // holds.
  const names = Object.values(give).map(take =>
    [own, grown, grown, own].map(folder => [...take(folder ?? {}).values()]),
  )
  // For items and cameras, the larger folder becomes "mine_2" and is recognised when it comes
  // again, instead of becoming "mine_3". For backgrounds, the id stays the same each time, because
  // the new member joins the existing folder.
  expect(names).toEqual([
    [[], ['mine_2'], ['mine_2'], []],
    [[], [], [], []],
    [[], ['mine_2'], ['mine_2'], []],
  ])
  const membersIn = (store: CPFolderStore) => store.getFolders(key).map(({ id }) => store.getMembers(key, id))
  // Items end with two folders, and the user's own one still has a single member. Backgrounds end
  // with one folder of two, and the smaller version that came last has removed nothing.
  expect(Object.values(stores).map(membersIn)).toEqual([[['one'], ['one', 'two']], [['one', 'two']]])
  expect(['mine', 'mine_2'].map(id => cameraStoreInstance.getMembers(id))).toEqual([['one'], ['one', 'two']])
})

test('an export gives each reason once, with all files that it applies to', async () => {
  await useTexts('en-US')
  const [locked, damaged] = ['Another program is using the file', 'The file is damaged']
  // The locked files stand on both sides of the damaged one, so the test shows that files are
  // grouped by reason and not just joined with their neighbours.
  const unreadable = Object.entries({ 'hat.png': locked, Inky: damaged, 'fan.png': locked }).map(([name, error]) => {
    return { success: false, name, error } as const
  })
  // Reasons appear in the order in which they are first met. The filter removes the empty texts
  // that leftOutTexts returns for problems that didn't occur.
  expect(leftOutTexts({ unreadable }).filter(Boolean)).toEqual([
    `Could not be read now, so not included: hat.png, fan.png (${locked})`,
    `Could not be read now, so not included: Inky (${damaged})`,
  ])
})

// The separator between names belongs to the language: a comma with a space in English, an
// ideographic comma in Japanese.
test.each([
  ['en-US', 'Not found, so not included: hat.png, fan.png'],
  ['ja-JP', '見つからないため含まれていません: hat.png、fan.png'],
] as const)('names are joined as usual in %s', async (language, text) => {
  await useTexts(language)
  expect(leftOutTexts({ missing: ['hat.png', 'fan.png'] })).toContain(text)
})

// A folder has no tick of its own. Its state follows from its members: "on" if all are ticked,
// "half" if some are, and "off" if none are.
test('the selection dialog ticks a folder like its workflows', () => {
  const [intro, chorus] = [{ name: 'Intro' }, { name: 'Chorus' }]
  const [folder, empty] = [
    { name: 'Song', members: [intro, chorus] },
    { name: 'Later', members: [] },
  ]
  const selection = new Selection([folder, empty])
  const states = () => [folder, intro, chorus, empty].map(row => selection.stateOf(row))
  // The empty folder is "off" from the start, yet everything counts as ticked, because it has no
  // member that could be missing.
  expect([states(), selection.areAllTicked]).toEqual([['on', 'on', 'on', 'off'], true])
  selection.toggle(intro)
  expect([states(), selection.areAllTicked]).toEqual([['half', 'off', 'on', 'off'], false])
  // Toggling a half-ticked folder ticks all its members instead of clearing them.
  selection.toggle(folder)
  expect(states()).toEqual(['on', 'on', 'on', 'off'])
  // Everything is ticked at this point, so this clears all rows.
  selection.toggleAll()
  expect(states()).toEqual(['off', 'off', 'off', 'off'])
  // "Export" is disabled then, but not for a workflow without cards, which can have music
  expect([selection, new Selection([])].map(({ isNoneTicked }) => isNoneTicked)).toEqual([true, false])
  // The function isChosen is passed on its own here, so it has to work without its object.
  expect([folder, empty].filter(selection.choice().isChosen)).toEqual([])
})

// Both rows need Kohaku, but only the second needs Inky. A model is offered as long as at least
// one ticked row needs it.
test('models are shared with the cards that need them only if the user ticks them', () => {
  const faces = { name: 'Smile', models: [{ id: 'k', name: 'Kohaku', kind: 'encrypted' }] } as const
  const show = { name: 'Show', models: [{ id: 'i', name: 'Inky', kind: 'plain' }, ...faces.models] } as const
  const selection = new Selection([faces, show])
  const state = () =>
    (['plain', 'encrypted'] as const).map(kind => [
      ...selection.modelsOf(kind).map(({ name }) => name),
      selection.isIncluded(kind),
    ])
  // Kohaku is listed once despite its two rows. All rows start ticked, but the boxes for models
  // start empty.
  expect(state()).toEqual([
    ['Inky', false],
    ['Kohaku', false],
  ])
  selection.toggleModels('plain')
  // Only the ids of ticked kinds are passed on, so Kohaku is still missing here.
  expect(selection.choice().includedModels).toEqual(['i'])
  selection.toggle(show)
  selection.toggleModels('encrypted')
  // Inky's box is still ticked, but its row isn't
  expect([state(), selection.choice().includedModels]).toEqual([[[true], ['Kohaku', true]], ['k']])
  // With both rows unticked, nothing needs Kohaku any more.
  selection.toggle(faces)
  expect(selection.modelsOf('encrypted')).toEqual([])
})

// The columns are the language, the wanted name, the names already taken, the result and whether
// the copy gets an import mark. An empty name becomes the default one, and a default name from
// another language is translated. An existing mark is not doubled but rewritten in the current
// language: "Show (Imported 2)" loses its mark, and since "Show（インポート）" is taken, the number 2
// follows.
test.each([
  ['zh-CN', '', [], '新工作流（导入）', true],
  ['zh-CN', 'Show', ['Show（导入）', 'Show（导入 2）'], 'Show（导入 3）', true],
  ['ja-JP', '新工作流', ['新しいワークフロー（インポート）'], '新しいワークフロー（インポート 2）', true],
  ['en-US', 'Show', ['Show (Imported)'], 'Show (Imported 2)', true],
  ['en-US', 'Show (Imported)', ['Show'], 'Show (Imported)', true],
  ['ja-JP', 'Show (Imported 2)', ['Show（インポート）'], 'Show（インポート 2）', true],
  ['en-US', 'Show', [], 'Show', false],
  ['en-US', 'Show', ['Show'], 'Show 2', false],
] as const)('in %s, workflow "%s" beside %j is called "%s"', async (language, wanted, taken, name, hasMark) => {
  await useTexts(language)
  expect(freeName(wanted, new Set(taken), hasMark)).toBe(name)
})

// Marks of every supported language are removed, also several in a row. The English word in
// full-width brackets isn't a mark, so it stays. A name that consists of nothing but a mark is
// kept, since removing it would leave no name.
test.each([
  ['Song（直播预设）（导入 2）', 'Song'],
  ['Song (Imported 3)', 'Song'],
  ['Song（インポート 2）', 'Song'],
  ['Song（Imported）', 'Song（Imported）'],
  ['（直播预设）', '（直播预设）'],
  ['  ', ''],
])('the published preset of workflow "%s" is called "%s"', (given, name) => {
  expect(cleanLivePresetWorkflowName(given)).toBe(name)
})

// The ids come from three places: the snapshot's own model (b), a group's selector (a) and a
// pinned binding (c). The binding to x isn't pinned, so x must not appear. Only the selector has a
// model name, which is why there are three ids but one name.
test('a published preset names the models that its colours and item scenes are made for', () => {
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
  // A step that is switched off doesn't tie the preset to a model.
  expect(summaryOf({ ...style, enabled: false })).toEqual(none)
})

// The paths in a scene come from someone else's file, so they may point anywhere. Only paths that
// stay inside the items folder are kept, and subfolders are allowed.
test('sharing an item scene from a stranger takes along only files of items', () => {
  // The fourth path enters one folder and goes up two, so it ends outside, and it uses
  // backslashes, which a check for "../" alone would miss. The last one is empty and names no
  // file.
  const files = ['hat.png', 'film/a.html', '../Backgrounds/b.png', 'a\\..\\..\\secret.png', '']
  const bindings = files.map((sourceRelativePath, index) => ({ bindingId: `${index}`, sourceRelativePath }))
  const itemSceneConfig = { template: {}, bindings }
  const script = normalizedScript({ steps: [{ type: 'itemScene', moduleId: 'items', params: { itemSceneConfig } }] })
  expect(script.steps.flatMap(sceneFilesOf)).toEqual(['hat.png', 'film/a.html'])
})

// Folder names are compared without case and surrounding spaces, so " Show " joins the user's
// "show" and doesn't create a second folder.
test('imported workflows join folders of the same name, below what the user has', () => {
  const store = new WorkflowScriptStore()
  const [mine, one, two, three] = ['mine', 'one', 'two', 'three'].map(name => store.createScript(name))
  const show = store.createFolder('show')
  store.moveScriptToFolder(mine?.id ?? '', show.id)
  // Maps the ids in the exported layout to those of the new scripts, for example "old one" to the
  // id of "one". The user's own script isn't in it, and neither is "gone".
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
  // Inside the joined folder, "one" comes after the user's "mine". The folder without a name isn't
  // created, so its script "three" lands at the top level. The unknown id "gone" leaves no trace
  // in the folder or in the order.
  expect(list).toEqual([['New', 'two'], ['show', 'mine', 'one'], 'three'])
})

test('the selection dialog opens within a second even if VTube Studio does not answer', async () => {
  // This promise never settles, like a request that gets no answer. Without a time limit of its
  // own, readModelKindsBriefly would hang here until the test times out.
  const models = { _hasFetched: false, _fetchModels: () => new Promise<void>(() => {}) }
  const begin = performance.now()
  await readModelKindsBriefly({ getTab: () => models as never })
  expect(performance.now() - begin).toBeLessThan(1000)
})
