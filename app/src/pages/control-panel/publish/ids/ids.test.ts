/*
 * Pins the exact ids, keys, versions and paths that publishing derives from names, and checks how
 * clashes between them are settled. The first table holds literal results of single calls. Later
 * tests build small resources, pass a whole list through `distinctAssetIds` and read the outcome
 * back with `livePresetAssetId`, since an id depends on the other resources in the list and on
 * earlier owners. Suffixes made from an identity are matched by form only, as 16 hex digits.
 */
import { expect, test, vi } from 'vitest'
import type { AccountUser } from '../../../../../../shared/account.ts'
import { bridge } from '../../../../services/fake-bridge.ts'
import { accountPage } from '../../../account/account-page.ts'

// Vitest lifts this call above the static imports, so the fake bridge starts loading before the
// modules under test.
vi.hoisted(() => import('../../../../services/fake-bridge.ts'))

import { livePresetAssetId, livePresetAssetIdsForResource, livePresetAudioAssetId } from './asset-ids.ts'
import { cameraStableKey } from './camera-key.ts'
import { distinctAssetIds } from './distinct-ids.ts'
import {
  livePresetAccountPackageDefaults,
  nextLivePresetPackageVersion,
  packageIdFromTitle,
  uniqueLivePresetId,
} from './package-names.ts'
import { livePresetPayloadPath } from './payload-path.ts'
import { itemSceneDependencyAssetId, itemSceneRuntimeFileName } from './scene-parts.ts'
import { safeFileName, shortHash, slug, stableIdentityToken } from './slug.ts'
import type { UsedResource } from './used-resource.ts'

// Runs before the table below, whose calls are made while the file loads and not inside a test.
bridge.reset()

/** These ids must never change: streamers' launchers find presets and assets by them. */
test.each([
  [slug('Stage Show!'), 'stage_show'],
  [slug('直播 预设'), '直播_预设'],
  [slug('a_ b'), 'a__b'],
  [slug(0), 'live_preset'],
  [stableIdentityToken('abc'), '1a47e90b2a3d491c'],
  [shortHash('abc'), '375fut'],
  [safeFileName('..a:b?.png.'), 'a_b_.png'],
  [packageIdFromTitle('My Show 包'), 'my_show_package'],
  [packageIdFromTitle('My Show Package'), 'my_show_package'],
  [nextLivePresetPackageVersion('01.02.09'), '1.2.10'],
  [nextLivePresetPackageVersion('v1.0.0'), '1.0.0'],
  [livePresetAssetId({ moduleId: 'backgrounds', type: 'background', id: 'Stage.png' }), 'backgrounds_stage_png'],
  [livePresetAssetId({ moduleId: 'postfx', type: 'co_light', id: 'Warm' }), 'coloroverlay_warm'],
  [livePresetAssetId({ moduleId: 'items', id: 'hat.png', meta: { assetId: 'Official:Hat' } }), 'Official:Hat'],
  [livePresetAssetId({ moduleId: 'cameras', type: 'camera', id: 'cam_1', name: '半身' }), 'cameras_official_half_body'],
  [livePresetAssetId({ moduleId: 'cameras', type: 'cameraFolder', id: 'f_1', name: 'Tour' }), 'cameras_f_1'],
  [livePresetAudioAssetId({ id: 'wf_1' }, { id: 'audio_1', name: 'song.mp3' }), 'audio_wf_1_audio_1'],
  [
    livePresetPayloadPath('backgrounds', 'b', { raw: { fileName: 'Stage.png' }, id: 'Stage' }),
    'payload/backgrounds/Stage.png',
  ],
  [livePresetPayloadPath('effects', 'e', { id: 'glow' }), 'payload/effects/glow.effects.json'],
  [livePresetPayloadPath('cameras', 'c', { id: 'cam_1' }), 'payload/cameras/c.json'],
])('publishing always makes the same name: %s', (made, expected) => {
  expect(made).toBe(expected)
})

// A generic `officialCameraKey` such as `live_preset` is used only when neither names nor ids give
// a key. Kana leaves an empty slug that is filtered out, so `ライト` falls through to `cam_7`.
test.each([
  [
    'a readable name, rather than a mark that every camera has',
    { name: 'Far left', meta: { officialCameraKey: 'live_preset' } },
    'far_left',
  ],
  ['its own id, where nothing is left of its name', { name: 'ライト', id: 'cam_7' }, 'cam_7'],
])('a published camera gets its key from %s', (_what, camera, key) => {
  expect(cameraStableKey({ moduleId: 'cameras', type: 'camera', ...camera })).toBe(key)
})

test('a preset whose name is a Windows device, such as AUX, gets a number in its id', () => {
  // Each name gets a new set, so the number can come only from the device check. It runs on the
  // slug, hence `Com1` matches as `com1`, and it compares the whole id, so `console` passes.
  expect(['AUX', 'Com1', 'console'].map(name => uniqueLivePresetId(name, new Set()))).toEqual([
    'aux_2',
    'com1_2',
    'console',
  ])
})

test('presets that would get the same id are numbered, also if the id is cut off', () => {
  const taken = new Set<string>()
  // Both long names are cut to the same 80 characters. The second is then shortened to 78 to make
  // room for `_2`, which keeps it within the limit.
  const ids = ['Stage', 'stage', 'x'.repeat(90), 'x'.repeat(85)].map(wanted => uniqueLivePresetId(wanted, taken))
  expect(ids).toEqual(['stage', 'stage_2', 'x'.repeat(80), `${'x'.repeat(78)}_2`])
})

