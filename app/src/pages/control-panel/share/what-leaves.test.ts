/*
 * Gives one streamer files, scenes and a workflow with texts that must stay private, exports them
 * in each available way and searches the unpacked archives. It also checks that the message
 * afterwards names what was left out. The streamer and its workflow are created once and shared by
 * all tests, so whatever a test adds remains for those after it unless it is removed. Every export
 * goes through one helper, which switches to this streamer, sets the path of the archive and the
 * kinds of models to include, and returns the texts of all files. Further tests import an archive
 * elsewhere or back home and compare the layers of the scenes that are played.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { strFromU8, unzipSync } from 'fflate'
import { beforeAll, expect, test, vi } from 'vitest'
import type { PackageManifest } from '../../../../../backend/packages/manifest.ts'
import { inky } from '../../../../../backend/vts/fixtures/sample-models.ts'
import { recordOf } from '../../../../../shared/records.ts'
import { sceneSlot } from '../../../../../shared/scene-slot.ts'
import { parametersOf } from '../../../../../shared/web-pages.ts'
import { newStreamer, post, type Streamer, switchTo, useStreamers } from '../../../../../simulators/streamers.ts'
import { itemLayerTemplate } from '../../../../../simulators/vts/item-layer.ts'
import type { WorkflowScript, WorkflowStep } from '../workflow/workflow-records.ts'
import { choiceFrom, type FakeLauncher } from './fake-launcher.ts'
import type { ModelKind } from './model-files.ts'
import type { ShareDialogOptions, ShareRow } from './selection-dialog.ts'

/** Tests that exported files contain nothing of the user's that they haven't chosen, and that others can use them. */

const { bridge } = await vi.hoisted(() => import('../../../services/fake-bridge.ts'))

vi.mock('../../../utils/toast.ts')
vi.mock('../../../utils/loading-overlay.ts', () => ({ showLoading: () => {}, hideLoading: () => {} }))
vi.mock('../live/ask-before-restart.ts', () => ({ askBeforeRestart: async () => true }))
// Answers at once with the rows it is given. `includedKinds` is read at that moment, so its later
// declaration does no harm.
vi.mock('./selection-dialog.ts', () => ({
  askWhatToShare: async ({ rows }: ShareDialogOptions<ShareRow>) => choiceFrom(rows, includedKinds),
}))
/**
 * Kinds of models that the replaced dialog includes. `exportFile` sets them for each export.
 */
let includedKinds: readonly ModelKind[] = []
vi.mock('../publish/dialog/publish-dialog.ts', () => ({
  // Opens the real form and returns its options at once, as if the user had changed nothing.
  async showLivePresetPublishDialog(...given: Parameters<typeof import('../publish/dialog/open-form.ts').openForm>) {
    return (await import('../publish/dialog/open-form.ts')).openForm(...given).options()
  },
}))

vi.stubGlobal('BUILD_EDITION', 'cn')
useStreamers()

/** Texts and names that the user has never chosen to share. */
const secrets = {
  address: 'https://alerts.example/box',
  key: 'KEY-in-the-path',
  parameter: 'KEY-behind-the-question-mark',
  parameterOfFile: 'KEY-of-a-page-in-the-items-folder',
  pinned: 'KEY-of-a-page-that-is-pinned-to-a-model',
  notes: 'NOTES-beside-a-picture',
  noteFile: 'my notes.txt',
}

/**
 * The address has one secret in its path and another behind the question mark, so a shortened
 * address would still give away the first.
 */
const alerts = {
  IsWeb: true,
  ItemName: 'Alerts',
  WebItemURL: `${secrets.address}/${secrets.key}?token=${secrets.parameter}`,
}
/**
 * The order 3 shows up again in the layers that are expected after an import.
 */
const hat = { ItemName: 'hat.png', ItemFileName: 'hat.png', Order: 3 }

const licence = 'Do not sell this model'

let giver: Streamer
let show: WorkflowScript

