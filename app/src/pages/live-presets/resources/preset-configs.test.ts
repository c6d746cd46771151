/*
 * Checks the way from a preset's raw settings to the configs for the control panel: how keys are
 * cleaned, which key a camera gets, how renamed files are followed, and how duplicates and
 * unwanted domains are dropped. The presets are built with helpers, and install records are
 * registered in a map where a test needs them.
 */
import { expect, test, vi } from 'vitest'

// Hoisted code runs before the imports, so the fake bridge is loaded before modules that may need
// it.
vi.hoisted(() => import('../../../services/fake-bridge.ts'))

import { dependenciesOf } from '../dependencies.ts'
import { assetOf, presetOf, settingOf } from '../fake-presets.ts'
import { buildInstalledAssetRecord } from '../install/asset-records.ts'
import { InstalledAssetMap } from '../install/installed-assets.ts'
import { managedDependencyKey, officialCameraDependencyKey } from './managed-ids.ts'
import { resourceConfigsFromLivePreset } from './preset-configs.ts'

// In the first case, trimming leaves `my:camera / 1.`, then the colon, the slash and both spaces
// become underscores and the final dot goes. The second case shrinks to a single underscore, which
// is stripped, so the fallback `asset` remains.
test.each([
  ['  my:camera / 1. ', 'my_camera___1'],
  ['<>| \t', 'asset'],
  ['_舞台 灯光_', '舞台_灯光'],
  ['x'.repeat(100), 'x'.repeat(80)],
])('an installed asset called %j gets the key %j', (text, key) => {
  expect(managedDependencyKey(text)).toBe(key)
})

test('an official camera has the same key in all packages, any other keeps its own id', () => {
  const meta = { officialCameraKey: 'official:close_face' }
  // The shared key in `meta` comes before the id `cam_1`, and its colon is replaced.
  expect(officialCameraDependencyKey(settingOf('cameras', 'a', { id: 'cam_1', meta }))).toBe('official_close_face')
  expect(officialCameraDependencyKey(settingOf('cameras', 'b', { id: 'cam_far', name: 'Far' }))).toBe('cam_far')
})

test('settings for a file that was renamed at its installation do not reach the user’s file with the old name', () => {
  const items = assetOf('items', 'hat.png', { configData: { load: { size: 1 } } })
  const background = assetOf('backgrounds', 'stage.png')
  // `stage` has no file extension here, so the test also covers matching by spelling.
  // `user_background` belongs to no dependency and must stay.
  const folder = { domain: 'backgrounds', id: 'f', data: { members: ['stage', 'user_background'] } }
  const preset = presetOf([items, background], {
    resourceConfigs: [{ domain: 'items', id: 'hat.png', data: {} }, folder],
  })
  // Rewriting must work on copies, so the preset's own settings are compared with this clone at
  // the end.
  const before = structuredClone(preset.resourceConfigs)
  const installed = new InstalledAssetMap()
  for (const [index, fileName] of ['hat_x.png', 'stage_x.png'].entries()) {
    const dependency = dependenciesOf(preset)[index]
    if (!dependency) continue
    // Plays the answer of an installation that had to choose another file name.
    const told = { fileName, collisionRenamed: true, requestedName: dependency.listed.assetId }
    installed.register(dependency, buildInstalledAssetRecord(dependency.listed.domain, dependency, told, ''))
  }
  const configs = resourceConfigsFromLivePreset(preset, { installedAssets: installed })
  // The hat has settings in the preset's list and in the asset itself. Both end up as `hat_x.png`,
  // so one entry is left.
  expect(configs.map(({ domain, id, fileName }) => [domain, id, fileName])).toEqual([
    ['items', 'hat_x.png', 'hat_x.png'],
    ['backgrounds', 'f', undefined],
  ])
  expect(configs[1]?.data.members).toEqual(['stage_x', 'user_background'])
  expect(preset.resourceConfigs).toEqual(before)
})

test('a preset’s settings come without duplicates, for the wanted domains only', () => {
  const preset = presetOf(
    [settingOf('cameras', 'cam', { id: 'cam_close', name: 'Close', size: 3 }), settingOf('colorOverlay', 'light', {})],
    {
      resourceConfigs: [
        { domain: 'cameras', id: 'cam_close', data: { id: 'cam_close', size: 1 } },
        { domain: 'physicsWind', id: 'physics_wind', data: { strength: 2 } },
        { domain: 'expressions', id: 'smile', data: {} },
      ],
    },
  )
  const idsFor = (...domains: readonly string[]) =>
    resourceConfigsFromLivePreset(preset, { installedAssets: new Map(), domains }).map(({ id }) => id)
  // The preset's own list comes before settings found in assets, so `light` is last. `smile` is
  // dropped because expressions have no panel settings.
  expect(idsFor()).toEqual(['cam_close', 'physics_wind', 'light'])
  // The capital letter must not matter, and backgrounds bring the wind along.
  expect(idsFor('Backgrounds')).toEqual(['physics_wind'])
  const [camera] = resourceConfigsFromLivePreset(preset, { installedAssets: new Map() })
  // Size 1 from the preset's list wins over size 3 from the asset.
  expect(camera).toMatchObject({ data: { size: 1, meta: { packageId: 'stage' } } })
})
