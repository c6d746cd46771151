/*
 * Tests loading, saving, hotkeys and movement of models through a running simulator, as a
 * signed-in plugin sees them. Each test gets its own simulator and plugin, which start with the
 * model Inky loaded. Some tests also read or rewrite Inky's file on disk behind the simulator's
 * back, to tell its memory from the file. Since loads finish some time after their request,
 * results are polled instead of being read once.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { delay } from '../../shared/async/time-limit.ts'
import { type SimulatedVts, startSimulatedVts } from './index.ts'
import { hotkeyTemplate, type ModelFile } from './model-file.ts'
import { sampleModels } from './sample-models.ts'
import { signedInPlugin, type TestPlugin } from './test-plugin.ts'

const [inky = '', nimbus = ''] = sampleModels.map(model => model.modelID)

let vts: SimulatedVts
let plugin: TestPlugin
beforeEach(async () => {
  // Short times keep the tests quick. A test that needs a wider time window sets its own with
  // `configure`.
  vts = await startSimulatedVts({ settings: { modelLoadTime: 30, modelLoadPause: 100 } })
  plugin = await signedInPlugin(vts.port)
})
afterEach(async () => {
  // Every test also fails if the simulator recorded a crash, even when its own expectations were
  // met.
  expect(vts.crashes()).toEqual([])
  await vts.stop()
})

/**
 * Unloads Inky and loads it again from its file. The old model is dropped before the request is
 * answered, so the first model that the poll sees is the new one.
 */
async function loadAgain(): Promise<void> {
  await plugin.ask('ModelLoadRequest', { modelID: inky })
  await expect.poll(async () => (await vts.state()).model).not.toBeNull()
}

test('a model is loaded once the pause is over, and all that belonged to the old one is forgotten', async () => {
  await plugin.subscribe('ModelLoadedEvent')
  await plugin.ask('ColorTintRequest', {
    colorTint: { colorR: 9, colorG: 9, colorB: 9, colorA: 255 },
    artMeshMatcher: { tintAll: true },
  })
  // The pause outlasts the load by half a second, and both are long enough for the next three
  // requests to arrive while the load is still running.
  await vts.configure({ modelLoadTime: 500, modelLoadPause: 1000 })
  expect(await plugin.ask('ModelLoadRequest', { modelID: nimbus })).toEqual({ modelID: nimbus })
  expect(await plugin.ask('CurrentModelRequest')).toMatchObject({ modelLoaded: false, modelID: '' })
  // The pause is checked before the running load, hence 153 and not 154.
  expect(await plugin.ask('ModelLoadRequest', { modelID: inky })).toMatchObject({ errorID: 153 })
  // Refused requests do not start the pause anew, so asking repeatedly succeeds as soon as the
  // first pause is over.
  await expect.poll(() => plugin.ask('ModelLoadRequest', { modelID: inky })).toEqual({ modelID: inky })
  await expect
    .poll(() => plugin.events('ModelLoadedEvent').map(({ modelLoaded, modelName }) => [modelLoaded, modelName]))
    .toEqual([
      [false, 'Inky'],
      [true, 'Nimbus'],
      [false, 'Nimbus'],
      [true, 'Inky'],
    ])
  expect((await vts.state()).model).toMatchObject({ name: 'Inky', tints: {} })
  // A well-formed id that no model has. The lookup comes before the check of the pause, so the
  // pause that has just begun does not change the error.
  expect(await plugin.ask('ModelLoadRequest', { modelID: 'f'.repeat(32) })).toMatchObject({ errorID: 152 })
})

test('the answer to a load comes before its event or after it', async () => {
  await vts.configure({ modelLoadAnswer: 'after loading' })
  await plugin.subscribe('ModelLoadedEvent')
  const orders = new Set<string>()
  // The order varies from load to load, so up to ten loads are tried until both orders were seen.
  for (let count = 0; count < 10 && orders.size < 2; count++) {
    plugin.received.length = 0
    // Starts with Nimbus because Inky is loaded, then alternates, so that each request changes the
    // model.
    await plugin.ask('ModelLoadRequest', { modelID: count % 2 ? inky : nimbus })
    // The three messages are the answer, the event for the unloaded model and the event for the
    // loaded one.
    await expect.poll(() => plugin.received).toHaveLength(3)
    orders.add(plugin.received.map(({ messageType }) => messageType).join())
    // Lets the pause of 100 ms run out; otherwise the next load would be refused.
    await delay(100)
  }
  expect(orders.size).toBe(2)
})

test('unloading saves the file from memory: over changes from outside, and without members that are not its own', async () => {
  // Written after the simulator has read the file, so its memory knows nothing of the new name,
  // the mark or the missing hotkeys.
  change(file => ({ ...file, Name: 'Changed outside', Mark: 'lost', Hotkeys: file.Hotkeys.slice(0, 1) }))
  await plugin.ask('ExpressionActivationRequest', { expressionFile: 'tears.exp3.json', active: true })
  await plugin.ask('MoveModelRequest', {
    timeInSeconds: 0,
    valuesAreRelativeToModel: false,
    positionX: 0.5,
    rotation: -90,
  })
  // The unloading in here writes the file, and the loading reads it back. What is expected below
  // has therefore passed through the file.
  await loadAgain()

  const saved = modelFile()
  expect(saved).toMatchObject({ Name: 'Inky', ModelSaveMetadata: { TotalSaveCount: 1 } })
  expect(saved).not.toHaveProperty('Mark')
  expect(saved.Hotkeys.length).toBeGreaterThan(1)
  const { model } = await vts.state()
  expect(model?.expressions).toMatchObject({ 'tears.exp3.json': true, 'angry.exp3.json': false })
  // The angle of -90 is reported as 270, since angles are brought into the range from 0 up to 360.
  expect(model?.position).toMatchObject({ positionX: 0.5, rotation: expect.closeTo(270) })
})

