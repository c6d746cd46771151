/*
 * Checks that a show looks the same each time it is played, although its hotkeys are toggles that
 * depend on what is already on. The real tabs for expressions and cameras send their requests to
 * `FakeVts` through a mocked `apiService`. `store` turns a short text into a workflow, `run`
 * starts it, and `watch` moves the fake clock and writes down what is on in the same short form.
 * `beforeEach` sets up a new stage, but plays within a test share it, so what one play leaves
 * behind can spoil the next.
 */
import { beforeEach, expect, test, vi } from 'vitest'

// Vitest runs this before the static imports, so the fake bridge starts to load ahead of the tabs
// and the API service.
vi.hoisted(() => import('../services/fake-bridge.ts'))

import { CPCamerasTab } from '../pages/control-panel/cameras/cameras-tab.ts'
import { CPExpressionsTab } from '../pages/control-panel/expressions/expressions-tab.ts'
import { CPPlaybackCleanup } from '../pages/control-panel/workflow/cleanup/playback-cleanup.ts'
import { type FakeHost, fakeStage, moduleOf } from '../pages/control-panel/workflow/fake-host.ts'
import { normalizedStep } from '../pages/control-panel/workflow/normalize.ts'
import { apiService } from '../services/api-service.ts'
import { FakeVts } from './fake-vts.ts'

vi.mock('../utils/toast.ts')

/**
 * The order of the members matters: `alone` removes all expressions between its blush and its
 * smile, so after `1 blush, 2 alone` only the smile is on.
 */
const folders = {
  happy: ['smile', 'blush'],
  startled: ['smile', 'gasp'],
  dressed: ['hat', 'glasses', 'scarf'],
  alone: ['blush', 'none', 'smile'],
  sorted: ['smile'],
}
/**
 * The times decide in which half second a change is seen. In `2 tour`, the ear close-up finds no
 * ears on the cat but still takes its 0.3 s, so the smile of the slow one is first seen at 2.5.
 */
const cameras = {
  'close-up': { expressionIds: ['smile'], timeInSeconds: 0.3 },
  'slow close-up': { expressionIds: ['smile'], timeInSeconds: 1.3 },
  'gasp close-up': { expressionIds: ['gasp'], timeInSeconds: 0.3 },
  'ear close-up': { expressionIds: ['ears'], timeInSeconds: 0.3 },
}
/** Types of the steps. All others are hotkeys. */
const types = new Map([
  ...Object.keys(folders).map(id => [id, 'expressionFolder'] as const),
  ...Object.keys(cameras).map(id => [id, 'camera'] as const),
  ...['cat', 'fox'].map(id => [id, 'model'] as const),
  ['tour', 'cameraFolder'] as const,
])

let host: FakeHost
let vts: FakeVts

beforeEach(() => {
  host = fakeStage()
  vts = new FakeVts()
  vi.stubGlobal('document', { getElementById: () => null })
  CPPlaybackCleanup.save({ enabled: false })
  vi.spyOn(apiService, 'cpTriggerHotkey').mockImplementation(id => vts.press(id))
  answer('cpGetExpressionState', () => ({
    expressionStates: Object.fromEntries([...vts.expressions].map(file => [file, true])),
  }))
  answer('cpGetModelPosition', () => ({ positionX: 0, positionY: 0, rotation: 0, size: 0 }))
  answer('cpMoveModel', () => ({}))
  answer('cpGetCurrentModel', () => ({ model: { modelID: vts.model } }))

  const expressionsTab = new CPExpressionsTab(host.cp)
  const camerasTab = new CPCamerasTab(host.cp)
  host.tabs.set('expressions', expressionsTab as never).set('cameras', camerasTab as never)
  // A model step calls `switchModel` of this tab, which here loads the model in `FakeVts` instead.
  Object.assign(host.tabs.get('models') ?? {}, { switchModel: loadModel })
  for (const [id, members] of Object.entries(folders)) {
    // The folders belong to the cat alone. `sorted` has its trigger off, so a step with it must
    // change nothing.
    expressionsTab._folderStore.addFolder('cat', { id, name: id, triggerEnabled: id !== 'sorted' })
    expressionsTab._folderStore.setMembers('cat', id, members)
  }
  const { _store: cameraStore } = camerasTab
  for (const [id, camera] of Object.entries(cameras)) cameraStore.add({ id, name: id, size: 9, ...camera })
  cameraStore._folderStore.addFolder('cameras', { id: 'tour', name: 'tour' })
  cameraStore.setMembers('tour', ['ear close-up', 'slow close-up'])
  // The panel needs the cat's hotkeys and model id before the first show starts.
  readModel()
})

