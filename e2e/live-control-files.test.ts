/*
 * Drives the panel's operations on items, backgrounds, imports, audio and shared packages through
 * a running launcher, against a simulated VTube Studio that works on real folders. The tests call
 * an operation by name through `panel` and compare its answer with `vts.state()`, with the
 * simulator's folders or with the dialogs that `script` recorded. One launcher and one simulator
 * serve the whole run, so the stage and the folders carry over from test to test, while faults,
 * lists and dialog answers are reset in between. The closing table holds requests that must be
 * answered with `success: false`.
 */
import { cpSync, existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest'
import type { UnknownRecord } from '../shared/records.ts'
import type { SimulatedVts } from '../simulators/vts/index.ts'
import { type Launcher, startLauncher, startSimulatedVts } from './launcher.ts'
import { eventually, type Operation, panelOf } from './panel.ts'
import { BackendScript } from './script.ts'

/** What the control panel does with items, item scenes, backgrounds and other files. */

const inky = 'f0c5a11e000000000000000000000001'

const script = new BackendScript()
/**
 * Doubles as the launcher's TMPDIR, so temporary files that the launcher leaves behind turn up
 * here. The share test relies on this when it looks for `.json` files.
 */
const folder = path.join(script.folder, 'files')
let vts: SimulatedVts
let launcher: Launcher
/**
 * Takes a function because `launcher` is still unset when this line runs; `beforeAll` assigns it
 * later.
 */
const panel = panelOf(() => launcher)

beforeAll(async () => {
  mkdirSync(folder)
  vts = await startSimulatedVts({ settings: { modelLoadTime: 50, modelLoadPause: 0 } })
  // The first call of `answerDialogs` also yields the variables that lead the launcher to the
  // scripted dialogs, so it has to come before the launcher starts. Later calls just exchange the
  // answers. TMPDIR and LANG follow the spread and therefore win over variables of the same name.
  const env = { ...script.answerDialogs({}), TMPDIR: folder }
  launcher = await startLauncher({ vtsRoot: vts.folder, env: { ...env, LANG: 'en' } })
})

beforeEach(async () => {
  await vts.clearFaults()
  vts.clearLists()
  // A dialog without an answer counts as cancelled, which the first import and the first export
  // below depend on.
  script.answerDialogs({})
})

afterAll(async () => {
  // The optional call covers a start that failed before `launcher` was set. The launcher closes
  // ahead of the check, so a crash that its closing causes in VTube Studio is counted too.
  await launcher?.close()
  expect(vts.crashes()).toEqual([])
  await vts.stop()
  script.remove()
})

describe('items', () => {
  test('are loaded into VTube Studio, changed and removed', async () => {
    const wish = {
      fileName: 'mug.png',
      positionX: 0.7,
      positionY: 0.2,
      size: 0.4,
      order: 5,
      flipped: true,
      fadeTime: 0,
    }
    const { instanceID } = await panel('cpLoadItem', wish)
    expect(await onStage()).toMatchObject([
      {
        instanceID,
        fileName: 'mug.png',
        positionX: 0.7,
        positionY: 0.2,
        size: 0.4,
        order: 5,
        flipped: true,
        pin: null,
      },
    ])
    expect((await itemNamed('mug.png')).instances).toMatchObject([{ instanceID, order: 5 }])

    await panel('cpFlipItem', instanceID, false)
    // Names just X and order. Y and size must keep the 0.2 and 0.4 of the load, so a field that is
    // left out means "leave as it is", not "reset".
    await panel('cpMoveItem', { instanceId: instanceID, positionX: -0.5, order: -3 })
    expect(await onStage()).toMatchObject([{ flipped: false, positionX: -0.5, positionY: 0.2, size: 0.4, order: -3 }])
    // A live move follows the same rule: it sends the rotation alone, and -0.5 and -3 from the
    // move before must survive it.
    await panel('cpMoveItem', { instanceId: instanceID, rotation: 30, live: true })
    expect(await onStage()).toMatchObject([{ positionX: -0.5, rotation: 30, order: -3 }])
    // Pins the item first. A freshly loaded item already has `pin: null`, so without this step the
    // check after the unpinning would prove nothing.
    await vts.user.dropItemOnModel(String(instanceID))
    await panel('cpUpdateItemState', { instanceId: instanceID, unpinFromModel: true })
    expect(await onStage()).toMatchObject([{ instanceID, pin: null }])

    await panel('cpLoadItem', 'balloon.png')
    expect(await panel('cpUnloadItem', { instanceId: instanceID })).toMatchObject({ success: true, unloadedCount: 1 })
    // Repeats the read until it matches, because the stage may still lag behind the answer. The
    // mug is gone by now, which is why unloading everything counts 1 and not 2.
    await eventually(onStage).toMatchObject([{ fileName: 'balloon.png' }])
    expect(await panel('cpUnloadAllItems')).toMatchObject({ success: true, unloadedCount: 1 })
    await eventually(onStage).toEqual([])
  })

  test('are copied, played frame by frame, shown as a page and deleted', async () => {
    const inItems = (name: unknown) => existsSync(path.join(vts.folders.items, String(name)))
    const { newFileName } = await panel('cpCopyItemAsset', 'mug.png')
    // The counter goes in front of the extension, so the copy keeps its type and is listed as a
    // PNG.
    expect(newFileName).toBe('mug_copy_1.png')
    expect((await itemNamed('mug_copy_1.png')).type).toBe('PNG')
    expect(await panel('cpDeleteItemAsset', newFileName)).toMatchObject({ success: true })
    expect(inItems(newFileName)).toBe(false)

    expect((await panel('cpGetItemAnimFrames', 'sparkle')).frames).toHaveLength(6)
    const { htmlFileName } = await panel('cpGenerateVideoHtml', { sourceFileName: 'confetti.webm' })
    expect(inItems(htmlFileName)).toBe(true)
  })

  test('a saved scene needs its hotkey, which a reload brings, and is then shown', async () => {
    const { itemScenes } = await panel('cpGetItems', false)
    const scene = (itemScenes as UnknownRecord[]).find(({ name }) => name === 'Tea_Time') ?? {}
    // Template and bindings come straight from the listing, and the same `config` is sent twice.
    // The refusal and the later success therefore differ in nothing but the reload between them.
    const config = { template: scene.portableTemplate, bindings: scene.dependencies, allowSourceRelativeBindings: true }
    expect(await panel('cpPrepareItemScene', { config })).toMatchObject({
      success: false,
      reason: 'toggle_item_scene_hotkey_required',
    })
    const wanted = { ensure_item_scene_runtime: true }
    // The status request reports the need for a reload and changes nothing about it; the sync
    // request that follows carries it out.
    expect(await panel('cpGetModelConfigReloadStatus', wanted)).toMatchObject({ needsReload: true, modelID: inky })
    expect(await panel('cpSyncModelConfig', wanted)).toMatchObject({ success: true, reloadDone: true })
    expect(await panel('cpPrepareItemScene', { config })).toMatchObject({ success: true, confirmedInstanceCount: 3 })
    // Sorted, since the order on the stage is not part of the promise. The three names match the
    // confirmed count of 3 because the first item test left the stage empty.
    expect((await onStage()).map(({ fileName }) => fileName).sort()).toEqual(['bread.png', 'mug.png', 'plant.png'])
  })

  // Items that are on their way out still appear in the state and are dropped here. These helpers
  // may stand below the tests, as the test bodies run after the whole `describe` body has been
  // evaluated.
  const onStage = async () => (await vts.state()).items.filter(item => !item.leaving)
  const itemNamed = async (name: string) => {
    const { items } = await panel('cpGetItems')
    // A missing file gives an empty record, so the test fails on its expectation and not on a
    // property of undefined.
    return (items as UnknownRecord[]).find(({ fileName }) => fileName === name) ?? {}
  }
})

describe('backgrounds', () => {
  test('a new background needs a restart of VTube Studio and is then shown', async () => {
    // The file arrives while VTube Studio is running, which is what makes `needsRestart` true.
    cpSync(path.join(vts.folders.backgrounds, 'beach.png'), path.join(vts.folders.backgrounds, 'new beach.png'))
    const { backgrounds } = await panel('cpListBackgrounds')
    expect(backgrounds).toContainEqual(
      expect.objectContaining({ id: 'new beach', hasBound: false, needsRestart: true }),
    )

    expect(await panel('cpWriteBgAndTrigger', 'new beach')).toMatchObject({ success: true })
    // One request must lead to exactly one start. The next line checks that the model is back as
    // well as the background, since a restart takes both off the stage.
    expect(vts.runs().starts).toHaveLength(1)
    expect(await vts.state()).toMatchObject({ background: 'new beach', model: { id: inky } })
    // The background is on show at this moment, and its file can be deleted all the same.
    expect(await panel('cpDeleteBackgroundAsset', 'new beach')).toMatchObject({ success: true })
    expect(readdirSync(vts.folders.backgrounds)).not.toContain('new beach.png')
  })
})

describe('files of the user', () => {
  test('are asked for by kind and imported', async () => {
    expect(await panel('cpImportAssets', { domain: 'items', title: 'Choose items' })).toMatchObject({
      success: false,
      cancelled: true,
      importedCount: 0,
    })
    expect(script.dialogs.at(-1)?.items).toEqual(
      expect.arrayContaining([
        '--title=Choose items',
        '--multiple',
        expect.stringMatching(/^--file-filter=Images .*png/),
      ]),
    )

    // A non-Latin character, a space and an apostrophe would expose a mistake in encoding or
    // quoting between the dialog and the item folder.
    const pictures = ['猫 hat.png', "it's.png"].map(name => path.join(folder, name))
    for (const picture of pictures) cpSync(path.join(vts.folders.items, 'fan.png'), picture)
    // Several chosen files come back from the dialog as one text with a path per line.
    script.answerDialogs({ '': pictures.join('\n') })
    expect(await panel('cpImportAssets', { domain: 'items' })).toMatchObject({ success: true, importedCount: 2 })
    expect(readdirSync(vts.folders.items)).toEqual(expect.arrayContaining(['猫 hat.png', "it's.png"]))
  })

  test('a chosen piece of music is played through an address', async () => {
    const sound = path.join(folder, 'intro 1.mp3')
    writeFileSync(sound, 'sound')
    // The address encodes the space, so `intro 1.mp3` becomes `intro%201.mp3`, while `path` and
    // `name` stay plain. The size 5 is the length of the text "sound".
    script.answerDialogs({ 选择工作流音频: sound })
    expect(await panel('cpSelectAudioFile')).toMatchObject({
      success: true,
      path: sound,
      url: `file://${folder}/intro%201.mp3`,
      name: 'intro 1.mp3',
      size: 5,
    })
    const playable = { success: true, address: expect.stringMatching(/^blob:/) }
    expect(await panel('cpPlayableFile', `file://${folder}/intro%201.mp3`)).toMatchObject(playable)
    expect(await panel('cpPlayableFile', 'file:///gone.mp3')).toMatchObject({ success: false })
    script.answerDialogs({})
    expect(await panel('cpSelectAudioFile')).toMatchObject({ success: false, cancelled: true })
  })

  test('are shared to a file that the user chooses; a package with nothing for the tab is refused', async () => {
    const share = { defaultName: 'My: looks', manifest: {}, assets: [] }
    expect(await panel('cpExportShare', share)).toMatchObject({ success: false, cancelled: true })
    // The colon becomes an underscore, the space stays and the extension is added: `My: looks`
    // turns into `My_ looks.zip`.
    expect(script.dialogs.at(-1)?.items).toContain('--filename=My_ looks.zip')
    const file = path.join(folder, 'share.zip')
    // Both dialogs point to one file, so the import reads the package that the export has just
    // written.
    script.answerDialogs({ 导出分享包: file, 导入分享包: file })
    expect(await panel('cpExportShare', share)).toMatchObject({ success: true })
    expect(await panel('cpImportShare', { expected_type: 'cp_tab_share' })).toMatchObject({ success: false })
    // The test does not write this file. The capital letters show that the extension is recognised
    // in either case, and the filter for `.json` below does not match it.
    const bundle = path.join(folder, 'looks.JSON')
    expect(await panel('cpImportShare', { bundle_path: bundle })).toMatchObject({ jsonOnly: true, filePath: bundle })
    expect(readdirSync(folder).filter(name => name.endsWith('.json'))).toEqual([])
  })
})

// Each row gives the operation, its arguments and the fields expected besides `success: false`; an
// empty record asks for nothing more. Names that lead out of the item or background folder must be
// answered like names that do not exist. An import of a path that cannot be read is counted in
// `failedCount`.
test.each<[Operation, readonly unknown[], UnknownRecord]>([
  ['cpLoadItem', ['gone.png'], { data: { errorID: 751 } }],
  ['cpUnloadItem', [''], { error: expect.stringContaining('No item was given') }],
  ['cpFlipItem', ['gone', true], { data: { errorID: 900 } }],
  ['cpMoveItem', [{ instanceId: 'gone', positionX: 1 }], { data: { errorID: 900 } }],
  ['cpMoveItem', [{ instanceId: 'gone', positionX: 1, live: true }], { data: { errorID: 900 } }],
  ['cpUpdateItemState', [{ instanceId: 'gone', locked: true }], { error: expect.stringContaining('no longer') }],
  ['cpCopyItemAsset', ['../Config/vts_config.json'], { error: expect.stringContaining('no such item') }],
  ['cpDeleteItemAsset', ['../Config/vts_config.json'], { error: expect.stringContaining('no such item') }],
  ['cpGetItemAnimFrames', ['gone'], { error: expect.stringContaining('no such item') }],
  ['cpGenerateVideoHtml', [{ sourceFileName: 'mug.png' }], { error: expect.stringContaining('not a video') }],
  ['cpDeleteBackgroundAsset', ['../Items/mug'], { error: expect.stringContaining('no such background') }],
  ['cpWriteBgAndTrigger', ['gone'], { error: expect.stringContaining('no such background') }],
  ['cpImportAssets', [{ domain: 'music' }], { error: 'Unsupported import domain: music' }],
  ['cpImportAssets', [{ domain: 'effects', source_paths: ['/nowhere.json'] }], { failedCount: 1 }],
  ['cpInstallBundleAssets', [{ assets: [] }], { error: 'No bundle assets provided' }],
  ['cpGetItemSceneEditor', [{ sceneKey: 'Nowhere' }], {}],
])('the request %s fails for %j', async (operation, given, answer) => {
  expect(await panel(operation, ...given)).toMatchObject({ success: false, ...answer })
})
