/*
 * Tests the model reload of workflows against a fake host, a fake bridge and fake time. Before
 * each test a new script gets two steps that are marked for a reload, and the status says that
 * expressions wait for one. A test then changes the status, the reload's result or the bridge's
 * answers, starts a reload or clears marks, and checks the return value, the remaining marks and
 * the messages shown.
 */
import { beforeEach, expect, test, vi } from 'vitest'

/**
 * vi.hoisted runs before the static imports, so the fake bridge is loaded ahead of the service
 * modules imported below.
 */
const { bridge } = await vi.hoisted(() => import('../../../../services/fake-bridge.ts'))

import { apiService } from '../../../../services/api-service.ts'
import { cleanStatus } from '../../live/reload-status-rules.ts'
import type { ModelConfigApplyResult } from '../../reload-status.ts'
import { type FakeHost, fakeStage, moduleOf, shownMessages } from '../fake-host.ts'
import type { WorkflowScript } from '../workflow-records.ts'
import { WorkflowModelReload } from './model-reload.ts'

vi.mock('../../../../utils/toast.ts')
/**
 * Hoisted because the mock factory below is moved above ordinary declarations too. The answer is
 * read at the time of the question, so a test can set it by plain assignment.
 */
const question = vi.hoisted(() => ({ answer: false, ask: vi.fn(async () => question.answer) }))
vi.mock('../../../../components/choice-dialog.ts', () => ({ showChoices: question.ask }))

const { domains, summary } = cleanStatus
/** A key of an expression waits for the model's reload. */
const pending = {
  ...cleanStatus,
  needsReload: true,
  domains: { ...domains, expressions: { ...domains.expressions, needsReload: true } },
  summary: { ...summary, needsApply: true, applyMode: 'reload' as const },
}
const reloaded = { success: true, reloadDone: true, restartDone: false, applyMode: 'reload' } as const

let host: FakeHost
let reload: WorkflowModelReload
/** The result of the panel's own reload. */
let answer: ModelConfigApplyResult

beforeEach(() => {
  host = fakeStage()
  vi.clearAllMocks()
  bridge.reset({ cpGetCurrentModel: { success: true, model: { modelLoaded: true } }, cpGetHotkeys: { success: true } })
  vi.mocked(apiService.cpGetCurrentModel).mockRestore()
  host.status = pending
  answer = reloaded
  // Takes 4 seconds of fake time, so that a second call can arrive while the reload is going on.
  // Success makes the status clean before the code under test reads it again; a failure leaves it
  // pending.
  host.cp.applyUnifiedModelConfigReload = vi.fn(async () => {
    await new Promise(resolve => setTimeout(resolve, 4000))
    if (answer.success) host.status = cleanStatus
    return answer
  })
  reload = new WorkflowModelReload(host.cp, host)
  const { id } = host.store.createScript()
  // The order matters: flags() lists the expression first and the background second, so [false,
  // true] means that only the background is still marked.
  const steps = ['expression', 'background'].map(type => ({ type, moduleId: moduleOf(type), requireReload: true }))
  host.store.updateScript(id, { steps: steps as never })
})

const current = () => host._currentScript() as WorkflowScript

/**
 * The promise must not be awaited before the clock moves, or it would never settle. The 100
 * seconds cover the 4 of the fake reload plus the longest wait for the model, 60 after a restart.
 */
async function run(silent: boolean) {
  const result = reload.run(current(), { silent })
  await vi.advanceTimersByTimeAsync(100_000)
  return result
}

const flags = () => current().steps.map(({ requireReload }) => requireReload)

// The second call comes 1 second into the 4 and joins the first. That is why beforeRun stays false
// and one success message appears, although the second caller is silent.
test('one reload serves all who ask, and frees the steps that it was for', async () => {
  const first = reload.run(current())
  await vi.advanceTimersByTimeAsync(1000)
  expect(reload.inProgress).toEqual({ mode: 'reload', beforeRun: false })
  expect(await Promise.all([first, run(true)])).toEqual([true, true])
  expect(host.cp.applyUnifiedModelConfigReload).toHaveBeenCalledTimes(1)
  expect([flags(), reload.inProgress]).toEqual([[false, true], null])
  expect(shownMessages()).toEqual(['success workflow.reloadReady'])
})

