/*
 * Runs reloads against a simulated VTube Studio, both directly through `reloadInTime` and through
 * a whole bridge. Every test starts with a fresh simulator and data folder and with the first
 * model on stage. The requests that the simulator received show in which way a model was reloaded,
 * and its state shows what viewers are left with.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { delay } from '../../shared/async/time-limit.ts'
import { type SimulatedVts, startSimulatedVts } from '../../simulators/vts/index.ts'
import type { ActionContext } from './action.ts'
import { reloadInTime } from './actions/models.ts'
import { openBridge, type TestBridge, useOwnApplicationData } from './fixtures/bridge.ts'
import { inky, nimbus } from './fixtures/sample-models.ts'
import { withoutTriggers } from './hotkey-plan.ts'
import { installationAt } from './installation.ts'
import { changeModelFile, readModelFile } from './model-file.ts'
import { rememberOffStage, rememberSavesOnUnload } from './model-file-record.ts'
import { whenReloadsFinished } from './model-file-reload.ts'
import { LiveSession, withinBudget } from './session.ts'

let vts: SimulatedVts
let removeData: () => void
/**
 * Set by `actionWith`; a test that calls it closes the session itself at its end.
 */
let lasting: LiveSession
const modelID = async () => (await vts.state()).model?.id

beforeEach(async () => {
  removeData = useOwnApplicationData()
  vts = await startSimulatedVts({ settings: { modelLoadTime: 600, modelLoadPause: 400 } })
  // Tests may only begin once the first model is loaded, as a reload reads the current model
  // first.
  await expect.poll(() => modelID()).toBe(inky)
})
afterEach(async () => {
  expect(vts.crashes()).toEqual([])
  await vts.stop()
  removeData()
})

/** Creates the context of an action with this time limit. */
async function actionWith(milliseconds: number): Promise<ActionContext> {
  lasting = new LiveSession(installationAt(vts.folder), () => {})
  await lasting.connected(3000)
  const deadline = Date.now() + milliseconds
  const remaining = () => deadline - Date.now()
  const installation = async () => installationAt(vts.folder)
  // Only `session` is bound to the time of the action. `unlimitedSession` outlives it, so that an
  // unloaded model can still be loaded again.
  const session = withinBudget(lasting, remaining)
  return { session, unlimitedSession: lasting, installation, driveLetter: 'O', payload: {}, remaining, log: () => {} }
}

test('a model that must leave the stage comes back, however short the time of the action is', async () => {
  await vts.user.pressHotkey('Blush')
  const action = await actionWith(900)
  expect(await reloadInTime(action, withoutTriggers)).toBe('loading')
  // The action has answered `loading`, but the reload goes on behind it; the stage is only final
  // once the gate is idle.
  await whenReloadsFinished()
  expect(vts.requests('ModelLoadRequest').some(({ data }) => data.modelID === '')).toBe(true)
  expect((await vts.state()).model).toMatchObject({ id: inky, expressions: { 'blush_soft.exp3.json': true } })
  lasting.close()
})

test('keys that were written before go with one load where VTube Studio is known to save over them', async () => {
  // Must be the version that the simulator reports, or the reload would load the model directly
  // first.
  await rememberSavesOnUnload('1.35.10')
  const file = await readModelFile(vts.folders.models, { modelID: inky })
  if (file) await changeModelFile(file, withoutTriggers)
  expect(await reloadInTime(await actionWith(5000))).toBe('loaded')
  const asked = vts.requests('ModelLoadRequest').map(({ data }) => data.modelID)
  // The set drops repeated requests but keeps their order: unloading comes first. A direct load
  // before it would give the model's id first.
  expect([...new Set(asked)]).toEqual(['', inky])
  const written = await readModelFile(vts.folders.models, { modelID: inky })
  expect(withoutTriggers(written?.content ?? {}).changes).toEqual([])
  lasting.close()
})

test('nothing happens on stage any more once the caller was told that nothing did', async () => {
  const action = await actionWith(1000)
  await vts.beSilent(2000)
  await expect(reloadInTime(action, withoutTriggers)).rejects.toThrow()
  // The stage is read to its end, with the expressions last, before the reload notices that its
  // time to begin is over. The short delay then gives a wrong load request the chance to show up.
  await expect.poll(() => vts.requests('ExpressionStateRequest')).toHaveLength(1)
  await delay(200)
  expect(vts.requests('ModelLoadRequest')).toEqual([])
  lasting.close()
})

test.each([
  { onStage: null, expected: inky, name: 'is brought back by the next process' },
  { onStage: nimbus, expected: nimbus, name: 'stays away when the user has chosen another' },
])('a model that an ended process had taken off the stage $name', async ({ onStage, expected }) => {
  await vts.user.loadModel(onStage)
  await rememberOffStage(inky)
  const bridge: TestBridge = openBridge(vts.folder)
  await expect.poll(() => modelID()).toBe(expected)
  await bridge.close()
  // With another model on stage the poll can pass before the bridge has done anything, so this
  // second look is what would reveal a late swap.
  expect(await modelID()).toBe(expected)
})

test('a load that VTube Studio does not live to finish is told soon', async () => {
  await vts.configure({ modelLoadTime: 3000 })
  const bridge = openBridge(vts.folder)
  const answer = bridge.call('load_model', { model_id: nimbus })
  // Quitting earlier would test a request that was never sent; the long load time keeps the load
  // unfinished until then.
  await expect.poll(() => vts.requests('ModelLoadRequest')).toHaveLength(1)
  await vts.quit()
  const ended = Date.now()
  expect(await answer).toMatchObject({ success: false, error: expect.stringContaining('connection lost') })
  // A load counts as `gone` after 2000 ms without a connection, far sooner than its own deadline;
  // the rest is leeway.
  expect(Date.now() - ended).toBeLessThan(6000)
  await bridge.close()
})
