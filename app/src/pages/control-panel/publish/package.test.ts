/*
 * Builds packages in memory and checks the manifest, the workflow and the export request, without
 * writing an archive. `creator` sets up a launcher with items, a scene, cameras and folders, and
 * one workflow that uses them. Its `build` can run several times with other options, and a test
 * may change `show` in between. Most checks compare ids across the parts of a package, since a
 * step finds its asset only by the id that both carry.
 */
import { expect, test, vi } from 'vitest'
import type { UnknownRecord } from '../../../../../shared/records.ts'
import { newLauncher } from '../share/fake-launcher.ts'
import type { WorkflowScript } from '../workflow/workflow-records.ts'
import type { LivePresetPublishOptions } from './options.ts'

const { bridge } = await vi.hoisted(() => import('../../../services/fake-bridge.ts'))

const template = { schema: 'tvr_vts_item_scene_template_v1', scene: { Items: [] }, bindings: [] }
/**
 * The dependency has an absolute path, so the test that looks for the creator's paths covers
 * scenes as well.
 */
const teaTable = {
  sceneKey: 'Tea',
  name: 'Tea table',
  fileName: 'Tea.itemscene.json',
  publishable: true,
  templateSha256: 'b'.repeat(64),
  portableTemplate: template,
  dependencies: [
    {
      bindingId: 'cup',
      kind: 'native_item',
      sourceRelativePath: 'Cup.png',
      sourcePath: 'D:\\VTS\\Cup.png',
      contentSha256: 'c'.repeat(64),
    },
  ],
}

/** Creates a launcher with something in each tab, and a workflow that uses all of it. */
async function creator() {
  const launcher = await newLauncher({ items: ['ライト1.png', 'ステージ1.png', 'fan.png'], backgrounds: ['stage'] })
  const items = await bridge.answers.cpGetItems
  // Adds the scene to the answer that the fake launcher already gives. The forced fetch then
  // brings it into the items tab.
  Object.assign(bridge.answers, { cpGetItems: { ...(items as object), itemScenes: [teaTable] } })
  await launcher.tab('items')._fetchItems({ force: true })
  const { cameraStoreInstance: cameras } = await import('../cameras/camera-store.ts')
  // The cameras get a position but no name of their own, so the position is what tells them apart
  // in the test about equal names.
  const [near, far] = [0.1, 0.9].map(positionX => cameras.createCamera({ positionX }).camera.id)
  const tour = cameras.createFolder('Tour')
  const props = launcher.tab('items')._folderStore.createFolder('__global__', 'Props')
  if (!props.success || !tour.success || !near || !far) throw new Error('No folder')
  // `ライト1.png` is used twice, by a step of its own and through this folder, but must be packed
  // once. The test about folders relies on the order given here.
  launcher.tab('items')._folderStore.setMembers('__global__', props.folder.id, ['fan.png', 'ライト1.png'])
  // The far camera is used only through its folder, and the near one only by its own step. Both
  // have to be in the package.
  cameras.addToFolder(tour.folder.id, far)
  // The id joins type and target, as in `item ライト1.png`, which is what `assetOf` is asked for.
  const step = (moduleId: string, type: string, targetId = '', more = {}) => ({
    id: `${type} ${targetId}`,
    moduleId,
    type,
    targetId,
    ...more,
  })
  // Holds what must not get into a package: a suffix in the name, a shortcut, a note with a local
  // image and clips with local paths. The two clips share a file name but come from different
  // folders, so their name alone cannot identify them.
  const show = launcher.addWorkflow({
    name: 'Show（导入 2）',
    meta: { shortcut: { code: 'KeyS' }, notes: [{ media: { image: 'C:\\Users\\me\\note.png' } }] },
    steps: [
      step('items', 'item', 'ライト1.png'),
      step('items', 'item', 'ステージ1.png'),
      step('items', 'itemFolder', props.folder.id, { startMs: 500, durationMs: 900 }),
      step('items', 'itemScene', 'Tea'),
      step('cameras', 'camera', near, { targetName: 'As it was called before' }),
      step('cameras', 'cameraFolder', tour.folder.id),
      step('backgrounds', 'background', 'stage'),
      step('backgrounds', 'physicsWind', 'physics_wind'),
      step('postfx', 'postfx', 'haze'),
      step('expressions', 'expression', 'kohaku smile'),
      step('modelStyles', 'modelStyle', 'model-style:kohaku', { meta: { assetless: true } }),
      step('workflow', 'wait'),
    ],
    audios: ['slow', 'fast'].map(id => ({
      id,
      name: 'song.mp3',
      path: `C:\\${id}\\song.mp3`,
      meta: { installedPath: `C:\\${id}` },
    })),
  })
  if (!show) throw new Error('No workflow')
  const { buildPackage } = await import('./package.ts')
  // Pass the `owners` of an earlier build to build the next version of that package. By default
  // nothing was published before.
  const build = (options: Partial<LivePresetPublishOptions> = {}, owners = {}) => {
    const published = { owners, presets: {} }
    const built = buildPackage(launcher.tab('workflow'), [show], { ...plain, ...options }, published)
    // The round trip drops members that are undefined, just as writing the manifest to a file
    // does.
    const manifest = JSON.parse(JSON.stringify(built.request.manifest)) as Manifest
    const [workflow] = built.presets.map(preset => preset.workflow)
    if (!workflow) throw new Error('No preset')
    return { ...built, manifest, workflow, assetIds: manifest.assets.map(({ assetId }) => assetId) }
  }
  return { launcher, show, build }
}