// A question is due when the restart comes as news. 'Reload model' starts from a status that asks
// for a reload only, 'Restart VTS' from one that already names the restart, and 'Run' is silent,
// so it counts as having announced nothing.
test.each([
  { button: 'Reload model', agrees: false, questions: 1, restarts: 0 },
  { button: 'Reload model', agrees: true, questions: 1, restarts: 1 },
  { button: 'Restart VTS', agrees: false, questions: 0, restarts: 1 },
  { button: 'Run', agrees: false, questions: 1, restarts: 0 },
] as const)('a restart after a click on $button takes $questions questions', async row => {
  question.answer = row.agrees
  const restart = { ...pending, needsRestart: true, applyMode: 'restart' as const }
  host.status = row.button === 'Reload model' ? pending : restart
  // Only the first refresh turns the pending status into a restart. Later ones return the status
  // as it is, so the clean one set by a successful reload is kept.
  host.cp.refreshModelConfigReloadState = async () => (host.status = host.status === pending ? restart : host.status)
  await run(row.button === 'Run')
  expect(question.ask).toHaveBeenCalledTimes(row.questions)
  expect(host.cp.applyUnifiedModelConfigReload).toHaveBeenCalledTimes(row.restarts)
})

test('the reload marks of steps go without a reload when the model needs none any more', async () => {
  host.status = cleanStatus
  expect([await run(false), flags()]).toEqual([true, [false, false]])
  expect(host.cp.applyUnifiedModelConfigReload).not.toHaveBeenCalled()
})

test('while it is unknown whether the model needs a reload, steps stay marked, a run begins, and Reload shows the reason', async () => {
  // A failed status with nothing pending leads to the branch for an unknown need: true for the
  // silent run, false for the button.
  host.status = { ...cleanStatus, success: false, error: 'VTube Studio is silent' } as never
  expect([await run(true), flags(), shownMessages()]).toEqual([true, [true, true], []])
  expect([await run(false), flags()]).toEqual([false, [true, true]])
  expect(shownMessages()).toEqual(['warning VTube Studio is silent'])
  expect(host.cp.applyUnifiedModelConfigReload).not.toHaveBeenCalled()
})

// Both calls work on the same script, so the second starts from the marks that the first left.
test('steps lose their reload marks once the model has their changes', () => {
  const flagsAfterClearing = (status: Partial<typeof pending>) => {
    host.status = { ...pending, ...status }
    reload.clearOutdatedReloadFlags(current())
    return flags()
  }
  // First the status is unknown, then only a key of an expression waits for a reload
  expect([flagsAfterClearing({}), flagsAfterClearing({ modelID: 'kohaku' } as object)]).toEqual([
    [true, true],
    [true, false],
  ])
})

// The first case ends at the failed result. In the second the reload succeeds, but the model never
// counts as loaded, so the wait of 20 seconds runs out. Marks are cleared only after both stages,
// so they stay in either case.
test.each([
  ['the reload fails', { ...reloaded, success: false, error: 'The file is locked' }, {}],
  [
    'VTube Studio does not come back',
    reloaded,
    { cpGetCurrentModel: { success: true, model: { modelLoaded: false } } },
  ],
])('a run waits in vain when %s, and the user is told', async (_what, result, answers) => {
  answer = result
  Object.assign(bridge.answers, answers)
  expect([await run(true), flags()]).toEqual([false, [true, true]])
  expect(shownMessages()).toEqual([expect.stringMatching(/^warning /)])
})

// The result carries an error text as well, so this shows that cancelled decides whether a warning
// appears.
test('a reload that the user ends is no failure to tell of', async () => {
  answer = { ...reloaded, success: false, cancelled: true, error: 'User cancelled' }
  expect([await run(false), flags()]).toEqual([false, [true, true]])
  expect(shownMessages()).toEqual([])
})

// Nothing waits for expressions here, so that step is freed. The background's domain has only
// needsRestart set, which must count as waiting just as needsReload does.
test('a new background that waits for a restart keeps its mark', () => {
  const backgrounds = { ...domains.backgrounds, needsRestart: true }
  host.status = { ...cleanStatus, modelID: 'kohaku', domains: { ...domains, backgrounds } } as never
  reload.clearOutdatedReloadFlags(current())
  expect(flags()).toEqual([false, true])
})
