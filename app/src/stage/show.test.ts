/*
 * Plays workflows on a fake host and compares a journal of timed notes with the expected one. Slow
 * operations get fixed durations and note their start, so the times show what waits for what. The
 * table disturbs one show at a given moment, such as by a reset, a stop or a key. The last test
 * asks new `Stage` objects, as after a restart of the launcher, about a stopped show. Tests move
 * the clock themselves, so shows and events must be started without awaiting them.
 */
import { beforeEach, expect, test, vi } from 'vitest'

/**
 * Hoisted above the static imports, so that the fake bridge is loaded before the modules that are
 * tested.
 */
const { bridge } = await vi.hoisted(() => import('../services/fake-bridge.ts'))

import { CPPlaybackCleanup } from '../pages/control-panel/workflow/cleanup/playback-cleanup.ts'
import { type FakeHost, fakeStage } from '../pages/control-panel/workflow/fake-host.ts'
import { normalizedStep } from '../pages/control-panel/workflow/normalize.ts'
import { apiService } from '../services/api-service.ts'
import { areItemsFading } from './clear.ts'
import { dialog } from './fake-modal.ts'
import { Stage, stage } from './stage.ts'

vi.mock('../utils/toast.ts')

vi.mock('../components/modal.ts', () => import('./fake-modal.ts'))

let host: FakeHost

beforeEach(() => {
  bridge.reset()
  host = fakeStage()
  vi.stubGlobal('HTMLButtonElement', class {})
  // A camera move takes a moment to stop
  Object.assign(host.tabs.get('cameras') ?? {}, { stopCamera: () => take('camera stops', 300) })
  // With the 1500 ms for the items below, preparation takes 2000 ms. A step with `startMs` 1000
  // therefore comes at 3000 in the journal.
  Object.assign(host.tabs.get('modelStyles') ?? {}, { prepareWorkflowStartModelStyles: () => take('own colours', 500) })
  // An empty set of running steps leaves no note, so the journal has a "shows" entry at the start
  // of a step but none at its end.
  Object.assign(host, {
    showSteps: () => host._runningStepIds.size > 0 && host.note(`shows ${[...host._runningStepIds]}`),
  })
  // The delay comes on top of the step's own time: 2000 of preparation, `startMs` 2000 and 500
  // give 4500. The step after it isn't pushed back.
  host.tabs.get('backgrounds')?.traits.set('beach', { requiresReload: true, preflightDelay: 500 })
  vi.spyOn(apiService, 'cpUnloadAllItems').mockImplementation(() => take('items go', 1500) as never)
  vi.spyOn(apiService, 'cpMoveModel').mockImplementation(() => take('model to its place', 20) as never)
})

/**
 * The note is written before the wait, so the journal has the time at which an operation began.
 */
async function take(text: string, milliseconds: number) {
  host.note(text)
  await new Promise(resolve => setTimeout(resolve, milliseconds))
  return { success: true }
}

const pass = (milliseconds: number) => vi.advanceTimersByTimeAsync(milliseconds)

/**
 * Notes whether items are fading once the whole cleanup has ended. At 5000 that is 6500, as the
 * items take 1500 ms and the camera and model together only 320.
 */
async function reset() {
  await CPPlaybackCleanup.run({ settings: { items: true, camera: true, postfx: false } })
  host.note(areItemsFading() ? 'items fade' : 'no items')
}

/** Advances the clock by an hour without running any timers. */
function sleepForAnHour() {
  // Bound before the spy replaces the method, or the mock would call itself without end.
  const clock = performance.now.bind(performance)
  vi.spyOn(performance, 'now').mockImplementation(() => clock() + 3_600_000)
}

/**
 * Stops the show, waits a second and runs it again. After a stop at 3100 the second run begins at
 * 4100, with the playhead at 1100 unless `fromMs` moves it.
 */