beforeAll(async () => {
  giver = await newStreamer({ 'Items/hat.png': 'a hat', 'Items/rain.webm': 'a film' })
  const chat = put('Items/Chat/chat.html', '<p>Chat</p>')
  // A page in the items folder can be shared as a file, but the parameters in its address must
  // stay behind.
  const WebItemURL = `${pathToFileURL(chat).href}?token=${secrets.parameterOfFile}`
  // The item is a folder of frames. The text file next to the frames must not be exported with
  // them.
  for (const frame of ['1.png', '2.png']) put(`Items/Cat/${frame}`, frame)
  put(`Items/Cat/${secrets.noteFile}`, secrets.notes)
  // The three layers are treated differently: the web page is left out, the hat is kept, and the
  // local page is kept without its parameters.
  saveScene('Evening', [alerts, hat, { IsWeb: true, ItemName: 'Chat', WebItemURL }])
  // Nothing is left of this scene without its web page, so the exports leave it out as a whole.
  saveScene('Alerts', [alerts])
  // The file of the first layer doesn't exist. The scene is still shared, with the hat.
  saveScene('Picnic', [{ ItemName: 'gone.png', ItemFileName: 'gone.png' }, hat])
  // Every model gets a pinned web page that must not leave, even if the model's own files do, and
  // a licence that is looked for in a published preset.
  for (const model of readdirSync(path.join(giver.vts.folders.items, '../Live2DModels'))) {
    const pinned = { ...alerts, WebItemURL: `https://example.com/${secrets.pinned}` }
    put(`Live2DModels/${model}/items_pinned_to_model.json`, JSON.stringify({ Items: [pinned, hat] }))
    put(`Live2DModels/${model}/利用規約.pdf`, licence)
  }
  const { tab, addWorkflow, panel } = giver.launcher
  // The scenes were written to the disk just now, so the list is read again before they are
  // resolved as cards.
  await tab('items')._fetchItems({ force: true })
  const { workflowCreateStepFromResource } = await import('../workflow/step-factory.ts')
  const { catalog } = tab('workflow')
  const [evening, onlyAlerts] = ['Evening', 'Alerts'].map(id => {
    const scene = catalog.resolveResource('items', id, 'itemScene')
    return scene && workflowCreateStepFromResource(scene, 'items', catalog)
  })
  // An imported scene is shared as an earlier version has stored it in its step, with the user's changes to its layers
  const params = JSON.stringify(evening?.params).replaceAll(
    '"chat.html"',
    `"chat.html?token=${secrets.parameterOfFile}"`,
  )
  const { itemSceneConfig, ...older } = recordOf(JSON.parse(params))
  const { template } = recordOf(itemSceneConfig)
  // Gives two of the three layers the order 7 and the private address. The overrides are thus
  // another place from which the address could leave. After an import, the hat is expected with
  // order 7 and the chat still with 0.
  const items = ['item_0000', 'item_0001'].map(bindingId => ({ bindingId, order: 7, address: alerts.WebItemURL }))
  // The overrides name the hash of the template that they were made for.
  const { templateSha256: sourceTemplateSha256 } = recordOf(template)
  const itemOverrides = { schema: 'tvr_item_scene_calibration_v1', sourceTemplateSha256, items }
  const adjusted = { ...older, itemSceneConfig: { ...recordOf(itemSceneConfig), itemOverrides } }
  // The third step has the same scene as the first, but with the stored changes. The last two
  // bring an item made of several files and an expression of the model.
  const steps = [
    evening,
    onlyAlerts,
    { ...evening, id: 'gift', params: adjusted, meta: { source: 'import' } },
    { moduleId: 'items', type: 'item', targetId: 'Cat' },
    { moduleId: 'expressions', type: 'expression', targetId: panel.hotkeys[0]?.hotkeyID },
  ]
  // Free text can hold the address as well, so it is hidden here too.
  const notes = `The alerts come from ${alerts.WebItemURL}`
  show = addWorkflow({ name: 'Show', notes, steps }) as WorkflowScript
}, 60_000)

function saveScene(SceneName: string, layers: readonly object[]): void {
  // The template fills in the fields that a test doesn't mention, and the given ones replace its
  // values.
  const Items = layers.map(layer => ({ ...itemLayerTemplate, ...layer }))
  const scene = { FileMetadata: { LastSavedVTubeStudioVersion: '1.35.10' }, SceneName, Items }
  put(`ItemScenes/${SceneName}.itemscene.json`, JSON.stringify(scene))
}

/**
 * Writes a file below the folder that contains `Items`, creates missing folders and returns the
 * full path. An existing file is replaced.
 */
function put(name: string, content: string): string {
  const file = path.join(giver.vts.folders.items, '..', name)
  mkdirSync(path.dirname(file), { recursive: true })
  writeFileSync(file, content)
  return file
}

/**
 * The ways in which a user can export something, each through the real code. Modules are loaded
 * when a way is called, which is after `exportFile` has switched to the streamer.
 */
