/*
 * Drives the model style actions through the bridge against a simulated VTube Studio, and checks
 * both the answers and the tints that the simulated model ends up with. The tests share one `vts`
 * variable, and the hook before each test resets only faults and recorded lists, not the colours
 * last wanted. Work that the backend does on its own timers, such as colouring again after a model
 * change, is awaited by polling.
 */
import { beforeEach, expect, test } from 'vitest'
import { type SimulatedVts, startSimulatedVts } from '../../../simulators/vts/index.ts'
import { inky } from '../fixtures/sample-models.ts'
import { bridge, useBridge } from '../fixtures/shared-bridge.ts'

let vts: SimulatedVts

useBridge(async () => {
  vts = await startSimulatedVts({ settings: { modelLoadTime: 50, modelLoadPause: 100 } })
  return vts
})
beforeEach(async () => {
  await vts.clearFaults()
  vts.clearLists()
})

/**
 * Only red varies between colours, so an expected tint is recognised by `r` alone; the lighting
 * mix of 0 comes back as `mix: 0`.
 */
const colour = (standardKey: string, r: number, modelID = inky) => ({
  ...{
    stateKey: `personal:${standardKey}`,
    layer: 'personal',
    colorPolicy: 'override',
    sceneLightingMix: 0,
    updatedAt: 1,
  },
  selector: { kind: 'standard', standardKey, groupName: '', modelID },
  color: { r, g: 0, b: 0, a: 255 },
})
/**
 * `more` lands beside the snapshot, which is where `forceApply` is read.
 */
const sync = (groups: readonly object[], more: object = {}) =>
  bridge.ask('model_style_sync', { snapshot: { revision: 1, groups }, ...more })
const tints = async () => (await vts.state()).model?.tints ?? {}

test('the catalogue tells standard groups, doubles and what the model has lost', async () => {
  const { model, groups, standardGroups, success } = await bridge.ask('model_style_catalog')
  expect({ model, success }).toEqual({ success: true, model: { id: inky, name: 'Inky' } })
  expect(groups).toContainEqual({
    groupID: expect.any(String),
    groupName: 'TVR_EYES',
    standardKey: 'eyes.all',
    duplicateName: false,
    available: true,
    count: 2,
    artMeshNames: ['IrisL', 'IrisR'],
  })
  expect(groups).toContainEqual(expect.objectContaining({ groupName: 'Tail', standardKey: '', available: false }))
  expect(standardGroups).toHaveLength(14)
})

test('a snapshot colours the model, a smaller one takes colours back, the same one sends nothing', async () => {
  expect(await sync([colour('eyes.all', 200), colour('outfit.bottom', 100)])).toEqual({
    success: true,
    status: { state: 'active', lastError: '' },
  })
  expect(await tints()).toEqual({
    IrisL: { r: 200, g: 0, b: 0, a: 255, mix: 0 },
    IrisR: { r: 200, g: 0, b: 0, a: 255, mix: 0 },
    Skirt: { r: 100, g: 0, b: 0, a: 255, mix: 0 },
  })
  vts.clearLists()
  await sync([colour('eyes.all', 200)])
  expect(Object.keys(await tints())).toEqual(['IrisL', 'IrisR'])
  // The eyes keep their tint, so the single request is the one that takes the colour back from
  // Skirt.
  expect(vts.requests('ColorTintRequest')).toHaveLength(1)
  await sync([colour('eyes.all', 200)])
  expect(vts.requests('ColorTintRequest')).toHaveLength(1)
  await sync([colour('eyes.all', 200)], { forceApply: true })
  expect(vts.requests('ColorTintRequest')).toHaveLength(2)
  // No colours are wanted, but tints are still on the model, so they have to be removed before the
  // state is idle.
  expect(await sync([])).toMatchObject({ status: { state: 'idle' } })
  expect(await tints()).toEqual({})
})

test('colours come back with their model and after VTube Studio has been away', async () => {
  await sync([colour('eyes.all', 200)])
  await vts.user.loadModel('Nimbus')
  // The colours are bound to Inky, so none concerns Nimbus.
  await expect.poll(() => bridge.ask('model_style_status')).toMatchObject({ state: 'waiting_model' })
  expect(await tints()).toEqual({})
  await vts.user.loadModel('Inky')
  await expect.poll(async () => Object.keys(await tints())).toEqual(['IrisL', 'IrisR'])

  await vts.quit()
  await expect.poll(() => bridge.ask('model_style_status')).toMatchObject({ state: 'disconnected' })
  // The snapshot is kept although nothing can be sent; it replaces the eye colour, so only Skirt
  // is tinted after the restart.
  expect(await sync([colour('outfit.bottom', 100)])).toMatchObject({ success: true, status: { state: 'disconnected' } })
  await vts.start()
  await expect.poll(async () => Object.keys(await tints())).toEqual(['Skirt'])
  expect(await bridge.ask('model_style_status')).toEqual({ success: true, state: 'active', lastError: '' })
})

test('a refused colour is reported and tried again by itself', async () => {
  // Starts without tints, so those seen at the end can only come from the retry.
  await sync([])
  await vts.addFault('ColorTintRequest', { answer: 0 })
  const result = await sync([colour('eyes.all', 50)])
  expect(result).toMatchObject({ success: false, status: { state: 'degraded' }, applyError: expect.any(String) })
  expect(result.error_en).toBe('VTube Studio refused this, code 0')
  await expect.poll(async () => Object.keys(await tints())).toEqual(['IrisL', 'IrisR'])
})

test('colours that the model has no place for say so', async () => {
  const missing = {
    ...colour('eyes.all', 1),
    selector: { kind: 'custom', groupID: 'gone', groupName: 'Wings', modelID: inky },
  }
  // One group is concerned and that one is missing, which makes the state `unsupported` but not a
  // failed answer.
  expect(await sync([missing])).toMatchObject({
    success: true,
    status: { state: 'unsupported', lastError: expect.stringContaining('Wings') },
  })
  expect(await bridge.ask('model_style_sync', {})).toMatchObject({ success: false })
})