test('the package id comes from the account’s id, or else from its mail address', () => {
  const packageOf = (user: AccountUser | null) => {
    // The defaults read this shared page state when called, so the profile must be set first.
    accountPage.profile = user && { user }
    return livePresetAccountPackageDefaults()
  }
  expect(packageOf({ user_id: 1001, username: '小满' })).toEqual({
    title: '小满官方直播预设包',
    packageId: 'creator_1001_official_live_presets',
  })
  // Without any id the key is the hash of the mail address, the same value that the table pins for
  // `shortHash('abc')`.
  expect(packageOf({ mail: 'abc' }).packageId).toBe('creator_375fut_official_live_presets')
  for (const user of [null, { user_id: 0 }]) expect(packageOf(user)).toEqual({ title: '', packageId: '' })
})

const file = (id: string, meta = {}): UsedResource => ({ moduleId: 'items', type: 'item', id, name: id, meta })
/**
 * Calls `distinctAssetIds` once for the whole list, then applies the function it returns to each
 * resource.
 */
const idsOf = (resources: readonly UsedResource[], owners = {}) =>
  resources.map(distinctAssetIds(resources, owners)).map(livePresetAssetId)

test('two files whose names give the same asset id get different ids, and keep them in the next version', () => {
  const [light, stage] = [file('ライト1.png'), file('ステージ1.png')]
  // Kana and the dot each become `_`, so both names give `items__1_png`. The first in the list
  // keeps it; `light` given again has the same identity and counts as no rival.
  const [first = '', second = ''] = idsOf([light, stage, light])
  expect(first).toBe('items__1_png')
  expect(second).toMatch(/^items__1_png_[0-9a-f]{16}$/)
  // Owners map an asset id to an identity, which is the domain and the resource's own name in
  // lower case. This entry outranks list order, so `light` keeps the plain id although `stage` now
  // comes first.
  const owners = { [first]: 'items:ライト1.png' }
  expect(idsOf([stage, light], owners)).toEqual([second, first])
  // An owner that is no longer in the list reserves nothing, so `stage` gets the plain id.
  expect(idsOf([stage], owners)).toEqual([first])
})

test('a file from an earlier package keeps its asset id in every step', () => {
  const brought = file('hat.png', { assetId: 'items__1_png' })
  // The declared id takes precedence over list order: the first file gets a suffix, and the plain
  // `hat.png` takes the declared id because it shares the identity of `brought`.
  const ids = idsOf([file('ライト1.png'), file('hat.png'), brought])
  expect(ids).toEqual([expect.stringMatching(/^items__1_png_/), 'items__1_png', 'items__1_png'])
})

test('two cameras with the same name get different asset ids, unless it is the name of an official framing', () => {
  const camera = (id: string, name: string) => ({ moduleId: 'cameras', type: 'camera', id, name })
  const ids = idsOf([camera('a', '新镜头'), camera('b', '新镜头'), camera('c', '半身'), camera('d', '半身')])
  expect(ids).toEqual([
    'cameras_新镜头',
    expect.stringMatching(/^cameras_新镜头_[0-9a-f]{16}$/),
    'cameras_official_half_body',
    'cameras_official_half_body',
  ])
})

test('an item scene gets its asset id from the files that it shows, not from its name', () => {
  const digest = 'a'.repeat(64)
  const hat = { bindingId: 'hat', sourceRelativePath: 'Props/Hat.png', contentSha256: digest }
  const template = { schema: 'tvr_vts_item_scene_template_v1', templateSha256: 'b'.repeat(64) }
  const scene = (sceneKey: string, part: object): UsedResource => {
    const raw = { sceneKey, portableTemplate: template, dependencies: [part] }
    return { moduleId: 'items', type: 'itemScene', id: sceneKey, raw }
  }
  const [tea, renamed, other] = [
    scene('Tea', hat),
    scene('Tea 2', hat),
    scene('Tea', { ...hat, contentSha256: digest.replace('a', 'c') }),
  ]
  const ids = [tea, renamed, other].map(livePresetAssetId)
  expect(ids[0]).toMatch(/^itemscenes_[0-9a-f]{16}$/)
  expect([ids[0] === ids[1], ids[0] === ids[2]]).toEqual([true, false])
  const hatId = itemSceneDependencyAssetId(tea, hat)
  // The prefix `items_content_png_` has 18 characters, so the limit of 80 leaves 62 of the
  // digest's 64.
  expect(hatId).toBe(`items_content_png_${'a'.repeat(62)}`)
  expect(livePresetAssetIdsForResource(tea)).toEqual([ids[0], hatId])
  // Launcher prefix and id are cut to 44 characters together: 10 + 18 + 16 digits of the digest.
  expect(itemSceneRuntimeFileName(tea, hat, hatId)).toBe(`TVR_SCENE_items_content_png_${'a'.repeat(16)}_Hat.png`)
  const page = { kind: 'html_composition', sourceRelativePath: 'Site', sourceIsDirectory: true }
  // Without a digest the id falls back to the slug of the path.
  expect(itemSceneDependencyAssetId(tea, page)).toBe('webcompositions_content_directory_site')
})
