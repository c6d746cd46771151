import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { SharedAsset, ShareExport } from '../../../../bridge/control-panel.ts'
import { savedScene } from '../items/fake-items.ts'
import type { WorkflowAudioClip } from '../workflow/workflow-records.ts'
import type { BundleAsset } from './bundle-assets.ts'
import { type FakeLauncher, newLauncher } from './fake-launcher.ts'
import type { ModelKind } from './model-files.ts'

const { bridge } = await vi.hoisted(() => import('../../../services/fake-bridge.ts'))

vi.mock('../../../utils/toast.ts')
vi.mock('../cp-utils.ts', () => ({
  showConfirmDialog: async (_asker: unknown, _title: string, question: string) => {
    bridge.journal.push(question)
    return true
  },
}))
vi.mock('../../../utils/loading-overlay.ts', () => ({ showLoading: () => {}, hideLoading: () => {} }))
vi.mock('../live/ask-before-restart.ts', () => ({ askBeforeRestart: async () => true }))
vi.mock('./json-file.ts', async importOriginal => ({
  ...(await importOriginal<typeof import('./json-file.ts')>()),
  chooseJsonFile: async () => new Blob([chosenText]),
}))
let chosenText = ''
/** Kinds of models whose files the user includes. All cards are ticked. */
let includedModels: readonly ModelKind[]
vi.mock('./selection-dialog.ts', () => ({
  askWhatToShare: async () => ({ isChosen: () => true, includeAssets: true, includedModels }),
}))

beforeEach(() => {
  includedModels = ['plain', 'encrypted']
})
afterEach(() => vi.restoreAllMocks())

/** Runs an export and returns its request to the backend. */
async function exportedBy(share: () => Promise<void>): Promise<Share> {
  bridge.answers.cpExportShare = { success: true, assetCount: 1, skippedCount: 0 }
  await share()
  const [, given] = bridge.calls.findLast(([name]) => name === 'cpExportShare') ?? []
  return structuredClone(given) as Share
}

// Loads the modules of the given launcher, since each launcher has its own

async function exportWorkflows({ tab }: FakeLauncher): Promise<void> {
  const { exportWorkflowList } = await import('./workflows/export-list.ts')
  return exportWorkflowList(tab('workflow'))
}

async function exportWorkflow({ tab }: FakeLauncher): Promise<void> {
  const { exportSingleWorkflow } = await import('./workflows/export-single.ts')
  return exportSingleWorkflow(tab('workflow'))
}

interface Share extends ShareExport {
  readonly manifest: { readonly type: string; readonly [member: string]: unknown }
  readonly assets: readonly BundleAsset[]
}

/** Returns the backend's answer for a complete import. Files whose names are in `taken` get other names. */
function installed({ manifest, assets }: Share, taken: readonly string[] = []) {
  const imported = assets.map(({ domain, id, name, fileName = '', sourcePath = '' }): SharedAsset => {
    const here = taken.includes(fileName) ? fileName.replace('.', '_2.') : fileName
    return { domain, id, name, fileName: here, targetPath: `here ${sourcePath}` }
  })
  const counts = { importedCount: imported.length, skippedCount: 0 }
  return { success: true, bundleType: manifest.type, manifest, imported, skipped: [], ...counts }
}

const clip = (path: string): Partial<WorkflowAudioClip> => ({ id: path, name: 'song.mp3', path })

