/*
 * Breaks the way from the launcher's page through the bridge process to VTube Studio at different
 * places, and checks what the page is told and what comes back by itself. Every test begins with
 * pink hair on Inky, and the return of that tint is the usual sign that a connection stands again
 * and the colours were resent. Two other measures complete the picture: the requests recorded by
 * the simulator show whether something was sent twice, and the process ids from bridges tell a
 * reconnected bridge from a new one.
 */
import { cpSync } from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { UnknownRecord } from '../shared/records.ts'
import type { SimulatedVts } from '../simulators/vts/index.ts'
import { type Launcher, startLauncher, startSimulatedVts } from './launcher.ts'
import { eventually, panelOf } from './panel.ts'
import { listProcesses } from './processes.ts'

/** The streamer should notice as little as possible when something between the panel and VTube Studio breaks. */

const inky = 'f0c5a11e000000000000000000000001'
const nimbus = 'f0c5a11e000000000000000000000002'
const pink = { r: 255, g: 105, b: 180, a: 255 }

let vts: SimulatedVts
let launcher: Launcher
/**
 * Takes a function and not the launcher itself, which does not exist until beforeEach has run.
 */
const panel = panelOf(() => launcher)

beforeEach(async () => {
  vts = await startSimulatedVts({ settings: { modelLoadTime: 50, modelLoadPause: 0 } })
  launcher = await startLauncher({ vtsRoot: vts.folder })
  // Colours are given for Inky alone. The test that changes the model relies on Nimbus having
  // none.
  await panel('cpModelStyleSync', { revision: 1, groups: [hairOf(inky)] })
  await eventually(hairOnStage).toMatchObject(pink)
})

afterEach(async () => {
  await launcher?.close()
  expect(vts.crashes()).toEqual([])
  await vts.stop()
})

test('a killed live bridge is replaced, open requests are answered, and the colours come back', async () => {
  const [before] = await bridges()
  // The delay of 200 ms keeps the request open, and the wait below makes sure that VTube Studio
  // has received it. The kill thus hits a request that is under way.
  await vts.addFault('CurrentModelRequest', { delay: 200 })
  const asked = panel('cpGetCurrentModel')
  await eventually(() => vts.requests('CurrentModelRequest').length).toBeGreaterThan(0)
  process.kill(before ?? 0, 'SIGKILL')
  expect(await asked).toMatchObject({ success: true, model: { modelID: inky } })
  await eventually(hairOnStage).toMatchObject(pink)
  const after = await bridges()
  // One bridge with another process id: the old one is gone, and it was not replaced twice.
  expect(after).toHaveLength(1)
  expect(after).not.toContain(before)
})

test('the live bridge connects again after VTube Studio was killed', async () => {
  const before = await bridges()
  // Without any answer the request is certain to be still open when VTube Studio dies, so it can
  // end only through the lost connection.
  await vts.addFault('CurrentModelRequest', { answer: 'none' })
  const asked = panel('cpGetCurrentModel')
  await eventually(() => vts.requests('CurrentModelRequest').length).toBeGreaterThan(0)
  await vts.kill()
  expect((await asked).error).toContain('connection lost')
  expect(await panel('cpModelStyleStatus')).toMatchObject({ state: 'disconnected' })
  // The panel distinguishes a closed plugin API from a missing answer by this reason
  await eventually(() => panel('cpGetCurrentModel')).toMatchObject({ reason: 'api_closed' })
  await vts.start()
  await eventually(() => panel('cpGetCurrentModel')).toMatchObject({ success: true })
  await eventually(hairOnStage).toMatchObject(pink)
  // The same process ids as before mean that the bridge outlived VTube Studio and connected again,
  // without being started anew.
  expect(await bridges()).toEqual(before)
})

test('a hotkey whose answer is lost with the connection is never pressed twice', async () => {
  const { hotkeys } = await panel('cpGetHotkeys')
  const blush = (hotkeys as UnknownRecord[]).find(({ name }) => name === 'Blush')
  // The simulator carries out the hotkey and then drops the connection, so the press has worked
  // although its answer is lost. Sending it again after the reconnection would press it a second
  // time.
  await vts.addFault('HotkeyTriggerRequest', { answer: 'drop the connection', carriedOut: true })
  expect(await panel('cpTriggerHotkey', blush?.hotkeyID)).toMatchObject({
    success: false,
    data: { reason: 'connection' },
  })
  await eventually(() => panel('cpGetExpressionState')).toMatchObject({
    expressionStates: { 'blush_soft.exp3.json': true },
  })
  // Counted only after the expression is seen to be on, when the connection is back and a repeated
  // request would have had its chance.
  expect(vts.requests('HotkeyTriggerRequest')).toHaveLength(1)
  await eventually(hairOnStage).toMatchObject(pink)
})

