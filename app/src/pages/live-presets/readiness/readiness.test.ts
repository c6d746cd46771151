/*
 * Tests what happens between the start of a preset and its show: the warning about slow loading,
 * and the check of the model's configuration. The bridge's journal collects toasts, bridge calls
 * and reloads in order, so one comparison covers both what happened and what didn't. `user` holds
 * the answers that the faked dialog gives, and counts its questions.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'

const { bridge } = await vi.hoisted(() => import('../../../services/fake-bridge.ts'))
/**
 * Hoisted because the mock factory below, which Vitest moves above the imports, refers to it.
 */
const user = vi.hoisted(() => ({ agrees: false, isForGood: false, questions: 0 }))

vi.mock('../../../utils/toast.ts')
vi.mock('../../../components/choice-dialog.ts', () => ({
  async showChoices(describe: () => { readonly paragraphs: readonly (string | TemplateResult)[] }) {
    user.questions += 1
    // Finds the first value in the templates among the paragraphs, which is the handler of the
    // tick box, and calls it below as a click would. Plain strings are skipped.
    const tick = describe().paragraphs.flatMap(part => (typeof part === 'string' ? [] : part.values))[0]
    if (typeof tick === 'function') tick({ currentTarget: { checked: user.isForGood } })
    return user.agrees
  },
}))

import type { TemplateResult } from 'lit-html'
import { delay } from '../../../../../shared/async/time-limit.ts'
import { i18n } from '../../../services/i18n.ts'
import { Turn } from '../../../stage/show.ts'
import { stage } from '../../../stage/stage.ts'
import { cleanStatus } from '../../control-panel/live/reload-status-rules.ts'
import type { Panel } from '../../control-panel/panel.ts'
import type { ModelConfigReloadStatus } from '../../control-panel/reload-status.ts'
import { normalizedScript } from '../../control-panel/workflow/normalize.ts'
import { assetOf, presetOf } from '../fake-presets.ts'
import { packagedWorkflow } from '../show/packaged-workflow.ts'
import { LivePresetLoadNotice } from './load-notice.ts'
import { ModelConfigReadiness } from './model-config.ts'

const megabyte = 1024 ** 2

beforeEach(() => {
  bridge.reset()
  // Changes the object in place, since the faked dialog keeps using this same one.
  Object.assign(user, { agrees: false, isForGood: false, questions: 0 })
  // Makes texts independent of the language: the key `livePresets.slowLoadLargeAssets` with size
  // "10.0" becomes "slowLoadLargeAssets 10.0". `Object` turns missing values into an empty object.
  vi.spyOn(i18n, 't').mockImplementation((key, given) => `${key.split('.').at(-1)} ${Object.values(Object(given))}`)
})

const sized = (assetId: string, megabytes: number) =>
  assetOf('items', assetId, { payload: { size: megabytes * megabyte } })
const manifest = (contentSha256: string, megabytes: number) => ({
  params: { contentSha256, contentManifest: { totalBytes: megabytes * megabyte } },
})
const lights = (enabled: boolean) => ({ type: 'co_light', enabled })

// In the case with files told of in two places, the assets give 150 megabytes and the manifests
// 80, as both have the hash "x". The larger number wins, so the text says 150 and not 230 or 310.
test.each([
  ['small assets', [sized('a', 9)], [], ''],
  ['assets of ten megabytes, listed twice', [sized('a', 10), sized('a', 10)], [], 'slowLoadLargeAssets 10.0'],
  [
    'the same files told of in two places',
    [sized('a', 150)],
    [manifest('x', 80), manifest('x', 80)],
    'slowLoadLargeAssets 150',
  ],
  ['lighting', [], [lights(true)], 'slowLoadColorOverlay 0.0'],
  ['lighting that is off', [], [lights(false)], ''],
  ['both', [sized('a', 30)], [lights(true)], 'slowLoadLargeAndColorOverlay 30.0'],
])('the user is told before a show with %s what takes long', (_what, assets, steps, told) => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  expect(LivePresetLoadNotice.show({ steps }, presetOf(assets))).toBe(told !== '')
  // Goes past the delay of one second, after which the toast opens.
  vi.advanceTimersByTime(2000)
  expect(bridge.journal).toEqual(told ? [`warning ${told}`] : [])
})