/** Creates a launcher with something in each tab, and workflows that use it. */
async function giverWithShows(): Promise<FakeLauncher> {
  const giver = await newLauncher({ items: ['hat.png', 'fan.png'], backgrounds: ['stage'] })
  const { cameraStoreInstance: cameras } = await import('../cameras/camera-store.ts')
  const { camera } = cameras.createCamera({ name: 'Close', positionX: 0.4 })
  const closeUps = cameras.createFolder('Close-ups')
  const props = giver.tab('items')._folderStore.createFolder('__global__', 'Props')
  if (!props.success || !closeUps.success) throw new Error('No folder')
  giver.tab('items')._folderStore.setMembers('__global__', props.folder.id, ['hat.png', 'fan.png'])
  cameras.addToFolder(closeUps.folder.id, camera.id)
  giver.userData.setAlias('items', 'hat.png', 'Party hat')
  giver.userData.setMeta('items', 'load:hat.png', { size: 0.3 })
  const step = (moduleId: string, type: string, targetId: string) => ({ moduleId, type, targetId })
  const steps = [
    step('items', 'item', 'hat.png'),
    step('items', 'itemFolder', props.folder.id),
    step('cameras', 'cameraFolder', closeUps.folder.id),
    step('backgrounds', 'background', 'stage'),
    step('expressions', 'expression', 'kohaku smile'),
    step('items', 'item', 'lost.png'),
    step('workflow', 'wait', ''),
  ]
  for (const path of ['C:\\slow\\song.mp3', 'C:\\fast\\song.mp3']) {
    giver.addWorkflow({ name: 'Show', steps, audios: [clip(path)], meta: { shortcut: { code: 'KeyS' } } })
  }
  return giver
}

test('a whole panel works on another computer, beside what is there', async () => {
  const share = await exportedBy((await giverWithShows()).panel.exportControlPanelShare)
  const taker = await newLauncher({ items: ['hat.png', 'hat_2.png', 'fan.png'], backgrounds: ['stage'] })
  taker.userData.setAlias('items', 'hat.png', 'My own hat')
  bridge.answers.cpImportShare = installed(share, ['hat.png'])
  await taker.panel.importControlPanelShare()
  expect(bridge.journal.at(-1)).toBe('warning cp.controlShare.importedWithWorkflows\ncp.share.notHere')

  const [first, second] = taker.workflows()
  expect([first?.name, second?.name]).toEqual(['Show（导入）', 'Show（导入 2）'])
  expect([first, second].map(show => show?.audio?.path)).toEqual(['here C:\\slow\\song.mp3', 'here C:\\fast\\song.mp3'])
  expect(first?.manifest.missing).toMatchObject([{ resourceId: 'lost.png' }])
  expect(first?.steps[0]?.targetId).toBe('hat_2.png')
  const aliasOf = (id: string) => taker.userData.getAlias('items', id)
  expect([aliasOf('hat.png'), aliasOf('hat_2.png')]).toEqual(['My own hat', 'Party hat'])
  expect(taker.userData.getMeta('items', 'load:hat_2.png')).toMatchObject({ size: 0.3 })
  const [props, ...others] = taker.tab('items').getFolders()
  expect(others).toEqual([])
  expect(taker.tab('items').getFolderMembers(props?.id ?? '')).toEqual(['hat_2.png', 'fan.png'])

  // All files have been imported before
  const before = taker.belongings()
  const again = installed(share, ['hat.png'])
  bridge.answers.cpImportShare = { ...again, imported: [], skipped: again.imported }
  await taker.panel.importControlPanelShare()
  expect({ ...taker.belongings(), workflows: null }).toEqual({ ...before, workflows: null })
  const [, , ...shows] = taker.workflows().map(({ name, audio }) => [name, audio?.path])
  expect(shows).toEqual([
    ['Show（导入 3）', 'here C:\\slow\\song.mp3'],
    ['Show（导入 4）', 'here C:\\fast\\song.mp3'],
  ])
})

test('an imported workflow lacks nothing that came along or that nobody can see while VTube Studio is closed', async () => {
  const share = await exportedBy(async () => exportWorkflows(await giverWithShows()))
  for (const [isVtsClosed, missing] of [
    [true, []],
    [false, ['lost.png']],
  ] as const) {
    const taker = await newLauncher({ isVtsClosed })
    bridge.answers.cpImportShare = installed(share)
    await taker.tab('workflow')._importWorkflow()
    expect(taker.workflows()[0]?.manifest.missing).toMatchObject(missing.map(resourceId => ({ resourceId })))
  }
})

