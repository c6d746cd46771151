/*
 * Runs the live VTube Studio actions from end to end: a test calls an action through the shared
 * bridge and then checks the answer, the requests that reached the simulator, the simulator's own
 * state or the files in its folders. The simulator also plays the user, who loads models and opens
 * windows, and it can be told to refuse, delay or drop an answer. One `vts` variable serves all
 * tests, and the hook before each test resets only faults, model and request lists. Effects,
 * preset files and hotkey keys are not reset there, so tests that change them put them back or
 * rely on their order.
 */
import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { delay } from '../../../shared/async/time-limit.ts'
import type { AnyAnswer } from '../../../shared/results.ts'
import { type SimulatedVts, startSimulatedVts } from '../../../simulators/vts/index.ts'
import { inky, nimbus } from '../fixtures/sample-models.ts'
import { bridge, useBridge } from '../fixtures/shared-bridge.ts'
import { launcherHotkeyID } from '../hotkey-marks.ts'
import { saveOverlayPreset } from '../overlay-presets.ts'

let vts: SimulatedVts

// The short load times keep the many model loads here quick. The simulator is both kept in `vts`,
// for the tests to steer, and returned, for the fixture to connect to.
useBridge(async () => {
  vts = await startSimulatedVts({ settings: { modelLoadTime: 50, modelLoadPause: 100 } })
  return vts
})
// The order matters: faults go first so that a leftover one can't spoil the model load, and the
// lists are cleared last so that this load isn't counted among a test's own requests. Inky is
// loaded only if another model, or none, is on stage.
beforeEach(async () => {
  await vts.clearFaults()
  if ((await vts.state()).model?.id !== inky) await vts.user.loadModel(inky)
  vts.clearLists()
})

/**
 * Members stay `unknown`, so a test has to match or convert a value before it uses it.
 */
interface Listed {
  readonly [name: string]: unknown
}
/**
 * This is a cast without a check: if the answer has no such member, the result is undefined and
 * the caller's `find` or `filter` throws.
 */
const listIn = (result: AnyAnswer, member: string) => result[member] as readonly Listed[]
/**
 * Asks the bridge anew at each call, so it shows the state after the latest action. An unknown
 * name doesn't throw: the result then holds nothing but a `hotkeyID` with the text "undefined".
 */
const hotkeyNamed = async (name: string) => {
  const hotkey = listIn(await bridge.call('get_hotkeys'), 'hotkeys').find(each => each.name === name)
  return { ...hotkey, hotkeyID: String(hotkey?.hotkeyID) }
}

// The five actions run at the same time, and each must resolve with a failure instead of
// rejecting. The wording is part of the contract, since callers search the error text for it.
test('without a model the reads say so in the words that callers look for', async () => {
  await vts.user.loadModel(null)
  const actions = ['get_current_model', 'get_hotkeys', 'get_model_position', 'physics_wind', 'reload_model']
  for (const result of await Promise.all(actions.map(action => bridge.call(action)))) {
    expect(result).toMatchObject({ success: false, error: expect.stringContaining('当前没有加载模型') })
  }
})

test('models are listed with icon and folder, and loaded when VTube Studio allows it', async () => {
  const { models, currentModelID } = await bridge.call('available_models')
  expect(currentModelID).toBe(inky)
  expect(models).toContainEqual({
    modelID: nimbus,
    modelName: 'Nimbus',
    vtsModelName: 'Nimbus.vtube.json',
    iconBase64: expect.stringMatching(/^(data:image\/png;base64,|file:)/),
    isBuiltinAsset: false,
    path: path.join(vts.folders.models, 'Nimbus'),
    source_type: 'plain',
  })

  // The first two load requests are refused with 153, so the call below succeeds only if the
  // action keeps trying until at least the third request.
  await vts.addFault('ModelLoadRequest', { answer: 153, times: 2 })
  expect(await bridge.call('load_model', { model_id: nimbus })).toMatchObject({
    success: true,
    model: { modelID: nimbus, modelName: 'Nimbus' },
  })
  // An id of the right length that no model has must come back with VTube Studio's own error
  // number.
  expect(await bridge.call('load_model', { model_id: '0'.repeat(32) })).toMatchObject({ success: false, errorID: 152 })
})