const waysOut = {
  panel: ({ panel }) => panel.exportControlPanelShare(),
  // `advanced` makes the export ask for a choice, so the replaced dialog is used.
  items: ({ tab }) => tab('items').exportTabShare('items', { ...tab('items')._shareOptions(), advanced: true }),
  list: async ({ tab }) => (await import('./workflows/export-list.ts')).exportWorkflowList(tab('workflow')),
  workflow: async ({ tab }) => (await import('./workflows/export-single.ts')).exportSingleWorkflow(tab('workflow')),
  async preset({ tab }) {
    const { accountPage } = await import('../../account/account-page.ts')
    // The profile of a creator is filled in before the preset is exported.
    accountPage.profile = { user: { user_id: 7, is_creator: true } }
    return (await import('../publish/publisher.ts')).exportLivePresetPackage(tab('workflow'))
  },
} satisfies Readonly<Record<string, (launcher: FakeLauncher) => Promise<unknown>>>

async function exportFile(way: keyof typeof waysOut, kinds: readonly ModelKind[]): Promise<readonly string[]> {
  const launcher = switchTo(giver)
  post.file = path.join(giver.vts.folder, `${way}.zip`)
  // Must be set before the export starts, since the dialog reads it along the way.
  includedKinds = kinds
  await waysOut[way](launcher)
  return contentOf(readFileSync(post.file))
}

/** Returns the names and texts of all files in an archive and in archives within it. */
function contentOf(archive: Uint8Array): readonly string[] {
  // Archives within the archive are unpacked as well, since a search in their compressed bytes
  // would find nothing. Name and text are joined, so a search also finds secrets in file names.
  return Object.entries(unzipSync(archive)).flatMap(([name, content]) =>
    name.endsWith('.zip') ? [name, ...contentOf(content)] : `${name}\n${strFromU8(content)}`,
  )
}