async function runAgainLater({ fromMs = 0, startsVts = false, takesRestart = false } = {}) {
  host._toggleRun()
  await new Promise(resolve => setTimeout(resolve, 1000))
  const script = host._currentScript()
  // Has to follow the stop, which writes the playhead itself. From 4500, the hat (4000 to 5000)
  // has 500 ms left, so the run ends at 4601.
  if (script && fromMs) script.playheadMs = fromMs
  // Makes the background step need a reload, during which the stage loses its scene. The second
  // run then has to prepare again and show the smile once more, though its time has passed.
  if (takesRestart) {
    Object.assign(script?.steps[1] ?? {}, { requireReload: true })
    host._modelReload.run.mockImplementation(async () => {
      stage.loseScene()
      return true
    })
  }
  // A start time after the first run means another VTube Studio, which has nothing of the earlier
  // scene.
  if (startsVts) bridge.answers.checkVtsRunning = { success: true, vts_running: true, vts_started_at: Date.now() }
  host._toggleRun()
}

/**
 * Pressed at 8000, the first key must do nothing. Enter at 9000 continues the show, and the hat,
 * 1000 ms behind the pause, comes at 10000. Had the first key counted, it would come at 9000.
 */
async function pressAnyKeyThenEnter() {
  dialog.press('a')
  await new Promise(resolve => setTimeout(resolve, 1000))
  dialog.press('Enter')
}

const pause = { type: 'manual', moduleId: 'workflow', targetId: 'pause', startMs: 3000 }