/**
 * Has only some of the options. The cast hides the absent ones, such as the paths of covers, for
 * which the defaults then apply.
 */
const plain = {
  presetOptions: {},
  assetRules: {},
  title: 'My Show',
  version: '2.0.0',
  requiresCameraBinding: true,
} as unknown as LivePresetPublishOptions

interface Manifest extends UnknownRecord {
  readonly assets: readonly { readonly assetId: string; readonly domain: string; readonly configData: UnknownRecord }[]
  /**
   * A tuple of one, as `build` publishes a single workflow. This way the first preset needs no
   * check for undefined.
   */
  readonly livePresets: readonly [UnknownRecord & { readonly notes: readonly UnknownRecord[] }]
}

const assetOf = ({ steps }: WorkflowScript, id: string) => steps.find(step => step.id === id)?.meta.assetId

// Checks both directions: the preset depends on all packaged assets, and the steps that name no
// packaged asset are exactly the three that need none.
test('a package has every asset that its workflow uses, under the id that the step names', async () => {
  const { show, build } = await creator()
  const { manifest, workflow, assetIds, request, missing } = build()
  const [preset] = manifest.livePresets
  expect(new Set(assetIds).size).toBe(assetIds.length)
  expect(new Set(preset.dependencies as string[])).toEqual(new Set(assetIds))
  expect(request.assets).toHaveLength(assetIds.length)
  expect(missing).toEqual([])
  const withoutAsset = workflow.steps.filter(({ meta }) => !assetIds.includes(String(meta.assetId)))
  expect(withoutAsset.map(({ type }) => type)).toEqual(['physicsWind', 'modelStyle', 'wait'])
  expect(workflow.audios.every(({ meta }) => assetIds.includes(String((meta as UnknownRecord).assetId)))).toBe(true)
  // The size would be 1 if both names, which differ only in their Japanese characters, led to the
  // same id.
  expect(new Set([assetOf(workflow, 'item ライト1.png'), assetOf(workflow, 'item ステージ1.png')]).size).toBe(2)
  expect(preset).toMatchObject({
    title: 'Show',
    folderOrder: 0,
    compatibility: { requiresModelSpecificCameraBinding: true },
  })
  // One note for each of the two cameras. The folder of cameras gets none.
  expect(preset.notes).toHaveLength(2)
  // Publishing replaces the folder in its copy only, so the creator's workflow must still have it.
  expect(show.steps.map(({ type }) => type)).toContain('itemFolder')
})

test('a package has no paths and shortcuts of its creator', async () => {
  const { build } = await creator()
  const { manifest, workflow } = build()
  // Null means no match. The 20 characters on either side show in a failed test where the path or
  // shortcut was found.
  expect(JSON.stringify([manifest, workflow]).match(/.{20}(?:[CD]:\\|KeyS).{20}/g)).toBeNull()
})

test('publishing replaces a folder of items by a step for each member', async () => {
  const { build } = await creator()
  const { steps, tracks } = build().workflow
  // Of all steps in the workflow, only that of the folder was given the start 500, so its members
  // are found by it.
  const members = steps.filter(({ startMs }) => startMs === 500)
  expect(members.map(({ type, targetId }) => [type, targetId])).toEqual([
    ['item', 'fan.png'],
    ['item', 'ライト1.png'],
  ])
  // The members play at the same time, so each needs a lane of its own, and that lane must exist
  // among the tracks.
  const lanes = members.map(({ laneId }) => laneId)
  expect([new Set(lanes).size, lanes.every(lane => tracks.some(({ id }) => id === lane))]).toEqual([2, true])
})

