/*
 * Tests how the bridge lists and loads saved item scenes, against a simulated VTube Studio with
 * real files in its folders. A listing gives each usable scene a portable template and its
 * dependencies; these go back to the bridge as the configuration to load, and the simulator's
 * state then tells which items of the slot scene are on stage. The tests share one simulator
 * variable, so those that change a simulator setting put it back.
 */
import { copyFileSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { beforeEach, describe, expect, test } from 'vitest'
import { recordOf, type UnknownRecord } from '../../../shared/records.ts'
import { sceneSlot } from '../../../shared/scene-slot.ts'
import { type SimulatedVts, startSimulatedVts } from '../../../simulators/vts/index.ts'
import { inky, nimbus } from '../fixtures/sample-models.ts'
import { bridge, useBridge } from '../fixtures/shared-bridge.ts'
import { withLauncherHotkeys } from '../hotkey-plan.ts'
import { installationAt } from '../installation.ts'
import type { SavedScene } from '../item-scene-library.ts'
import { changeModelFile, requireModelFile } from '../model-file.ts'

let vts: SimulatedVts

// The simulator must not run yet while the hotkeys are written into inky's model file. Without the
// hotkey for item scenes, every load would be refused before it reaches the configuration.
useBridge(async () => {
  vts = await startSimulatedVts({ running: false, settings: { modelLoadTime: 50, modelLoadPause: 0 } })
  const file = await requireModelFile(installationAt(vts.folder).models, { modelID: inky })
  await changeModelFile(file, withLauncherHotkeys({ backgrounds: [], overlays: [], itemScene: true }))
  await vts.start()
  return vts
})
// A fault stays until it is cleared, and the tests that add one don't clear it themselves.
beforeEach(() => vts.clearFaults())

/**
 * Asks the bridge each time instead of keeping a list, so that scene files and items which a test
 * has just written show up.
 */
async function scenes(): Promise<readonly (SavedScene & UnknownRecord)[]> {
  return (await bridge.call('get_items')).itemScenes as readonly (SavedScene & UnknownRecord)[]
}
/**
 * Throws with the key when the scene is not listed, so that a test fails there and not later on an
 * undefined scene.
 */
async function saved(sceneKey: string) {
  const scene = (await scenes()).find(each => each.sceneKey === sceneKey)
  if (!scene) throw new Error(`no scene ${sceneKey}`)
  return scene
}
/** Returns the configuration that the items tab sends for a saved scene. */
async function configOf(sceneKey: string, more: UnknownRecord = {}): Promise<UnknownRecord> {
  // The dependencies go back unchanged as bindings and meet the template's layers by bindingId.
  // Whatever is in more comes last and wins over the three defaults.
  const { portableTemplate, dependencies } = await saved(sceneKey)
  return { template: portableTemplate, bindings: dependencies, allowSourceRelativeBindings: true, ...more }
}
/**
 * With false as the second argument, layers that are pinned to another model are left out instead
 * of shown without their pin.
 */
const prepare = (config: UnknownRecord, includeModelSpecific = true) =>
  bridge.call('prepare_item_scene', { config, includeModelSpecific })
/**
 * Replaced items can still be on their way out in the simulator's state, so they are not counted,
 * nor are items that were loaded one by one.
 */
const shown = async () => (await vts.state()).items.filter(item => !item.leaving && item.sceneName === sceneSlot.name)
const filesShown = async () => (await shown()).map(item => item.fileName).sort()

/**
 * Writes a minimal scene file whose name is also the scene's name. The default version is one that
 * the listing accepts, so other tests fail for their own reasons only.
 */
function saveScene(name: string, layers: readonly UnknownRecord[], version = '1.35.10'): void {
  const scene = { FileMetadata: { LastSavedVTubeStudioVersion: version }, SceneName: name, Items: layers }
  writeFileSync(path.join(vts.folders.itemScenes, `${name}.itemscene.json`), JSON.stringify(scene))
}

describe('saved scenes', () => {
  test('carry a template without ids, and what they need from the Items folder', async () => {
    const scene = await saved('Karaoke')
    // Binding ids count the layers from item_0000. Only the microphone is pinned, hence one pinned
    // item of two. The hash must be the same beside the template and in it.
    expect(scene).toMatchObject({
      name: 'Karaoke',
      publishable: true,
      itemCount: 2,
      pinnedItemCount: 1,
      runtimeCapabilityReady: true,
      portableTemplate: {
        sourceVtsVersion: '1.35.10',
        hasModelSpecificItems: true,
        templateSha256: scene.templateSha256,
      },
      dependencies: [
        { bindingId: 'item_0000', kind: 'native_item', sourceRelativePath: 'mic.png', isPinned: true },
        { bindingId: 'item_0001', sourceRelativePath: 'sparkle', sourceIsDirectory: true },
      ],
    })
    expect(scene.portableTemplate?.bindings[0]?.targetModelID).toBe(inky)
    // Searches the whole template as text, so that the id of an instance is found at whatever
    // depth it may sit.
    expect(JSON.stringify(scene.portableTemplate)).not.toContain('ItemInstanceUUID')
  })

  test('can be loaded as soon as a missing file is there', async () => {
    const hat = path.join(vts.folders.items, 'new hat.png')
    saveScene('Hats', [{ ItemFileName: 'new hat.png' }])
    expect(await saved('Hats')).toMatchObject({ publishable: false })
    copyFileSync(path.join(vts.folders.items, 'mug.png'), hat)
    // The scene file itself has not changed since the first listing, so its verdict must depend on
    // the files that it names as well.
    expect(await saved('Hats')).toMatchObject({ publishable: true })
  })

  test('that were copied by hand are told apart by their files', async () => {
    // The copy has the same content, and with it whatever name is written inside. Only the file
    // name can tell the two apart.
    const copy = path.join(vts.folders.itemScenes, 'Tea_Time 2.itemscene.json')
    copyFileSync(path.join(vts.folders.itemScenes, 'Tea_Time.itemscene.json'), copy)
    const names = (await scenes()).map(({ name }) => name)
    // Goes before the check, so that a failing check leaves no copy behind.
    rmSync(copy)
    expect(names).toEqual(expect.arrayContaining(['Tea_Time', 'Tea_Time 2']))
  })

  test('a page in the Items folder takes along what it names', async () => {
    // The page refers to the video in its src, so the manifest must hold both files, with the page
    // as its entry.
    writeFileSync(path.join(vts.folders.items, 'confetti.html'), '<video src="confetti.webm"></video>')
    // The layer names the page by its full file address. The template must shorten this to
    // confetti.html, since a full path holds on one machine only.
    const address = `file://${path.join(vts.folders.items, 'confetti.html').replaceAll(' ', '%20')}`
    saveScene('Web', [{ ItemName: 'web', IsWeb: true, WebItemURL: address, WebItemMuted: true }])
    const { webItemCount, dependencies, portableTemplate } = await saved('Web')
    expect(webItemCount).toBe(1)
    expect(dependencies).toMatchObject([
      {
        kind: 'html_composition',
        sourceRelativePath: 'confetti.html',
        compositionRootPath: vts.folders.items,
        contentManifest: {
          entry: 'confetti.html',
          files: [{ relativePath: 'confetti.html' }, { relativePath: 'confetti.webm' }],
        },
      },
    ])
    expect(portableTemplate?.scene.Items[0]?.WebItemURL).toBe('confetti.html')
  })

  // Each row gives a scene name, its layers, a version and the expected reason. An undefined
  // version takes the default of saveScene.
  test.each([
    ['of another version', [{ ItemFileName: 'mug.png' }], '1.30.0', /^unsupported Item Scene .*version/],
    ['without items', [], undefined, /must contain at least one item/],
    ['with a file that is gone', [{ ItemFileName: 'gone.png' }], undefined, /does not exist/],
    [
      'with a file from elsewhere',
      [{ ItemFileName: '../Backgrounds/beach.png' }],
      undefined,
      /escapes the VTS Items root/,
    ],
    [
      'that shows a page from elsewhere',
      [{ IsWeb: true, WebItemURL: 'file:///etc/passwd' }],
      undefined,
      /escapes the VTS Items root/,
    ],
  ])('one %s is listed with the reason', async (name, layers, version, reason) => {
    saveScene(name, layers, version)
    const scene = await saved(name)
    // A scene that can't be used stays in the list with its reason, but has no template that could
    // be loaded.
    expect(scene).toMatchObject({
      publishable: false,
      validationError: expect.stringMatching(reason),
      portableTemplate: null,
    })
  })
})

describe('loading a scene', () => {
  test('replaces the one before it, with what the user has set for each layer', async () => {
    const usersOwn = (await scenes()).map(({ sceneKey }) => sceneKey).sort()
    expect(await prepare(await configOf('Karaoke'))).toMatchObject({ success: true, downgradedBindingIds: [] })
    expect(await filesShown()).toEqual(['mic.png', 'sparkle'])
    // Loading writes a slot file into the folder of the user's own scenes. The list must not show
    // it as one of them.
    expect((await scenes()).map(({ sceneKey }) => sceneKey).sort()).toEqual(usersOwn)
    const items = [
      { bindingId: 'item_0001', positionX: 0, positionY: 30, size: 0.5, rotation: 0, order: 9, locked: true },
    ]
    const config = await configOf('Tea_Time', { itemOverrides: { items } })
    // The overrides are matched by bindingId: item_0001 is the bread, the only layer that is
    // checked for new values below.
    expect(await prepare(config)).toMatchObject({ success: true, confirmedInstanceCount: 3, expectedInstanceCount: 3 })
    expect(await filesShown()).toEqual(['bread.png', 'mug.png', 'plant.png'])
    expect((await shown()).find(item => item.fileName === 'bread.png')).toMatchObject({
      size: 0.5,
      order: 9,
      locked: true,
    })
  })

  test('waits for items that VTube Studio does not let go yet', async () => {
    await prepare(await configOf('Karaoke'))
    // Karaoke was loaded just now, so with a longer settle time its items can't be removed at
    // once. The change of scene has to wait for them instead of giving up.
    await vts.configure({ itemSettleTime: 1500 })
    const result = await prepare(await configOf('Tea_Time'))
    // Set back before the checks, so that a failing one does not slow down the tests after it.
    await vts.configure({ itemSettleTime: 0 })
    expect(result).toMatchObject({ success: true, confirmedInstanceCount: 3 })
    expect(await filesShown()).toEqual(['bread.png', 'mug.png', 'plant.png'])
  })

  test('layers of another model come unpinned, or not at all', async () => {
    const config = await configOf('Karaoke')
    // Replaces the model's id in the text of the template, so that it changes wherever it stands.
    // The pinned layer then belongs to nimbus while inky is loaded.
    const template = JSON.parse(JSON.stringify(config.template).replaceAll(inky, nimbus))
    expect(await prepare({ ...config, template })).toMatchObject({ success: true, downgradedBindingIds: ['item_0000'] })
    expect((await shown()).map(item => item.pin)).toEqual([null, null])
    expect(await prepare({ ...config, template }, false)).toMatchObject({ success: true, expectedInstanceCount: 1 })
    expect(await filesShown()).toEqual(['sparkle'])

    const [pinned] = template.bindings
    // Keeps only the pinned layer, in the scene and in the bindings alike. Leaving it out gives a
    // scene without layers, which still counts as a success with 0 expected items and clears the
    // slot's items from the stage.
    const ownLayers = { ...template, scene: { Items: template.scene.Items.slice(0, 1) }, bindings: [pinned] }
    expect(await prepare({ ...config, template: ownLayers }, false)).toMatchObject({
      success: true,
      expectedInstanceCount: 0,
    })
    expect(await filesShown()).toEqual([])
  })

  test('the scene before comes back when the new one does not load whole', async () => {
    await prepare(await configOf('Tea_Time'))
    const before = readFileSync(path.join(vts.folders.itemScenes, `${sceneSlot.name}.itemscene.json`), 'utf8')
    // An empty folder passes the check that the entry exists, but no item comes of it. So one of
    // two layers appears, and the load fails only after the stage has been touched.
    mkdirSync(path.join(vts.folders.items, 'empty'))
    const config = await configOf('Karaoke')
    const bindings = [
      { bindingId: 'item_0000', runtimePath: 'mic.png' },
      { bindingId: 'item_0001', runtimePath: 'empty' },
    ]
    expect(await prepare({ ...config, bindings })).toMatchObject({
      success: false,
      code: 'ITEM_SCENE_ASSET_LOAD_FAILED',
      confirmedInstanceCount: 1,
      expectedInstanceCount: 2,
    })
    // The slot file must have its old content as soon as the answer is there. The items take
    // longer to return, so they are polled for.
    expect(readFileSync(path.join(vts.folders.itemScenes, `${sceneSlot.name}.itemscene.json`), 'utf8')).toBe(before)
    await expect.poll(() => filesShown()).toEqual(['bread.png', 'mug.png', 'plant.png'])

    // Uses the proper bindings again, so that the refused hotkey is the only cause of this
    // failure.
    await vts.addFault('HotkeyTriggerRequest', { answer: 206 })
    expect(await prepare(config)).toMatchObject({ success: false, code: 'ITEM_SCENE_TRIGGER_FAILED' })
    await expect.poll(() => filesShown()).toEqual(['bread.png', 'mug.png', 'plant.png'])
  })

  test('files outside the Items folder and layers without a binding are refused before anything is touched', async () => {
    await prepare(await configOf('Tea_Time'))
    // Forgets the requests that loading Tea_Time took, so that the last check sees only those of
    // the refused loads.
    vts.clearLists()
    const config = await configOf('Karaoke')
    // Both links lie in the Items folder, but lead out of it, the second by way of the first. Only
    // following them to the end shows this.
    symlinkSync(path.join(vts.folders.backgrounds, 'beach.png'), path.join(vts.folders.items, 'link.png'))
    symlinkSync('link.png', path.join(vts.folders.items, 'link to a link.png'))
    const bound = (runtimePath: string) => ['item_0000', 'item_0001'].map(bindingId => ({ bindingId, runtimePath }))
    // The last entry binds a proper file but leaves the layer item_0000 without a binding.
    const wrong = [
      bound('../Backgrounds/beach.png'),
      bound('/etc/passwd'),
      bound('link.png'),
      bound('link to a link.png'),
      bound('gone.png'),
      bound('mug.png').slice(1),
    ]
    for (const bindings of wrong) {
      expect(await prepare({ ...config, bindings })).toMatchObject({
        success: false,
        code: 'INVALID_ITEM_SCENE_PAYLOAD',
      })
    }
    expect([...vts.requests('ItemUnloadRequest'), ...vts.requests('HotkeyTriggerRequest')]).toEqual([])
  })

  test('a layer shows no file that it names beside the address of a page', async () => {
    const { template, ...config } = await configOf('Tea_Time')
    const remote = '\\\\attacker.example\\share\\hat.png'
    const prepareLayer = (layer: UnknownRecord) => {
      // Each layer has the address of a page and also names a file. IsWeb decides which of the two
      // is meant: without it the file is checked and refused, with it the page is shown.
      const Items = [{ Size: 0.3, WebItemURL: 'https://example.com/', ...layer }]
      const bindings = [{ bindingId: 'a' }]
      return prepare({ ...config, template: { ...recordOf(template), scene: { Items }, bindings }, bindings })
    }
    const isRefused = { success: false, code: 'INVALID_ITEM_SCENE_PAYLOAD' }
    expect(await prepareLayer({ IsWeb: false, ItemFileName: '../../../private.png' })).toMatchObject(isRefused)
    expect(await prepareLayer({ IsWeb: true, ItemName: 'Page', ItemFileName: remote })).toMatchObject({ success: true })
    const slot = path.join(vts.folders.itemScenes, `${sceneSlot.name}.itemscene.json`)
    // The file name must not be carried over into the slot file, because that is what VTube Studio
    // loads.
    expect(JSON.parse(readFileSync(slot, 'utf8')).Items).toMatchObject([{ IsWeb: true, ItemFileName: '' }])
  })

  test('a model without the hotkey and another version of VTube Studio are told apart', async () => {
    const config = await configOf('Tea_Time')
    await vts.configure({ version: '1.36.0' })
    expect(await prepare(config)).toMatchObject({ success: false, reason: 'vts_version_unsupported' })
    // The version is right again before the model changes, so the missing hotkey is the only
    // reason left. Just inky's file got the launcher's hotkeys, not that of nimbus.
    await vts.configure({ version: '1.35.10' })
    await vts.user.loadModel(nimbus)
    expect(await prepare(config)).toMatchObject({ success: false, reason: 'toggle_item_scene_hotkey_required' })
    expect(await saved('Tea_Time')).toMatchObject({ runtimeCapabilityReady: false })
  })
})
