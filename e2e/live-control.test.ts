/*
 * Operates the loaded model, its hotkeys, colours, effects, overlays and movement through the
 * panel and verifies the outcome in a simulated VTube Studio. The tests compare the answer of an
 * operation with `vts.state()`, with the requests that arrived or with the files on disk. They
 * share one launcher and one simulator; before each test `beforeEach` puts Inky back on the stage
 * and empties the lists, but colours, effects and revision numbers carry over. The last part
 * provokes failures, first with wrong arguments and then by taking away the model and VTube Studio
 * itself.
 */
import { readdirSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest'
import type { UnknownRecord } from '../shared/records.ts'
import type { SimulatedVts } from '../simulators/vts/index.ts'
import { type Launcher, startLauncher, startSimulatedVts } from './launcher.ts'
import { eventually, type Operation, panelOf } from './panel.ts'

/** What the control panel does with the loaded model, checked in VTube Studio. */

const inky = 'f0c5a11e000000000000000000000001'
const nimbus = 'f0c5a11e000000000000000000000002'
/**
 * Has the length of a real id, so it passes as well-formed and fails because nothing carries it.
 */
const unknown = 'f'.repeat(32)

let vts: SimulatedVts
let launcher: Launcher
const panel = panelOf(() => launcher)

beforeAll(async () => {
  // Short times keep the many loads and reloads quick. The overlay still gets a small delay, which
  // is why its state is polled below.
  vts = await startSimulatedVts({ settings: { modelLoadTime: 50, modelLoadPause: 0, overlayDelay: 20 } })
  launcher = await startLauncher({ vtsRoot: vts.folder })
})

beforeEach(async () => {
  // Faults go first, since one left over from a failed test could disturb the steps after it.
  await vts.clearFaults()
  // A load may still be running from the test before, and the model read in the next line could
  // then change a moment later.
  await eventually(async () => (await vts.state()).loadingModel).toBe(false)
  if ((await vts.state()).model?.id !== inky) await vts.user.loadModel(inky)
  // Comes last, so that requests caused by this preparation do not appear in the lists a test
  // looks at.
  vts.clearLists()
})

afterAll(async () => {
  await launcher?.close()
  expect(vts.crashes()).toEqual([])
  await vts.stop()
})

/**
 * Reads the state afresh on each call. An empty stage throws a clear message here, before a caller
 * stumbles over a null model.
 */
async function modelOnStage() {
  const { model } = await vts.state()
  if (!model) throw new Error('The stage is empty')
  return model
}

describe('models', () => {
  test('are listed, loaded and loaded again', async () => {
    const { models, currentModelID } = await panel('cpGetAvailableModels')
    expect(models).toContainEqual(expect.objectContaining({ modelID: nimbus, modelName: 'Nimbus' }))
    expect(currentModelID).toBe(inky)

    expect(await panel('cpLoadModel', nimbus)).toMatchObject({ success: true, model: { modelName: 'Nimbus' } })
    // Reads the stage without waiting, so the answer to a load may come no earlier than the model
    // itself.
    expect((await modelOnStage()).id).toBe(nimbus)
    expect(await panel('cpGetCurrentModel')).toMatchObject({ model: { modelID: nimbus } })

    // Drops the load request from above. What remains afterwards is the reload, which must be one
    // plain load request for the model already on the stage.
    vts.clearLists()
    expect(await panel('cpReloadModel')).toMatchObject({ success: true })
    expect(vts.requests('ModelLoadRequest').map(({ data }) => data)).toEqual([{ modelID: nimbus }])
  })

  test('a load that VTube Studio carries out and calls a failure counts, one of an unknown model does not', async () => {
    // VTube Studio loads the model and yet answers with error 152. The panel has to look at what
    // is on the stage instead of relying on the answer. For the unknown model the same error comes
    // without any change, and there it counts as a failure.
    await vts.addFault('ModelLoadRequest', { answer: 152, carriedOut: true })
    expect(await panel('cpLoadModel', nimbus)).toMatchObject({ success: true, model: { modelID: nimbus } })
    expect(await panel('cpLoadModel', unknown)).toMatchObject({ success: false, code: 'ERROR', data: { errorID: 152 } })
    expect((await modelOnStage()).id).toBe(nimbus)
  })

  test('reads of the same thing at the same moment reach VTube Studio once', async () => {
    await panel('cpGetCurrentModel')
    vts.clearLists()
    // Holds the first answer back for a second, so that the other two reads surely fall into the
    // waiting time. It applies to three requests, as reads that were not joined would have to be
    // slow too.
    await vts.addFault('CurrentModelRequest', { delay: 1000, times: 3 })
    // Runs in the page, where the three calls start in the same moment; calls made one by one from
    // here would be less close together.
    const answers = await launcher.evaluate(
      'Promise.all([1, 2, 3].map(() => apiService.cpGetCurrentModel().then(answer => answer.model.modelName)))',
    )
    expect(answers).toEqual(['Inky', 'Inky', 'Inky'])
    expect(vts.requests('CurrentModelRequest')).toHaveLength(1)
  })
})

describe('expressions and keys', () => {
  test('a hotkey switches its expression, and all go off together', async () => {
    const { hotkeyID } = await hotkeyNamed('Blush')
    expect(await panel('cpTriggerHotkey', hotkeyID)).toMatchObject({ success: true })
    expect((await modelOnStage()).expressions).toMatchObject({ 'blush_soft.exp3.json': true })
    expect(await panel('cpGetExpressionState')).toMatchObject({
      expressionStates: { 'blush_soft.exp3.json': true, 'tears.exp3.json': false },
    })
    // Blush is the one expression that is on, hence the count of 1.
    expect(await panel('cpDeactivateAllExpressions')).toMatchObject({ success: true, deactivated: 1, failed: [] })
    expect(Object.values((await modelOnStage()).expressions)).not.toContain(true)
    expect(await panel('cpTriggerHotkey', unknown)).toMatchObject({ success: false, data: { errorID: 202 } })
  })

  test('keys reach the loaded model with the next reload', async () => {
    const [angry, tears] = [await hotkeyNamed('Angry'), await hotkeyNamed('Tears')]
    expect(await panel('cpUpdateHotkeyTriggers', angry.hotkeyID, { Trigger1: 'F9' })).toMatchObject({ success: true })
    // The computed key turns the hotkey's id into a property name, since this operation takes a
    // record from ids to triggers.
    const several = { [String(tears.hotkeyID)]: { Trigger1: 'LeftShift', Trigger2: 'F10' } }
    expect(await panel('cpUpdateMultipleHotkeyTriggers', several)).toMatchObject({ success: true })
    // The changes so far are in the model's file. Without the reload VTube Studio would go on with
    // the keys it read earlier.
    await panel('cpReloadModel')
    expect(await keysInVts()).toMatchObject({ Angry: ['F9', '', ''], Tears: ['LeftShift', 'F10', ''] })

    expect(await panel('cpClearAllTriggers')).toMatchObject({ success: true, cleared: 6 })
    // Clearing also touches just the file, so a second reload is needed before the check.
    await panel('cpReloadModel')
    expect(await keysInVts()).toMatchObject({ Angry: ['', '', ''], Tears: ['', '', ''] })

    expect(await panel('cpUpdateHotkeyTriggers', angry.hotkeyID, { Trigger1: 'Enter' })).toMatchObject({
      success: false,
    })
    // An id that the model does not have refuses the request and is named in the answer, so that a
    // caller can tell which one was wrong.
    expect(await panel('cpUpdateMultipleHotkeyTriggers', { [unknown]: {} })).toMatchObject({
      success: false,
      data: { missingHotkeyIDs: [unknown] },
    })
  })

  async function hotkeyNamed(name: string): Promise<UnknownRecord> {
    // Asks the panel anew on each call. A name that is not found gives an empty record, whose
    // `hotkeyID` is undefined.
    const { hotkeys } = await panel('cpGetHotkeys')
    return (hotkeys as UnknownRecord[]).find(hotkey => hotkey.name === name) ?? {}
  }

  /** VTube Studio saves its own hotkeys, whatever the file contains. */
  async function keysInVts() {
    // The model may still be loading after a reload, and the settings below are those of the model
    // on the stage.
    await eventually(async () => (await vts.state()).model?.id).toBe(inky)
    // Makes VTube Studio write the keys it holds in memory over the file. Reading the file without
    // this step would show what the panel wrote, even if the reload had not brought it across.
    await vts.user.changeModelSettings()
    const file = JSON.parse(readFileSync(path.join(vts.folders.models, 'Inky/Inky.vtube.json'), 'utf8'))
    // Gives one entry per hotkey, such as `Tears: ['LeftShift', 'F10', '']`, with the triggers in
    // fixed order.
    const keys = (file.Hotkeys as { Name: string; Triggers: Record<string, string> }[]).map(({ Name, Triggers }) => [
      Name,
      [Triggers.Trigger1, Triggers.Trigger2, Triggers.Trigger3],
    ])
    return Object.fromEntries(keys)
  }
})

describe('colours', () => {
  const pink = { r: 255, g: 105, b: 180, a: 255 }
  const mint = { r: 90, g: 220, b: 170, a: 255 }
  // Builds one colour group for the whole hair of Inky. `sceneLightingMix` should reach the stage
  // as `mix`, so 0.5 can be told apart from the full 1.
  const hair = (color: object) => ({
    stateKey: 'hair',
    selector: { kind: 'standard', standardKey: 'hair.all', modelID: inky },
    color,
    colorPolicy: 'override',
    sceneLightingMix: 0.5,
  })

  test('a preset lies over the own colours until it is taken away', async () => {
    const { groups } = await panel('cpModelStyleCatalog')
    expect(groups).toContainEqual(expect.objectContaining({ groupName: 'TVR_HAIR', standardKey: 'hair.all', count: 5 }))

    await panel('cpModelStyleSync', { revision: 1, groups: [hair(pink)] })
    expect(await hairOnStage()).toMatchObject({ ...rgb(pink), mix: 0.5 })
    // The preset is a layer of its own. It hides the pink without replacing it, so an empty list
    // of groups is enough to bring the pink back, with no second sync of the own colours.
    await panel('cpModelStyleLayerSync', 'preset', { groups: [hair(mint)] })
    expect(await hairOnStage()).toMatchObject(rgb(mint))
    expect(await panel('cpModelStyleStatus')).toMatchObject({ state: 'active', lastError: '' })
    await panel('cpModelStyleLayerSync', 'preset', { groups: [] })
    expect(await hairOnStage()).toMatchObject(rgb(pink))

    // Revision 1 has been used above with other groups, so this request counts as outdated. The
    // next test goes on with 2; a new sync in this file needs a higher number than those before
    // it.
    expect(await panel('cpModelStyleSync', { revision: 1, groups: [] })).toMatchObject({
      success: false,
      code: 'MODEL_STYLE_REVISION_CONFLICT',
    })
    expect(await panel('cpModelStyleLayerSync', 'overlay', {})).toMatchObject({ code: 'MODEL_STYLE_LAYER_INVALID' })
    // Neither the conflict nor the unknown layer may have touched the colour.
    expect(await hairOnStage()).toMatchObject(rgb(pink))
  })

  test('with the scene lighting off the colour wins whole, and it can be sent again', async () => {
    await panel('cpModelStyleSync', { revision: 2, groups: [hair(pink)] })
    // Without scene lighting there is nothing to mix with, so `mix` becomes 1 although the group
    // still says 0.5. Switching it on again restores the 0.5 without a new sync.
    await panel('cpModelStyleReapply', { sceneLightingActive: false })
    expect(await hairOnStage()).toMatchObject({ ...rgb(pink), mix: 1 })
    await panel('cpModelStyleReapply', { sceneLightingActive: true })
    expect(await hairOnStage()).toMatchObject({ mix: 0.5 })

    // The colours on the stage are already right at this point. With the list emptied, the tint
    // requests found below prove that they were sent again nevertheless.
    vts.clearLists()
    expect(await panel('cpModelStyleReapply', { reason: 'model-loaded', modelID: inky })).toMatchObject({
      status: { state: 'active' },
    })
    expect(vts.requests('ColorTintRequest')).not.toEqual([])
    // Two tint requests fail in a row. The operation must report this as a degraded state in its
    // answer.
    await vts.addFault('ColorTintRequest', { answer: 2, times: 2 })
    expect(await panel('cpModelStyleReapply', {})).toMatchObject({ success: false, status: { state: 'degraded' } })
  })

  // Leaves out the alpha value, so that a comparison covers the three colour channels alone.
  const rgb = ({ r, g, b }: typeof pink) => ({ r, g, b })
  // One part of the hair stands for the whole group, which has five.
  const hairOnStage = async () => (await modelOnStage()).tints.HairBangs
})

describe('the look of the scene', () => {
  test('effects are switched by preset and by value, and saved, copied and deleted', async () => {
    expect(await panel('cpGetPPState')).toMatchObject({ presets: ['Dreamy glow', 'Warm evening'], activePreset: '' })
    expect(await panel('cpActivatePPPreset', 'Warm evening', 0)).toMatchObject({ success: true, activeEffectCount: 1 })
    expect((await vts.state()).effects).toMatchObject({ on: true, values: { 'color_grading-strength': '1' } })

    // The values travel as JSON text. The id `Bloom_Strength` turns up in VTube Studio as
    // `bloom-strength`.
    const values = JSON.stringify([{ configID: 'Bloom_Strength', configValue: '0.5' }])
    // Counts 2, because the bloom joins the colour grading of the preset instead of replacing it.
    expect(await panel('cpUpdatePPValues', values, 0, false)).toMatchObject({ success: true, activeEffectCount: 2 })
    expect((await vts.state()).effects.values).toMatchObject({ 'bloom-strength': '0.5' })
    expect(await panel('cpSavePPPreset', 'Mine')).toMatchObject({ success: true })
    expect(await panel('cpCopyPPPreset', 'Mine', 'Ours')).toMatchObject({ fileName: 'Ours.effects.json' })
    // Deleting the original must leave the copy alone; the folder below contains `Ours` but no
    // `Mine`.
    expect(await panel('cpDeletePPPreset', 'Mine')).toMatchObject({ success: true })
    expect(readdirSync(vts.folders.effects)).toEqual(['Dreamy glow', 'Ours', 'Warm evening'].map(effectFile))

    expect(await panel('cpDeactivateAllPP', 0)).toMatchObject({ success: true, activeEffectCount: 0 })
    expect((await vts.state()).effects.values).toMatchObject({ 'color_grading-strength': '0', 'bloom-strength': '0' })
    // The copy still has its bloom active after everything was switched off, since that changes
    // the scene and not the saved presets.
    const { effects } = await panel('cpGetPPEffectsDetail', 'Ours')
    expect(effects).toContainEqual(expect.objectContaining({ enumID: 'Bloom', effectIsActive: true }))
  })

  test('a colour overlay comes to VTube Studio with a reload and is then switched', async () => {
    // Channels run from 0 to 1 here and from 0 to 255 in the status: 0.4 becomes 102 and 0.2
    // becomes 51. `base_value` returns as `baseBrightness`.
    const colour = { name: 'Sunset', on: true, static_color: { r: 1, g: 0.4, b: 0.2, a: 1 }, base_value: 40 }
    const { id } = await panel('cpCoSaveCustom', colour)
    const { id: windowId } = await panel('cpCoSaveWindow', {
      name: 'Game',
      is_static_color: false,
      window_name: 'Game',
    })
    const { all } = await panel('cpCoListPresets')
    expect(all).toMatchObject([{ id: 'builtin_off' }, { id, name: 'Sunset' }, { id: windowId, window_name: 'Game' }])

    // Windows and displays depend on the machine that runs the test, so just the form of the
    // answer is checked.
    expect(await panel('cpCoListWindows')).toMatchObject({ success: true, windows: expect.any(Array) })
    expect(await panel('cpCoListDisplays')).toMatchObject({ success: true, displays: expect.any(Array) })

    expect(await panel('cpCoNeedsReload')).toMatchObject({ needsReload: true })
    // The overlay is saved but the running model does not know its hotkey yet, so the answer is
    // error 202, as for the unknown hotkey further up. After the reload the same call succeeds.
    expect(await panel('cpCoTrigger', id, false)).toMatchObject({ success: false, data: { errorID: 202 } })
    expect(await panel('cpCoReload')).toMatchObject({ success: true })
    expect(await panel('cpCoNeedsReload')).toMatchObject({ needsReload: false })
    expect(await panel('cpCoTrigger', id, false)).toMatchObject({ success: true })
    await eventually(() => panel('cpCoStatus')).toMatchObject({
      overlay: { active: true, baseBrightness: 40, colorAvgR: 255, colorAvgG: 102, colorAvgB: 51 },
    })

    // Cleans up as well as testing: the list is back to the built-in entry, and later tests do not
    // meet these overlays.
    expect(await panel('cpCoDeleteCustom', id)).toMatchObject({ success: true })
    expect(await panel('cpCoDeleteWindow', windowId)).toMatchObject({ success: true })
    expect(await panel('cpCoListPresets')).toMatchObject({ all: [{ id: 'builtin_off' }] })
  })

  test('the model moves and feels the wind', async () => {
    expect(await panel('cpMoveModel', { positionX: 0.4, size: -30, rotation: 350, time: 0 })).toMatchObject({
      success: true,
    })
    expect((await modelOnStage()).position).toMatchObject({ positionX: 0.4, size: -30, rotation: 350 })
    // Relative to the present place: 0.4 plus 0.1 gives 0.5. Size and rotation are not named and
    // keep -30 and 350. The comparison allows for rounding, as 0.4 and 0.1 have no exact binary
    // form.
    await panel('cpMoveModel', { positionX: 0.1, relative: true, live: true })
    const place = { positionX: expect.closeTo(0.5), size: expect.closeTo(-30), rotation: expect.closeTo(350) }
    expect(await panel('cpGetModelPosition')).toMatchObject({ success: true, ...place })

    const wind = { enabled: true, baseWind: 30, strength: 1, windMultiplier: 1.5, overrideSeconds: 2, maxGroups: 1 }
    expect(await panel('cpPhysicsWind', wind)).toMatchObject({ success: true })
    // The value is `baseWind`. The stage is read straight after the answer because the wind is
    // limited to 2 seconds.
    expect((await modelOnStage()).physicsOverrides).toContainEqual({ kind: 'wind', groupID: '', value: 30 })
  })

  const effectFile = (name: string) => `${name}.effects.json`
})

describe('failures', () => {
  // A row holds the operation, its arguments and a part of the expected error text. Names that
  // lead out of a folder, unknown ids and the built-in preset must be refused with nothing changed
  // on the stage.
  test.each<[Operation, readonly unknown[], string]>([
    ['cpActivatePPPreset', ['Nowhere'], 'cannot read this effect preset'],
    ['cpGetPPEffectsDetail', ['Nowhere'], 'preset'],
    ['cpUpdatePPValues', ['no list'], ''],
    ['cpSavePPPreset', ['../Mine'], ''],
    ['cpCopyPPPreset', ['Nowhere', 'Here'], 'no such effect preset'],
    ['cpDeletePPPreset', ['../../VTube Studio'], 'no such effect preset'],
    ['cpCoTrigger', ['custom_gone'], '未找到预设'],
    ['cpCoSaveCustom', [{ id: 'builtin_off', on: true }], 'cannot be changed'],
    ['cpCoDeleteCustom', ['builtin_off'], 'cannot be deleted'],
    ['cpCoDeleteWindow', ['win_gone'], '未找到预设'],
  ])('%s refuses %j', async (operation, given, reason) => {
    // The wind of an earlier test may end meanwhile, and its colours may come back after a reload
    const onStage = async () => {
      const { model, effects, overlay } = await vts.state()
      // Blanks the two parts that may change by themselves, so that the comparison fails just for
      // changes made by the refused operation.
      return { model: { ...model, physicsOverrides: null, tints: null }, effects, overlay }
    }
    const before = await onStage()
    expect(await panel(operation, ...given)).toMatchObject({ success: false, error: expect.stringContaining(reason) })
    expect(await onStage()).toEqual(before)
  })

  test('an empty stage is told apart from a VTube Studio that is away', async () => {
    // These need a loaded model and must say so when the stage is empty, reloading included.
    const reads: readonly Operation[] = [
      'cpGetCurrentModel',
      'cpGetHotkeys',
      'cpReloadModel',
      'cpGetModelPosition',
      'cpPhysicsWind',
      'cpModelStyleCatalog',
    ]
    // Adds operations that are checked without a connection but not on the empty stage, where they
    // need not fail in that way.
    const everything: readonly Operation[] = [
      ...reads,
      'cpTriggerHotkey',
      'cpGetExpressionState',
      'cpDeactivateAllExpressions',
      'cpGetAvailableModels',
      'cpLoadItem',
      'cpGetItems',
      'cpUnloadAllItems',
      'cpFlipItem',
      'cpPrepareItemScene',
      'cpGetPPState',
      'cpDeactivateAllPP',
      'cpListBackgrounds',
      'cpCoStatus',
      'cpCoReload',
    ]
    // Sends the operations at the same moment, each with one argument, which is good enough since
    // they should stop before using it. The name in front of the error shows which operation gave
    // a wrong text.
    const errorsOf = async (operations: readonly Operation[]) =>
      Promise.all(operations.map(async operation => `${operation}: ${(await panel(operation, unknown)).error}`))

    await vts.user.loadModel(null)
    // The live bridge forgets the model when VTube Studio reports the change, which takes a moment
    await eventually(() => panel('cpPhysicsWind')).toMatchObject({ success: false })
    for (const error of await errorsOf(reads)) expect(error).toContain('No model loaded')
    await vts.quit()
    // The loss of the connection takes a moment to be noticed. Waiting for one operation to report
    // it keeps the others from being asked too early.
    await eventually(async () => (await panel('cpPhysicsWind')).error).toContain('connection lost')
    for (const error of await errorsOf(everything)) expect(error).toContain('connection lost')
    // The launcher has kept running, so this read also proves that it connects again by itself.
    // Inky is back although the stage was empty when VTube Studio quit.
    await vts.start()
    expect(await panel('cpGetCurrentModel')).toMatchObject({ model: { modelID: inky } })
  })
})
