/*
 * Tests that a hotkey's new key reaches VTube Studio even when the program saves its older keys
 * over the model file. Each test runs a bridge against a simulated VTube Studio, binds F9 to the
 * hotkey "Angry", then makes the model unload. The outcome is read from two places: the model file
 * on disk, and the keys the simulator itself has loaded.
 */
import { readFileSync } from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { isRecord } from '../../shared/records.ts'
import { type SimulatedVts, startSimulatedVts } from '../../simulators/vts/index.ts'
import { openBridge, type TestBridge, useOwnApplicationData } from './fixtures/bridge.ts'
import { inky, nimbus } from './fixtures/sample-models.ts'
import { hotkeysOf } from './hotkey-plan.ts'
import { installationAt, startProgram } from './installation.ts'

let vts: SimulatedVts
let bridge: TestBridge
let removeData: () => void

beforeEach(async () => {
  removeData = useOwnApplicationData()
  vts = await startSimulatedVts({ settings: { modelLoadTime: 100, modelLoadPause: 100 } })
  await connect()
})
afterEach(async () => {
  await bridge.close()
  expect(vts.crashes()).toEqual([])
  await vts.stop()
  removeData()
})

/**
 * Replaces the shared `bridge`, so a test that calls this again must close the earlier one first.
 * Polls because calls can fail until the bridge has reached VTube Studio.
 */
async function connect(): Promise<void> {
  bridge = openBridge(vts.folder)
  await expect.poll(async () => (await bridge.call('get_current_model')).success).toBe(true)
}

async function bindF9(): Promise<void> {
  const answer = await bridge.call('get_hotkeys')
  const hotkeys = answer.hotkeys as readonly { readonly name: string; readonly hotkeyID: string }[]
  const hotkey_id = hotkeys.find(({ name }) => name === 'Angry')?.hotkeyID
  const bound = await bridge.call('update_hotkey_triggers', { hotkey_id, triggers_json: '{"Trigger1":"F9"}' })
  expect(bound).toEqual({ success: true })
}
const inFile = () => {
  const file = path.join(vts.folders.models, 'Inky/Inky.vtube.json')
  const angry = hotkeysOf(JSON.parse(readFileSync(file, 'utf8'))).find(({ Name }) => Name === 'Angry')
  return isRecord(angry?.Triggers) ? angry.Triggers.Trigger1 : undefined
}
/** Returns the key that VTube Studio has loaded: it writes its settings to the file whenever the user changes one. */
const inVts = async () => {
  await vts.user.changeModelSettings()
  return inFile()
}

test('keys that VTube Studio has saved over go on waiting, also for the next launcher, until it has loaded them', async () => {
  await bindF9()
  await vts.quit()
  // Quitting unloaded the model, which saved the old keys over F9. From here F9 survives only in
  // the launcher's own record, which the second bridge must pick up.
  expect(inFile()).not.toBe('F9')
  await bridge.close()
  await vts.start()
  await connect()
  const shown = await bridge.call('get_hotkeys')
  expect(shown.hotkeys).toContainEqual(
    expect.objectContaining({ name: 'Angry', triggers: { Trigger1: 'F9', Trigger2: '', Trigger3: '' } }),
  )
  const pending = () => bridge.call('get_model_config_reload_status')
  expect(await pending()).toMatchObject({ needsReload: true, domains: { expressions: { pendingCount: 1 } } })

  expect(await bridge.call('reload_model')).toEqual({ success: true })
  expect(await pending()).toMatchObject({ domains: { expressions: { pendingCount: 0 } } })
  expect(await inVts()).toBe('F9')
})

test('another model on stage gives the file free, and the next load has the keys', async () => {
  await bindF9()
  await vts.user.loadModel(nimbus)
  // Inky's file can be rewritten once Nimbus is on stage. Loading Inky before F9 is back would
  // load the old keys.
  await expect.poll(() => inFile()).toBe('F9')
  await vts.user.loadModel(inky)
  expect(await inVts()).toBe('F9')
})

test('a start of VTube Studio by the launcher has the keys', async () => {
  await bindF9()
  await vts.quit()
  // Unlike `vts.start()` in the first test, this start goes through the launcher's code, so F9
  // arrives without a `reload_model`.
  await startProgram(installationAt(vts.folder), false)
  await vts.untilRunning()
  expect(await inVts()).toBe('F9')
})
