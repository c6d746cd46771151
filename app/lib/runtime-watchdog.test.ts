/*
 * Checks when the launcher starts a runtime watchdog, when it reuses one and when it holds back. A
 * fake Python bridge takes its answers from `backend` and records commands and starts there. A
 * test sets those answers, reports an action through `after`, and looks at the result and at
 * `backend.started`. The watchdog and the shared state keep data between calls, so both modules
 * are loaded anew before each test.
 */
import { spawnSync } from 'node:child_process'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'

/**
 * Vitest moves vi.mock above the imports, so the object that the fake uses must be created there
 * as well. An Error in `vts` is thrown as the check's failure, and a promise in `hold` delays the
 * answers about VTube Studio.
 */
const backend = vi.hoisted(() => ({
  calls: [] as string[],
  started: [] as Record<string, unknown>[],
  status: {} as Record<string, unknown>,
  vts: {} as Record<string, unknown> | Error,
  hold: null as Promise<void> | null,
  pid: 0,
}))

vi.mock('./python-bridge.ts', () => ({
  callPython: async (command: string) => {
    backend.calls.push(command)
    if (command !== 'check-vts') return backend.status
    // The answer is taken before the wait, so a test that changes `backend.vts` while a check is
    // held affects only checks that begin later.
    const answer = backend.vts
    await backend.hold
    if (answer instanceof Error) throw answer
    return answer
  },
  spawnPythonDetached: (_command: string, args: Record<string, unknown>) => {
    backend.started.push(args)
    return { pid: backend.pid, command: '' }
  },
}))

let watchdog: typeof import('./runtime-watchdog.ts').runtimeWatchdog
let shared: typeof import('./shared.ts')
const done = { success: true }
const failed = { success: false }

beforeEach(async () => {
  vi.resetModules()
  // The parent of the test process is certainly running, so its id stands for a watchdog that is
  // alive.
  Object.assign(backend, { calls: [], started: [], hold: null, pid: process.ppid })
  backend.status = { success: true, active: true, owned_vfs_process: true }
  backend.vts = { success: true, vts_running: true }
  ;({ runtimeWatchdog: watchdog } = await import('./runtime-watchdog.ts'))
  // Returns the instance that the fresh watchdog module works with, so changes to its state reach
  // the watchdog.
  shared = await import('./shared.ts')
})

// Ends this launcher's retries, which would affect the next test
afterEach(() => {
  vi.useRealTimers()
  shared.state.isQuitting = true
})

/**
 * The default context is captured at the call, as if the action had arrived only now. Tests in
 * which actions or stops overlap capture theirs earlier and pass it in.
 */
function after(
  result: { success: boolean },
  context = watchdog.captureRuntimeWatchdogAction('D:\\VTS', true),
  probe = false,
) {
  const options = { actionContext: context, probeRuntimeOnSuccess: probe }
  return watchdog.ensureRuntimeWatchdogAfterRuntimeAction(result, context.vtsRoot, context.globalEdition, options)
}

test('a successful launch starts the watchdog at once; another launch soon after uses the same one', async () => {
  expect(await after(done)).toMatchObject({ started: true, reason: 'watchdog_started_after_success' })
  expect(backend.started).toEqual([
    {
      vts: 'D:\\VTS',
      mount: 'O',
      watchdog_interval: 60,
      watchdog_settle_seconds: 1.5,
      watchdog_poll_seconds: 2,
      global_edition: true,
      update_edition: 'global',
    },
  ])
  // Another spelling of `D:\VTS`, which must lead to the same identity and so to the running
  // watchdog.
  const sameFolder = watchdog.captureRuntimeWatchdogAction('d:/vts/', true)
  expect(await after(done, sameFolder)).toMatchObject({ started: true, reused: true })
  expect(backend.started).toHaveLength(1)
})

const unguarded = { success: true, active: true, owned_vfs_process: true }
// The expected pair is whether a watchdog counts as started in the end, and the number of
// warnings. A dead watchdog is worth a warning only if the runtime is active and no other one
// guards it.
test.each([
  ['still runs', () => process.ppid, unguarded, [true, 0]],
  ['has died', deadProcess, unguarded, [false, 1]],
  ['has left the runtime to an earlier one', deadProcess, { ...unguarded, watchdog_active: true }, [true, 0]],
  ['has found no runtime', deadProcess, { success: true, active: false }, [false, 0]],
])('the log warns only of a runtime without a watchdog: the started one %s', async (_, pidOf, status, expected) => {
  vi.useFakeTimers()
  const warn = vi.fn()
  Object.assign(shared.state, { logger: { info: () => {}, warn } })
  Object.assign(backend, { pid: pidOf(), status })
  await after(done)
  // The started process is judged again some time after its start, so the clock has to move before
  // the outcome is read.
  await vi.advanceTimersByTimeAsync(3000)
  expect([shared.state.runtimeWatchdogStarted, warn.mock.calls.length]).toEqual(expected)
})

