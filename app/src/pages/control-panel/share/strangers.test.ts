/*
 * Runs imports and exports against a simulated launcher, then inspects what ended up in the
 * archive or in the user's settings. Archives travel through one path, post.file: a test writes a
 * bundle there before an import and reads the same path after an export. The replaced dialogs
 * record the models put to the user in asked.models, which the tests compare with the unpacked
 * archive. One streamer serves all tests, so its files and settings carry over between them. The
 * last test checks the other direction: bundles that reuse the user's own ids must not change what
 * is already there.
 */
import { createHash } from 'node:crypto'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate'
import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import { isRecord } from '../../../../../shared/records.ts'
import { makeSampleModels } from '../../../../../simulators/models/index.ts'
import { newStreamer, post, run, type Streamer, switchTo, useStreamers } from '../../../../../simulators/streamers.ts'
import { sampleModels } from '../../../../../simulators/vts/sample-models.ts'
import type { PublishForm } from '../publish/dialog/publish-form.ts'
import { choiceFrom, type FakeLauncher } from './fake-launcher.ts'
import type { ShareDialogOptions, ShareRow } from './selection-dialog.ts'

/** Tests that a workflow from a stranger can't make the launcher share files that no dialog has named. */

const { bridge } = await vi.hoisted(() => import('../../../services/fake-bridge.ts'))

vi.mock('../../../utils/toast.ts')
vi.mock('../../../utils/loading-overlay.ts', () => ({ showLoading: () => {}, hideLoading: () => {} }))
// Answers yes at once, so code that waits for this confirmation carries on.
vi.mock('../live/ask-before-restart.ts', () => ({ askBeforeRestart: async () => true }))
/** Models that a dialog has named, and whether the user ticks them. */
const asked = vi.hoisted(() => ({ models: [] as string[], areTicked: true }))
vi.mock('./selection-dialog.ts', () => ({
  // Rows can be groups, so their members are looked at instead of the group itself. Models are
  // recorded whatever areTicked says; the tick only affects the returned choice. That lets a test
  // tell "named but left out" from "never named".
  async askWhatToShare({ rows }: ShareDialogOptions<ShareRow>) {
    // Must keep matching the name 'Gift' that importGift gives its workflow, or its models would
    // not be recorded.
    const isChosen = ({ name }: ShareRow) => /^(Gift|Workflows)/.test(name)
    const chosen = rows.flatMap(row => row.members ?? [row]).filter(isChosen)
    asked.models.push(...chosen.flatMap(({ models = [] }) => models.map(({ name }) => name)))
    return choiceFrom(rows, asked.areTicked ? undefined : ['plain'], isChosen)
  },
}))
vi.mock('../publish/dialog/publish-dialog.ts', () => ({
  async showLivePresetPublishDialog(...given: Parameters<typeof import('../publish/dialog/open-form.ts').openForm>) {
    // Uses the real openForm, so the list of models comes from production code and only the user's
    // ticks are simulated.
    const form: PublishForm = (await import('../publish/dialog/open-form.ts')).openForm(...given)
    for (const model of form.encryptedModels()) {
      asked.models.push(model.title)
      form.includeModel(model, asked.areTicked)
    }
    return form.options()
  },
}))

vi.stubGlobal('BUILD_EDITION', 'cn')
useStreamers()

let streamer: Streamer
beforeEach(async () => {
  asked.models = []
  // Created once, before the first test; later tests get the same streamer back, with everything
  // earlier tests did to it. Only asked.models is emptied each time, while asked.areTicked keeps
  // its last value.
  streamer ??= await newStreamer({ 'Items/hat.png': 'a hat of the user' }, async ({ folder }) => {
    // The folder is passed on explicitly because ownFile's default reads streamer, which stays
    // unset until newStreamer has resolved.
    for (const name of ['private.png', 'private.effects.json']) ownFile(name, folder)
    await makeSampleModels(folder)
    expect(await run('prepare-encrypted-runtime', {}, { slow_mode: true })).toMatchObject({ success: true })
  })
  switchTo(streamer)
  post.file = path.join(streamer.vts.folder, 'post.zip')
})