test('publishing an item scene from another package packs its files from where VTube Studio plays them', async () => {
  const { buildItemSceneAssetRecords } = await import('./assets/scenes.ts')
  const listed = { bindingId: 'hat', kind: 'native_item', sourceRelativePath: 'Hat', contentSha256: 'c'.repeat(64) }
  // Extends the binding with the place where the directory is now. Its `sourceRelativePath` alone
  // would not lead there.
  const installed = { ...listed, sourceIsDirectory: true, runtimePath: 'D:\\VTS\\TVR_SCENE_Hat' }
  const page = { bindingId: 'page', kind: 'html_composition', sourceRelativePath: 'Site/pages/a.html' }
  const opened = { ...page, entry: 'pages/a.html', runtimePath: 'D:\\VTS\\Site\\pages\\a.html' }
  const itemSceneConfig = { template, bindings: [installed, opened] }
  // Only the bindings in `itemSceneConfig` have a `runtimePath`. If the older list were used, the
  // paths expected below could not come out.
  const params = { itemSceneBindings: [listed, page], itemSceneConfig }
  // Skips the first record. Those of the two bindings follow in the order of the list.
  const [, hat, site] = buildItemSceneAssetRecords({ moduleId: 'items', type: 'itemScene', id: 'Party', params })
  expect(hat?.exportAsset.sourcePath).toBe(installed.runtimePath)
  // A page is packed with its whole site: without the entry `pages/a.html`, the runtime path ends
  // at the folder `Site`.
  expect(site?.exportAsset.sourcePath).toBe('D:\\VTS\\Site')
  expect(hat?.asset.payloadPath).toMatch(/^payload\/items\/items_content_directory_.*\.zip$/)
})

test('cameras with the same name keep their positions and get different keys in a package', async () => {
  const { build } = await creator()
  const cameras = build().manifest.assets.filter(({ domain }) => domain === 'cameras')
  const configs = cameras.map(({ configData }) => configData)
  // The folder of cameras has no position, and the empty array makes `flatMap` drop it. That
  // leaves 0.1 and 0.9.
  const places = configs.flatMap(({ positionX }) => positionX ?? [])
  expect(places).toEqual([0.1, 0.9])
  const keys = configs.map(({ id, meta }) => [id, (meta as UnknownRecord).officialCameraKey])
  expect(keys.every(([id, key]) => id === key)).toBe(true)
  // Two cameras and their folder give three pairs. As id and key are equal in each pair, the six
  // values must come down to three.
  expect(new Set(keys.flat()).size).toBe(3)
})

test('assets keep their ids in the next version, also if the steps have another order', async () => {
  const { show, build } = await creator()
  const { owners, assetIds } = build()
  // Reverses the creator's steps in place, so the second build meets the resources in another
  // order. Sorting both lists then leaves only the ids to compare.
  show.steps.reverse()
  expect(build({}, owners).assetIds.toSorted()).toEqual(assetIds.toSorted())
})

test('a package has the covers, protection and camera setup that its creator has chosen', async () => {
  const { show, build } = await creator()
  // The capital letters check that `clip.GIF` still counts as a GIF. The two orders differ in
  // their result: `folderOrder` is raised to 0, while `displayOrder` stays at -3.
  const own = { coverPath: 'E:\\cover.png', previewPath: 'E:\\clip.GIF', folderOrder: -3, displayOrder: -3 }
  const { manifest } = build({
    assetRules: { backgrounds_stage: { runtimeProtection: 'encrypted-vfs' } },
    presetOptions: { [show.id]: own } as unknown as LivePresetPublishOptions['presetOptions'],
    requiresCameraBinding: false,
    requiresVtsRestartForNewBackground: true,
  })
  expect(manifest.livePresets[0]).toMatchObject({
    cover: { mode: 'custom', path: 'E:\\cover.png' },
    preview: { image: 'E:\\cover.png', gif: 'E:\\clip.GIF' },
    folderOrder: 0,
    displayOrder: -3,
    compatibility: { requiresVtsRestartForNewBackground: true, requiresModelSpecificCameraBinding: false },
  })
  expect(manifest.assets.find(({ domain }) => domain === 'backgrounds')).toMatchObject({
    runtimeProtection: 'encrypted-vfs',
    protection: { mode: 'encrypted_payload', runtime: 'vfs', decryptPolicy: 'runtime_only' },
    payload: { encrypted: true },
  })
  // Without a cover or clip of the creator, the packaged background serves as both cover and
  // preview.
  expect(build().manifest.livePresets[0]).toMatchObject({
    cover: { mode: 'auto', assetId: 'backgrounds_stage' },
    preview: { image: 'payload/backgrounds/stage.png' },
  })
})

test('a published preset keeps its id when a new workflow above it wants the same one', async () => {
  const { launcher, show } = await creator()
  const { buildPackage } = await import('./package.ts')
  // The same workflow under another id, placed above the one that was published.
  const encore = { ...show, id: 'new' }
  const wanted = { livePresetId: 'opening' } as LivePresetPublishOptions['presetOptions'][string]
  const options = { ...plain, presetOptions: { new: wanted, [show.id]: wanted } }
  // Both presets want `opening`, but only `show` had it before. By place alone the new one would
  // get it. As the published preset comes first, the new one has to become `opening_2`.
  const published = { owners: {}, presets: { [show.id]: wanted } }
  const { presets } = buildPackage(launcher.tab('workflow'), [encore, show], options, published)
  expect(presets.map(({ livePresetId }) => livePresetId)).toEqual(['opening_2', 'opening'])
})