test('a VTube Studio that is silent keeps its bridge, and gets each hotkey once', async () => {
  const before = await bridges()
  const { hotkeys } = await panel('cpGetHotkeys')
  const blush = (hotkeys as UnknownRecord[]).find(({ name }) => name === 'Blush')
  // Both requests fail during the silence, yet the hotkey still takes effect. A slow VTube Studio
  // must not be mistaken for a broken bridge, hence the comparison of process ids at the end.
  await vts.beSilent(6000)
  const asked = [panel('cpTriggerHotkey', blush?.hotkeyID), panel('cpGetModelConfigReloadStatus', {})]
  for (const answer of await Promise.all(asked)) expect(answer).toMatchObject({ success: false })
  await eventually(() => panel('cpGetExpressionState')).toMatchObject({
    expressionStates: { 'blush_soft.exp3.json': true },
  })
  expect(vts.requests('HotkeyTriggerRequest')).toHaveLength(1)
  expect(await bridges()).toEqual(before)
})

test('while VTube Studio restarts for a new background, the panel waits and then goes on', async () => {
  // A background that was not there at the start is what makes the following sync restart VTube
  // Studio.
  cpSync(path.join(vts.folders.backgrounds, 'beach.png'), path.join(vts.folders.backgrounds, 'new beach.png'))
  const { instanceID } = await panel('cpLoadItem', { fileName: 'mug.png', fadeTime: 0 })
  // Neither call is awaited here, so the question for the model is asked while the sync is still
  // at work and has to wait for the restart.
  const synced = panel('cpSyncModelConfig')
  const asked = panel('cpGetCurrentModel')
  expect(await synced).toMatchObject({ success: true, restartDone: true, modelID: inky })
  expect(await asked).toMatchObject({ success: true, model: { modelID: inky } })
  // One start comes from the setup and one from the sync. A third would mean a needless restart.
  expect(vts.runs().starts).toHaveLength(2)
  await eventually(hairOnStage).toMatchObject(pink)
  // The restart has removed all items, and the panel gets an error for them
  expect(await panel('cpMoveItem', { instanceId: instanceID, positionX: 1, live: true })).toMatchObject({
    success: false,
    data: { errorID: 900 },
  })
})

test('the panel follows the user who changes the model in VTube Studio, each with its own colours', async () => {
  await vts.user.loadModel(nimbus)
  expect(await panel('cpGetHotkeys')).toMatchObject({ model: { modelID: nimbus } })
  await eventually(() => panel('cpModelStyleStatus')).toMatchObject({ state: 'waiting_model' })
  // Nimbus must not inherit the pink of Inky, whose colours wait until that model returns.
  expect(await hairOnStage()).toBeUndefined()
  await vts.user.loadModel(inky)
  await eventually(hairOnStage).toMatchObject(pink)
})

test('a dragged item follows the pointer, however slowly VTube Studio answers', async () => {
  const { instanceID } = await panel('cpLoadItem', { fileName: 'mug.png', fadeTime: 0 })
  // Every answer comes 40 ms late, while the page sends a move about every 2 ms. Most moves are
  // therefore outdated before they could be sent.
  await vts.addFault('ItemMoveRequest', { answerLate: 40, times: 'always' })
  const moves = 200
  const [milliseconds, answers] = (await launcher.evaluate(`(async () => {
    const [began, answers] = [performance.now(), []]
    for (let step = 1; step <= ${moves}; step += 1) {
      const move = { instanceId: ${JSON.stringify(instanceID)}, positionX: step / ${moves}, live: true }
      answers.push(apiService.cpMoveItem(move))
      await new Promise(resolve => setTimeout(resolve, 2))
    }
    const results = (await Promise.all(answers)).map(({ success, data }) => [success, data.superseded === true])
    return [performance.now() - began, results]
  })()`)) as [number, [boolean, boolean][]]
  // Reads the position from each request that really reached VTube Studio, in the order of
  // arrival.
  const sent = vts.requests('ItemMoveRequest').map(({ data }) => (data.itemsToMove as UnknownRecord[])[0]?.positionX)
  // Allows about one request per 40 ms and a few extra. If the run took 600 ms, fewer than 600 /
  // 40 + 3 = 18 of the 200 moves may arrive.
  expect(sent.length).toBeLessThan(milliseconds / 40 + 3)
  // Sorts a copy, because sort changes its array. Equal lists mean that the item never jumped back
  // to an older position.
  expect(sent).toEqual([...sent].sort((one, other) => Number(one) - Number(other)))
  // The last step is 200 / 200 = 1. Skipping moves is allowed, but losing the final one is not.
  expect((await vts.state()).items).toMatchObject([{ instanceID, positionX: 1 }])
  expect(answers.filter(([success]) => success)).toHaveLength(moves)
  // Skipped moves are answered as successful and marked as superseded. The answers without that
  // mark must be as many as the requests sent.
  expect(answers.filter(([, superseded]) => !superseded)).toHaveLength(sent.length)
})

function hairOf(modelID: string) {
  const selector = { kind: 'standard', standardKey: 'hair.all', modelID }
  return { stateKey: modelID, selector, color: pink, colorPolicy: 'override', sceneLightingMix: 1 }
}

/** VTube Studio removes colours when the connection that has sent them ends. */
async function hairOnStage() {
  return (await vts.state()).model?.tints.HairBangs
}

/**
 * Also looks for this simulator's folder in the command line, so that bridges of other launchers
 * on the same computer are not counted.
 */
async function bridges(): Promise<number[]> {
  const running = await listProcesses()
  const ours = running.filter(
    ({ commandLine }) => commandLine.includes('vts-live-bridge') && commandLine.includes(vts.folder),
  )
  return ours.map(({ pid }) => pid)
}