// The expression and the position are set first because a plain load would lose them. They are
// read from the simulator afterwards, not from the bridge, so a remembered value can't pass for a
// restored one.
test('a reload keeps the model, its expressions and its place', async () => {
  const { hotkeyID } = await hotkeyNamed('Blush')
  await bridge.call('trigger_hotkey', { hotkey_id: hotkeyID })
  await bridge.call('move_model', { positionX: 0.5, size: -20 })
  expect(await bridge.call('reload_model')).toEqual({ success: true })
  const { model } = await vts.state()
  expect(model).toMatchObject({ id: inky, expressions: { 'blush_soft.exp3.json': true } })
  // The size goes through floating-point arithmetic on its way, so it is compared with a
  // tolerance.
  expect(model?.position).toMatchObject({ positionX: 0.5, size: expect.closeTo(-20) })
})

test('hotkeys show their keys and whether their expression is on', async () => {
  const before = await hotkeyNamed('Angry')
  expect(before).toMatchObject({ type: 'ToggleExpression', file: 'angry.exp3.json', active: false })
  expect(await bridge.call('trigger_hotkey', { hotkey_id: before.hotkeyID })).toEqual({ success: true })
  expect(await hotkeyNamed('Angry')).toMatchObject({ active: true })
  // Needs the keys that the model file starts with. The test that clears all keys comes later, and
  // the hook before each test doesn't bring them back.
  expect(await hotkeyNamed('Tears')).toMatchObject({
    triggers: { Trigger1: 'LeftControl', Trigger2: 'N3', Trigger3: '' },
  })

  await bridge.call('deactivate_all_expressions')
  const { expressionStates } = await bridge.call('expression_state')
  // Checks two things at once: the model has exactly six expressions, and each is off, including
  // the one that was just switched on.
  expect(Object.values(expressionStates as object)).toEqual(Array(6).fill(false))
})

test('a hotkey that VTube Studio did not take is fired once more, a lost one never', async () => {
  const { hotkeyID } = await hotkeyNamed('Star eyes')
  // A fault without `times` is used up by one request. The first try is refused with 203 and the
  // second goes through, which makes two requests.
  await vts.addFault('HotkeyTriggerRequest', { answer: 203 })
  expect(await bridge.call('trigger_hotkey', { hotkey_id: hotkeyID })).toEqual({ success: true })
  expect(vts.requests('HotkeyTriggerRequest')).toHaveLength(2)

  // The simulator carries this request out but sends no answer. From outside that looks the same
  // as a request that never arrived, and firing again could run the hotkey twice. The count may
  // therefore rise by one only, from 2 to 3.
  await vts.addFault('HotkeyTriggerRequest', { answer: 'none', carriedOut: true })
  const lost = await bridge.call('trigger_hotkey', { hotkey_id: hotkeyID })
  expect(lost).toMatchObject({ success: false, reason: 'connection' })
  expect(vts.requests('HotkeyTriggerRequest')).toHaveLength(3)
})

test('a hotkey that is unknown, and one that VTube Studio cannot run now, are told apart', async () => {
  const { hotkeyID } = await hotkeyNamed('Star eyes')
  const unknown = await bridge.call('trigger_hotkey', { hotkey_id: 'f'.repeat(32) })
  expect(unknown).toMatchObject({ success: false, errorID: 202 })
  await vts.user.openWindow()
  const refused = await bridge.call('trigger_hotkey', { hotkey_id: hotkeyID })
  // The window is closed before the result is checked, so a failed check doesn't leave it open for
  // the tests that follow.
  await vts.user.closeWindow()
  expect(refused).toMatchObject({ success: false, errorID: 205 })
})