test('key combinations that are in use here keep their cards and workflows', async () => {
  const keys = (code: string) => ({ shortcut: { code, key: code, label: code } })
  const giver = await newLauncher({ items: ['hat.png', 'fan.png'] })
  giver.userData.setMeta('items', 'shortcut:item:hat.png', keys('F1'))
  giver.userData.setMeta('items', 'shortcut:item:fan.png', keys('F2'))
  for (const code of ['F5', 'F6']) giver.addWorkflow({ name: code, meta: keys(code) })
  const share = await exportedBy(giver.panel.exportControlPanelShare)
  const taker = await newLauncher({ items: ['hat.png', 'fan.png'] })
  taker.userData.setMeta('backgrounds', 'shortcut:background:beach', keys('F1'))
  taker.addWorkflow({ name: 'Mine', meta: keys('F5') })
  bridge.answers.cpImportShare = installed(share)
  await taker.panel.importControlPanelShare()
  const boundTo = (id: string) => taker.userData.getMeta('items', `shortcut:item:${id}`)
  expect([boundTo('hat.png'), boundTo('fan.png')]).toEqual([{}, keys('F2')])
  expect(taker.workflows().map(({ name, meta }) => [name, meta.shortcut])).toEqual([
    ['Mine', keys('F5').shortcut],
    ['F5（导入）', null],
    ['F6（导入）', keys('F6').shortcut],
  ])
})

test('item scenes show the files that came along, and not a scene of their name that is here', async () => {
  const sceneOf = (contentSha256: string) => ({
    ...savedScene,
    dependencies: [{ ...savedScene.dependencies[0], sourceRelativePath: 'hat.png', contentSha256 }],
  })
  const itemsWith = (scene: object) => ({ ...(bridge.answers.cpGetItems as object), itemScenes: [scene] })
  const giver = await newLauncher({ items: ['hat.png'] })
  const { isSourceBackedLocalItemSceneStep } = await import('../workflow/run/item-scene-steps.ts')
  bridge.answers.cpGetItems = itemsWith(sceneOf('red'))
  await giver.tab('items')._fetchItems()
  const scene = giver.tab('items').resolveWorkflowResource(savedScene.sceneKey, 'itemScene')
  giver.addWorkflow({ steps: [{ ...scene, targetId: scene?.id }] })
  const share = await exportedBy(giver.panel.exportControlPanelShare)

  for (const [here, followsHere] of [
    ['blue', false],
    ['red', true],
  ] as const) {
    const taker = await newLauncher({ items: ['hat.png', 'hat_2.png'] })
    bridge.answers.cpGetItems = itemsWith(sceneOf(here))
    bridge.answers.cpImportShare = installed(share, ['hat.png'])
    await taker.panel.importControlPanelShare()
    const step = taker.workflows()[0]?.steps[0]
    expect(step?.params.itemSceneBindings).toMatchObject([{ sourceRelativePath: 'hat_2.png' }])
    expect(step && isSourceBackedLocalItemSceneStep(step)).toBe(followsHere)
  }
})

