/*
 * Drives the runtime through a fake bridge and compares the requests that arrive there by name,
 * order and revision. Each test starts with a blank record, a reset bridge and a new runtime, so
 * no remembered fingerprint carries over. The revision given to `store` shows up in `sent` and
 * tells which saved state a request has read.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { blankState } from '../../../services/cp-state.ts'
import { cpStateStore } from '../../../services/cp-state-store.ts'
import { CPModelStyleRuntime } from './style-runtime.ts'

/**
 * Hoisted above the imports, so that the fake is loaded before the modules under test.
 */
const { bridge } = await vi.hoisted(() => import('../../../services/fake-bridge.ts'))

let runtime: CPModelStyleRuntime

beforeEach(() => {
  Object.assign(cpStateStore.state, blankState())
  bridge.reset({ cpModelStyleSync: { success: true }, cpModelStyleReapply: { success: true } })
  runtime = new CPModelStyleRuntime()
})

function store(revision: number): void {
  const hair = { enabled: true, color: '#ff0000' }
  cpStateStore.setUi('modelStylesV1', { revision, models: { ink: { groups: { 'standard:hair.all': hair } } } })
}

const sent = () => bridge.calls.map(([name, request]) => [name, (request as { revision?: number }).revision])

test('saved colours are sent once, and none where there are none', async () => {
  expect(await runtime.syncSaved()).toMatchObject({ skipped: true, reason: 'no_saved_model_styles' })
  store(4)
  await runtime.syncSaved()
  expect(await runtime.syncSaved()).toMatchObject({ skipped: true, reason: 'already_synced' })
  expect(sent()).toEqual([['cpModelStyleSync', 4]])
})

test('a workflow begins with the saved colours alone, even where there are none', async () => {
  // Without `force`, the empty record would end in `no_saved_model_styles` and the colours of
  // workflows would stay.
  await runtime.syncSaved({ force: true, clearPresetLayer: true })
  expect(bridge.calls).toEqual([
    ['cpModelStyleSync', { revision: 0, groups: [], clearPresetLayer: true, forceApply: true }],
  ])
})

test('each sync reads the colours when its turn comes; who asks without force shares the last one', async () => {
  store(1)
  const syncs = [runtime.syncSaved({ force: true }), runtime.syncSaved({ force: true })] as const
  // Gets the promise of the second sync, the last one stored. Both requests then carry revision 2,
  // because the gate starts neither before `store(2)` has run.
  const shared = runtime.syncSaved()
  store(2)
  await Promise.all(syncs)
  expect(await shared).toBe(await syncs[1])
  expect(sent()).toEqual([
    ['cpModelStyleSync', 2],
    ['cpModelStyleSync', 2],
  ])
})

test('a model that was loaded anew gets what the live bridge has, or what it lacks', async () => {
  store(1)
  runtime.rememberSnapshot(runtime._readSnapshot())
  await runtime.reapply({ reason: 'switch', modelID: 'ink' })
  store(2)
  // The failed answer leaves the fingerprint at revision 1, so the unforced sync at the end sends
  // again instead of reporting `already_synced`.
  bridge.answers = { cpModelStyleSync: [{ success: false, error: 'gone' }, { success: true }] }
  await runtime.reapply()
  await runtime.syncSaved()
  expect(sent().map(([name]) => name)).toEqual(['cpModelStyleReapply', 'cpModelStyleSync', 'cpModelStyleSync'])
})