test('keys are bound in the model file and refused when VTube Studio has none of that name', async () => {
  const { hotkeyID } = await hotkeyNamed('Angry')
  // Sends `Trigger1` alone. The other two keys are then expected to be empty, so an update
  // replaces the whole set of keys and doesn't merge into it.
  const bind = (id: string, Trigger1: string) =>
    bridge.call('update_hotkey_triggers', { hotkey_id: id, triggers_json: JSON.stringify({ Trigger1 }) })
  expect(await bind(hotkeyID, 'F9')).toEqual({ success: true })
  expect(await hotkeyNamed('Angry')).toMatchObject({ triggers: { Trigger1: 'F9', Trigger2: '', Trigger3: '' } })
  expect(await bind(hotkeyID, 'Enter')).toMatchObject({ success: false })
  expect(await bind('f'.repeat(32), 'F8')).toMatchObject({ success: false, missingHotkeyIDs: ['f'.repeat(32)] })

  // The batch form takes an object with hotkey ids as its keys, where the single form takes the id
  // as a separate field.
  const updates_json = JSON.stringify({ [hotkeyID]: { Trigger1: 'F10' } })
  expect(await bridge.call('update_multiple_hotkey_triggers', { updates_json })).toEqual({ success: true })
  expect(await bridge.call('clear_all_triggers')).toEqual({ success: true, cleared: 6 })
  expect(await hotkeyNamed('Angry')).toMatchObject({ triggers: { Trigger1: '' } })
  // This hotkey is checked by its second key, to show that clearing isn't limited to `Trigger1`.
  expect(await hotkeyNamed('Clear expressions')).toMatchObject({ triggers: { Trigger2: '' } })
})

test('effect presets are applied, also one that only we can read, and all effects go off together', async () => {
  const listed = await bridge.call('get_pp_state')
  expect(listed).toMatchObject({ success: true, activePreset: '', presets: ['Dreamy glow', 'Warm evening'] })
  expect(await bridge.call('activate_pp_preset', { presetName: 'Warm evening' })).toMatchObject({
    activePreset: 'Warm evening',
    activeEffectCount: 1,
  })

  // VTube Studio refuses the preset by name once. The action must then read the preset file itself
  // and send its values, which is why the bloom strength of 0.8 is looked up in the simulator
  // below.
  await vts.addFault('PostProcessingUpdateRequest', { answer: 1203 })
  expect(await bridge.call('activate_pp_preset', { presetName: 'Dreamy glow' })).toMatchObject({
    success: true,
    activePreset: 'Dreamy glow',
  })
  expect(await bridge.call('get_pp_state')).toMatchObject({ activePreset: 'Dreamy glow', activeEffectCount: 1 })
  expect((await vts.state()).effects.values).toMatchObject({ 'bloom-strength': '0.8' })

  expect(await bridge.call('deactivate_all_pp', { fadeTime: 9 })).toMatchObject({ success: true, activeEffectCount: 0 })
  expect(await bridge.call('get_pp_state')).toMatchObject({ activePreset: '' })
  // Here no fault is set: the preset exists neither for VTube Studio nor as a file, so the refusal
  // reaches the caller.
  expect(await bridge.call('activate_pp_preset', { presetName: 'Nowhere' })).toMatchObject({ errorID: 1203 })
})

test('a preset whose file only VTube Studio can read can be edited on stage, and is never saved over', async () => {
  await bridge.call('activate_pp_preset', { presetName: 'Warm evening' })
  const file = path.join(vts.folders.effects, 'Warm evening.effects.json')
  const content = readFileSync(file)
  // The file stays valid JSON, but `Values` is a text that can't be used as settings. The effect
  // list must then come from what is on stage.
  writeFileSync(file, '{ "Values": "sealed" }')
  const effects = listIn(await bridge.call('get_pp_effects_detail', { presetName: 'Warm evening' }), 'effects')
  expect(effects.find(effect => effect.enumID === 'ColorGrading')).toMatchObject({ effectIsActive: true })
  // Saving would replace content that can't be read and so can't be carried over. The action has
  // to refuse and leave the file exactly as it was.
  expect(await bridge.call('save_pp_preset', { pp_preset_name: 'Warm evening' })).toMatchObject({ success: false })
  expect(readFileSync(file, 'utf8')).toBe('{ "Values": "sealed" }')
  // A later test parses this file and activates the preset, so the original bytes must be back.
  writeFileSync(file, content)
  await bridge.call('deactivate_all_pp')
})