/** Lets VTube Studio answer a request with these members. */
function answer(
  request: 'cpGetExpressionState' | 'cpGetModelPosition' | 'cpMoveModel' | 'cpGetCurrentModel',
  members: () => object,
): void {
  // The members are computed when the answer is given, not when the request is made. An answer
  // held back by `beSilent` therefore tells the state at its end.
  const work = () => vts.answer(() => ({ success: true, ...members() }))
  vi.spyOn(apiService, request).mockImplementation(work as never)
}

async function loadModel(id: string) {
  // Loading turns expressions off and takes half a second, so `0 cat` must not reload a cat that
  // is already there. After a play that ended with the fox, it does load.
  if (id !== vts.model) await vts.load(id)
  readModel()
  return { success: true }
}

function readModel(): void {
  // `vts.hotkeys` builds new records on each read, so the `active` flags given to the panel are
  // those of this moment and don't follow later key presses.
  Object.assign(host.cp, { hotkeys: vts.hotkeys, modelInfo: { modelID: vts.model, modelLoaded: true } })
}

const pass = (milliseconds: number) => vi.advanceTimersByTimeAsync(milliseconds)

/**
 * Stores a workflow. `1 smile` is a step at 1 s, and `1-3 smile` a longer one. `1+3 smile` is repeated at its end, and
 * `(1 smile)` is switched off.
 */
function store(show: string, loopPlayback = false): void {
  const steps = show.split(', ').map(text => {
    // The pattern isn't tied to the start of the text, so it skips an opening bracket, and the
    // name ends before a closing one. Starts may have decimals, but ends are whole seconds.
    const [, start, sign, end, targetId = ''] = /([\d.]+)(?:([-+])(\d+))? ([^)]+)/.exec(text) ?? []
    const type = types.get(targetId) ?? 'expression'
    const startMs = 1000 * Number(start)
    // `1-3 smile` lasts 3000 - 1000 = 2000 ms. A step without an end gets 500 ms.
    const durationMs = end ? 1000 * Number(end) - startMs : 500
    const more = { retriggerAtEnd: sign === '+', enabled: !text.startsWith('(') }
    return normalizedStep({ type, moduleId: moduleOf(type), targetId, startMs, durationMs, ...more })
  })
  host.store.updateScript(host.store.createScript().id, { steps, meta: { loopPlayback } })
}

async function run(): Promise<void> {
  // Not awaited, because the show's timers only advance through `pass`.
  void host._runScript()
  while (!host._run?.isPlaying) await pass(10)
}

/**
 * Watches the show to the end of its round, or until it is stopped. Returns what viewers see, such as `1 smile, 2.5
 * nothing`: the expressions that are on, in each half second in which they have changed.
 */
async function watch(): Promise<string> {
  const seen: string[] = []
  // Each call starts from nothing, so an expression left on by an earlier round or play is listed
  // at the first look, as in `0 smile`.
  let shown = 'nothing'
  const begin = host._run?.playheadMs ?? 0
  // Looks 400 ms into each half second, which gives hotkeys time to take effect. From a playhead
  // of 6800 ms, the first look is at 6800 - 300 + 400 = 6900 ms and is written as 6.5.
  for (let [playheadMs, lookAt] = [begin, begin - (begin % 500) + 400]; ; ) {
    await pass(25)
    const now = host._run?.isPlaying ? host._run.playheadMs : 0
    // The playhead falls back when a loop starts over, and counts as 0 once the run has stopped.
    // Both end the round.
    if (now < playheadMs) return seen.join(', ')
    playheadMs = now
    if (now < lookAt) continue
    // The set keeps the order in which expressions were turned on, so sorting makes equal looks
    // equal text.
    const expressions = [...vts.expressions].toSorted().join('+') || 'nothing'
    if (expressions !== shown) seen.push(`${(lookAt - 400) / 1000} ${expressions}`)
    shown = expressions
    lookAt += 500
  }
}

