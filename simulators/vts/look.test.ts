/*
 * Checks what changes the look of the scene: post-processing effects, tints of art meshes, physics
 * overrides and the color overlay. A simulator and a signed-in plugin are started before each
 * test, and some tests sign in a second plugin to see how two of them share a model. Results are
 * compared with the plugin's answers and with `vts.state()`, and polled for where a change comes
 * later or ends by itself.
 */
import { writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { effectPreset } from './effect-presets.ts'
import { type SimulatedVts, startSimulatedVts } from './index.ts'
import { type Hotkey, hotkeyTemplate } from './model-file.ts'
import { signedInPlugin, type TestPlugin } from './test-plugin.ts'

let vts: SimulatedVts
let plugin: TestPlugin
beforeEach(async () => {
  vts = await startSimulatedVts({ settings: { overlayDelay: 50, effectPresetsCached: 100 } })
  plugin = await signedInPlugin(vts.port)
})
afterEach(async () => {
  expect(vts.crashes()).toEqual([])
  await vts.stop()
})

/**
 * Effects are switched on unless `data` says otherwise. A bare request without `postProcessingOn`
 * switches them off.
 */
const update = (data: object) => plugin.ask('PostProcessingUpdateRequest', { postProcessingOn: true, ...data })
/**
 * Takes the values as an object, which can't hold a key twice. A test for duplicates therefore
 * needs two spellings of one ID.
 */
const setValues = (values: Record<string, string>, more = {}) => {
  const postProcessingValues = Object.entries(values).map(([configID, configValue]) => ({ configID, configValue }))
  return update({ setPostProcessingValues: true, postProcessingValues, ...more })
}

test('effect values are kept in range, presets replace them all, and events tell of both', async () => {
  await plugin.subscribe('PostProcessingEvent')
  // Both spellings of an ID are understood, and the state lists them in the lower-case form. The
  // strength of 7 is cut to 1.
  expect(await setValues({ 'bloom-strength': '7', Bloom_Quality: '3' })).toEqual({
    postProcessingActive: true,
    presetIsActive: false,
    activePreset: '',
    activeEffectCount: 1,
  })
  expect((await vts.state()).effects.values).toMatchObject({ 'bloom-strength': '1', 'bloom-quality': '3' })
  expect(await update({ setPostProcessingPreset: true, presetToSet: 'Warm evening' })).toMatchObject({
    activePreset: 'Warm evening',
    activeEffectCount: 1,
  })
  // The preset doesn't mention bloom, and still its strength is back at 0: a preset replaces
  // earlier values instead of adding to them.
  expect((await vts.state()).effects.values).toMatchObject({ 'bloom-strength': '0', 'color_grading-strength': '1' })
  await expect
    .poll(() => plugin.events('PostProcessingEvent').map(({ currentPreset }) => currentPreset))
    .toEqual(['', 'Warm evening'])
  expect(await plugin.ask('PostProcessingUpdateRequest')).toMatchObject({
    postProcessingActive: false,
    activePreset: '',
  })
})

test('a packed preset is read by VTube Studio alone', async () => {
  await vts.configure({ effectPresetShape: 'packed' })
  const file = path.join(vts.folders.effects, 'Closed.effects.json')
  writeFileSync(file, JSON.stringify(effectPreset('Closed', new Map([['vignette-strength', '1']]), 'packed')))
  expect(await update({ setPostProcessingPreset: true, presetToSet: 'Closed' })).toMatchObject({ activeEffectCount: 1 })
  // This preset loads in the test above, but not while the simulator expects the packed shape.
  expect(await update({ setPostProcessingPreset: true, presetToSet: 'Warm evening' })).toMatchObject({ errorID: 1203 })
})

test('wrong effect updates are refused and change nothing', async () => {
  // Valid JSON, but not in the shape of a preset, so it is refused like an unknown one.
  writeFileSync(path.join(vts.folders.effects, 'Flat.effects.json'), '{ "bloom-strength": "1" }')
  // Sent one by one, each with its own mistake: a long fade, values together with a preset, an
  // unusable preset, no values, a decimal comma, a missing texture, one ID in two spellings, and
  // an effect refused despite `usingRestrictedEffects`. The error IDs below follow this order.
  const refusals = [
    await update({ postProcessingFadeTime: 2.5 }),
    await setValues({ Bloom_Strength: '1' }, { setPostProcessingPreset: true }),
    await update({ setPostProcessingPreset: true, presetToSet: 'Flat' }),
    await setValues({}),
    await setValues({ Bloom_Strength: '0,5' }),
    await setValues({ SimpleOverlay_TextureFile: 'gone.png' }),
    await setValues({ Bloom_Strength: '1', 'bloom-strength': '1' }),
    await setValues({ Bloom_Strength: '1', ModelGlitch_StrengthPulse: '0' }, { usingRestrictedEffects: true }),
  ]
  expect(refusals.map(({ errorID }) => errorID)).toEqual([1201, 1202, 1203, 1204, 1204, 1204, 1205, 1206])
  await vts.user.openWindow()
  expect(await update({})).toMatchObject({ errorID: 1200 })
  // The refused requests asked to switch effects on as well, so `on` shows that not even this part
  // was carried out.
  expect((await vts.state()).effects).toMatchObject({ on: false, values: { 'bloom-strength': '0' } })
})

test('tints match names in any case, the last one wins, and they go with the session that made them', async () => {
  const other = await signedInPlugin(vts.port, 'Other plugin')
  const tint = (by: TestPlugin, colorR: number, nameExact: string[]) =>
    by.ask('ColorTintRequest', {
      colorTint: { colorR, colorG: 0, colorB: 0, colorA: 255 },
      artMeshMatcher: { nameExact },
    })
  const reds = async () =>
    Object.entries((await vts.state()).model?.tints ?? {}).map(([id, color]) => [id, color.r, color.mix])
  // `Tail1` isn't an art mesh of this model, so only two of the three names count.
  expect(await tint(plugin, 10, ['HAIRFRONT', 'HairBack', 'Tail1'])).toEqual({ matchedArtMeshes: 2 })
  await tint(other, 20, ['HairBack'])
  expect(await tint(plugin, 256, ['Face'])).toMatchObject({ errorID: 252 })
  expect(await reds()).toEqual([
    ['HairFront', 10, 1],
    ['HairBack', 20, 1],
  ])
  await plugin.close()
  // Only the tint of the plugin that is still connected remains.
  await expect.poll(() => reds()).toEqual([['HairBack', 20, 1]])
})

test('physics overrides end by themselves, and keep other plugins out until then', async () => {
  const other = await signedInPlugin(vts.port, 'Other plugin')
  const override = (id: string) => ({ windOverrides: [{ id, value: 1.5, overrideSeconds: 1 }] })
  expect(await plugin.ask('SetCurrentModelPhysicsRequest', override('unknown'))).toMatchObject({ errorID: 704 })
  expect(await plugin.ask('SetCurrentModelPhysicsRequest', override('PhysicsSetting1'))).toEqual({})
  // It asks for another group than the first plugin did, and is refused all the same: one plugin
  // holds the physics of the whole model.
  expect(await other.ask('SetCurrentModelPhysicsRequest', override('PhysicsSetting2'))).toMatchObject({ errorID: 702 })
  expect(await other.ask('GetCurrentModelPhysicsRequest')).toMatchObject({
    apiPhysicsOverridePluginName: 'Test plugin',
    physicsGroups: [{ windMultiplier: 1 }, {}, {}],
  })
  await expect.poll(async () => (await vts.state()).model?.physicsOverrides).toEqual([])
})

test('an overlay hotkey sets what it recorded, a moment later, and the whole API can fall silent over it', async () => {
  const overlay = (On: boolean): Hotkey => ({
    ...hotkeyTemplate,
    Name: `Overlay ${On}`,
    Action: 'ScreenColorOverlay',
    ColorOverlay: {
      ...hotkeyTemplate.ColorOverlay,
      On,
      IsStaticColor: true,
      StaticColor: { r: 1, g: 0.5, b: 0, a: 1 },
      BaseValue: 20,
      OverlayValue: 60,
      Smoothing: 100,
    },
  })
  await vts.user.changeModelSettings({ Hotkeys: [overlay(true), overlay(false)] })
  await vts.configure({ overlaySilence: 200 })
  const state = () => plugin.ask('SceneColorOverlayInfoRequest')
  const asked = performance.now()
  await plugin.ask('HotkeyTriggerRequest', { hotkeyID: 'Overlay true' })
  // The silence lasts 200 ms and holds back the answer. The limit is a little lower, as timers
  // aren't exact.
  expect(performance.now() - asked).toBeGreaterThan(190)
  // The static color 1, 0.5, 0 becomes 255, 128 (127.5 rounded) and 0. For blue only the base
  // value is left: 20 % of 255 is 51. Red shows that overlay values can exceed 255.
  const colors = { colorAvgR: 255, colorAvgG: 128, colorAvgB: 0, colorOverlayR: 357, colorOverlayB: 51 }
  expect(await state()).toMatchObject({ active: true, isWindowCapture: false, smoothing: 60, ...colors })

  await vts.configure({ overlaySilence: 0, overlayStaysActive: true })
  await plugin.ask('HotkeyTriggerRequest', { hotkeyID: 'Overlay false' })
  // With `overlayStaysActive`, the overlay is still reported as active after the hotkey for off,
  // but its color turns to white. Polled, as the change comes after `overlayDelay`.
  await expect.poll(() => state()).toMatchObject({ active: true, colorAvgG: 255, colorOverlayB: 255 })
})