test('workflows bring what their folders and item scenes hold, and find it under the names that it has here', async () => {
  const dependencies = ['mug.png', 'film/dance.html'].map(sourceRelativePath => ({
    ...savedScene.dependencies[0],
    sourceRelativePath,
  }))
  const giver = await newLauncher({ items: ['hat.png', 'fan.png'] })
  bridge.answers.cpGetItems = {
    ...(bridge.answers.cpGetItems as object),
    itemScenes: [{ ...savedScene, dependencies }],
  }
  await giver.tab('items')._fetchItems()
  const { _folderStore: folders } = giver.tab('items')
  const props = folders.addFolder('__global__', { id: 'props', name: 'Props' })
  folders.setMembers('__global__', props.id, ['hat.png', 'fan.png'])
  const scene = giver.tab('items').resolveWorkflowResource(savedScene.sceneKey, 'itemScene')
  const folder = { moduleId: 'items', type: 'itemFolder', targetId: props.id }
  giver.addWorkflow({ steps: [{ ...scene, targetId: scene?.id }, folder] })
  const share = await exportedBy(() => exportWorkflow(giver))
  const files = share.assets.filter(({ domain }) => domain === 'items').map(({ id }) => id)
  expect(files).toEqual(['hat.png', 'fan.png', 'mug.png', 'film/dance.html'])

  const taker = await newLauncher({ items: ['hat.png', 'fan_2.png'] })
  const answer = installed(share, ['fan.png'])
  const page = { domain: 'items', id: 'film/dance.html', name: '', fileName: 'TVR_SCENE_WEB/dance/dance.html' }
  const imported = answer.imported.map(asset => (asset.id === page.id ? page : asset))
  bridge.answers.cpImportShare = { ...answer, imported }
  await taker.tab('workflow')._importWorkflow()
  expect(bridge.journal.at(-1)).toBe('success workflow.share.imported')
  const [first, ...members] = taker.workflows()[0]?.steps ?? []
  expect(first?.params.itemSceneBindings).toMatchObject([
    { sourceRelativePath: 'mug.png' },
    { sourceRelativePath: page.fileName },
  ])
  expect(members.map(({ targetId }) => targetId)).toEqual(['hat.png', 'fan_2.png'])

  // The bundle's settings alone don't install the mug
  bridge.answers.cpImportShare = { ...answer, imported: [] }
  await taker.tab('workflow')._importWorkflow()
  expect(bridge.journal.at(-1)).toBe('warning workflow.share.imported\ncp.share.notHere')
})

test('steps follow a light that is here under another id', async () => {
  const light = (id: string) => ({ id, name: 'Rose', on: true, static_color: { r: 1 } })
  const giver = await newLauncher()
  bridge.answers.cpCoListPresets = { success: true, all: [light('theirs')] }
  giver.addWorkflow({ steps: [{ moduleId: 'postfx', type: 'co_light', targetId: 'theirs' }] })
  giver.userData.setAlias('postfx', 'theirs', 'Sunset')
  const shares = [await exportedBy(() => exportWorkflows(giver)), await exportedBy(giver.panel.exportControlPanelShare)]
  const taker = await newLauncher()
  bridge.answers.cpCoListPresets = { success: true, all: [light('mine')] }
  bridge.answers.cpImportShare = shares.map(share => installed(share))
  await taker.tab('workflow')._importWorkflow()
  await taker.panel.importControlPanelShare()
  expect(taker.workflows().map(({ steps }) => steps[0]?.targetId)).toEqual(['mine', 'mine'])
  expect(taker.userData.getAlias('postfx', 'mine')).toBe('Sunset')
  expect(bridge.calls.some(([name]) => name === 'cpCoSaveCustom')).toBe(false)
})

test('folders of expressions stay with their model, whichever is on stage', async () => {
  const giver = await newLauncher({ modelID: 'kohaku' })
  const expressions = giver.tab('expressions')
  expressions._folderStore.createFolder('kohaku', 'Moods')
  const shares = [
    await exportedBy(() => expressions.exportTabShare('expressions', expressions._shareOptions())),
    await exportedBy(giver.panel.exportControlPanelShare),
  ]
  for (const [index, share] of shares.entries()) {
    const { panel, tab } = await newLauncher({ modelID: 'ink' })
    bridge.answers.cpImportShare = installed(share)
    if (index === 1) await panel.importControlPanelShare()
    else await tab('expressions').importTabShare('expressions', tab('expressions')._shareOptions())
    const { _folderStore: store } = tab('expressions')
    expect(['ink', 'kohaku'].map(key => store.getFolders(key).map(({ name }) => name))).toEqual([[], ['Moods']])
  }
})