// The loading times lie on either side of the one second delay: 100 ms is over before the toast
// opens, 9000 ms is not.
test.each([
  ['a show that begins at once needs no warning', 100, true, []],
  ['the warning of a slow show goes when it begins', 9000, true, ['warning slow', 'taken back: slow']],
  ['the warning of a slow show goes when it cannot begin', 9000, false, ['warning slow', 'taken back: slow']],
])('%s', async (_what, loadingMs, isReady, expected) => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  vi.mocked(i18n.t).mockReturnValue('slow')
  const turn = new Turn()
  const prepare = async () => {
    LivePresetLoadNotice.show({ steps: [lights(true)] }, {}, turn)
    await delay(loadingMs)
    return isReady
  }
  // The show plays for a minute
  const stepsFrom = () => delay(60_000).then(() => [])
  const script = normalizedScript({})
  // The same turn goes to the notice and to the stage. With another one, the notice wouldn't see
  // its show begin.
  const end = stage.play({ panel: { getTab: () => undefined } as never, script, prepare, stepsFrom }, turn)
  // Ten seconds are enough for both loading times but not for the minute of playing. In the cases
  // that are ready, the toast is therefore taken back by the beginning of the show and not by its
  // end.
  await vi.advanceTimersByTimeAsync(10_000)
  expect(bridge.journal.filter(entry => entry.endsWith('slow'))).toEqual(expected)
  // Ends the show early, so that `end` settles and nothing of it reaches the next test.
  stage.stop()
  await vi.runAllTimersAsync()
  await end
})

const pending = (mode: 'reload' | 'restart'): ModelConfigReloadStatus => ({
  ...cleanStatus,
  needsReload: true,
  needsRestart: mode === 'restart',
  applyMode: mode,
})

/** Checks a preset that has a background against a model in the given state. */
function check(status: ModelConfigReloadStatus, applied: object = { success: true }) {
  const panel = {
    getTab: () => ({ readList: async () => {} }),
    _buildModelConfigReloadPayload: () => ({}),
    refreshModelConfigReloadState: async () => status,
    applyUnifiedModelConfigReload: async () => {
      bridge.journal.push('applies')
      return applied
    },
  } as unknown as Panel
  // An empty workflow has no item scene, so the background alone makes the check necessary.
  const workflow = packagedWorkflow({})
  if (!workflow) throw new Error('No workflow')
  const readiness = new ModelConfigReadiness(async () => panel)
  return readiness.ensureLivePresetBackgroundsReady(presetOf([assetOf('backgrounds', 'sky')]), [], workflow)
}

test('a show reloads the model only if backgrounds need it, and asks nothing if VTube Studio needn’t restart', async () => {
  // The journal is spread after the check has been awaited, so it holds what the check did. A
  // clean status leaves it empty.
  expect([await check(cleanStatus), ...bridge.journal]).toEqual([true])
  expect([await check(pending('reload')), ...bridge.journal, user.questions]).toEqual([true, 'applies', 0])
})

test('a show restarts VTube Studio only when the user agrees, who can agree for good', async () => {
  user.isForGood = true
  bridge.reset({ cpGetCurrentModel: { success: true, model: { modelID: 'fox' } } })
  // The refusal stops the show before anything is applied, although the box was ticked.
  expect([await check(pending('restart')), ...bridge.journal]).toEqual([false, 'cpGetCurrentModel'])
  // Empties the journal without a reset, which would also drop the prepared answer about the
  // current model.
  bridge.journal = []
  user.agrees = true
  expect([await check(pending('restart')), await check(pending('restart'))]).toEqual([true, true])
  // Three checks lead to two questions: the tick isn't kept with the refusal, but it is with the
  // consent, so the third check applies the change unasked.
  expect([user.questions, ...bridge.journal]).toEqual([2, 'cpGetCurrentModel', 'applies', 'applies'])
})

test('a show does not begin when the model cannot be reloaded, and the user is warned', async () => {
  expect(await check({ ...cleanStatus, success: false, error: 'no answer' })).toBe(false)
  expect(await check(pending('reload'), { success: false, error: 'file in use' })).toBe(false)
  // The first check fails while reading the status, so nothing is applied. The second one fails
  // while applying, so its warning comes after "applies".
  expect(bridge.journal).toEqual(['warning no answer', 'applies', 'warning file in use'])
})