async function playThreeTimes(show: string): Promise<readonly string[]> {
  store(show)
  const plays: string[] = []
  for (let play = 0; play < 3; play += 1) {
    await run()
    plays.push(await watch())
    // Longer than the 1.2 s that a gasp stays on, so a late one is gone before the next play.
    await pass(2000)
  }
  return plays
}

// Each row has a show and what is seen of it. A gasp pressed at 1 s is off again soon after 2.2 s:
// the look at 1.9 s still finds it, the one at 2.4 s doesn't, hence `1 gasp, 2 nothing`.
test.each([
  ['1 smile, 2 blush, 3 smile, 4 blush', '1 smile, 2 blush+smile, 3 blush, 4 nothing'],
  ['1 smile, 1 blush, 1 smile, 2 blush', '1 blush, 2 nothing'],
  // Two hotkeys of one expression
  ['1 smile, 2 smile-too', '1 smile, 2 nothing'],
  ['1+2 smile, 3 smile, 4 smile', '1 smile, 2 nothing, 3 smile, 4 nothing'],
  ['(1 smile), 2 smile, 3 smile', '2 smile, 3 nothing'],
  // The ears belong to another model
  ['1 smile, 2 ears, 3 smile', '1 smile, 3 nothing'],
  ['1 gasp, 3 gasp', '1 gasp, 2 nothing, 3 gasp'],

  ['1 smile, 2 happy, 3 happy, 4 smile, 5 smile', '1 smile, 2 blush+smile, 3 nothing, 4 smile, 5 nothing'],
  ['1 startled, 3 startled, 5 smile', '1 gasp+smile, 2 smile, 3 gasp+smile, 4 smile, 5 nothing'],
  ['1 smile, 2 sorted, 3 smile', '1 smile, 3 nothing'],

  ['1 smile, 2 none, 3 smile, 4 smile', '1 smile, 2 nothing, 3 smile, 4 nothing'],
  ['0 none, 0 smile', '0 smile'],
  ['0 none, 0 close-up', '0 smile'],
  ['1 blush, 2 alone, 3 blush, 4 none', '1 blush, 2 smile, 3 blush+smile, 4 nothing'],
  ['1 dressed, 1.2 none, 3 hat, 4 hat', '3 hat, 4 nothing'],

  ['1 close-up, 3 smile', '1 smile, 3 nothing'],
  ['1 slow close-up, 2 smile', '1 smile, 2 nothing'],
  ['1 hat, 2 close-up, 4 hat', '1 hat, 2 hat+smile, 2.5 hat, 4 nothing'],
  ['1 hat, 2 slow close-up, 3 smile, 5 none', '1 hat, 2 hat+smile, 5 nothing'],
  ['1 hat, 2 tour, 3 smile, 6 none', '1 hat, 2.5 hat+smile, 6 nothing'],
  ['1 gasp close-up, 3 close-up, 5 smile', '1 gasp, 2 nothing, 3 smile, 5 nothing'],
  ['1 ear close-up, 2 close-up, 4 smile', '2 smile, 4 nothing'],

  ['0 cat, 4 smile, 5 fox-smile, 5 fox, 9 ears, 10 fox-smile', '4 smile, 5 nothing, 5.5 smile, 9 ears+smile, 10 ears'],
  // Both smiles wait for the fox, and the second one may be ready first
  ['0 cat, 4 fox, 4.12 fox-smile, 4.21 fox-smile, 6 ears', '6 ears'],
])('the show "%s" looks like "%s" each time', async (show, seen) => {
  expect(await playThreeTimes(show)).toEqual([seen, seen, seen])
})

test('a model that VTube Studio shows again as it last was looks the same each time', async () => {
  vts.savesExpressions = true
  // The glasses are the user's own
  vts.expressions.add('glasses')
  // The cat is unloaded at 2 s with glasses and smile, and `FakeVts` brings both back at 6.5 s.
  // The show must end its own smile before the look at 6.9 s and leave the glasses on.
  const seen = '0 glasses, 1 glasses+smile, 2 nothing, 4 ears, 6 nothing, 6.5 glasses, 8 glasses+smile'
  expect(await playThreeTimes('0 cat, 1 smile, 2 fox, 4 ears, 6 cat, 8 smile')).toEqual([seen, seen, seen])
})

const longShow = '1 smile, 2 smile, 4 happy, 5 none, 6 close-up, 8 gasp, 10 smile'
/**
 * What a round shows from 4 s on, shared by the rows whose trouble is over by then. If the smile
 * of 1 s gets lost, the step at 2 s must not turn it on, so nothing is seen before 4 s.
 */