afterAll(() => run('stop', {}))

/** All functions that export a workflow. */
const waysOut = {
  async workflow({ launcher: { tab } }: Streamer) {
    return (await import('./workflows/export-single.ts')).exportSingleWorkflow(tab('workflow'))
  },
  async list({ launcher: { tab } }: Streamer) {
    return (await import('./workflows/export-list.ts')).exportWorkflowList(tab('workflow'))
  },
  panel: ({ launcher: { panel } }: Streamer) => panel.exportControlPanelShare(),
  async publishing({ launcher: { tab } }: Streamer) {
    const { accountPage } = await import('../../account/account-page.ts')
    // The profile is set before the export starts and is not reset afterwards.
    accountPage.profile = { user: { user_id: 7, is_creator: true } }
    return (await import('../publish/publisher.ts')).exportLivePresetPackage(tab('workflow'))
  },
}

/** Returns the contents of all files in an archive and in nested archives, and all its JSON records as one text. */
function unpacked(archive: Uint8Array) {
  const files: string[] = []
  const records: string[] = []
  for (const [name, content] of Object.entries(unzipSync(archive))) {
    // Decodes as Latin-1, one character per byte, so binary content survives and its first letters
    // can be compared.
    const text = strFromU8(content, true)
    // Records are sorted out by name before the content is looked at: 'assets.json' is a record,
    // but 'assets/0/hat.png' is a file. Content that starts with 'PK', the signature of a ZIP, is
    // unpacked in turn, and only its files are passed up, not its records.
    if (/(manifest|assets|workflow)\.json$|itemScenes/.test(name)) records.push(text)
    else if (text.startsWith('PK')) files.push(...unpacked(content).files)
    else files.push(text)
  }
  return { files, records: records.join('\n') }
}

async function importGift(script: object): Promise<void> {
  const { store } = streamer.launcher.tab('workflow')
  // Empties the list first, so that the single workflow expected below can only be the imported
  // one.
  for (const { id } of store.listScripts()) store.deleteScript(id)
  const manifest = { schema: 'cp_bundle', type: 'cp_workflow_share', script: { name: 'Gift', ...script } }
  writeFileSync(post.file, zipSync({ 'manifest.json': strToU8(JSON.stringify(manifest)) }))
  await streamer.launcher.tab('workflow')._importWorkflow()
  expect(store.listScripts()).toHaveLength(1)
}

/**
 * Every file made here contains the text 'private', so it shows up among the unpacked files if an
 * export takes it along.
 */
function ownFile(name: string, folder = streamer.vts.folder): string {
  const file = path.join(folder, name)
  mkdirSync(path.dirname(file), { recursive: true })
  writeFileSync(file, 'private')
  return file
}

/**
 * Fields in more replace whole fields and are not merged into them: a given meta drops the default
 * assetId, which is 'item hat.png' for an item step with the target 'hat.png'.
 */
const step = (moduleId: string, type: string, targetId: string, more: object = {}) => ({
  ...{ moduleId, type, targetId, targetName: 'Party hat', meta: { assetId: `${type} ${targetId}` } },
  ...more,
})
/**
 * The binding joins the template through the shared bindingId 'a'; the argument adds the source
 * that the scene claims to show.
 */
const sceneOf = (binding: object) => {
  const template = { schema: 'tvr_vts_item_scene_template_v1', scene: { Items: [{}] }, bindings: [{ bindingId: 'a' }] }
  const itemSceneConfig = { template, bindings: [{ bindingId: 'a', ...binding }] }
  return step('items', 'itemScene', 'Party', { params: { itemSceneConfig }, meta: { source: 'import', assetId: 'p' } })
}
/**
 * Three levels up from VTube Studio_Data/StreamingAssets/Items is the streamer's own folder, where
 * the setup has put private.png. The path therefore leads to a file that exists.
 */