// In `calls`, each entry is a time and a note. "The end" gives the playhead when the first run
// resolves: 0 after a complete show, the place of the stop otherwise. A second run adds no such
// entry, because nothing waits for its promise.
test.each<readonly [what: string, atMs: number, event: () => unknown, more: readonly (typeof pause)[], calls: string]>([
  [
    'nothing',
    0,
    () => {},
    [],
    `0 own colours, 500 items go, 3000 expression smile, 3000 shows smile, 4500 background beach, 4500 shows beach,
    6000 item hat, 6000 shows hat, 7001 camera stops, 7001 the end at 0`,
  ],
  [
    'a reset',
    5000,
    reset,
    [],
    `0 own colours, 500 items go, 3000 expression smile, 3000 shows smile, 4500 background beach, 4500 shows beach,
    5000 items go, 5000 camera stops, 5300 model to its place,
    6000 item hat, 6000 shows hat, 6500 items fade, 7001 camera stops, 7001 the end at 0`,
  ],
  [
    'a reset while it is being prepared',
    1000,
    reset,
    [],
    `0 own colours, 500 items go, 2000 items go, 2000 camera stops, 2300 model to its place, 3500 items fade,
    4500 expression smile, 4500 shows smile, 6000 background beach, 6000 shows beach,
    7500 item hat, 7500 shows hat, 8501 camera stops, 8501 the end at 0`,
  ],
  [
    'the Run key',
    5000,
    () => host._toggleRun(),
    [],
    `0 own colours, 500 items go, 3000 expression smile, 3000 shows smile, 4500 background beach, 4500 shows beach,
    5000 camera stops, 5000 the end at 3000`,
  ],
  [
    'the Run key in the middle of a face, and again',
    3100,
    () => runAgainLater(),
    [],
    `0 own colours, 500 items go, 3000 expression smile, 3000 shows smile, 3100 camera stops, 3100 the end at 1100,
    5500 background beach, 5500 shows beach, 7000 item hat, 7000 shows hat, 8001 camera stops`,
  ],
  [
    'the Run key, and again from further on',
    3100,
    () => runAgainLater({ fromMs: 4500 }),
    [],
    `0 own colours, 500 items go, 3000 expression smile, 3000 shows smile, 3100 camera stops, 3100 the end at 1100,
    4100 item hat, 4100 shows hat, 4601 camera stops`,
  ],
  [
    'the Run key in the middle of a face, and again in another VTube Studio',
    3100,
    () => runAgainLater({ startsVts: true }),
    [],
    `0 own colours, 500 items go, 3000 expression smile, 3000 shows smile, 3100 camera stops, 3100 the end at 1100,
    4100 own colours, 4600 items go, 6100 expression smile, 6100 shows smile, 7500 background beach, 7500 shows beach,
    9000 item hat, 9000 shows hat, 10001 camera stops`,
  ],
  [
    'the Run key in the middle of a face, and again with a restart on the way',
    3100,
    () => runAgainLater({ takesRestart: true }),
    [],
    `0 own colours, 500 items go, 3000 expression smile, 3000 shows smile, 3100 camera stops, 3100 the end at 1100,
    4100 own colours, 4600 items go, 6100 expression smile, 6100 shows smile, 7500 background beach, 7500 shows beach,
    9000 item hat, 9000 shows hat, 10001 camera stops`,
  ],
  [
    'an hour of sleep',
    4700,
    sleepForAnHour,
    [],
    `0 own colours, 500 items go, 3000 expression smile, 3000 shows smile, 4500 background beach, 4500 shows beach,
    3605975 item hat, 3605975 shows hat, 3606976 camera stops, 3606976 the end at 0`,
  ],
  [
    'a pause, which no key but Enter ends',
    8000,
    pressAnyKeyThenEnter,
    [pause],
    `0 own colours, 500 items go, 3000 expression smile, 3000 shows smile, 4500 background beach, 4500 shows beach,
    5000 shows pause, 10000 item hat, 10000 shows hat, 11001 camera stops, 11001 the end at 0`,
  ],
])('a show of three steps, and %s', async (_what, atMs, event, more, calls) => {
  CPPlaybackCleanup.save({ enabled: true, items: true, postfx: false })
  // The ids equal the targets, so that the "shows" notes are readable. An extra step is appended
  // last although its time lies between others; the pause at 3000 still plays before the hat at
  // 4000.
  const steps = [
    { type: 'expression', moduleId: 'expressions', targetId: 'smile', startMs: 1000 },
    { type: 'background', moduleId: 'backgrounds', targetId: 'beach', startMs: 2000 },
    { type: 'item', moduleId: 'items', targetId: 'hat', startMs: 4000, durationMs: 1000 },
    ...more,
  ].map(step => normalizedStep({ ...step, id: step.targetId }))
  const { id } = host.store.createScript()
  const script = host.store.updateScript(id, { steps })
  host.startJournal()
  void host._runScript().then(() => host.note(`the end at ${script?.playheadMs}`))
  await pass(atMs)
  // Not awaited: some events wait for timers that run only once the next line moves the clock.
  void event()
  // Long enough for the slowest row, whose last note comes at 11001.
  await pass(20_000)
  expect(host.journal).toEqual(calls.split(/,\s+/))
})

test('a stopped show goes on after a restart of the launcher as without one, until the stage is cleared', async () => {
  CPPlaybackCleanup.save({ enabled: false, items: true, postfx: false })
  const steps = [0, 5000].map(startMs => normalizedStep({ type: 'item', moduleId: 'items', targetId: 'hat', startMs }))
  const { id } = host.store.createScript()
  const script = host.store.updateScript(id, { steps })
  // A new `Stage` has no memory of the show, so its answer must come from what was stored.
  // Rounding to seconds hides differences of a few milliseconds.
  const broughtUntil = () => Math.round(new Stage().sceneShownUntil(id, script?.playheadMs ?? 0) / 1000)
  void host._runScript()
  await pass(3000)
  // While the show is still running, nothing counts as brought to the stage.
  expect(broughtUntil()).toBe(0)
  host._stopRun()
  expect(broughtUntil()).toBeGreaterThan(0)
  // The scene must be forgotten as soon as the reset begins, so the next line checks before any
  // time has passed.
  void reset()
  expect(broughtUntil()).toBe(0)
  // Lets the timers of the reset run out before the test ends.
  await pass(5000)
})