test('what a bundle lacks is told before anybody gets it', async () => {
  const { panel, tab } = await newLauncher({ items: ['hat.png'], backgrounds: ['stage'] })
  const missing = ['hat.png']
  const exportItems = () => tab('items').exportTabShare('items', tab('items')._shareOptions())
  const exportModels = () => tab('models').exportTabShare('models', tab('models')._shareOptions())
  tab('models')._folderStore.createFolder('__global__', 'Summer')
  for (const [share, reason] of [
    [exportModels, 'connection'],
    [exportItems, 'connection'],
    [panel.exportControlPanelShare, 'connection'],
    [panel.exportControlPanelShare, 'no_model'],
  ] as const) {
    bridge.answers.cpExportShare = { success: true, assetCount: 1, skippedCount: 1, missing }
    bridge.answers.cpGetHotkeys = { success: false, reason }
    await share()
  }
  const told = bridge.journal.filter(text => text.startsWith('warning'))
  expect(told.map(text => text.split('\n').slice(1))).toEqual([
    ['cp.share.unread', 'cp.share.leftOut'],
    ['cp.share.leftOut'],
    // VTube Studio hasn't listed its models yet
    ['cp.share.unread', 'cp.share.leftOut'],
    ['cp.share.leftOut'],
  ])
})

test('a workflow lacks nothing for good while VTube Studio cannot say what there is', async () => {
  const giver = await newLauncher()
  giver.addWorkflow({ name: 'Show', steps: [{ moduleId: 'items', type: 'item', targetId: 'hat.png' }] })
  bridge.answers.cpExportShare = { success: true, assetCount: 0, skippedCount: 0 }
  const exportShow = async (answer: object) => {
    bridge.answers.cpGetHotkeys = answer
    await exportWorkflow(giver)
    return bridge.journal.at(-1)?.split('\n').slice(1)
  }
  expect(await exportShow({ success: false, reason: 'connection' })).toEqual(['cp.share.unread'])
  expect(await exportShow({ success: true, hotkeys: [] })).toEqual(['cp.share.leftOut'])
})

test('expressions bring the model that they were chosen for, whatever is on stage by then', async () => {
  const { panel, tab } = await newLauncher({ modelID: 'kohaku' })
  const expressions = tab('expressions')
  vi.spyOn(expressions, '_showShareSelectionDialog').mockImplementation(async (_tabId, resources) => {
    Object.assign(panel, { modelInfo: { ...panel.modelInfo, modelID: 'ink', vtsModelName: 'ink.vtube.json' } })
    return { resources, includeAssets: true, includedModels: ['encrypted'] }
  })
  const options = { ...expressions._shareOptions(), advanced: true }
  const { assets } = await exportedBy(() => expressions.exportTabShare('expressions', options))
  expect(assets.map(({ id }) => id)).toEqual(['kohaku'])
})

test('faces and workflows go without a bought model, and whoever gets them reads whose they are', async () => {
  const giver = await giverWithShows()
  const list = { success: true, currentModelID: 'kohaku', models: [{ modelID: 'kohaku', source_type: 'encrypted' }] }
  bridge.answers.cpGetAvailableModels = list
  includedModels = ['plain']
  const expressions = giver.tab('expressions')
  const exportFaces = () =>
    expressions.exportTabShare('expressions', { ...expressions._shareOptions(), advanced: true })
  const shares = [await exportedBy(exportFaces), await exportedBy(() => exportWorkflows(giver))]
  expect(shares.flatMap(({ assets }) => assets.filter(({ domain }) => domain === 'models'))).toEqual([])

  const taker = await newLauncher({ modelID: 'ink', items: ['hat.png', 'fan.png'], backgrounds: ['stage'] })
  bridge.answers.cpImportShare = shares.map(share => installed(share))
  await taker.tab('expressions').importTabShare('expressions', taker.tab('expressions')._shareOptions())
  expect(bridge.journal.at(-1)).toBe('warning cp.share.importSuccess\ncp.share.expressionsOf')
  await taker.tab('workflow')._importWorkflow()
  expect(bridge.journal.at(-1)).toContain('\ncp.share.expressionsOf')
  expect(taker.workflows()[0]?.manifest.missing).toMatchObject([{ resourceId: 'lost.png' }])
})

