import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { BundleExportRequest, SharedAsset } from '../../../../bridge/control-panel.ts'
import { savedScene } from '../items/fake-items.ts'
import type { WorkflowAudioClip } from '../workflow/workflow-records.ts'
import type { BundleAsset } from './bundle-assets.ts'
import { choiceFrom, type FakeLauncher, newLauncher } from './fake-launcher.ts'
import type { ModelKind } from './model-files.ts'
import type { ShareChoice, ShareDialogOptions, ShareRow } from './selection-dialog.ts'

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
let includedKinds: readonly ModelKind[]
vi.mock('./selection-dialog.ts', () => ({
  askWhatToShare: async ({ rows, includedKinds }: ShareDialogOptions<ShareRow>) => choose(rows, includedKinds),
}))
let choose: (rows: readonly ShareRow[], included?: readonly ModelKind[]) => ShareChoice

beforeEach(() => {
  includedKinds = ['plain', 'encrypted']
  choose = rows => choiceFrom(rows, includedKinds)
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

interface Share extends BundleExportRequest {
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

test('an exported control panel works on another computer, beside the cards that are there', async () => {
  const share = await exportedBy((await giverWithShows()).panel.exportControlPanelShare)
  const taker = await newLauncher({ items: ['hat.png', 'hat_2.png', 'fan.png'], backgrounds: ['stage'] })
  taker.userData.setAlias('items', 'hat.png', 'My own hat')
  bridge.answers.cpImportShare = installed(share, ['hat.png'])
  await taker.panel.importControlPanelShare()
  expect(bridge.journal.at(-1)).toBe(
    'warning cp.controlShare.importedWithWorkflows\ncp.share.notHere\ncp.restart.modelsWhy',
  )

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

test.each(['tab', 'panel', 'workflow'] as const)(
  'a plain model that comes with an imported %s is missing until VTube Studio starts again',
  async way => {
    const giver = await giverWithShows()
    const expressions = giver.tab('expressions')
    const share = await exportedBy(
      {
        tab: () => expressions.exportTabShare('expressions', { ...expressions._shareOptions(), advanced: true }),
        panel: giver.panel.exportControlPanelShare,
        workflow: () => exportWorkflows(giver),
      }[way],
    )
    const { panel, tab } = await newLauncher({ modelID: 'ink' })
    const refreshModels = vi.fn(async () => {})
    vi.stubGlobal('modelsPage', { refreshModels })
    const models = tab('models')
    const listModels = async (...ids: readonly string[]) => {
      const list = ids.map(modelID => ({ modelID, modelName: modelID }))
      bridge.answers.cpGetAvailableModels = { success: true, currentModelID: 'ink', models: list }
      await models._fetchModels({ force: true })
    }
    bridge.answers.cpImportShare = installed(share)
    await listModels('ink')
    if (way === 'panel') await panel.importControlPanelShare({})
    else if (way === 'workflow') await tab('workflow')._importWorkflow()
    else await tab('expressions').importTabShare('expressions', tab('expressions')._shareOptions())
    expect(bridge.journal.at(-1)).toMatch(/\ncp.restart.modelsWhy$/)
    expect([models.areModelsMissing, refreshModels.mock.calls.length]).toEqual([true, 1])
    await listModels('ink', 'kohaku')
    expect(models.areModelsMissing).toBe(false)
  },
)

test('an imported workflow marks missing items only while VTube Studio is running', async () => {
  const giver = await giverWithShows()
  const share = await exportedBy(() => exportWorkflows(giver))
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

test('importing cards and workflows leaves out key combinations that are in use already', async () => {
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

test('an imported item scene shows its own files, not another scene with the same name', async () => {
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

test('shared workflows bring the files of folders and item scenes, and use their new names after the import', async () => {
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

test('imported steps use the same colour overlay if the user has it under another id', async () => {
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

test('imported folders of expressions stay with their model, whichever is loaded', async () => {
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

test('exporting a bundle warns the user of files that it lacks', async () => {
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

test('exporting a workflow calls items missing only while VTube Studio answers', async () => {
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

test('shared expressions bring the model that was loaded when they were chosen', async () => {
  const { panel, tab } = await newLauncher({ modelID: 'kohaku' })
  const expressions = tab('expressions')
  vi.spyOn(expressions, '_showShareSelectionDialog').mockImplementation(async (_tabId, resources) => {
    Object.assign(panel, { modelInfo: { ...panel.modelInfo, modelID: 'ink', vtsModelName: 'ink.vtube.json' } })
    return { resources, includeAssets: true, includedModels: ['kohaku', 'ink'] }
  })
  const options = { ...expressions._shareOptions(), advanced: true }
  const { assets } = await exportedBy(() => expressions.exportTabShare('expressions', options))
  expect(assets.map(({ id }) => id)).toEqual(['kohaku'])
})

test('expressions are shared without their encrypted model, and the import names it', async () => {
  const giver = await giverWithShows()
  const list = { success: true, currentModelID: 'kohaku', models: [{ modelID: 'kohaku', source_type: 'encrypted' }] }
  bridge.answers.cpGetAvailableModels = list
  includedKinds = ['plain']
  const expressions = giver.tab('expressions')
  const exportFaces = () =>
    expressions.exportTabShare('expressions', { ...expressions._shareOptions(), advanced: true })
  const shares = [await exportedBy(exportFaces), await exportedBy(() => exportWorkflows(giver))]
  expect(shares.flatMap(({ assets }) => assets.filter(({ domain }) => domain === 'models'))).toEqual([])

  const taker = await newLauncher({ modelID: 'ink', items: ['hat.png', 'fan.png'], backgrounds: ['stage'] })
  bridge.answers.cpGetAvailableModels = { ...list, models: [{ modelID: 'ink' }] }
  await taker.tab('models')._fetchModels()
  bridge.answers.cpImportShare = shares.map(share => installed(share))
  await taker.tab('expressions').importTabShare('expressions', taker.tab('expressions')._shareOptions())
  expect(bridge.journal.at(-1)).toBe('warning cp.share.importSuccess\ncp.share.notHere\ncp.share.expressionsOf')
  await taker.tab('workflow')._importWorkflow()
  // One line names both the missing model and the missing item
  expect(bridge.journal.at(-1)).toBe('warning workflow.share.listImported\ncp.share.notHere\ncp.share.expressionsOf')
  expect(taker.workflows()[0]?.manifest.missing).toMatchObject([{ resourceId: 'lost.png' }])
})

test('only models that the dialog has named are shared, even if VTube Studio lists them after it', async () => {
  const { panel, addWorkflow } = await newLauncher({ modelID: 'kohaku' })
  addWorkflow({ name: 'Show', steps: [{ moduleId: 'models', type: 'model', targetId: 'ink' }] })
  let showList = (_list: object) => {}
  bridge.answers.cpGetAvailableModels = new Promise(resolve => {
    showList = resolve
  })
  const named: string[] = []
  choose = rows => {
    named.push(...rows.flatMap(row => row.models?.map(({ id }) => id) ?? []))
    const models = [{ modelID: 'kohaku' }, { modelID: 'ink', source_type: 'encrypted' }]
    showList({ success: true, currentModelID: 'kohaku', models })
    return choiceFrom(rows, ['encrypted'])
  }
  const { assets } = await exportedBy(panel.exportControlPanelShare)
  const shared = assets.filter(({ domain }) => domain === 'models').map(({ id }) => id)
  expect([named, [...new Set(shared)]]).toEqual([['kohaku'], ['kohaku']])
})

test('in the models tab, each ticked model is shared with its files, and none is ticked at first', async () => {
  const { tab } = await newLauncher({ modelID: 'kohaku' })
  const models = tab('models')
  const ids = ['kohaku', 'ink', 'mochi', 'owl']
  const list = ids.map(modelID => ({ modelID, modelName: modelID, source_type: modelID === 'ink' ? 'encrypted' : '' }))
  bridge.answers.cpGetAvailableModels = { success: true, currentModelID: 'kohaku', models: list }
  await models._fetchModels({ force: true })
  const stage = models._folderStore.createFolder('__global__', 'Stage')
  if (!stage.success) throw new Error('No folder')
  models._folderStore.setMembers('__global__', stage.folder.id, ['ink', 'mochi'])
  const { Selection } = await vi.importActual<typeof import('./selection-dialog.ts')>('./selection-dialog.ts')
  let warnedOf: readonly string[] = []
  const sharedAfterTicking = async (...names: string[]) => {
    choose = (rows, included) => {
      const selection = new Selection(rows, included)
      const all = rows.flatMap(row => [row, ...(row.members ?? [])])
      for (const row of all.filter(({ name }) => names.includes(name))) selection.toggle(row)
      warnedOf = selection.isIncluded('encrypted') ? selection.modelsOf('encrypted').map(({ name }) => name) : []
      return selection.choice()
    }
    bridge.calls = []
    const options = { ...models._shareOptions(), advanced: true }
    const share = await exportedBy(() => models.exportTabShare('models', options))
    return share?.assets.map(({ id }) => id)
  }
  expect(await sharedAfterTicking()).toBeUndefined()
  expect(bridge.journal.at(-1)).toBe('warning cp.share.noneChosen')
  expect([await sharedAfterTicking('owl'), warnedOf]).toEqual([['owl'], []])
  expect([await sharedAfterTicking('Stage'), warnedOf]).toEqual([['ink', 'mochi'], ['ink']])
  expect(await sharedAfterTicking('kohaku', 'ink')).toEqual(['ink', 'kohaku'])
})

test('importing a control panel launches encrypted models once, however many workflows it has', async () => {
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

test('imported cameras come with their folder, which keeps its id for workflows', async () => {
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

test('shared workflows bring the files that they use, but not their key combinations', async () => {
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

test('sharing a workflow leaves out deleted cards, and the import marks what is missing', async () => {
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

test('importing a list of damaged workflows adds none and warns the user', async () => {
  const manifest = { type: 'cp_workflow_list_share', workflowScripts: { scripts: [null] } }
  const taker = await newLauncher()
  bridge.answers.cpImportShare = installed({ manifest, assets: [] })
  await taker.tab('workflow')._importWorkflow()
  expect(bridge.journal.at(-1)).toBe('warning workflow.share.empty')
})

test('importing workflows from a file that is not JSON warns the user', async () => {
  const { tab } = await newLauncher()
  bridge.answers.cpImportShare = { success: true, jsonOnly: true, filePath: 'D:\\show.json' }
  chosenText = 'PK'
  await tab('workflow')._importWorkflow()
  expect(bridge.journal.at(-1)).toBe('warning workflow.share.invalidJson')
})

test('workflows are not imported when their settings cannot be saved, and the user is warned', async () => {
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

const alerts = { IsWeb: true, ItemName: 'Alerts', WebItemURL: 'https://alerts.example/box' }
const sceneWithAlerts = { template: { scene: { Items: [alerts] }, bindings: [{ bindingId: 'a' }] } }

test.each([
  [
    '{"type": "cp_tab_share", "tabId": "items", "folders": [{"name": "Theirs"}]}',
    'success cp.share.importConfigSuccess',
    1,
  ],
  ['{"type": "cp_tab_share", "tabId": "models", "folders": [{"name": "Theirs"}]}', 'warning cp.share.otherPanel', 0],
  [
    `{"type": "cp_tab_share", "tabId": "items", "resources": [${JSON.stringify(sceneWithAlerts)}]}`,
    'warning cp.share.importConfigSuccess\ncp.share.foreignPages',
    0,
  ],
  ['PK', 'warning cp.share.invalidJson', 0],
])('importing the manifest %s without a bundle shows: %s', async (text, told, folders) => {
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
])('importing a bundle that %s changes nothing and shows the reason', async (_case, given, reason) => {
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
