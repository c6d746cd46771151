/*
 * Checks how VTube Studio and the runtime for encrypted models are started, against a fake bridge
 * that gives prepared answers. Bridge calls, warnings, questions to the user and the loading
 * overlay write to one journal, so a test can compare their order as a list of strings.
 * `bridge.reset` sets the answers and has to come before the call under test. Translated texts
 * appear in the journal as their keys. The tests about delays switch to fake timers and restore
 * the real ones at their end.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { ensureEncryptedRuntime, ensureVtsStarted, isNonBlockingRuntimeFailure } from './readiness.ts'

/**
 * The mocks below are set up before the normal imports and write to this journal, so the bridge
 * has to be loaded in the hoisted part too.
 */
const { bridge } = await vi.hoisted(() => import('../../../services/fake-bridge.ts'))

const user = vi.hoisted(() => ({ answer: 'off' }))
vi.mock('../../../vts-away/plugin-api.ts', () => ({
  async askForPluginApi(purpose: string) {
    bridge.journal.push(`asked for the ${purpose}`)
    return user.answer
  },
}))
const modelsPage: { vtsPath: string | null } = { vtsPath: null }
Object.assign(globalThis, { modelsPage })
/**
 * Holds the callback that `startOverlay` gives to `showLoading`. Calling it has the same effect as
 * the user closing the overlay.
 */
let stopWaiting: () => void
vi.mock('../../../utils/loading-overlay.ts', () => ({
  showLoading: (text: string, onStop: () => void) => {
    bridge.journal.push(`covered by ${text}`)
    stopWaiting = onStop
  },
  hideLoading: () => bridge.journal.push('uncovered'),
}))
vi.mock('../../../utils/toast.ts')

/**
 * With this answer `ensureVtsStarted` covers the window at once, so its journal begins with
 * `checkVtsRunning` and the overlay's text. Several tests drop these two entries with `slice(2)`.
 */
const closed = { success: true, vts_running: false }
const listenerOf = () => ({ purpose: 'panel' as const, isAwaited: () => true, failed: vi.fn() })
const prepared = 'prepareEncryptedRuntime'

// One test sets the path to null to see what happens without a folder, so it must be restored.
beforeEach(() => {
  modelsPage.vtsPath = 'D:\\VTS'
})

// Each row gives the status, the result of the preparation, and what the journal holds after the
// status was read. Protected assets are prepared even when the runtime reports `ready`. A
// cancelled preparation brings no warning, and a model file in use brings its own text instead of
// the raw `EBUSY`.
test.each<[string, object, object, readonly string[]]>([
  ['there is nothing encrypted', { success: true }, {}, []],
  ['it is up', { success: true, has_encrypted_models: true, ready: true }, {}, []],
  ['it is down', { success: true, has_encrypted_models: true }, { success: true }, [prepared]],
  [
    'it is up, but there are protected assets',
    { success: true, has_protected_assets: true, ready: true },
    { success: true },
    [prepared],
  ],
  [
    'it does not come up',
    { success: true, has_encrypted_models: true },
    { success: false, error: 'No drive' },
    [prepared, 'warning No drive'],
  ],
  [
    'the user does not want it',
    { success: true, has_encrypted_models: true },
    { success: false, cancelled: true, error: 'User cancelled' },
    [prepared],
  ],
  [
    'another program holds a model file',
    { success: true, has_encrypted_models: true },
    { success: false, error: 'EBUSY', code: 'PROJECTION_FILE_IN_USE' },
    [prepared, 'warning models.projectionFileInUse'],
  ],
])('the runtime for encrypted models: %s', async (_case, status, result, expected) => {
  bridge.reset({ encryptedRuntimeStatus: status, prepareEncryptedRuntime: result })
  const { isUnchanged } = await ensureEncryptedRuntime({ quietly: false })
  expect(bridge.journal).toEqual(['encryptedRuntimeStatus', ...expected])
  // Without a preparation the status comes back marked as unchanged. `PanelEntry` relies on this
  // to skip starting VTube Studio when the panel is already open.
  expect(isUnchanged === true).toBe(expected.length === 0)
})

