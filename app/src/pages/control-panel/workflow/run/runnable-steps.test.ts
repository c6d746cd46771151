/*
 * Checks which steps a run gets from a given playhead, and at what times. Each case builds raw
 * steps, normalizes them and passes them to runnableSteps with a fake panel. Times count from the
 * playhead, so a step that is already running has a negative one. Steps marked isPast are filtered
 * out before comparing.
 */
import { expect, test } from 'vitest'
import type { Panel } from '../../panel.ts'
import { normalizedScript } from '../normalize.ts'
import { runnableSteps } from './runnable-steps.ts'

/** A panel in which backgrounds need a reload, and nothing else does. */
const panel = {
  // Gives the same tab for every module, so the step's type alone decides about the reload.
  getTab: () => ({
    resolveWorkflowResource: () => null,
    getWorkflowExecutionStrategy: ({ type }: { readonly type: string }) =>
      type === 'background' ? { action: 'switchBackground', requiresReload: true, preflightDelay: 5000 } : null,
  }),
} as unknown as Panel

const step = (startMs: number, durationMs: number, members = {}) => ({ type: 'item', startMs, durationMs, ...members })
const fromScratch = { turnsOffLighting: false, inEffectUntilMs: 0 }
/**
 * Drops the tail wait, which runnableSteps appends whenever the timeline ends after the playhead.
 */
const stepsFrom = (playheadMs: number, ...steps: readonly object[]) =>
  runnableSteps(panel, normalizedScript({ steps }), playheadMs, fromScratch).filter(
    ({ id, isPast }) => !isPast && id !== '__timeline_tail_wait',
  )
const timesFrom = (playheadMs: number, ...steps: readonly object[]) =>
  stepsFrom(playheadMs, ...steps).map(({ startMs }) => startMs)

/**
 * Stretches the timeline to 10,000 ms, up to which loops repeat.
 */
const end = step(9000, 1000)

// Repeats stand directly behind their step, so times needn't ascend. In the loop from 8000,
// repeats at 8000, 9000 and 10,000 give 0, 1000 and 2000, then the last step at 9000 gives 1000.
// The repeat at 7000 ends exactly at the playhead and is past.
test.each([
  [
    'what is over, and what the user has switched off, is left out',
    5000,
    [step(0, 5000), step(7000, 1, { enabled: false })],
    [],
  ],
  ['what runs at the playhead starts at once', 5000, [step(4000, 2000), step(7000, 300)], [-1000, 2000]],
  ['a step fires again at its end', 0, [step(0, 400, { retriggerAtEnd: true })], [0, 400]],
  ['a step fires until the end', 8000, [step(0, 1000, { loopTrigger: true }), end], [0, 1000, 2000, 1000]],
  [
    'but at its own end only once',
    0,
    [step(0, 5000, { loopTrigger: true, retriggerAtEnd: true }), end],
    [0, 5000, 10_000, 9000],
  ],
  ['waits and pauses never repeat', 0, [step(0, 100, { type: 'wait', loopTrigger: true }), end], [0, 9000]],
])('%s', (_what, playheadMs, steps, times) => {
  expect(timesFrom(playheadMs, ...steps)).toEqual(times)
})

test('a damaged loop does not fill the memory', () => {
  const loop = step(0, 50, { loopTrigger: true })
  // The first loop gives itself and 500 repeats. That uses up the limit, so the second gives
  // itself and one repeat, and the far step adds one.
  expect(timesFrom(0, loop, loop, step(1e12, 50))).toHaveLength(501 + 2 + 1)
})

test('what a step had to wait for when it was stored counts only while it still does', () => {
  const stored = { requireReload: true, preDelayMs: 700, postDelayMs: 900 }
  // The second step's stored 0 gives way to the strategy's 5000, while its stored 900 stays.
  const steps = [step(0, 300, stored), step(0, 300, { ...stored, type: 'background', preDelayMs: 0 })]
  expect(stepsFrom(0, ...steps)).toMatchObject([
    { requireReload: false, preDelayMs: 0, postDelayMs: 0 },
    { requireReload: true, preDelayMs: 5000, postDelayMs: 900 },
  ])
})

// The step runs from 0 to 9000 and the playhead is at 5000, so only its lasting effect can make it
// past.
test.each([
  ['what a stopped show has brought is not brought twice', {}, []],
  ['an expression is compared with VTube Studio when its step runs', { type: 'ToggleExpression' }, [-5000]],
  ['an animation is over, and not played again', { type: 'TriggerAnimation' }, []],
  ['an item that its user has removed since comes again', { loadedCount: 0 }, [-5000]],
  ['an item that is there stays', { loadedCount: 1 }, []],
])('%s', (_what, raw, times) => {
  const tab = { resolveWorkflowResource: () => ({ raw }), getWorkflowExecutionStrategy: () => null }
  const script = normalizedScript({ steps: [step(0, 9000, { targetId: 'smile' })] })
  const steps = runnableSteps({ getTab: () => tab } as unknown as Panel, script, 5000, {
    ...fromScratch,
    inEffectUntilMs: 5000,
  })
  // The last entry is the tail wait, which would add a time of 4000.
  const played = steps.slice(0, -1).filter(({ isPast }) => !isPast)
  expect(played.map(({ startMs }) => startMs)).toEqual(times)
})