const wayOut = '../../../private.png'

// Each gift is a function because the table is built while tests are collected, when streamer is
// still unset. Calling it inside the test lets it read folders and create files.
test.each<[string, () => object]>([
  ['an expression that nobody has', () => ({ steps: [step('expressions', 'expression', 'nobody')] })],
  [
    'a model by the name of one that is here',
    () => ({ steps: [step('models', 'model', 'nobody', { targetName: 'Mochi' })] }),
  ],
  ['an item that leads out of its folder', () => ({ steps: [step('items', 'item', wayOut)] })],
  ['the folder of all items', () => ({ steps: [step('items', 'item', '.')] })],
  ['a background that leads out of its folder', () => ({ steps: [step('backgrounds', 'background', wayOut)] })],
  [
    'an effect that leads out of its folder',
    () => ({ steps: [step('postfx', 'postfx', '../../../private.effects.json')] }),
  ],
  ['a scene that shows all items', () => ({ steps: [sceneOf({ sourceRelativePath: '.' })] })],
  [
    'a scene that shows the folder of all web pages',
    () => {
      // Puts a file of the user below the folder, so that there is something to find if the whole
      // folder were taken.
      ownFile('VTube Studio_Data/StreamingAssets/Items/TVR_SCENE_WEB/dance/own.png')
      return { steps: [sceneOf({ sourceRelativePath: 'TVR_SCENE_WEB' })] }
    },
  ],
  [
    'a scene that brings a path',
    () => ({ steps: [sceneOf({ sourcePath: path.join(streamer.vts.folder, 'private.png') })] }),
  ],
  [
    'a scene that lists the files of its page',
    () => {
      // The listed path is just 'own.png', which together with the items folder as the page's root
      // points at the user's real file.
      const files = [{ relativePath: path.basename(ownFile('VTube Studio_Data/StreamingAssets/Items/own.png')) }]
      const page = { kind: 'html_composition', compositionRootPath: streamer.vts.folders.items, entry: 'a.html' }
      return { steps: [sceneOf({ ...page, contentManifest: { entry: 'a.html', files } })] }
    },
  ],
  ['a recording as its music', () => ({ audios: [{ id: 'a', name: 'a', path: ownFile('talk.mp3') }] })],
  ['a recording in a list', () => ({ audios: [{ id: 'a', name: 'a', path: [ownFile('talk.mp3')] }] })],
])('exporting a stranger’s workflow with %s takes no file of the user along', async (_what, gift) => {
  await importGift(gift())
  for (const [name, leave] of Object.entries(waysOut)) {
    await leave(streamer)
    const { files } = unpacked(readFileSync(post.file))
    // The name is part of the comparison so that a failure tells which export it was. The models
    // must stay empty too: a stranger's reference must not even lead to a question about one.
    expect([name, files, asked.models]).toEqual([name, [], []])
  }
})

test('exports have only the models that the dialogs name, and no paths or deleted cards', async () => {
  const mochi = sampleModels.find(({ name }) => name === 'Mochi')?.modelID ?? ''
  // The hat and Mochi are things the user really has, so they may be exported. The leftover
  // resource and the note's picture path are bait that must not reach the records.
  await importGift({
    steps: [step('items', 'item', 'hat.png'), step('models', 'model', mochi)],
    manifest: { resources: [{ name: 'What was deleted' }] },
    meta: { notes: [{ picture: ownFile('notes.png') }] },
  })
  // Ends on true, the initial value, so later tests find areTicked as it was at the start.
  for (const isTicked of [false, true]) {
    asked.areTicked = isTicked
    for (const [name, leave] of Object.entries(waysOut)) {
      asked.models = []
      await leave(streamer)
      const { files, records } = unpacked(readFileSync(post.file))
      // Exporting a single workflow names no models, so none may be in it. The other exports name
      // Mochi in both rounds, but contain a file starting with 'TVRMDL' only when it is ticked.
      const [isAsked, isSealed] = [name !== 'workflow', files.some(file => file.startsWith('TVRMDL'))]
      expect([name, asked.models, isSealed]).toEqual([name, isAsked ? ['Mochi'] : [], isAsked && isTicked])
      expect(files.filter(file => !file.startsWith('TVRMDL'))).toEqual(['a hat of the user'])
      expect(records).not.toContain(streamer.vts.folder)
      expect(records).not.toContain('What was deleted')
    }
  }
})