test('encrypted models come up once, however many workflows the panel brings', async () => {
  const share = await exportedBy((await giverWithShows()).panel.exportControlPanelShare)
  const taker = await newLauncher()
  const { imported, ...others } = installed(share)
  const encrypted = imported.map(asset => ({ ...asset, installedAsEncryptedModel: asset.domain === 'models' }))
  Object.assign(bridge.answers, {
    cpImportShare: { ...others, imported: encrypted },
    launchAllModels: { success: true },
  })
  await taker.panel.importControlPanelShare()
  expect(taker.workflows()).toHaveLength(2)
  expect(bridge.journal.filter(act => act === 'launchAllModels')).toHaveLength(1)
})

test('the cards of one tab arrive with their folder, which keeps its id for workflows', async () => {
  const giver = await giverWithShows()
  const cameras = giver.tab('cameras')
  const options = cameras._shareOptions()
  const share = await exportedBy(() => cameras.exportTabShare('cameras', { ...options, advanced: true }))
  const taker = await newLauncher()
  const { cameraStoreInstance: store } = await import('../cameras/camera-store.ts')
  store.createFolder('close-ups ')
  const importShare = () => taker.tab('cameras').importTabShare('cameras', taker.tab('cameras')._shareOptions())
  bridge.answers.cpImportShare = installed(share)
  await importShare()
  const [own, brought, ...others] = store.getFolders()
  expect([store.getMembers(own?.id ?? ''), others]).toEqual([[], []])
  expect(brought?.id).toBe(cameras.getFolders()[0]?.id)
  expect(store.getMembers(brought?.id ?? '').map(id => store.getCamera(id)?.positionX)).toEqual([0.4])
  const before = taker.belongings()
  await importShare()
  expect(taker.belongings()).toEqual(before)
})

test('workflows go alone, without the keys that start them', async () => {
  const giver = await giverWithShows()
  const share = await exportedBy(() => exportWorkflows(giver))
  expect(share.assets.map(({ domain, id }) => [domain, id])).toEqual([
    ['items', 'hat.png'],
    ['items', 'fan.png'],
    ['backgrounds', 'stage'],
    ['models', 'kohaku'],
    ['audio', 'C:\\slow\\song.mp3'],
    ['audio', 'C:\\fast\\song.mp3'],
  ])
  expect(JSON.stringify(share.manifest)).not.toContain('KeyS')

  // Opened in the wrong tab, the bundle is imported into the right one
  const taker = await newLauncher({ items: ['hat.png'] })
  const { manifest } = share
  const refused = { success: false, bundleType: manifest.type, manifest, selectedFilePath: 'D:\\show.zip' }
  bridge.answers.cpImportShare = [refused, installed(share)]
  await taker.tab('items').importTabShare('items', taker.tab('items')._shareOptions())
  expect(bridge.journal).toContain('cp.share.wrongPlaceQuestion')
  const asked = bridge.calls.filter(([name]) => name === 'cpImportShare').map(([, wish]) => wish)
  expect(asked[1]).toMatchObject({
    bundle_path: 'D:\\show.zip',
    expected_type: 'cp_workflow_share|cp_workflow_list_share',
  })
  expect(taker.workflows().map(({ name }) => name)).toEqual(['Show（导入）', 'Show（导入 2）'])
})

test('one workflow goes without what the panel has lost', async () => {
  const giver = await giverWithShows()
  const share = await exportedBy(() => exportWorkflow(giver))
  expect(share.defaultName).toBe('workflow-Show.zip')
  expect(share.manifest.resources).toMatchObject([
    { resourceId: 'hat.png', availableAtExport: true },
    { resourceId: 'hat.png' },
    { resourceId: 'fan.png' },
    { resourceType: 'cameraFolder' },
    { resourceId: 'stage' },
    { resourceId: 'kohaku smile' },
    { resourceType: 'wait', availableAtExport: false },
  ])
  const taker = await newLauncher({ modelID: 'ink' })
  const answer = installed(share)
  // Only the music comes along
  bridge.answers.cpImportShare = { ...answer, imported: answer.imported.filter(({ domain }) => domain === 'audio') }
  await taker.tab('workflow')._importWorkflow()
  const [show] = taker.workflows()
  expect([show?.name, show?.audio?.path]).toEqual(['Show（导入）', 'here C:\\fast\\song.mp3'])
  expect(show?.manifest.missing).toHaveLength(4)
})

