/*
 * Checks the watch over the virtual drive with fake timers and a fake bridge: when it looks, when
 * it warns and when it stops. The watch keeps its timers and flags on the page object, so each
 * test starts with a new one.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { showMessageBox } from '../../components/message-box.ts'
import { startVfsHealthCheck, stopVfsHealthCheck } from './models-health.ts'

const { bridge } = await vi.hoisted(() => import('../../services/fake-bridge.ts'))

vi.mock('../../components/message-box.ts', () => ({ showMessageBox: vi.fn(async () => true) }))

const here = { exists: true }
const gone = { exists: false }
const running = { success: true, vts_running: true }
const newPage = () => ({
  vtsPath: 'D:\\VTS',
  _vfsHealthCheckDelayTimer: null,
  _vfsHealthCheckTimer: null,
  _vfsHealthCheckWarned: false,
  _vfsHealthCheckInFlight: false,
})
const checks = () => bridge.calls.filter(([name]) => name === 'checkDriveExists').length

beforeEach(() => {
  // `mockClear` forgets the calls but keeps the implementation, so the box still answers true.
  vi.useFakeTimers()
  vi.mocked(showMessageBox).mockClear()
})

afterEach(() => {
  vi.useRealTimers()
})

// The numbers are the expected warnings and checks. One absence is not enough for a warning, two
// in a row are, and the watch then ends. It ends after one check if VTube Studio is known to be
// closed; a failed query doesn't count as that.
test.each<[string, object, number, number]>([
  ['is there: all is well', { checkDriveExists: here }, 0, 10],
  ['is gone twice: the user must know, once', { checkDriveExists: gone, checkVtsRunning: running }, 1, 2],
  ['comes back in time', { checkDriveExists: [gone, here, gone, here], checkVtsRunning: running }, 0, 10],
  [
    'went together with VTube Studio',
    { checkDriveExists: gone, checkVtsRunning: { success: true, vts_running: false } },
    0,
    1,
  ],
  [
    'is gone and nobody knows about VTube Studio',
    { checkDriveExists: gone, checkVtsRunning: { success: false, vts_running: false } },
    1,
    2,
  ],
  ['cannot be asked for', { checkDriveExists: [new Error('busy'), here] }, 0, 10],
])('the models page watches the drive: it %s', async (_case, answers, warnings, expectedChecks) => {
  bridge.reset(answers as Record<string, unknown>)
  const page = newPage()
  startVfsHealthCheck(page, 'O')
  await vi.advanceTimersByTimeAsync(44_999)
  expect(checks()).toBe(0)
  // The first check falls at 45 seconds and nine more follow every 15, which makes the 10 of an
  // undisturbed watch.
  await vi.advanceTimersByTimeAsync(1 + 9 * 15_000)
  stopVfsHealthCheck(page)
  expect(checks()).toBe(expectedChecks)
  // The state of another VTube Studio says nothing about the one that reads the drive
  for (const [name, folder] of bridge.calls) if (name === 'checkVtsRunning') expect(folder).toBe('D:\\VTS')
  expect(showMessageBox).toHaveBeenCalledTimes(warnings)
})

test('a check of the drive from before a new start of the runtime is ignored', async () => {
  // Holds back the answer for drive O until the watch for P has begun. P is gone at 45 seconds and
  // back at 60, so if the late "gone" counted too, there would be two in a row and a warning.
  const late = Promise.withResolvers<object>()
  bridge.reset({ checkDriveExists: [late.promise, gone, here], checkVtsRunning: running })
  const page = newPage()
  startVfsHealthCheck(page, 'O')
  await vi.advanceTimersByTimeAsync(45_000)
  startVfsHealthCheck(page, 'P')
  late.resolve(gone)
  await vi.advanceTimersByTimeAsync(60_000)
  stopVfsHealthCheck(page)
  expect(showMessageBox).not.toHaveBeenCalled()
})