/** Sets up a control panel, and returns all imports that could change it. */
async function setUpPanel({ launcher: { tab, userData, addWorkflow } }: Streamer) {
  const { cameraStoreInstance: cameras } = await import('../cameras/camera-store.ts')
  const { setLoadSettings, getLoadSettings } = await import('../items/load-settings.ts')
  // The size 0.1 and the alias 'My hat' are looked up as text further down to forge the other
  // side's copy, so all of these values have to change together.
  setLoadSettings('hat.png', { ...getLoadSettings('hat.png'), useTransform: true, size: 0.1 })
  userData.setAlias('items', 'hat.png', 'My hat')
  const { _folderStore: props } = tab('items')
  props.addFolder('__global__', { id: 'props', name: 'Props' })
  props.setMembers('__global__', 'props', ['hat.png'])
  const { camera } = cameras.createCamera({ name: 'Close', positionX: 0.1 })
  cameras.addFolder({ id: 'tour', name: 'Tour' })
  cameras.setMembers('tour', [camera.id])
  const show = addWorkflow({ name: 'Mine', steps: [step('items', 'item', 'hat.png')] })
  const { store } = tab('workflow')
  store.moveScriptToFolder(show?.id ?? '', store.createFolder('Evening').id)

  const folders = [{ id: 'props', name: 'Theirs', triggerEnabled: false, members: ['hat.png', 'fan.png', 'mug.png'] }]
  // Replacing with a string pattern changes only the first match in the JSON: 'My hat' becomes
  // 'Theirs' and 0.1 becomes 0.9, while the ids stay equal to the user's.
  const config = JSON.parse(
    JSON.stringify(userData.exportTab('items')).replace('My hat', 'Theirs').replace('0.1', '0.9'),
  )
  const tour = { id: 'tour', name: 'Theirs', members: [camera.id, 'theirs'], triggerEnabled: false }
  const configs = [
    { domain: 'items', id: 'hat.png', data: { alias: 'Theirs', load: { size: 0.9 } } },
    { domain: 'cameras', id: camera.id, data: { ...camera, name: 'Theirs', positionX: 0.9 } },
    { domain: 'cameras', type: 'cameraFolder', id: 'tour', data: tour },
  ]
  // Keeps the id of the user's workflow but has another name and no steps, so taking it over would
  // visibly wipe the original.
  const script = { ...show, name: 'Theirs', steps: [] }
  const layout = { folders: store.exportLayout().folders.map(folder => ({ ...folder, name: 'Theirs' })) }
  const workflowScripts = { scripts: [script], activeScriptId: show?.id, ...layout }
  // preserveExisting: false makes the bundle ask for overwriting, and the test expects the user's
  // cards to stay regardless.
  return {
    tabs: { items: { config, folders }, cameras: { config: userData.exportTab('cameras') }, workflowScripts },
    script,
    workflowScripts,
    resourceConfigs: configs.map(given => ({ ...given, preserveExisting: false })),
    state: { engine: { speed: 9 }, ui: { currentTab: 'models' } },
  }
}