function deadProcess(): number {
  // spawnSync returns after the program has ended, so this id belongs to a process that is already
  // gone.
  return spawnSync('true').pid
}

// Where a row has undefined, the good answer from beforeEach stays, so each of the first four rows
// spoils just one condition.
test.each([
  ['nothing of ours on the drive', { success: true, active: true }, undefined, 'no_launcher_runtime_side_effect'],
  ['no status', { success: false }, undefined, 'runtime_status_unavailable'],
  ['VTube Studio closed', undefined, { success: true, vts_running: false }, 'vts_not_running'],
  ['no answer about VTube Studio', undefined, new Error('too late'), 'vts_check_failed'],
  ['all there', undefined, undefined, 'watchdog_ensured'],
])(
  'after a failed action, the watchdog starts only if both the runtime and VTube Studio run: %s',
  async (_, status, vts, reason) => {
    if (status) backend.status = status
    if (vts) backend.vts = vts
    expect(await after(failed)).toMatchObject({ reason, started: reason === 'watchdog_ensured' })
  },
)

test.each([
  ['the runtime', { status: { success: false } }],
  ['VTube Studio', { vts: new Error('too late') }],
  ['VTube Studio, which answers with a failure', { vts: { success: false } }],
])('a check of %s without an answer is repeated, so that quitting leaves the avatar on stage', async (_, silence) => {
  vi.useFakeTimers()
  // Keeps the good answers, which the next line overwrites in part, so that they can return later.
  const answers = { status: backend.status, vts: backend.vts }
  Object.assign(backend, silence)
  expect(await after(failed)).toMatchObject({ started: false })
  // The backend stays silent during the first two seconds, so a repeated check may not start
  // anything. Once the answers are back, the next two seconds must bring exactly one watchdog.
  await vi.advanceTimersByTimeAsync(2000)
  expect(backend.started).toEqual([])
  Object.assign(backend, answers)
  await vi.advanceTimersByTimeAsync(2000)
  expect(backend.started).toHaveLength(1)
})

test('a runtime that has its watchdog gets no second one while a launch waits', async () => {
  backend.status = { ...backend.status, watchdog_active: true }
  // With the probe, a successful launch asks for the status before it starts anything, and so
  // finds the watchdog that is already there.
  expect(await after(done, undefined, true)).toMatchObject({ started: true, reason: 'watchdog_ensured', reused: true })
  expect(backend.started).toEqual([])
})

test('an action that a stop has overtaken starts no watchdog', async () => {
  const early = watchdog.captureRuntimeWatchdogAction('D:\\VTS', true)
  const stop = watchdog.beginRuntimeStopAction('D:\\VTS', true)
  // This action arrives during the stop and gets its number 1, while `early` still has 0.
  const meanwhile = watchdog.captureRuntimeWatchdogAction('D:\\VTS', true)
  expect(await after(done, meanwhile)).toMatchObject({ reason: 'launcher_stopping' })
  watchdog.finishRuntimeStopAction(done)
  // No stop runs any more, but `early` has the number 0 and the history stands at 1, so it remains
  // void. `meanwhile` has the current number and may start its watchdog below.
  expect(await after(done, early)).toMatchObject({ reason: 'launcher_stopping' })
  expect(backend.started).toEqual([])
  expect(await after(done, meanwhile)).toMatchObject({ started: true })
  expect(stop.stopGeneration).toBe(1)
})

test('a late answer for another folder never replaces the newer runtime', async () => {
  const older = watchdog.captureRuntimeWatchdogAction('D:\\Old', true)
  const newer = watchdog.captureRuntimeWatchdogAction('D:\\New', true)
  // The answer for the older folder arrives first, but the newer action is already the latest, so
  // the order of the actions decides and not that of the answers.
  expect(await after(done, older)).toMatchObject({ reason: 'launcher_stopping' })
  expect(await after(done, newer)).toMatchObject({ started: true })
  expect(backend.started.map(args => args.vts)).toEqual(['D:\\New'])
})

test('a watchdog that starts late leaves commands the folder that the user has chosen meanwhile', async () => {
  const launch = watchdog.captureRuntimeWatchdogAction('D:\\Old', true)
  // The launch keeps its own folder in its context; starting its watchdog mustn't write that
  // folder back over the new choice.
  Object.assign(shared.state, { currentVtsRoot: 'D:\\New' })
  expect(await after(done, launch)).toMatchObject({ started: true })
  expect(shared.state.currentVtsRoot).toBe('D:\\New')
})