test('a list in which no workflow is whole brings none, and says so', async () => {
  const manifest = { type: 'cp_workflow_list_share', workflowScripts: { scripts: [null] } }
  const taker = await newLauncher()
  bridge.answers.cpImportShare = installed({ manifest, assets: [] })
  await taker.tab('workflow')._importWorkflow()
  expect(bridge.journal.at(-1)).toBe('warning workflow.share.empty')
})

test('a wrong file in place of workflows is refused with a sentence', async () => {
  const { tab } = await newLauncher()
  bridge.answers.cpImportShare = { success: true, jsonOnly: true, filePath: 'D:\\show.json' }
  chosenText = 'PK'
  await tab('workflow')._importWorkflow()
  expect(bridge.journal.at(-1)).toBe('warning workflow.share.invalidJson')
})

test('workflows whose settings cannot be taken in stay away, and the user is told', async () => {
  const giver = await giverWithShows()
  const share = await exportedBy(() => exportWorkflows(giver))
  const taker = await newLauncher()
  const { cameraStoreInstance: store } = await import('../cameras/camera-store.ts')
  vi.spyOn(store, '_save').mockImplementation(() => {
    throw new Error('damaged')
  })
  bridge.answers.cpImportShare = installed(share)
  await taker.tab('workflow')._importWorkflow()
  expect([bridge.journal.at(-1), taker.workflows()]).toEqual(['warning cp.share.importFailed', []])
})

test.each([
  [
    '{"type": "cp_tab_share", "tabId": "items", "folders": [{"name": "Theirs"}]}',
    'success cp.share.importConfigSuccess',
    1,
  ],
  ['{"type": "cp_tab_share", "tabId": "models", "folders": [{"name": "Theirs"}]}', 'warning cp.share.otherPanel', 0],
  ['PK', 'warning cp.share.invalidJson', 0],
])('a manifest alone, %s', async (text, told, folders) => {
  const { tab } = await newLauncher()
  bridge.answers.cpImportShare = { success: true, jsonOnly: true, filePath: 'D:\\items.json' }
  chosenText = text
  await tab('items').importTabShare('items', tab('items')._shareOptions())
  expect(bridge.journal).toContain(told)
  expect(tab('items').getFolders()).toHaveLength(folders)
})

test.each([
  ['is damaged', { success: false, error: '分享包已损坏' }, '分享包已损坏'],
  ['names the settings of another tab', { config: { type: 'tab_config', tabId: 'models' } }, 'cp.share.importFailed'],
  ['belongs elsewhere', { success: false, bundleType: 'cp_workflow_share' }, 'cp.share.wrongPlaceRefused'],
])('a bundle that %s changes nothing and says why', async (_case, given, reason) => {
  const { tab, panel, belongings } = await newLauncher({ items: ['hat.png'] })
  tab('items')._folderStore.createFolder('__global__', 'Mine')
  const folders = [{ id: 'f', name: 'Theirs', members: ['hat.png'] }]
  const manifest = { type: 'cp_tab_share', tabId: 'items', folders, ...given }
  const before = belongings()
  bridge.answers.cpImportShare = { ...installed({ manifest, assets: [] }), ...given }
  await tab('items').importTabShare('items', { ...tab('items')._shareOptions(), skipMismatchRedirect: true })
  expect(bridge.journal.at(-1)).toContain(`warning ${reason}`)

  const whole = { type: 'cp_control_panel_share', tabs: { cameras: { folders }, items: manifest } }
  bridge.answers.cpImportShare = { ...installed({ manifest: whole, assets: [] }), ...given }
  await panel.importControlPanelShare({ skipMismatchRedirect: true })
  expect(bridge.journal.at(-1)).toContain(`warning ${reason}`)
  expect(belongings()).toEqual(before)
})