test('single effect values leave out what is restricted, and can be saved and read as a preset', async () => {
  // Both ids name the same setting in different spellings. The later entry wins, so 0.5 and not
  // 0.25 is expected in the saved preset.
  const values = [
    { configID: 'Bloom_Strength', configValue: '0.25' },
    { configID: 'bloom-strength', configValue: '0.5' },
  ]
  const [restricted] = listIn(await bridge.call('get_pp_effects_detail'), 'effects').filter(
    effect => effect.effectIsRestricted,
  )
  const [entry] = (restricted?.configEntries ?? []) as readonly Listed[]
  // The third value belongs to a restricted effect. It is left out although `usingRestricted` is
  // set, so the count stays at 1, for Bloom, and the message says so.
  values.push({ configID: String(entry?.enumID), configValue: '1' })
  const result = await bridge.call('update_pp_values', { valuesJson: JSON.stringify(values), usingRestricted: true })
  expect(result).toMatchObject({ success: true, activeEffectCount: 1, message: expect.stringContaining('Restricted') })

  // `slice(2)` leaves only the restricted value. Nothing remains to be sent, yet the call succeeds
  // and still counts Bloom from the update before.
  const onlyRestricted = { valuesJson: JSON.stringify(values.slice(2)), usingRestricted: true }
  expect(await bridge.call('update_pp_values', onlyRestricted)).toMatchObject({ success: true, activeEffectCount: 1 })

  expect(await bridge.call('save_pp_preset', { pp_preset_name: 'Mine' })).toEqual({ success: true })
  // With all effects off, the values read next can come only from the saved file.
  await bridge.call('deactivate_all_pp')
  const effects = listIn(await bridge.call('get_pp_effects_detail', { presetName: 'Mine' }), 'effects')
  const bloom = effects.find(effect => effect.enumID === 'Bloom')
  expect(bloom).toMatchObject({ effectIsActive: true })
  expect(bloom?.configEntries).toContainEqual(
    expect.objectContaining({ enumID: 'Bloom_Strength', type: 'float', floatValue: 0.5, floatMin: 0 }),
  )
  // Each case fails for its own reason: a name that leads out of the folder, text that isn't JSON,
  // and a preset that doesn't exist. The action is passed as the message so that a failure names
  // its case.
  for (const [action, payload] of [
    ['save_pp_preset', { pp_preset_name: '../Mine' }],
    ['update_pp_values', { valuesJson: 'no list' }],
    ['get_pp_effects_detail', { presetName: 'Nowhere' }],
  ] as const) {
    expect(await bridge.call(action, payload), action).toMatchObject({ success: false })
  }
})

test('a preset that is saved over keeps new values and those that VTube Studio hides, and is the one on stage', async () => {
  const file = path.join(vts.folders.effects, 'Warm evening.effects.json')
  const stored = JSON.parse(readFileSync(file, 'utf8'))
  // This entry stands for a setting that VTube Studio doesn't report. A save built only from the
  // reported values would drop it, so it must be taken over from the old file.
  const hidden = { ID: 'model_glitch-strength_pulse', Value: '0.7' }
  writeFileSync(file, JSON.stringify({ ...stored, EffectConfigs: [...stored.EffectConfigs, hidden] }))
  await bridge.call('activate_pp_preset', { presetName: 'Warm evening' })
  const values = [
    { configID: 'ColorGrading_Strength', configValue: '1' },
    { configID: 'ColorGrading_HueShift', configValue: '90' },
  ]
  await bridge.call('update_pp_values', { valuesJson: JSON.stringify(values) })
  // Once a value differs from the preset, no preset counts as active. Saving under the name makes
  // it active again.
  expect(await bridge.call('get_pp_state')).toMatchObject({ activePreset: '' })
  await bridge.call('save_pp_preset', { pp_preset_name: 'Warm evening' })
  expect(JSON.parse(readFileSync(file, 'utf8')).EffectConfigs).toContainEqual(hidden)
  expect(await bridge.call('get_pp_state')).toMatchObject({ activePreset: 'Warm evening', activeEffectCount: 1 })
  // Switching everything off and applying the preset again proves that the hue shift of 90 was
  // stored in the file and wasn't merely still on stage.
  await bridge.call('deactivate_all_pp')
  await bridge.call('activate_pp_preset', { presetName: 'Warm evening' })
  expect((await vts.state()).effects.values).toMatchObject({ 'color_grading-hue_shift': '90' })

  await bridge.call('save_pp_preset', { pp_preset_name: 'Warm evening' })
  // The active preset must not outlive a restart of VTube Studio. The state is polled because the
  // bridge needs a moment to connect again.
  await vts.quit()
  await vts.start()
  await expect.poll(() => bridge.call('get_pp_state')).toMatchObject({ activePreset: '' })
})

