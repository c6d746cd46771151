/*
 * Runs the verifier on a fake clock against a scripted lookup. The lookup notes each ID in `asked`
 * and reads `answers` at the moment of the call, so a test may replace the answers halfway. States
 * that the verifier reports collect in `shown`, so the tests can tell a check that was skipped
 * from one whose result was dropped.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { StreamerIdCheckState } from './streamer-id-check.ts'
import { DouyinApplyVerifier } from './streamer-id-verifier.ts'

// Hoisted above the static imports, so the fake bridge is loaded before the verifier pulls in the
// real API service.
await vi.hoisted(() => import('../../../services/fake-bridge.ts'))

const valid = { valid: true, blocking: false, code: 'OK', nickname: '小满' }
const unknown = { valid: false, blocking: true, applicable: false, code: 'ID_UNKNOWN', message: '没有找到这个抖音号' }

let platform: string
let asked: string[]
let answers: Record<string, unknown>
let shown: StreamerIdCheckState[]
let verifier: DouyinApplyVerifier

beforeEach(() => {
  vi.useFakeTimers()
  platform = '抖音'
  asked = []
  answers = { 1: valid, 404: unknown }
  shown = []
  verifier = new DouyinApplyVerifier({
    getPlatform: () => platform,
    onStatus: state => shown.push(state),
    verify: async id => {
      asked.push(id)
      // An Error stands for a failed lookup. A promise is passed on as it is, which lets a test
      // hold an answer back.
      if (answers[id] instanceof Error) throw answers[id]
      return answers[id]
    },
  })
})

async function leaveWith(value: string): Promise<StreamerIdCheckState | undefined> {
  verifier.scheduleCheck(value)
  // Must be at least as long as the debounce pause, or the check would still be waiting when the
  // state is read.
  await vi.advanceTimersByTimeAsync(800)
  return shown.at(-1)
}

test('a streamer ID is checked once, some time after the user has left the field', async () => {
  verifier.scheduleCheck('1')
  await vi.advanceTimersByTimeAsync(700)
  expect(await leaveWith('1')).toMatchObject({ valid: true, nickname: '小满' })
  // Trimmed, this equals the settled value, so no timer starts. The empty value below does start
  // one, but ends before the lookup.
  await leaveWith(' 1 ')
  await leaveWith('')
  expect(asked).toEqual(['1'])
})

test('a refused streamer ID stops the application without another check; a new one is checked', async () => {
  expect(await leaveWith('404')).toMatchObject({ blocking: true })
  expect(await verifier.gateSubmit('404', {}, false)).toMatchObject({ allowed: false, message: '没有找到这个抖音号' })
  expect(await verifier.gateSubmit('1', {}, false)).toMatchObject({ allowed: true })
  expect(asked).toEqual(['404', '1'])
})

test.each([
  ['no answer', undefined],
  ['a failure', new Error('offline')],
  ['an answer that says nothing', { valid: 'true' }],
])('a check of the streamer ID that brings %s doesn’t stop the application', async (_case, answer) => {
  answers = { 1: answer }
  const gate = await verifier.gateSubmit('1', {}, false)
  // `verifyNow` turns a thrown error into undefined, so the first two cases reach the normalizer
  // alike.
  expect(gate).toMatchObject({ allowed: true, code: 'PROVIDER_ERROR', message: /人工复核/ })
})

test('streamer IDs that are empty, unchanged or of another platform are accepted without a check', async () => {
  expect(await verifier.gateSubmit('404', {}, true)).toMatchObject({ allowed: true, code: 'LEGACY_UNCHANGED' })
  expect(await verifier.gateSubmit('', {}, false)).toMatchObject({ allowed: true })
  platform = 'TT语音'
  expect(await leaveWith('404')).toMatchObject({ idle: true })
  expect(await verifier.gateSubmit('404', {}, false)).toMatchObject({ allowed: true, code: 'NOT_APPLICABLE' })
  expect(asked).toEqual([])
})

test('the result for an earlier streamer ID is ignored', async () => {
  const late = Promise.withResolvers<unknown>()
  answers = { 404: late.promise, 1: valid }
  const first = verifier.verifyNow('404')
  // Beginning this request makes the first one outdated, so its late refusal must not replace the
  // result for 1.
  await verifier.verifyNow('1')
  late.resolve(unknown)
  expect(await first).toBeNull()
  expect(verifier.lastValue).toBe('1')

  answers = { 404: Promise.resolve(unknown) }
  const second = verifier.verifyNow('404')
  // The platform changes before the answer is processed, so the reset has to cancel a request that
  // is already under way.
  platform = 'TT语音'
  verifier.resetForPlatformChange()
  expect([await second, shown.at(-1)?.idle]).toEqual([null, true])
})

test('closing the form cancels a check of the streamer ID', async () => {
  verifier.scheduleCheck('1')
  verifier.dispose()
  // `dispose` has cleared the first timer, and this call must not start another.
  await leaveWith('1')
  expect(asked).toEqual([])
})
