/*
 * Runs the reload of model settings against a fake panel and a fake bridge. A test lists the
 * bridge's answers in the order of the calls, starts `apply` or `refresh`, and compares the result
 * with what the tabs were told. The order in `told` matters as much as its content, because it
 * shows whether staged hotkeys were cleared before or after a status reached the tabs. Timers are
 * faked, so waits for a restart or a broken connection take no real time.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { delay } from '../../../../../shared/async/time-limit.ts'
import type { UnknownRecord } from '../../../../../shared/records.ts'
import { FakePanel, hotkeysOf, noConnection } from './fake-panel.ts'
import { cleanStatus } from './reload-status-rules.ts'

const { bridge } = await vi.hoisted(() => import('../../../services/fake-bridge.ts'))

vi.mock('../../models/models-page.ts', () => ({ modelsPage: { vtsPath: 'D:\\VTS' } }))

const pending = statusWith('reload')

/**
 * Builds a status with two pending expression changes. The flags are repeated at the top, in the
 * domain and in the summary, so that these three places agree.
 */
function statusWith(applyMode: 'reload' | 'restart') {
  const flags = { needsReload: true, needsRestart: applyMode === 'restart', applyMode }
  return {
    ...cleanStatus,
    ...flags,
    modelID: 'inky',
    domains: { ...cleanStatus.domains, expressions: { ...flags, pendingCount: 2, missingHotkeyIDs: [] } },
    summary: { ...flags, needsApply: true, totalPendingCount: 2 },
  }
}

let panel: FakePanel
/** Calls of the tabs' methods, as short texts. */
let told: (string | undefined)[]

// Both tabs set `shared`, which lets a test see whose value wins. Clearing hotkeys and receiving a
// status write to the same list, so their order can be compared.
beforeEach(() => {
  vi.useFakeTimers()
  panel = new FakePanel()
  told = []
  const { expressions, models } = panel.tabs
  expressions.getModelConfigReloadPayload = () => ({ expression_updates: { smile: {} }, shared: 'expressions' })
  Object.assign(expressions, { clearPendingWorkflowReloadState: () => told.push('keys are written') })
  models.getModelConfigReloadPayload = () => ({ shared: 'models' })
  models.onModelConfigReloadStatusChanged = status => told.push(status?.applyMode)
})

afterEach(() => {
  vi.useRealTimers()
})

/**
 * The answers given override the defaults, in which the model inky is loaded and can be read.
 */
async function apply(answers: UnknownRecord, options = {}) {
  bridge.reset({ cpGetHotkeys: hotkeysOf('inky'), cpModelStyleReapply: { success: true }, ...answers })
  const applying = panel.reload.apply(options)
  // The timers must run while `apply` is still pending. Awaiting it first would hang, since its
  // delays wait for the fake clock.
  await vi.runAllTimersAsync()
  return await applying
}

// The first status answer is read silently before the sync, the second is announced after it. That
// is why the tabs hear only "none", and only once the keys are cleared.
test('all tabs and the caller share one sync, and their changes are told as done', async () => {
  const statusAfter = { ...cleanStatus, modelID: 'inky' }
  const result = await apply(
    {
      cpGetModelConfigReloadStatus: [pending, cleanStatus],
      cpSyncModelConfig: { success: true, reloadDone: true, restartDone: false, applyMode: 'reload', statusAfter },
    },
    { reloadWait: 5, payloadPatch: { ensure_item_scene_runtime: true } },
  )
  expect(result).toMatchObject({ success: true, reloadDone: true, restartDone: false, statusBefore: pending })
  expect(result.statusAfter).toMatchObject(cleanStatus)
  expect(told).toEqual(['keys are written', 'none'])
  // `shared` comes from the models tab, which follows the expressions tab. The patch is merged in,
  // and the wait is sent as `reload_wait`.
  expect(bridge.calls.filter(([name]) => name === 'cpSyncModelConfig')).toEqual([
    [
      'cpSyncModelConfig',
      {
        expression_updates: { smile: {} },
        shared: 'models',
        ensure_item_scene_runtime: true,
        reload_wait: 5,
        use_steam: true,
      },
    ],
  ])
})