const ending = '4 blush+smile, 5 nothing, 6 smile, 8 gasp+smile, 9 smile, 10 nothing'
const undisturbed = `1 smile, 2 nothing, ${ending}`

/** The events have their times in seconds. */
test.each<readonly [what: string, events: Readonly<Record<number, () => unknown>>, seen: string]>([
  ['nothing happens', {}, undisturbed],
  [
    'the user turns the smile on, and VTube Studio answers late',
    { 0.5: () => vts.press('smile'), 0.7: () => vts.beSilent(500) },
    `0.5 smile, 2 nothing, ${ending}`,
  ],
  ['the user turns the smile off', { 1.5: () => vts.press('smile') }, `1 smile, 1.5 nothing, ${ending}`],
  [
    'a window is open in VTube Studio',
    { 0.5: () => (vts.hasOpenWindow = true), 1.5: () => (vts.hasOpenWindow = false) },
    ending,
  ],
  ['a hotkey gets lost', { 0.5: () => (vts.losesNextHotkey = true) }, ending],
  ['VTube Studio is silent for 3 s', { 0.9: () => vts.beSilent(3000) }, ending],
  [
    'VTube Studio is restarted',
    { 1.5: () => (vts.isClosed = true), 3: () => vts.load('cat').then(() => (vts.isClosed = false)) },
    `1 smile, 3 nothing, ${ending}`,
  ],
  [
    'the user loads another model for a while',
    { 1.5: () => loadModel('fox'), 6.5: () => loadModel('cat') },
    '1 smile, 1.5 nothing, 6 smile, 6.5 nothing, 8 gasp, 9 nothing',
  ],
])('a show in a loop looks the same again after the round in which %s', async (_what, events, seen) => {
  store(longShow, true)
  await run()
  // The events count from the start of the first round and fire while `watch` moves the clock, so
  // the later rounds run without them.
  for (const [seconds, event] of Object.entries(events)) setTimeout(event, 1000 * Number(seconds))
  // The calls run one after the other, each for one round. Two rounds follow the disturbed one,
  // since a wrong toggle may show only in every other round.
  expect([await watch(), await watch(), await watch()]).toEqual([seen, undisturbed, undisturbed])
})

// Each row has the show, the stop, the new start and what is seen after it. Started at 6.7 s, the
// long show has missed the close-up of 6 s, so its last step, which otherwise turns the smile off,
// must not turn it on.
test.each([
  [longShow, 6.7, 6.8, '6.5 smile, 8 gasp+smile, 9 smile, 10 nothing'],
  [longShow, 1.7, 0, `0 smile, 2 nothing, ${ending}`],
  [longShow, 0.5, 6.7, '8 gasp, 9 nothing'],
  ['1-5 smile, 2 smile, 6 blush', 0.5, 4, '6 blush'],
  ['1-5 dressed, 6 none', 1.1, 1.2, '1 glasses+hat+scarf, 6 nothing'],
  ['1 dressed, 6 none', 1.1, 4, '4 glasses+hat, 6 nothing'],
])('the show "%s", stopped at %d s and started again at %d s, looks like "%s"', async (show, end, start, seen) => {
  store(show)
  await run()
  setTimeout(() => host._stopRun(), 1000 * end)
  await watch()
  await pass(1000)
  Object.assign(host._currentScript() ?? {}, { playheadMs: 1000 * start })
  await run()
  // Hotkeys run 83 ms apart, so a stop at 1.1 s catches `1 dressed` with hat and glasses on but no
  // scarf. A start at 4 s leaves it so, while `1-5 dressed` is still going on at 1.2 s and gets
  // its scarf.
  expect(await watch()).toBe(seen)
})

test('the key of a card turns its expression on and off', async () => {
  const step = { id: 'step', type: 'expression', moduleId: 'expressions', targetId: 'smile' }
  const states: boolean[] = []
  for (let press = 0; press < 3; press += 1) {
    // Each press is a run of its own with one step that has no times. Unlike a replayed show, it
    // must reverse what the press before it left in `vts`.
    void host.executor.run({ steps: [step] })
    await pass(500)
    states.push(vts.expressions.has('smile'))
  }
  expect(states).toEqual([true, false, true])
})