// An unreadable status makes `needsPreparing` ask whether VTube Studio is closed, which is the
// extra `checkVtsRunning` in the journal.
test.each([
  ['a closed VTube Studio does not start without them', false, [prepared]],
  ['a running VTube Studio is not interrupted', true, []],
])('when nobody can tell whether there are encrypted models, %s', async (_case, vts_running, expected) => {
  bridge.reset({
    encryptedRuntimeStatus: { success: false, error: 'x' },
    checkVtsRunning: { success: true, vts_running },
    prepareEncryptedRuntime: { success: true },
  })
  await ensureEncryptedRuntime({ quietly: false })
  expect(bridge.journal).toEqual(['encryptedRuntimeStatus', 'checkVtsRunning', ...expected])
})

// The overlay waits 300 ms: an answer after 200 ms clears its timer in time, while one after 400
// ms finds the window covered and has to uncover it.
test.each([
  [200, []],
  [400, ['covered by cp.preparingEncryptedRuntime', 'uncovered']],
])('a preparation of %i ms covers the window only when somebody would wonder', async (time, expected) => {
  // The clock must be faked before the answer is created, or its `setTimeout` would run in real
  // time.
  vi.useFakeTimers()
  const answer = new Promise(resolve => setTimeout(() => resolve({ success: true }), time))
  bridge.reset({
    encryptedRuntimeStatus: { success: true, has_encrypted_models: true },
    prepareEncryptedRuntime: answer,
  })
  const preparing = ensureEncryptedRuntime({ quietly: false })
  await vi.advanceTimersByTimeAsync(time)
  await preparing
  expect(bridge.journal.slice(2)).toEqual(expected)
  vi.useRealTimers()
})

// `VtsRecovery` tries again after a failure that blocks. The same code `VFS_START_FAILED` blocks
// by itself, but not when the reason is a missing driver, which a new attempt can't cure.
test.each([
  [{ success: false, cancelled: true }, true],
  [{ success: false, code: 'DECRYPT_FAILED' }, true],
  [{ success: false, code: 'VFS_START_FAILED' }, false],
  [{ success: false, code: 'VFS_START_FAILED', reason: 'dokan_not_installed' }, true],
])('%o lets the panel go on: %s', (failure, isNonBlocking) => {
  expect(isNonBlockingRuntimeFailure(failure)).toBe(isNonBlocking)
})

test('why VTube Studio does not start is said and passed on', async () => {
  bridge.reset({ checkVtsRunning: closed, ensureVtsReady: { success: false, error: 'Steam is closed' } })
  const listener = listenerOf()
  await ensureVtsStarted(listener)
  expect(listener.failed).toHaveBeenCalledWith('vts-launch-failed', { success: false, error: 'Steam is closed' })
  expect(bridge.journal.slice(2)).toEqual(['ensureVtsReady', 'warning Steam is closed', 'uncovered'])

  // Without a folder the function returns before it asks the bridge anything, so the warning is
  // the only entry.
  modelsPage.vtsPath = null
  bridge.reset()
  await ensureVtsStarted(listener)
  expect(bridge.journal).toEqual(['warning models.pleaseSetVts'])
})

// Both steps fail with the same code here. The preparation stays silent in either case, and
// `ensureVtsStarted` warns only for the purpose `connection`. The listener hears of the failure
// both times, because the panel needs it to show the message.
test.each([
  ['panel', []],
  ['connection', ['warning connect it']],
] as const)(
  'a disconnected disk is told once on the way to the %s: the panel shows it by itself',
  async (purpose, told) => {
    const diskAway = { success: false, code: 'VTS_FOLDER_MISSING', error: 'connect it' }
    const unknown = { success: false, error: 'unknown' }
    const answers = { encryptedRuntimeStatus: unknown, prepareEncryptedRuntime: diskAway, ensureVtsReady: diskAway }
    bridge.reset({ ...answers, checkVtsRunning: closed })
    const listener = { ...listenerOf(), purpose }
    await ensureEncryptedRuntime({ quietly: false })
    await ensureVtsStarted(listener)
    expect(bridge.journal.filter(entry => entry.startsWith('warning'))).toEqual(told)
    expect(listener.failed).toHaveBeenCalledOnce()
  },
)