test('changes from outside are read at the next load when nothing was saved over them', async () => {
  // Without this, unloading would overwrite the changes before they are read.
  await vts.configure({ savesModelOnUnload: false })
  change(file => ({
    ...file,
    Hotkeys: file.Hotkeys.map(hotkey => ({ ...hotkey, Name: 'Renamed', HotkeyID: 'no id' })),
  }))
  const names = async () => {
    const { availableHotkeys } = await plugin.ask('HotkeysInCurrentModelRequest')
    return new Set((availableHotkeys as { name: string }[]).map(({ name }) => name))
  }
  expect(await names()).toContain('Tears')
  await loadAgain()
  expect(await names()).toEqual(new Set(['Renamed']))
  // The file still says "no id", because the new ids exist only in memory. Triggering by the
  // file's id therefore finds no hotkey.
  const ids = modelFile().Hotkeys.map(({ HotkeyID }) => HotkeyID)
  expect(await plugin.ask('HotkeyTriggerRequest', { hotkeyID: ids[0] })).toMatchObject({ errorID: 202 })
})

test('hotkeys toggle, wait for their turn, and refuse what cannot be done now', async () => {
  await plugin.subscribe('HotkeyTriggeredEvent', 'BackgroundChangedEvent')
  const trigger = (hotkeyID: string) => plugin.ask('HotkeyTriggerRequest', { hotkeyID })
  // Both names mean the same hotkey, as case does not matter. The second request comes too soon
  // after the first and is refused.
  const [first, again] = await Promise.all([trigger('heart EYES'), trigger('Heart eyes')])
  expect(first).toHaveProperty('hotkeyID')
  expect(again).toMatchObject({ errorID: 203 })
  expect((await vts.state()).model?.expressions['heart_eyes.exp3.json']).toBe(true)
  expect(await trigger('Clear expressions')).toHaveProperty('hotkeyID')
  expect((await vts.state()).model?.expressions['heart_eyes.exp3.json']).toBe(false)

  await trigger('Go to the beach')
  await vts.user.pressHotkey('Wave')
  await vts.user.openWindow()
  expect(await trigger('Tears')).toMatchObject({ errorID: 205 })
  // Four hotkeys ran: heart eyes, clear expressions, beach and wave. The two refused requests
  // cause no event.
  await expect.poll(() => plugin.events('HotkeyTriggeredEvent')).toHaveLength(4)
  expect(plugin.events('HotkeyTriggeredEvent').at(-1)).toMatchObject({
    hotkeyName: 'Wave',
    hotkeyTriggeredByAPI: false,
  })
  expect(plugin.events('BackgroundChangedEvent')).toEqual([{ backgroundName: 'beach' }])
})

test('no more than 32 hotkeys wait for their turn', async () => {
  const Hotkeys = Array.from({ length: 40 }, (_, index) => ({ ...hotkeyTemplate, Name: `Hotkey ${index}` }))
  await vts.user.changeModelSettings({ Hotkeys })
  for (const { Name } of Hotkeys) void plugin.ask('HotkeyTriggerRequest', { hotkeyID: Name })
  // Of 40 requests, 8 exceed the 32 places. Only 6 errors are required, because hotkeys may leave
  // the queue while requests still arrive.
  await expect.poll(() => plugin.events('APIError').length).toBeGreaterThanOrEqual(6)
  expect(new Set(plugin.events('APIError').map(({ errorID }) => errorID))).toEqual(new Set([200]))
})

test('a move can be read on its way, and the next one replaces it', async () => {
  const move = (values: object) => plugin.ask('MoveModelRequest', { valuesAreRelativeToModel: false, ...values })
  const positionX = async () => (await vts.state()).model?.position.positionX ?? 0
  await move({ timeInSeconds: 2, positionX: 1 })
  await delay(100)
  const onTheWay = await positionX()
  // After 100 ms of 2 seconds, a move from 0 to 1 is at about 0.05. The wide bounds allow for slow
  // timers.
  expect(onTheWay).toBeGreaterThan(0.02)
  expect(onTheWay).toBeLessThan(0.5)
  await move({ timeInSeconds: 0, size: 20 })
  // The new move names no `positionX`, so the model stays where it was on its way instead of going
  // on to 1.
  expect(await positionX()).toBeLessThan(0.5)
  expect(await move({ timeInSeconds: 2.1 })).toMatchObject({ errorID: 302 })
  expect(await move({ timeInSeconds: 0, size: 101 })).toMatchObject({ errorID: 302 })
})

function modelFile(): ModelFile {
  return JSON.parse(readFileSync(modelPath(), 'utf8'))
}

/**
 * Inside, `change` is the parameter and not this function, so nothing calls itself.
 */
function change(change: (file: ModelFile) => object): void {
  writeFileSync(modelPath(), JSON.stringify(change(modelFile())))
}

function modelPath(): string {
  return path.join(vts.folders.models, 'Inky', 'Inky.vtube.json')
}
