/*
 * Drives the streamer ID check with fake timers, a fake bridge and a form that the tests change
 * directly. Each test sets the bridge's answer, triggers the verifier, and then reads the verdict,
 * the hint or the recorded lookups. A new verifier before each test keeps a settled result from
 * reaching the next one.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { StreamerCheck } from '../../../../shared/letters.ts'
import { useTexts } from '../../i18n/use-texts.ts'
import { ShopStreamerIdVerifier } from './shop-streamer-id-verify.ts'

const { bridge } = await vi.hoisted(() => import('../../services/fake-bridge.ts'))

await useTexts('zh-CN')

/**
 * Neither confirms nor blocks the ID unless the members say so.
 */
const check = (members: Partial<StreamerCheck>) => ({ success: true, valid: false, blocking: false, ...members })
const valid = check({ valid: true, nickname: '小明' })

let form: { platform: string; value: string }
let verifier: ShopStreamerIdVerifier

beforeEach(() => {
  vi.useFakeTimers()
  // The spaces show that the ID is trimmed: the lookup receives '88421706'.
  form = { platform: '抖音', value: ' 88421706 ' }
  verifier = new ShopStreamerIdVerifier({
    // Reads `form` at the time of the call, so that a test may replace the object or change its
    // members during a check.
    getPlatform: () => form.platform,
    getValue: () => form.value,
    redraw: () => {},
  })
  return () => vi.useRealTimers()
})

const lookups = () => bridge.calls.map(([, id]) => id)

test('the shop looks a streamer ID up once, 800 ms after the user has left the field', async () => {
  bridge.reset({ verifyDouyinStreamerId: valid })
  verifier.scheduleCheck()
  // 700 ms are too short for the pause of 800. After the cancellation, another 700 pass the
  // original deadline, and still nothing is looked up.
  await vi.advanceTimersByTimeAsync(700)
  verifier.cancelCheck()
  await vi.advanceTimersByTimeAsync(700)
  expect(lookups()).toEqual([])
  // The second round finds the ID already settled, so two pauses lead to one lookup.
  for (let time = 0; time < 2; time += 1) {
    verifier.scheduleCheck()
    await vi.advanceTimersByTimeAsync(800)
  }
  expect(lookups()).toEqual(['88421706'])
  expect(verifier.hint).toEqual({ text: '✅ 主播ID 有效：小明', kind: 'ok' })
  expect(await verifier.ensureVerified()).toEqual({ allowed: true })
  expect(lookups()).toHaveLength(1)
})

const soft = '⚠️ 暂时无法验证（不影响购买，我们会人工复核）'

test.each<[unknown, string, string | undefined]>([
  [check({ valid: true, blocking: true }), '❌ 抖音ID 校验未通过，请确认后重试', '抖音ID 校验未通过，请确认后重试'],
  [check({ blocking: true, message: ' 查无此人 ' }), '❌ 查无此人', '查无此人'],
  [check({ code: 'NOT_APPLICABLE' }), '', undefined],
  [check({ code: 'PROVIDER_ERROR' }), soft, undefined],
  [null, soft, undefined],
  [new Error('offline'), soft, undefined],
])('the shop shows the result of looking up a streamer ID: %j', async (answer, hint, objection) => {
  bridge.reset({ verifyDouyinStreamerId: answer })
  // Without an objection the spread adds nothing, so the expected verdict has no `message`.
  expect(await verifier.ensureVerified()).toEqual({ allowed: !objection, ...(objection && { message: objection }) })
  expect(verifier.hint.text).toBe(hint)
})

test('the shop looks up no streamer ID of another platform, and no empty one', async () => {
  bridge.reset()
  for (const members of [{ platform: 'TT语音' }, { platform: 'other' }, { value: ' ' }]) {
    form = { platform: '抖音', value: '1', ...members }
    await verifier.check()
    expect(await verifier.ensureVerified()).toEqual({ allowed: true })
  }
  expect(lookups()).toEqual([])
})

test('the shop ignores the result for a streamer ID that has changed since', async () => {
  const pending = Promise.withResolvers()
  bridge.reset({ verifyDouyinStreamerId: pending.promise })
  // The second call comes before the answer and joins the running lookup, hence one lookup for two
  // verdicts.
  const verdicts = [verifier.ensureVerified(), verifier.ensureVerified()]
  expect(verifier.hint.kind).toBe('pending')
  form.value = '99'
  pending.resolve(valid)
  const refusal = { allowed: false, message: '授权资料已变化，请确认后重新提交' }
  expect(await Promise.all(verdicts)).toEqual([refusal, refusal])
  expect(lookups()).toHaveLength(1)
  // The answer belongs to the old ID, so it is neither kept nor shown, and the hint stays as it
  // was.
  expect(verifier.hint.kind).toBe('pending')

  form.platform = 'TT语音'
  verifier.reset()
  expect(verifier.hint.text).toBe('')
})