/** All functions that import a bundle. */
const waysIn = {
  workflow: ({ tab }: FakeLauncher) => tab('workflow')._importWorkflow(),
  list: ({ tab }: FakeLauncher) => tab('workflow')._importWorkflow(),
  items: ({ tab }: FakeLauncher) => tab('items').importTabShare('items', tab('items')._shareOptions()),
  cameras: ({ tab }: FakeLauncher) => tab('cameras').importTabShare('cameras', tab('cameras')._shareOptions()),
  panel: ({ panel }: FakeLauncher) => panel.importControlPanelShare(),
}

test('imports of any kind leave the user’s own cards, files and workflows as they were', async () => {
  const theirs = await setUpPanel(streamer)
  const { tabs } = theirs
  const settings = () => {
    const { workflows, ...others } = streamer.launcher.belongings()
    // Imports add their workflows to the list and open them, so ignore the order
    return byId({ ...others, workflows: { ...workflows, activeScriptId: '', order: [] } }) as object
  }
  // Taken once, before the first import. The imports are not undone in between, so each comparison
  // also covers the ones before it.
  const own = settings()
  const told: string[] = []
  for (const [name, takeIn] of Object.entries(waysIn)) {
    const type = { workflow: 'cp_workflow_share', list: 'cp_workflow_list_share', panel: 'cp_control_panel_share' }
    const kind = { schema: 'cp_bundle', type: type[name as 'panel'] ?? 'cp_tab_share', tabId: name }
    // A tab's own config and folders are lifted to the top level for 'items' and 'cameras'. The
    // other names have no entry in tabs, and spreading undefined adds nothing.
    writeFileSync(post.file, bundleOf({ ...theirs, ...kind, ...tabs[name as 'items'] }))
    await takeIn(streamer.launcher)
    // Matches as a subset: entries that an import adds are accepted, but a changed or lost value
    // fails.
    expect(settings()).toMatchObject(own)
    // Strips a success message entirely and a warning up to its last line break, because the s
    // flag lets the dot match line breaks. 'warning …\nKept as you have them: hat.png, Close'
    // leaves just the final line.
    told.push(`${name}: ${bridge.journal.at(-1)?.replace(/^success.*|^warning .*\n/s, '')}`)
  }
  expect(told).toEqual(Object.keys(waysIn).map(name => `${name}: Kept as you have them: hat.png, Close`))
  expect(readFileSync(path.join(streamer.vts.folders.items, 'hat.png'), 'utf8')).toBe('a hat of the user')
})

/** Creates a bundle with a hat that has the same name as the user's own. */
function bundleOf(manifest: object): Uint8Array {
  const hat = strToU8('a hat of theirs')
  // The digest is computed from the same bytes that are zipped, and the path equals the archive
  // entry, so the asset is consistent in itself.
  const files = [{ path: 'assets/0/hat.png', sha256: createHash('sha256').update(hat).digest('hex') }]
  const assets = { schema: 'cp_bundle_assets', assets: [{ domain: 'items', fileName: 'hat.png', files }] }
  const records = { 'manifest.json': manifest, 'assets.json': assets }
  const texts = Object.entries(records).map(([name, record]) => [name, strToU8(JSON.stringify(record))])
  return zipSync({ ...Object.fromEntries(texts), 'assets/0/hat.png': hat })
}

/** Turns lists into records by their entries' ids, so that added entries can be ignored. */
function byId(value: unknown): unknown {
  if (Array.isArray(value)) {
    // Matching compares arrays by length and position, but lets objects have extra keys. So [{ id:
    // 'tour' }] becomes { tour: { id: 'tour' } }, and entries without an id are keyed by their
    // JSON. Empty lists and lists of plain values stay arrays: a folder's members ['hat.png'] must
    // not gain 'fan.png'.
    return value.every(isRecord) && value.length > 0
      ? Object.fromEntries(value.map(member => [member.id ?? JSON.stringify(member), byId(member)]))
      : value
  }
  return isRecord(value) ? Object.fromEntries(Object.entries(value).map(([key, member]) => [key, byId(member)])) : value
}