// The first start fails with `VTS_API_OFF`, and the second succeeds. The lists hold the flag that
// each start passes to the bridge: after the answer `restart` the second start no longer sets it.
test.each([
  ['restart', [true, false]],
  ['on', [true, true]],
  ['off', [true]],
])('with its plugin API off, VTube Studio restarts only if the user agrees: %s', async (answer, keepsOpen) => {
  const answers = [{ success: false, code: 'VTS_API_OFF', error: 'API off' }, { success: true }]
  bridge.reset({ checkVtsRunning: closed, ensureVtsReady: answers })
  user.answer = answer
  const goesOn = answer !== 'off'
  const listener = listenerOf()
  await ensureVtsStarted(listener)
  // The overlay has to go before the question is asked, and returns only if the answer leads to a
  // second start.
  const again = ['covered by cp.startingVtsForControlPanel', 'ensureVtsReady', 'uncovered']
  expect(bridge.journal.slice(2)).toEqual([
    'ensureVtsReady',
    'uncovered',
    'asked for the panel',
    ...(goesOn ? again : []),
  ])
  expect(bridge.calls.slice(1).map(([, , , , keeps]) => keeps ?? false)).toEqual(keepsOpen)
  expect(listener.failed).toHaveBeenCalledTimes(goesOn ? 0 : 1)
})

// `Promise.race` ends with the overlay's null, which counts neither as success nor as failure.
// `end` then runs twice, but the window is uncovered once, because the first run resets
// `isCovering`.
test('cancelling the wait for VTube Studio takes effect at once, and no message follows', async () => {
  const answer = Promise.withResolvers()
  bridge.reset({ checkVtsRunning: closed, ensureVtsReady: answer.promise })
  const listener = listenerOf()
  const starting = ensureVtsStarted(listener)
  // The start first awaits the check for a running VTube Studio, so the overlay and its callback
  // don't exist immediately after the call.
  await vi.waitFor(() => expect(bridge.journal).toContain('ensureVtsReady'))
  stopWaiting()
  await starting
  answer.resolve({ success: false, error: 'Steam is closed' })
  await answer.promise
  expect(listener.failed).not.toHaveBeenCalled()
  expect(bridge.journal.slice(2)).toEqual(['ensureVtsReady', 'uncovered'])
})

// For a running VTube Studio the overlay is due after 3000 ms, so an answer after 5000 ms comes
// too late to prevent it. `isAwaited` is asked at that moment, and if it returns false, there is
// nothing to uncover either.
test.each([
  ['answers at once', 0, true, []],
  ['takes its time', 5000, true, ['covered by cp.startingVtsForControlPanel', 'uncovered']],
  ['takes its time, and nobody waits for it any more', 5000, false, []],
] as const)('while the panel opens, a running VTube Studio %s', async (_case, time, isAwaited, expected) => {
  vi.useFakeTimers()
  const answer = new Promise(resolve => setTimeout(() => resolve({ success: true }), time))
  bridge.reset({ checkVtsRunning: { success: true, vts_running: true }, ensureVtsReady: answer })
  const starting = ensureVtsStarted({ ...listenerOf(), isAwaited: () => isAwaited })
  await vi.advanceTimersByTimeAsync(time)
  await starting
  expect(bridge.journal).toEqual(['checkVtsRunning', 'ensureVtsReady', ...expected])
  vi.useRealTimers()
})