test('an overlay preset gets its hotkey by one reload and then sets its state', async () => {
  const trigger = (presetId: string, reloadIfNeeded: boolean) =>
    bridge.call('co_trigger', { opts: { presetId, reloadIfNeeded } })
  // Without leave to reload, a hotkey that the loaded model lacks is reported as invalid. With
  // leave, the model is reloaded and the same call succeeds.
  expect(await trigger('builtin_off', false)).toMatchObject({ errorID: 202, reason: 'invalid_hotkey' })
  expect(await bridge.call('co_needs_reload')).toMatchObject({ needsReload: true })
  expect(await trigger('builtin_off', true)).toEqual({ success: true })
  expect(await trigger('builtin_off', true)).toEqual({ success: true })
  // Counted after the reload, so the equal count further down shows that the hotkey now works
  // without another load.
  const loads = vts.requests('ModelLoadRequest').length
  expect(loads).toBeGreaterThan(0)
  expect(await trigger('builtin_off', false)).toEqual({ success: true })
  expect(vts.requests('ModelLoadRequest')).toHaveLength(loads)
  expect(vts.requests('HotkeyTriggerRequest').at(-1)?.data).toEqual({
    hotkeyID: launcherHotkeyID('overlay', 'builtin_off'),
  })
  expect(await bridge.call('co_status')).toMatchObject({
    overlay: { active: false, baseBrightness: 0, colorAvgR: 255 },
  })
  expect((await trigger('', true)).error).toContain('需要指定')
  expect((await trigger('custom_gone', true)).error).toContain('未找到预设')
})

test('what VTube Studio shows of an overlay is what its preset says', async () => {
  const values = { base_value: 20, overlay_value: 70, smoothing: 30, include_items: true }
  // Colour parts run from 0 to 1 here and from 0 to 255 in VTube Studio, rounded: 0.5 × 255 =
  // 127.5 becomes 128, and 0.25 × 255 = 63.75 becomes 64.
  const pink = { ...values, is_static_color: true, static_color: { r: 1, g: 0.5, b: 0.25, a: 1 } }
  const presets = {
    custom_pink: pink,
    win_screen: { ...values, is_static_color: false, display_id: '\\\\.\\DISPLAY1' },
    win_game: { ...values, is_static_color: false, include_items: false, window_name: 'Some game' },
  }
  for (const [id, preset] of Object.entries(presets)) {
    await saveOverlayPreset(preset, id, { newIdBegins: 'custom_', keepExisting: false })
  }
  const shown = { active: true, baseBrightness: 20, colorBoost: 70, smoothing: 30 }
  for (const [presetId, expected] of [
    ['custom_pink', { itemsIncluded: true, isWindowCapture: false, colorAvgR: 255, colorAvgG: 128, colorAvgB: 64 }],
    ['win_screen', { itemsIncluded: true, isWindowCapture: false }],
    ['win_game', { itemsIncluded: false, isWindowCapture: true }],
  ] as const) {
    expect(await bridge.call('co_trigger', { opts: { presetId } })).toEqual({ success: true })
    const status = () => bridge.call('co_status')
    // The trigger is answered before the overlay has necessarily changed, so the status is polled.
    // The preset id in the message tells which one failed.
    await expect.poll(status, { message: presetId }).toMatchObject({ overlay: { ...shown, ...expected } })
  }
})

test('a window that keeps the model from being changed is named soon', async () => {
  await vts.user.openWindow()
  const began = performance.now()
  const refusal = { success: false, errorID: 154, error_en: expect.stringContaining('open windows') }
  expect(await bridge.call('load_model', { model_id: nimbus })).toMatchObject(refusal)
  // An open window can last as long as the user likes, so the action must give up early and name
  // the cause instead of waiting on.
  expect(performance.now() - began).toBeLessThan(4500)
  await vts.user.closeWindow()
  expect(await bridge.call('load_model', { model_id: nimbus })).toMatchObject({ success: true })
})