// Each row holds the bridge's answers, the expected part of the result, and what the tabs hear in
// order. After a broken connection the status is announced before the keys are cleared, the
// reverse of a normal success. If the change is missing there, "reload" comes twice: from the new
// look, then from putting back the earlier status. In the last row the tabs first hear our own
// outdated "reload", then the backend's "none".
test.each<[string, UnknownRecord, object, (string | undefined)[]]>([
  [
    'nothing is pending: nothing is sent',
    { cpGetModelConfigReloadStatus: cleanStatus },
    { success: true, skipped: true, reloadDone: false, applyMode: 'none' },
    ['none'],
  ],
  [
    'the status cannot be read: nothing is sent',
    { cpGetModelConfigReloadStatus: noConnection },
    { success: false, error: noConnection.error, reloadDone: false, restartDone: false },
    [],
  ],
  [
    'the connection breaks, and the change is there all the same',
    { cpGetModelConfigReloadStatus: [pending, cleanStatus], cpSyncModelConfig: noConnection },
    { success: true, reloadDone: true, restartDone: false, recoveredAfterBridgeError: true },
    ['none', 'keys are written'],
  ],
  [
    'the connection breaks, and the change is not there',
    { cpGetModelConfigReloadStatus: pending, cpSyncModelConfig: noConnection },
    { success: false, error: noConnection.error, reloadDone: false, statusAfter: pending },
    ['reload', 'reload'],
  ],
  [
    'VTube Studio refuses: the tabs keep what they have staged',
    { cpGetModelConfigReloadStatus: pending, cpSyncModelConfig: { success: false, error: 'A window is open' } },
    { success: false, error: 'A window is open', applyMode: 'reload' },
    ['reload'],
  ],
  [
    'the user ends it',
    { cpGetModelConfigReloadStatus: pending, cpSyncModelConfig: { success: false, cancelled: true, error: 'No' } },
    { success: false, cancelled: true, applyMode: 'reload' },
    ['reload'],
  ],
  [
    'our own look afterwards is late: the backend knows better',
    {
      cpGetModelConfigReloadStatus: pending,
      cpSyncModelConfig: { success: true, reloadDone: true, applyMode: 'reload', statusAfter: cleanStatus },
    },
    { success: true, statusAfter: cleanStatus },
    ['keys are written', 'reload', 'none'],
  ],
])('%s', async (_case, answers, expected, toldThen) => {
  expect(await apply(answers)).toMatchObject(expected)
  expect(told).toEqual(toldThen)
})

// The wait has to survive a lost connection and another model, akari, before inky appears. This
// makes three reads of the hotkeys.
test('the reload waits until the model is back after a restart of VTube Studio', async () => {
  const result = await apply({
    cpGetModelConfigReloadStatus: [statusWith('restart'), cleanStatus],
    cpSyncModelConfig: { success: true, reloadDone: false, restartDone: true, applyMode: 'restart', modelID: 'inky' },
    cpGetHotkeys: [noConnection, hotkeysOf('akari'), hotkeysOf('inky')],
  })
  expect(result).toMatchObject({ success: true, restartDone: true })
  expect(panel.state.modelInfo?.modelID).toBe('inky')
  expect(bridge.journal.filter(name => name === 'cpGetHotkeys')).toHaveLength(3)
})

// A failed read keeps what was known before: pending after a pending status, clean after a clean
// one. The looks run one after the other, so each failure follows the answer listed before it.
test('pending changes stay pending when their state cannot be read', async () => {
  bridge.reset({ cpGetModelConfigReloadStatus: [pending, noConnection, cleanStatus, noConnection] })
  const seen = []
  for (let look = 0; look < 4; look += 1) seen.push(await panel.reload.refresh())
  expect(seen).toMatchObject([
    { success: true, needsReload: true },
    { success: false, needsReload: true, applyMode: 'reload', summary: { needsApply: true, totalPendingCount: 2 } },
    { success: true, needsReload: false },
    { success: false, needsReload: false, applyMode: 'none' },
  ])
})

// The first request is answered after 5 seconds, the second at once. Each caller still gets its
// own answer, but the stored status stays clean. The first call is the only one that tells the
// tabs, and it tells them the stored "none" instead of its own "reload".
test('a late answer about pending changes does not replace a newer one', async () => {
  const late = delay(5000).then(() => pending)
  bridge.reset({ cpGetModelConfigReloadStatus: [late, cleanStatus] })
  const looks = Promise.all([panel.reload.refresh(), panel.reload.refresh({ notifyTabs: false })])
  await vi.runAllTimersAsync()
  expect(await looks).toMatchObject([{ needsReload: true }, { needsReload: false }])
  expect([panel.reload.status.applyMode, told]).toEqual(['none', ['none']])
})
