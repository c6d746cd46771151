/*
 * Checks how the wait for VTube Studio ends: with an answer, a refusal or a time limit, and which
 * warnings the user sees meanwhile. Each row scripts the bridge's answers, and fake timers let the
 * retries and limits pass at once.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { vtsAnswers } from './vts-answers.ts'

const { bridge } = await vi.hoisted(() => import('../../../../services/fake-bridge.ts'))

vi.mock('../../../../utils/toast.ts')

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const model = { success: true, model: { modelID: 'inky' } }
const silence = { success: false, error: 'silent', reason: 'connection' }
const question = { success: false, error: 'click "Allow"', reason: 'permission_asked' }
const no = { success: false, error: 'refused', reason: 'permission_refused' }

// Silence is given up after 30 seconds, but once the question was seen the limit is 120. An
// unanswered question is warned of just once, because giving up adds no warning while it is still
// being asked.
test.each([
  ['is silent for a moment', [silence, silence, model], true, []],
  ['lets the launcher in', [question, question, silence, model], true, ['warning click "Allow"']],
  ['does not let it in', [question, no], false, ['warning click "Allow"', 'warning refused']],
  ['asks in vain', [question], false, ['warning click "Allow"']],
  ['stays silent', [silence], false, ['warning silent']],
])('a show waits for a VTube Studio that %s', async (_what, answers, expected, shown) => {
  bridge.reset({ cpGetCurrentModel: answers, checkVtsRunning: { success: true, vts_running: true } })
  const answering = vtsAnswers(new AbortController().signal)
  await vi.runAllTimersAsync()
  expect(await answering).toBe(expected)
  expect(bridge.journal.filter(entry => entry.startsWith('warning'))).toEqual(shown)
})