test.each(Object.keys(waysOut) as (keyof typeof waysOut)[])(
  'an exported %s has nothing that was not chosen, and says what is left out',
  async way => {
    // Includes both kinds of models, so that the items pinned to them are put to the test too.
    const files = await exportFile(way, ['plain', 'encrypted'])
    // Paths count as secrets too, since they can contain the user's name.
    const unwanted = { ...secrets, folder: giver.vts.folder, home: os.homedir() }
    // Keeps the entries that were found, so that a failure shows which secret got out and not just
    // that one did.
    const found = Object.entries(unwanted).filter(([, secret]) => files.some(file => file.includes(secret)))
    expect(found).toEqual([])
    // An empty archive would pass the check above, so this makes sure that something was exported.
    expect(files.some(file => file.includes('a hat'))).toBe(true)
    // The page is in several scenes but counts once.
    expect(bridge.journal.at(-1)).toMatch(/without 1 web page, since its address can hold a secret key: Alerts/)
    expect(bridge.journal.at(-1)).toMatch(/without what follows “\?” or “#” in web addresses.*: Chat/)
    expect(bridge.journal.at(-1)).not.toMatch(/webcompositions|incomplete/)
    // Scenes are shared as such only with the cards. The simulated VTube Studio has one without its only item
    const notFound = /\nNot found, so not included: Lost_Property \(left-on-the-train.png\), Picnic \(gone.png\)\n/
    const onlyAlerts = /\nLeft out 1 item scene with nothing but web pages: Alerts\n/
    const hasCards = way === 'panel' || way === 'items'
    // Both messages are expected for the panel and the items, and neither for the other ways.
    expect([notFound, onlyAlerts].map(text => text.test(bridge.journal.at(-1) ?? ''))).toEqual([hasCards, hasCards])
  },
)

test('an export counts no scene of nothing but alerts, neither as shared nor as part of VTube Studio', async () => {
  const { tab, workflows } = giver.launcher
  await exportFile('items', [])
  const cards = tab('items').listWorkflowResources().length
  // The scene Alerts is among the cards of the tab but isn't shared, hence one less.
  expect(bridge.journal.at(-1)).toContain(` (${cards - 1} entries in all)`)
  await exportFile('panel', [])
  const tabs = ['expressions', 'models', 'items', 'postfx', 'backgrounds', 'cameras'] as const
  // Counts the cards of six tabs and the workflows. The scene Alerts is taken off again in the
  // next line.
  const all = tabs.flatMap(id => tab(id).listWorkflowResources()).length + workflows().length
  expect(bridge.journal.at(-1)).toMatch(new RegExp(`exported with \\d+ assets \\(${all - 1} entries in all\\)\n`))
})

test('an exported panel brings videos, and says which settings of models it lacks', async () => {
  const { tab } = switchTo(giver)
  const other = tab('models')._models.find(({ modelID }) => modelID !== inky)
  const { cpStateStore } = await import('../../../services/cp-state-store.ts')
  // Looks for name and content together, so a file that merely mentions the video doesn't count.
  const isRain = (file: string) => file.includes('rain.webm\na film')
  // The video must be in the archive exactly once.
  expect((await exportFile('panel', [])).filter(isRain)).toHaveLength(1)
  expect(bridge.journal.at(-1)).not.toContain('Stays on this computer')

  // This folder belongs to a model other than Inky, and the message is expected to say that it
  // isn't shared.
  tab('expressions')._folderStore.createFolder(other?.modelID ?? '', 'Moods')
  const hair = { enabled: true, color: '#ff0000', standardKey: 'hair.all' }
  cpStateStore.setUi('modelStylesV1', { models: { [inky]: { groups: { 'standard:hair.all': hair } } } })
  await exportFile('panel', [])
  expect(bridge.journal.at(-1)).toContain(
    `\nStays on this computer: Hair & eye color, expression folders of ${other?.modelName}`,
  )
})

test.each(['panel', 'list'] as const)(
  'an exported %s has the models that the user has ticked, and names them',
  async way => {
    const isModel = (file: string) => file.includes('.moc3') && !file.includes('Crown')
    // Without a chosen kind no model is exported. The message then has to say which model the
    // expressions need.
    expect((await exportFile(way, [])).filter(isModel)).toEqual([])
    expect(bridge.journal.at(-1)).not.toMatch(/Models included|pinned/)
    expect(bridge.journal.at(-1)).toMatch(/\nThe expressions belong to the model “Inky”/)
    // One chosen kind is enough for a model to be included. The hint about the needed model then
    // disappears.
    expect((await exportFile(way, ['plain'])).some(isModel)).toBe(true)
    expect(bridge.journal.at(-1)).toMatch(/\nModels included: .*Inky/)
    expect(bridge.journal.at(-1)).not.toMatch(/expressions belong/)
    // The model's files are shared, but not the items pinned to it, and the message names these.
    expect(bridge.journal.at(-1)).toMatch(/\nWithout the items pinned to .*Inky.*: Alerts, hat.png/)
  },
)

test('publishing a preset that switches models names the models, and the items that stay', async () => {
  const { addWorkflow, tab } = switchTo(giver)
  const { store } = tab('workflow')
  await tab('models')._fetchModels({ force: true })
  const script = addWorkflow({ name: 'Switch', steps: [{ moduleId: 'models', type: 'model', targetId: inky }] })
  // Makes the new workflow the active one, so that it is published instead of the shared one.
  store.setActiveScriptId(script?.id ?? '')
  // No kind is chosen here, yet the model and its licence are expected in the package, because a
  // step switches to it.
  const files = await exportFile('preset', [])
  // Removed before the assertions, so that a failed one doesn't leave the workflow to later tests,
  // which count workflows or look for a returned one.
  store.deleteScript(script?.id ?? '')
  expect(files.some(file => file.includes(licence))).toBe(true)
  expect(bridge.journal.at(-1)).toMatch(/\nModels included: Inky\n/)
  expect(bridge.journal.at(-1)).toMatch(/\nWithout the items pinned to Inky: Alerts, hat.png$/)
})

test('a published preset refers only to assets in its package', async () => {
  await exportFile('preset', [])
  const files = unzipSync(readFileSync(post.file))
  // A file that the archive lacks becomes an empty text, on which `JSON.parse` throws, so the test
  // fails.
  const read = (name: string) => JSON.parse(strFromU8(files[name] ?? new Uint8Array()))
  const { assets, livePresets } = read('manifest.json') as PackageManifest
  const packed = assets.map(({ assetId }) => assetId)
  // Lists the references without an asset, so a failure shows their ids.
  expect(livePresets.flatMap(({ dependencies }) => dependencies).filter(id => !packed.includes(id))).toEqual([])
  const { steps } = read(livePresets[0]?.workflowPath ?? '') as WorkflowScript
  const { ItemSceneConfigProtocol } = await import('../items/scenes/scene-config.ts')
  const scenes = steps.filter(({ type }) => type === 'itemScene').map(step => ItemSceneConfigProtocol.fromStep(step))
  const isValid = { valid: true, reason: '' }
  // Three steps have a scene, but the one with nothing but alerts is left out, so two remain.
  expect(scenes.map(ItemSceneConfigProtocol.validateRuntimeConfig)).toEqual([isValid, isValid])
})

test('a shared item scene plays elsewhere without private web pages, and has them again back home', async () => {
  await exportFile('panel', [])
  const taker = await newStreamer()
  await taker.launcher.panel.importControlPanelShare()
  const [imported] = taker.launcher.workflows()
  // The step with nothing but alerts is missing. The id of the expression may differ from the
  // giver's.
  expect(imported?.steps.map(({ targetId }) => targetId)).toEqual(['Evening', 'Evening', 'Cat', expect.any(String)])
  // The web page is gone and the address of the local page has no parameters, while the order of
  // the hat is kept.
  expect(await layersShownBy(taker, imported?.steps[0])).toEqual(['hat.png 3', 'Chat 0'])
  expect(await layersShownBy(taker, imported?.steps[1])).toEqual(['hat.png 7', 'Chat 0'])
  expect(existsSync(path.join(taker.vts.folders.itemScenes, 'Alerts.itemscene.json'))).toBe(false)
  await taker.launcher.tab('items')._fetchItems({ force: true })
  // The layer whose file is gone costs only itself
  const picnic = taker.launcher.tab('items')._itemScenes.find(({ name }) => name === 'Picnic')
  expect(picnic).toMatchObject({ publishable: true, dependencies: [{ itemName: 'hat.png' }] })

  const { launcher, vts } = giver
  const scenes = readdirSync(vts.folders.itemScenes)
  const file = path.join(vts.folders.itemScenes, 'Evening.itemscene.json')
  // The user has changed the key since the export, so the scene on the disk no longer equals the
  // exported one.
  writeFileSync(file, readFileSync(file, 'utf8').replace(secrets.key, 'a-new-key'))
  await switchTo(giver).panel.importControlPanelShare()
  // The import must recognise the user's own scene and not put a copy beside it.
  expect(readdirSync(vts.folders.itemScenes).filter(name => !scenes.includes(name))).toEqual([])
  // The user's own scene still has their alerts and keys
  const returned = launcher.workflows().find(({ id }) => id !== show.id)
  expect(await layersShownBy(giver, returned?.steps[0])).toEqual([
    `Alerts 0?token=${secrets.parameter}`,
    'hat.png 3',
    `Chat 0?token=${secrets.parameterOfFile}`,
  ])
}, 60_000)

test('when the item scene of a shared workflow has lost a file, both users are told', async () => {
  const { tab, addWorkflow } = switchTo(giver)
  const { catalog, store } = tab('workflow')
  const kite = put('Items/kite.png', 'a kite')
  saveScene('Party', [{ ItemName: 'kite.png', ItemFileName: 'kite.png' }, hat])
  await tab('items')._fetchItems({ force: true })
  const scene = catalog.resolveResource('items', 'Party', 'itemScene')
  const { workflowCreateStepFromResource } = await import('../workflow/step-factory.ts')
  // The step is made while the kite still exists, so it refers to a complete scene.
  const step = scene && workflowCreateStepFromResource(scene, 'items', catalog)
  store.setActiveScriptId(addWorkflow({ name: 'Party', steps: [step] })?.id ?? '')
  rmSync(kite)
  // The times are in seconds since 1970. The scene file thus gets another modification time while
  // its content stays the same.
  utimesSync(path.join(giver.vts.folders.itemScenes, 'Party.itemscene.json'), 1, 1)
  await exportFile('workflow', [])
  expect(bridge.journal.at(-1)).toMatch(/\nNot found, so not included: kite.png$/)
  const taker = await newStreamer()
  // Imports the archive that `exportFile` has just written, since `post.file` still has its path.
  await taker.launcher.tab('workflow')._importWorkflow()
  expect(bridge.journal.at(-1)).toMatch(/\nMissing on this computer: Party$/)
})

/** Plays a step with an item scene. Returns the name, order and address parameters of each layer in VTube Studio. */
async function layersShownBy(streamer: Streamer, step: WorkflowStep | undefined): Promise<readonly string[]> {
  const { panel } = switchTo(streamer)
  const { stage } = await import('../../../stage/stage.ts')
  const { refreshSourceBackedItemSceneSteps } = await import('../workflow/run/item-scene-steps.ts')
  const script = { ...show, steps: step ? [step] : [] }
  // Steps are refreshed with the panel of the current streamer before they are played, so a scene
  // can be taken from that user's own files.
  const { steps } = await refreshSourceBackedItemSceneSteps(script, panel)
  expect(await stage.play({ panel, script, prepare: async () => true, stepsFrom: async () => steps })).toBe('completed')
  const slot = readFileSync(path.join(streamer.vts.folders.itemScenes, `${sceneSlot.name}.itemscene.json`), 'utf8')
  return JSON.parse(slot).Items.map(({ ItemName, Order, WebItemURL = '' }: typeof hat & Partial<typeof alerts>) => {
    // A layer without an address ends after its order, as in `hat.png 3`. For a web page the
    // parameters follow directly, as in `Chat 0?token=…`.
    return `${ItemName} ${Order}${parametersOf(WebItemURL)}`
  })
}
