/*
 * Plays short workflows against a fake host, bridge, dialog and audio, and checks what still
 * happens after a show is stopped, replaced or cut off from VTube Studio. `store` builds and opens
 * a workflow, `_runScript` starts it without being awaited, and `pass` moves the fake clock to the
 * moment under test. The results are then read from the journal, the stored playhead or the shown
 * messages. `host` is renewed before each test, because tests change its answers and durations.
 */
import { beforeEach, expect, test, vi } from 'vitest'

/**
 * `vi.hoisted` runs before the static imports below, so the fake bridge is loaded ahead of the
 * services that they pull in.
 */
const { bridge } = await vi.hoisted(() => import('../services/fake-bridge.ts'))

import { FakeAudio } from '../pages/control-panel/workflow/audio/fake-audio.ts'
import { CPPlaybackCleanup } from '../pages/control-panel/workflow/cleanup/playback-cleanup.ts'
import { type FakeHost, fakeStage, moduleOf, shownMessages } from '../pages/control-panel/workflow/fake-host.ts'
import { normalizedStep } from '../pages/control-panel/workflow/normalize.ts'
import { i18n } from '../services/i18n.ts'
import { dialog } from './fake-modal.ts'
import { Turn } from './show.ts'
import { stage } from './stage.ts'

vi.mock('../utils/toast.ts')

// The factory loads the same module that `dialog` is imported from, so a key pressed in a test
// reaches the dialog that the workflow opened.
vi.mock('../components/modal.ts', () => import('./fake-modal.ts'))

let host: FakeHost

beforeEach(() => {
  bridge.reset()
  host = fakeStage()
  vi.stubGlobal('HTMLButtonElement', class {})
  CPPlaybackCleanup.save({ enabled: false })
})

const pass = (milliseconds: number) => vi.advanceTimersByTimeAsync(milliseconds)

/** Stores a workflow with steps such as `item hat 1500`, and opens it. */
function store(...steps: readonly string[]) {
  const { id } = host.store.createScript()
  const script = host.store.updateScript(id, {
    steps: steps.map(text => {
      // A step without a target needs a placeholder: `manual - 1000` gives the target `-` and the
      // start 1000. Without it, 1000 would become the target and the start NaN.
      const [type = '', targetId = '', startMs] = text.split(' ')
      return normalizedStep({ id: text, type, moduleId: moduleOf(type), targetId, startMs: Number(startMs) })
    }),
  })
  if (!script) throw new Error('No workflow')
  return script
}

/** What reached the tabs, without the times. */
const played = () => host.journal.map(entry => entry.replace(/^\d+ /, '')).filter(entry => entry !== 'camera halts')

test.each(['expressionFolder', 'background', 'postfx', 'co_light', 'model'])(
  'the next show waits until VTube Studio has done with the %s of a stopped one',
  async type => {
    host.durations.set('slow', 4000)
    store(`${type} slow 0`)
    host.startJournal()
    void host._runScript()
    await pass(1000)
    host._stopRun()
    store('item hat 0')
    void host._runScript()
    // The slow step runs from 0 to 4000 ms. At 1000 + 2900 = 3900 ms it still holds the next show
    // back; at 4900 ms the hat must have come.
    await pass(2900)
    expect(played()).toHaveLength(1)
    await pass(1000)
    expect(played().at(-1)).toBe('item hat')
  },
)

// The table is built before `beforeEach` has set `host`, so each row wraps its preparation in a
// function.
test.each<readonly [what: string, steps: readonly string[], begun: readonly string[], prepare: () => void]>([
  [
    'a background with a delay',
    ['background beach 0'],
    [],
    () => host.tabs.get('backgrounds')?.traits.set('beach', { requiresReload: true, preflightDelay: 2000 }),
  ],
  ['a model that waits for another one', ['model slow 0', 'model yuzu 500'], ['model slow'], () => {}],
  [
    'a model that waits until VTube Studio is free',
    ['model yuzu 900'],
    ['model yuzu'],
    () => host.answers.set('yuzu', { success: false, reason: 'switching' }),
  ],
])('after Stop nothing comes any more: %s', async (_what, steps, begun, prepare) => {
  prepare()
  host.durations.set('slow', 3000)
  store(...steps)
  host.startJournal()
  void host._runScript()
  await pass(1000)
  expect(played()).toEqual(begun)
  host._stopRun()
  // From here on a leftover retry would no longer be told `switching`, so it couldn't stay
  // unnoticed for that reason.
  host.answers.clear()
  await pass(10_000)
  expect(played()).toEqual(begun)
})

test('after Stop the dialog of a pause is closed, and starts neither steps nor music', async () => {
  const { id } = store('manual - 1000', 'item hat 2000')
  const song = { id: 'song', name: 'song', url: 'data:song', durationMs: 9000, startMs: 0 }
  host.store.updateScript(id, { audios: [song as never] })
  host.startJournal()
  void host._runScript()
  await pass(2000)
  host._stopRun()
  // The pause opened at 1000 ms and the show was stopped at 2000 ms. If the dialog were still
  // open, Enter would confirm it and let the show go on.
  dialog.press('Enter')
  await pass(5000)
  expect([played(), FakeAudio.made[0]?.paused, host._run]).toEqual([[], true, null])
})

test.each<readonly [what: string, end: () => unknown, playheadSeconds: number]>([
  ['its user has stopped it', () => host._stopRun(), 3],
  ['the keys of another workflow have replaced it', () => host._triggerWorkflowShortcut(store('item hat 0').id), 0],
  ['the keys of an empty workflow have ended it', () => host._triggerWorkflowShortcut(store().id), 0],
  ['a live preset has replaced it', () => stage.stopOthers(new Turn('own:concert')), 0],
])('a workflow goes on where it was only when %s', async (_what, end, playheadSeconds) => {
  const script = store('expression smile 0', 'expression wink 8000')
  void host._runScript()
  await pass(3000)
  void end()
  await pass(1000)
  // Rounding absorbs small timer offsets. A missing playhead can't pass as 0: -1 / 1000 rounds to
  // -0, which `toBe` tells apart from 0.
  expect(Math.round((host.store.getScript(script.id)?.playheadMs ?? -1) / 1000)).toBe(playheadSeconds)
})

test('without VTube Studio every step is skipped alike, lighting too, and the end tells how many', async () => {
  const text = vi.spyOn(i18n, 't')
  const closed = { success: false, reason: 'api_closed' }
  for (const id of ['hat', 'sunset', 'scarf']) host.answers.set(id, closed)
  store('item hat 1000', 'co_light sunset 2000', 'item scarf 3000', 'wait - 4000')
  host.startJournal()
  const end = host._runScript()
  await pass(500)
  // Set after the start but before the first step at 1000 ms, so the show begins normally and only
  // its steps find VTube Studio closed.
  bridge.answers.checkVtsRunning = { success: true, vts_running: false }
  await pass(10_000)
  expect([await end, played()]).toEqual([true, ['item hat', 'lighting sunset', 'item scarf']])
  expect(shownMessages()).toEqual(['warning workflow.stepsMissedBecause'])
  // The message list holds only the key, so the numbers are checked on the translation call. The
  // `wait` step isn't counted: 3 of 3, not 3 of 4.
  expect(text).toHaveBeenCalledWith('workflow.stepsMissedBecause', expect.objectContaining({ count: 3, total: 3 }))
})