test('a launch of another runtime during the check of VTube Studio gets a check of its own', async () => {
  let release = () => {}
  backend.hold = new Promise(resolve => {
    release = resolve
  })
  const first = after(failed, watchdog.captureRuntimeWatchdogAction('D:\\Old', true))
  // The second action may only be captured once the first check is under way, or the two checks
  // wouldn't overlap.
  await vi.waitFor(() => expect(backend.calls).toContain('check-vts'))
  const second = after(done, watchdog.captureRuntimeWatchdogAction('D:\\New', false), true)
  release()
  await Promise.all([first, second])
  // A shared check would appear once here. The first action then gets no watchdog in spite of a
  // good answer, since the launch in `D:\New` has overtaken it.
  expect(backend.calls.filter(command => command === 'check-vts')).toHaveLength(2)
  expect(backend.started.map(args => args.vts)).toEqual(['D:\\New'])
})

test('a stop that still runs when the check ends keeps the watchdog away', async () => {
  const held = Promise.withResolvers<void>()
  backend.hold = held.promise
  const outcome = after(failed)
  await vi.waitFor(() => expect(backend.calls).toContain('check-vts'))
  // The held check will still answer that VTube Studio runs, so the target has to be examined
  // again after the wait.
  watchdog.beginRuntimeStopAction('D:\\VTS', true)
  held.resolve()
  expect(await outcome).toMatchObject({ started: false, reason: 'launcher_stopping' })
})

test('VTube Studio is checked again when a stop came during the check', async () => {
  const held = Promise.withResolvers<void>()
  backend.hold = held.promise
  const first = after(failed)
  await vi.waitFor(() => expect(backend.calls).toContain('check-vts'))
  watchdog.beginRuntimeStopAction('D:\\VTS', true)
  watchdog.finishRuntimeStopAction(done)
  const second = after(failed)
  await vi.waitFor(() => expect(backend.calls.filter(call => call === 'runtime-mount-status')).toHaveLength(2))
  // The first check has already taken its answer, that VTube Studio runs. The second action can
  // report `vts_not_running` only if it makes a check of its own instead of joining the old one.
  backend.vts = { success: true, vts_running: false }
  held.resolve()
  expect(await Promise.all([first, second])).toMatchObject([{ started: false }, { reason: 'vts_not_running' }])
})

test('the watchdog starts even after an action that throws', async () => {
  const run = () => Promise.reject(new Error('broken pipe'))
  // The caller still gets the action's own error, and the watchdog has been started by the time it
  // arrives.
  await expect(watchdog.withRuntimeWatchdog('D:\\VTS', true, {}, run)).rejects.toThrow('broken pipe')
  expect(backend.started).toHaveLength(1)
})

test('a stop keeps to the folder and letter of its beginning, and ends the reuse of a watchdog', async () => {
  await after(done)
  const stop = watchdog.beginRuntimeStopAction('D:\\VTS', true)
  // Folder and drive letter change while the stop runs. Its arguments must still name `D:\VTS` and
  // `O`, or the stop would go to another runtime.
  Object.assign(shared.state, { currentVtsRoot: 'D:\\Other' })
  shared.state.launcherSettings.virtualDrive = 'X'
  const { runtimeStopBackendArgs } = await import('./runtime-watchdog.ts')
  const args = runtimeStopBackendArgs(stop, { skip_vts: true })
  expect(args).toEqual({ vts: 'D:\\VTS', mount: 'O', skip_vts: true, global_edition: true })
  watchdog.finishRuntimeStopAction(done)
  await watchdog.recoverRuntimeWatchdogAfterFailedStop(done, stop)
  // The one start is that of the first action; a stop that succeeded brings no watchdog back.
  expect(backend.started).toHaveLength(1)
  // With the old letter the runtime is the same as at first. Otherwise a new watchdog would prove
  // nothing about the reuse having ended.
  shared.state.launcherSettings.virtualDrive = 'O'
  expect(await after(done)).not.toHaveProperty('reused')
})

test('a failed stop brings the watchdog back', async () => {
  const result = { success: false, error: 'in use' }
  const stop = watchdog.beginRuntimeStopAction('D:\\VTS', true)
  // The stop must be counted as ended before the recovery, because no runtime is chosen while a
  // stop is in flight.
  watchdog.finishRuntimeStopAction(result)
  // The watchdog has to return to the letter `O` that the stop recorded at its beginning, not to
  // the new setting.
  shared.state.launcherSettings.virtualDrive = 'X'
  await watchdog.recoverRuntimeWatchdogAfterFailedStop(result, stop)
  expect(backend.started).toMatchObject([{ mount: 'O' }])
})

test.each(['isQuitting', 'isUpdating'] as const)('no watchdog starts while the launcher ends: %s', async flag => {
  shared.state[flag] = true
  expect(await after(done)).toMatchObject({ started: false, reason: 'launcher_stopping' })
})