test('the model moves as far as told, over a long time in the background', async () => {
  await bridge.call('move_model', { positionX: 0, positionY: 0, rotation: 350, size: 0 })
  // The position is limited to 1000 and the rotation wraps, 370 − 360 = 10. Were the rotation
  // added to the 350 from before, it would end at 0. Height and size are left out here and keep
  // their values.
  await bridge.call('move_model', { positionX: 5000, rotation: 370, relative: false })
  expect(await bridge.call('get_model_position')).toEqual({
    success: true,
    positionX: 1000,
    positionY: 0,
    rotation: 10,
    size: 0,
  })
  await bridge.call('move_model', { positionX: 0 })

  const started = performance.now()
  expect(await bridge.call('move_model', { positionX: 1, time: 2.4 })).toEqual({ success: true })
  // The move takes 2.4 seconds but is answered at once, so the caller isn't held up.
  expect(performance.now() - started).toBeLessThan(500)
  // Half of the time has passed, so the model should be near the middle. The wide bounds allow for
  // easing and for a slow machine.
  await delay(1200)
  const onTheWay = await bridge.call('get_model_position')
  expect(onTheWay.positionX).toBeGreaterThan(0.2)
  expect(onTheWay.positionX).toBeLessThan(0.9)
  // A new move has to end the one in the background. If that one went on, its next steps would
  // pull the model away from -1 within the 100 ms.
  await bridge.call('move_model', { positionX: -1 })
  await delay(100)
  expect(await bridge.call('get_model_position')).toMatchObject({ positionX: -1 })
})

test('a long move goes on after a stutter', async () => {
  await bridge.call('move_model', { positionX: 0 })
  await bridge.call('move_model', { positionX: 1, time: 2.2 })
  await delay(300)
  // VTube Studio stops answering in the middle of the move. The move must survive this and still
  // reach exactly 1.
  await vts.beSilent(1500)
  await expect.poll(async () => (await vts.state()).model?.position.positionX).toBe(1)
})

test('while VTube Studio is slow, only the newest move waits', async () => {
  await bridge.call('move_model', { positionX: 0 })
  // Drops the request that set the start position, so that only the four moves below are counted.
  vts.clearLists()
  await vts.addFault('MoveModelRequest', { answerLate: 200 })
  const results = await Promise.all([1, 2, 3, 4].map(step => bridge.ask('move_model', { positionX: step / 10 })))
  // The move to 0.1 is under way and its answer is late. Of those waiting, 0.3 replaces 0.2 and
  // 0.4 replaces 0.3, so the middle two are marked as skipped and never sent.
  expect(results.map(result => result.skipped === true)).toEqual([false, true, true, false])
  expect(vts.requests('MoveModelRequest').map(({ data }) => data.positionX)).toEqual([0.1, 0.4])
})

test('wind blows on base and groups and is taken back', async () => {
  const blow = (opts: object) => bridge.call('physics_wind', { opts })
  // The base wind loses its sign and is rounded, from -40.4 to 40. `maxGroups: 1` limits the
  // multiplier and the strength to the first physics group; the empty group id marks the base.
  expect(await blow({ baseWind: -40.4, windMultiplier: 1.5, strength: 1.2, overrideSeconds: 5, maxGroups: 1 })).toEqual(
    {
      success: true,
    },
  )
  expect((await vts.state()).model?.physicsOverrides).toEqual(
    expect.arrayContaining([
      { kind: 'wind', groupID: '', value: 40 },
      { kind: 'wind', groupID: 'PhysicsSetting1', value: 1.5 },
      { kind: 'strength', groupID: 'PhysicsSetting1', value: 1.2 },
    ]),
  )
  // With `enabled: false` the given wind of 40 is ignored and 0 is sent in its place, which takes
  // the earlier wind back.
  await blow({ enabled: false, baseWind: 40, strength: 2, overrideSeconds: 0.6 })
  expect((await vts.state()).model?.physicsOverrides).toContainEqual({ kind: 'wind', groupID: '', value: 0 })
})

test('a model without a readable file still shows its hotkeys', async () => {
  const file = path.join(vts.folders.models, 'Inky', 'Inky.vtube.json')
  const content = readFileSync(file)
  rmSync(file)
  // The hotkeys themselves come from VTube Studio and only the keys from the model file, so
  // without the file the list stays and the keys are empty. Clearing has nothing to write to and
  // must fail.
  expect(await hotkeyNamed('Tears')).toMatchObject({ triggers: { Trigger1: '' } })
  expect(await bridge.call('clear_all_triggers')).toMatchObject({ success: false })
  writeFileSync(file, content)
})
