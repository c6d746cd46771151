/*
 * Plays whole workflows on a fake stage and compares what reached the tabs, and when, with what
 * the steps ask for. A test stores steps written as short texts, starts the show, moves the fake
 * clock and then reads the journal, whose entries begin with the milliseconds since the journal
 * was last started. Answers, durations and missing targets are set on the host beforehand, to play
 * a slow, silent or failing VTube Studio. Since time moves only when a test moves it, a show must
 * not be awaited before the clock has been advanced far enough for it to end.
 */
import { beforeEach, expect, test, vi } from 'vitest'

// Hoisted above the imports, so that loading the fake bridge begins before the API service is
// loaded.
vi.hoisted(() => import('../../../../services/fake-bridge.ts'))

import { apiService } from '../../../../services/api-service.ts'
import { LivePresetLoadNotice } from '../../../live-presets/readiness/load-notice.ts'
import { ItemSceneConfigProtocol } from '../../items/scenes/scene-config.ts'
import { FakeAudio } from '../audio/fake-audio.ts'
import { CPPlaybackCleanup } from '../cleanup/playback-cleanup.ts'
import { type FakeHost, fakeStage, moduleOf, shownMessages, stepTypes } from '../fake-host.ts'

vi.mock('../../../../utils/toast.ts')
vi.mock('../../../../stage/manual-dialog.ts', () => ({
  // Keeps the resolver instead of answering, so the show stays paused until the test calls
  // `user.answer`. The variable is read only when the dialog opens, by which time it exists.
  askToContinue: () => new Promise(resolve => (user.answer = resolve)),
}))

/** Answers the dialog in which a show waits for its user. */
const user: { answer: (answer: 'continue' | 'stop') => void } = { answer: () => {} }
let host: FakeHost

// Automatic clean-up is switched off here, so a journal shows only what the show itself does;
// tests about clearing save their own settings. The stubbed protocol gives each scene step a valid
// configuration, without which it would fail before reaching its tab.
beforeEach(() => {
  host = fakeStage()
  vi.clearAllMocks()
  vi.spyOn(ItemSceneConfigProtocol, 'fromStep').mockReturnValue({ template: {}, bindings: [] } as never)
  vi.spyOn(ItemSceneConfigProtocol, 'validateRuntimeConfig').mockReturnValue({ valid: true } as never)
  vi.spyOn(LivePresetLoadNotice, 'show').mockReturnValue(false)
  CPPlaybackCleanup.save({ enabled: false })
})

/** Stores a workflow with steps such as `expression smile 1500`. Further members of a step may follow as JSON. */
function store(...steps: readonly string[]) {
  // Tests read `playheadMs` from the returned script after a show has stopped, so it has to be the
  // object that the store goes on updating, not a snapshot.
  const { id } = host.store.createScript()
  const script = host.store.updateScript(id, { steps: steps.map(text => stepOf(text) as never) })
  return script as NonNullable<typeof script>
}

/**
 * Splits at single spaces, so the JSON must not contain any. `item hat 0 {"durationMs":9000}`
 * becomes an item step with target `hat`, start `0` and a duration of 9000. The JSON is spread
 * last and can replace any member, and a step without a target is written with `-`.
 */
function stepOf(text: string) {
  const [type = '', targetId = '', startMs = 0, members = '{}'] = text.split(' ')
  const params = { modelStyleSnapshot: { name: targetId, groups: [] } }
  return {
    id: `${type} ${targetId}`,
    type,
    moduleId: moduleOf(type),
    targetId,
    startMs,
    params,
    ...JSON.parse(members),
  }
}

/**
 * The clip has its own start: the song's position is the workflow's time less `startMs`. Needs a
 * current workflow, otherwise nothing is added.
 */
function addMusic(startMs: number, durationMs: number) {
  const clip = { id: 'song', name: 'song', url: 'data:song', durationMs, startMs }
  const script = host._currentScript()
  if (script) host.store.updateScript(script.id, { audios: [clip as never] })
}

/** Empties the journal and starts the current workflow. */
function play() {
  // The journal restarts with the show, so after a stop and a new start its times count from the
  // new start, not from the workflow's beginning.
  host.startJournal()
  return host._runScript()
}

/** Plays the current workflow to its end. */
async function playAll() {
  // The show has to end within this fake minute. The returned promise is awaited by the caller,
  // and nothing moves the clock after that, so an endless loop would hang here.
  const result = play()
  await pass(60_000)
  return result
}

/**
 * Reads the digits at the start of an entry: `14520 camera halts` gives 14520. An empty text gives
 * NaN, which fails a comparison rather than passing it.
 */
const timeOf = (entry: string) => Number.parseInt(entry, 10)

/**
 * The async variant also lets promises settle between timers, which the chains of awaits in a show
 * need to get on.
 */
const pass = (milliseconds: number) => vi.advanceTimersByTimeAsync(milliseconds)

test('every kind of step reaches its tab at its time, and folders that only sort wait for nothing', async () => {
  // The wait at 500 holds the loop for 300 ms, so `late`, due at 500 too, starts at 800. `x1`
  // still comes at 1000, as start times count from the beginning of the show and not from the step
  // before.
  store(...stepTypes.map((type, index) => `${type} x${index} ${index * 1000}`), 'wait - 500', 'expression late 500')
  expect(await playAll()).toBe(true)
  // The model asked for at 12000 is ready at 14520. The last step started at 13000, yet the camera
  // halts only then, because the show isn't over before its model is there.
  expect(host.journal).toEqual([
    '0 expression x0',
    '800 expression late',
    '1000 expressions x1',
    '2000 item x2',
    '3000 items x3',
    '4000 scene x4',
    '5000 camera x5',
    '6000 cameras x6',
    '7000 background x7',
    '9000 wind x9',
    '10000 effect x10',
    '11000 lighting x11',
    '12000 model x12',
    '13000 style x13',
    '14520 x12 is there',
    '14520 camera halts',
  ])
})

test('a show of ten minutes stops and starts again in its middle, ten times over, and is always in time', async () => {
  const script = store(...Array.from({ length: 120 }, (_, index) => `expression x${index} ${index * 5000}`))
  addMusic(1000, 599_000)
  let playhead = 0
  for (let round = 0; round < 10; round += 1) {
    host.startJournal()
    host._toggleRun()
    await pass(37_700)
    const [song] = FakeAudio.made
    // Adding the playhead turns journal time into workflow time. In the second round the playhead
    // is about 37700 and the next step is due at 40000, so it is noted at about 2300, and the sum
    // is again a multiple of 5000.
    expect(host.journal.map(entry => (playhead + timeOf(entry)) % 5000)).toEqual(host.journal.map(() => 0))
    expect(song?.paused).toBe(false)
    // The clip begins at 1000, so after the first 37700 ms the song must be at 36.7 seconds.
    expect(song?.currentTime).toBeCloseTo((playhead + 37_700 - 1000) / 1000, 1)

    host._toggleRun()
    // Checked before the clock moves: stopping must free the stage and silence the music at once,
    // not with the next timer.
    expect([host._workflowRunning, host._run, song?.paused]).toEqual([false, null, true])
    expect(script.playheadMs).toBeCloseTo(playhead + 37_700, -1)
    playhead = script.playheadMs
    await pass(3000)
    // A timer left over from a stopped round could still fire in the next one.
    expect(vi.getTimerCount()).toBe(0)
  }
  // All ten rounds share one audio element; a new one for each start would leave old ones behind.
  expect(FakeAudio.made).toHaveLength(1)
})

test('a show that goes on brings back an item that was removed in VTube Studio since', async () => {
  store('item hat 0 {"durationMs":9000}', 'expression late 8000')
  void play()
  await pass(3000)
  host._stopRun()
  // Both stubs below share this object. Refreshing sets the count to 0, and what is resolved
  // afterwards shows that the hat is gone. The hat lasts until 9000, so at the playhead of 3000 it
  // would otherwise count as still on stage and be left out.
  const raw = { loadedCount: 1 }
  Object.assign(host.tabs.get('items') ?? {}, {
    resolveWorkflowResource: (id: string, type: string) => ({ id, type, name: id, raw }),
    refreshWorkflowItemScenes: async () => Object.assign(raw, { loadedCount: 0 }),
  })
  await playAll()
  expect(host.journal).toContain('0 item hat')
})

// A failed clean-up leaves the hat on stage, so the show goes on without loading it. After a
// successful one it has to come back, since at 3000 its nine seconds are not over.
test.each([
  [false, 0],
  [true, 1],
])('after a clean-up that succeeds (%s) a stopped show loads its item again %i times', async (success, count) => {
  store('item hat 0 {"durationMs":9000}', 'expression late 8000')
  void play()
  await pass(3000)
  host._stopRun()
  vi.spyOn(apiService, 'cpUnloadAllItems').mockResolvedValue({ success, error: 'A window is open' } as never)
  const settings = { enabled: true, items: true, expressions: false, postfx: false, camera: false }
  const clearing = CPPlaybackCleanup.run({ settings, silent: true })
  await pass(1000)
  await clearing
  await playAll()
  expect(host.journal.filter(entry => entry.endsWith('item hat'))).toHaveLength(count)
})

// In the second row both steps are due at 0 and the expression is stored first, yet the model must
// lead, because the expression's hotkey is missing until the model has come.
test.each([
  ['during the load', ['model ink 0', 'expression smile 1000']],
  ['just before it', ['expression smile 0', 'model ink 0']],
])('an expression whose step comes %s waits for its model', async (_when, steps) => {
  store(...steps)
  host.durations.set('ink', 5000)
  const { missing } = host.tabs.get('expressions') ?? {}
  missing?.add('smile')
  // Empties the tab's own set, so the hotkey turns up at the moment the load ends.
  setTimeout(() => missing?.clear(), 5000)
  await playAll()
  const entries = host.journal.map(entry => entry.replace(/^\d+ /, ''))
  expect(entries.slice(0, 2)).toEqual(['model ink', 'expression smile'])
})

test('an expression that has waited comes with the hotkeys of its model, however long VTube Studio then rests', async () => {
  store('model ink 0', 'expression smile 1000')
  host.durations.set('ink', 5000)
  // The new model is known at 2500, while its load is answered only at 5000. The expression must
  // follow the first of these, which is why it is expected before 3000.
  setTimeout(() => Object.assign(host.cp, { modelInfo: { ...host.cp.modelInfo, modelID: 'ink' } }), 2500)
  await playAll()
  const smiledAt = timeOf(host.journal.find(entry => entry.endsWith('expression smile')) ?? '')
  expect(smiledAt).toBeLessThan(3000)
})

test('a show that was stopped after its last step starts from the beginning', async () => {
  const script = store('expression on 0 {"durationMs":1000}', 'model slow 0')
  host.durations.set('slow', 5000)
  void play()
  await pass(3000)
  host._stopRun()
  expect(script.playheadMs).toBeGreaterThan(1000)
  // Lets the slow model arrive first. The next show would otherwise wait for it, and its first
  // step would not be noted at 0.
  await pass(5000)
  expect(await playAll()).toBe(true)
  expect(host.journal).toContain('0 expression on')
})

test('a loop keeps its time, and ends where the user stops it', async () => {
  const script = store('expression on 0', 'expression off 2000 {"durationMs":1000}')
  host.store.updateScript(script.id, { meta: { loopPlayback: true }, playheadMs: 2500 })
  void play()
  await pass(30_700)
  host._stopRun()
  const times = host.journal.filter(entry => entry.endsWith(' on')).map(entry => timeOf(entry))
  // A round lasts 3000 ms, the last step's start plus its duration. From a playhead of 2500 the
  // first `on` comes after 500, then one every 3000 up to 30500, which makes eleven. The stop at
  // 30700 is 200 ms into the round, hence the 2 below.
  expect(times.map((time, index) => Math.abs(time - 500 - index * 3000) < 20)).toEqual(Array(11).fill(true))
  expect(Math.round(script.playheadMs / 100)).toBe(2)
})

test('a loop makes no pause to turn the lighting off, whatever still waits for a reload', async () => {
  CPPlaybackCleanup.save({ enabled: true, postfx: true, items: false })
  vi.spyOn(apiService, 'cpDeactivateAllPP').mockResolvedValue({ success: true } as never)
  // Turning the lighting off would ask for a delay of five seconds. If the loop waited for it, the
  // starts at 1000, 2000 and 3000 would be late or missing from the four expected.
  host.tabs.get('postfx')?.traits.set('builtin_off', { requiresReload: true, preflightDelay: 5000 })
  const { id } = store('expression on 0 {"durationMs":1000}')
  host.store.updateScript(id, { meta: { loopPlayback: true } })
  void play()
  await pass(3500)
  host._stopRun()
  expect(host.journal.filter(entry => entry.endsWith(' on'))).toHaveLength(4)
})

test('a loop plays on after VTube Studio has closed, which has taken its lighting along', async () => {
  CPPlaybackCleanup.save({ enabled: true, postfx: true, items: false })
  vi.spyOn(apiService, 'cpDeactivateAllPP').mockResolvedValue({ success: true } as never)
  const check = vi
    .spyOn(apiService, 'checkVtsRunning')
    .mockResolvedValue({ success: true, vts_running: false } as never)
  host.answers.set('builtin_off', { success: false, error: 'VTube Studio connection lost or timed out' })
  const { id } = store('wait - 0')
  addMusic(0, 1000)
  host.store.updateScript(id, { meta: { loopPlayback: true } })
  void play()
  await pass(3500)
  expect([host._workflowRunning, FakeAudio.made[0]?.paused]).toEqual([true, false])
  // The lighting still fails with the same answer, but now VTube Studio is running, so the failure
  // is no longer excused and ends the show.
  check.mockResolvedValue({ success: true, vts_running: true } as never)
  await pass(1000)
  expect(host._run).toBeNull()
})

test('what is changed while a workflow loops is played from the next round on', async () => {
  CPPlaybackCleanup.save({ enabled: true, postfx: true, items: false })
  vi.spyOn(apiService, 'cpDeactivateAllPP').mockResolvedValue({ success: true } as never)
  const { id } = store('expression old 0 {"durationMs":1000}')
  host.store.updateScript(id, { meta: { loopPlayback: true } })
  void play()
  await pass(1500)
  // Comes in the middle of the second round, which keeps its old steps. The next round sees that
  // `updatedAt` has changed and takes the new ones, so rounds at 0 and 1000 play `old`, those at
  // 2000 and 3000 `new`.
  host.store.updateScript(id, { steps: [stepOf('expression new 0 {"durationMs":1000}') as never] })
  await pass(2000)
  host._stopRun()
  const names = host.journal.filter(entry => entry.includes('expression')).map(entry => entry.split(' ').at(-1))
  expect(names).toEqual(['old', 'old', 'new', 'new'])
})

test('a stopped run that still waits for VTube Studio leaves the next one alone', async () => {
  host.durations.set('slow', 5000)
  store('expression slow 0', 'expression never 4000', 'expression last 6000')
  addMusic(0, 7000)
  const first = play()
  await pass(2000)
  host._stopRun()
  const second = play()
  // The first show's slow hotkey is answered during this stretch, 3000 ms into the second show.
  // Its end must not clear the running state or pause the music, which belong to the second show
  // by now.
  await pass(3500)
  expect(await first).toBe(true)
  expect([host._workflowRunning, host._runningStepIds.size, FakeAudio.made[0]?.paused]).toEqual([true, 0, false])
  await pass(2000)
  expect(await second).toBe(true)
  // The second show begins at the playhead of 2000, so steps due at 4000 and 6000 are noted at
  // 2000 and 4000. The music, 7000 long, ends it at about 5000.
  expect(host.journal).toEqual(['2000 expression never', '4000 expression last', '5001 camera halts'])
})

test('a model waits for the one on its way, also for that of a show that has been stopped', async () => {
  for (const id of ['yuzu', 'momo']) host.durations.set(id, 4000)
  store('model yuzu 0', 'model momo 1000', 'model never 2000')
  void play()
  await pass(6000)
  // `momo` is due at 1000 but has to wait until `yuzu` is loaded at 4000. `never` waits behind it
  // and finds its show over when its turn comes.
  expect(host.journal.filter(entry => entry.includes('model'))).toEqual(['0 model yuzu', '4000 model momo'])
  host._stopRun()
  store('model kohaku 0')
  await playAll()
  // The stop at 6000 leaves `momo` loading until 8000, so the new show can switch models only 2000
  // ms after its start.
  expect(host.journal[0]).toBe('2000 model kohaku')
})

test('no show waits for a model that the next one has replaced', async () => {
  host.durations.set('yuzu', 1000)
  store('model yuzu 0', 'model momo 500')
  await playAll()
  // The last model asked for is noted when its step starts, not when its turn comes. `yuzu` is
  // therefore already replaced at 500, while it still loads, and nobody waits to see it ready.
  expect(host.journal.filter(entry => entry.endsWith('is there'))).toEqual([expect.stringContaining('momo')])
})

test('silence of VTube Studio holds no other step up', async () => {
  for (const id of ['a', 'b', 'c']) host.durations.set(id, 1500)
  const silence = { success: false, error: 'VTube Studio did not answer', reason: 'connection' }
  for (const id of ['a', 'c']) host.answers.set(id, silence)
  // This one rejects instead of answering with a failure; neither kind may stop the other steps or
  // turn the result of the show to false.
  host.answers.set('b', new Error('The bridge has ended'))
  store('expression a 0', 'item b 100', 'expression c 200', 'item d 1000')
  expect(await playAll()).toBe(true)
  expect(host.journal.slice(0, 4)).toEqual(['0 expression a', '100 item b', '200 expression c', '1000 item d'])
  // `a` and `c` fail with the same text, which is shown once, so three failed steps make two
  // messages.
  expect(shownMessages()).toEqual(['warning VTube Studio did not answer', 'warning workflow.stepsMissedBecause'])
})

test('nothing goes on after the lighting has failed, which runs alone', async () => {
  host.durations.set('hat', 700)
  host.answers.set('sunset', { success: false, error: 'The lighting is busy' })
  // The lighting is stored first, but at the same start time barriers are sorted last. So the hat
  // comes at 1000, the lighting waits out its 700 ms until 1700, and its failure ends the show
  // before the scarf is due at 2000.
  const script = store('co_light sunset 1000', 'item hat 1000', 'item scarf 2000')
  expect(await playAll()).toBe(false)
  expect(host.journal).toEqual(['1000 item hat', '1700 lighting sunset', '1720 camera halts'])
  expect(shownMessages()).toEqual(['error The lighting is busy'])
  expect([host._run, Math.round(script.playheadMs)]).toEqual([null, 1720])
})

test('a run that breaks off says so and leaves the stage to the next one', async () => {
  host.answers.set('sunset', new Error('The bridge has ended'))
  store('co_light sunset 0', 'item hat 1000')
  expect(await playAll()).toBe(false)
  expect(shownMessages()).toEqual(['error workflow.endedEarly'])
  // The thrown error must still free the stage, or the show started below could not begin.
  expect([host._run, host._workflowRunning, vi.getTimerCount()]).toEqual([null, false, 0])
  store('item hat 0')
  expect(await playAll()).toBe(true)
})

test('a pause for the user moves all that follows, music too', async () => {
  store('manual - 1000', 'expression smile 2000')
  addMusic(0, 10_000)
  void play()
  await pass(11_000)
  expect([host.journal, FakeAudio.made[0]?.paused]).toEqual([[], true])
  user.answer('continue')
  await pass(1500)
  // The user answers after a pause of 10000 ms, which is added to the beginning of the show: the
  // step due at 2000 comes at 12000. At 12500 the song stands at 2.5 seconds, as it was paused
  // just as long.
  expect(host.journal).toEqual(['12000 expression smile'])
  expect(FakeAudio.made[0]?.currentTime).toBeCloseTo(2.5, 1)
  host._stopRun()
})

test('after another model has come, what it lacks is loaded into it, but VTube Studio is not restarted for it', async () => {
  const pending = { ...host.status.domains.expressions, needsReload: true }
  const summary = { ...host.status.summary, needsApply: true }
  host.status = {
    ...host.status,
    needsReload: true,
    summary,
    domains: { ...host.status.domains, expressions: pending },
  }
  store('model yuzu 0', 'expression smile 4000')
  await playAll()
  expect(host._modelReload.run).not.toHaveBeenCalled()
  expect(host.journal.slice(0, 4)).toEqual([
    '0 model yuzu',
    '2520 yuzu is there',
    '2520 reload: workflow-model-switch-config-apply',
    '4000 expression smile',
  ])

  // The same show, but the change now needs a restart. Loading it into the new model would not be
  // enough, so no reload may be noted at all.
  host.status = { ...host.status, needsRestart: true, applyMode: 'restart' }
  store('model yuzu 0', 'expression smile 4000')
  await playAll()
  expect(host.journal).not.toContainEqual(expect.stringContaining('reload'))

  // Without a model step the pending change has to be loaded before the show. When that reload
  // fails, nothing may be played.
  store('expression smile 0')
  host._modelReload.run.mockResolvedValueOnce(false)
  expect(await playAll()).toBe(false)
  expect(host.journal).toEqual([])
})

test.each<readonly [what: string, steps: readonly string[], preparations: number, played: readonly string[]]>([
  ['comes without another model', ['itemScene party 0'], 1, ['scene party']],
  ['comes before another model', ['itemScene party 0', 'model yuzu 1000'], 1, ['scene party', 'model yuzu']],
  [
    'comes after another model',
    ['model yuzu 0', 'itemScene party 500', 'expression smile 1000'],
    0,
    ['model yuzu', 'reload: workflow-model-switch-config-apply', 'scene party', 'expression smile'],
  ],
])('an item scene that %s reloads only the model that shows it, before anything else', async (...given) => {
  const [, steps, preparations, played] = given
  const prepare = vi.fn(async () => ({ success: true }))
  Object.assign(host.tabs.get('items') ?? {}, { ensureItemSceneRuntimeReady: prepare })
  const { domains } = host.status
  const lacksHotkey = { ...domains, itemSceneRuntime: { ...domains.expressions, needsReload: true } }
  // Reports a needed reload only to a caller that asks for the item scene's runtime. A check that
  // leaves the scene out gets the ordinary status, which tells the rows apart. The default payload
  // keeps `in` from throwing when none is given.
  const refresh = async ({ payload = {} } = {}) =>
    'ensure_item_scene_runtime' in payload ? { ...host.status, needsReload: true, domains: lacksHotkey } : host.status
  Object.assign(host.cp, { refreshModelConfigReloadState: refresh })
  store(...steps)
  await playAll()
  const entries = host.journal.map(entry => entry.replace(/^\d+ /, ''))
  expect(entries.filter(entry => !/is there|halts/.test(entry))).toEqual(played)
  expect(prepare).toHaveBeenCalledTimes(preparations)
})

test('a run that cannot begin leaves the stage as it is, and says why', async () => {
  store('item hat 0')
  CPPlaybackCleanup.save({ items: true })
  const clean = vi.spyOn(CPPlaybackCleanup, 'run')
  host.answers.set('own styles', { success: false, error: 'No connection' })
  expect(await playAll()).toBe(false)
  // The checks come before the clean-up, so a show that fails them must not have removed anything
  // from the stage.
  expect([host.journal, host._run, clean.mock.calls]).toEqual([[], null, []])
  expect(shownMessages()).toEqual(['warning workflow.stylesNotRestored'])
})

test('a show on an empty stage brings its model itself', async () => {
  const noModel = { success: false, error: 'No model loaded', reason: 'no_model' }
  vi.mocked(apiService.cpGetCurrentModel).mockResolvedValue(noModel as never)
  store('model yuzu 0')
  expect(await playAll()).toBe(true)
  expect([host.journal[1], shownMessages()]).toEqual(['0 model yuzu', []])
})

test('a show knows the model that its user has brought on stage while the panel was closed', async () => {
  const showOnStage = (id: string) => host.note(`on stage: ${id}`)
  // The tab still believes in `kohaku` while VTube Studio reports `yuzu`. Unless the tab is
  // corrected first, the switch to `kohaku` could look like a switch to the model already there.
  Object.assign(host.tabs.get('models') ?? {}, { _currentModelID: 'kohaku', showOnStage })
  vi.mocked(apiService.cpGetCurrentModel).mockResolvedValue({ success: true, model: { modelID: 'yuzu' } } as never)
  store('expression smile 0', 'model kohaku 1000')
  await playAll()
  expect(host.journal.slice(0, 4)).toEqual([
    '0 look: workflow-start',
    '0 expression smile',
    '1000 on stage: yuzu',
    '1000 model kohaku',
  ])
})

test('a show waits while the stage is being cleared, and clearing for the folder of a stopped show', async () => {
  // Returns a function, so the delay counts from the call to VTube Studio and not from the setup
  // of the test.
  const answerIn = (milliseconds: number) => () =>
    new Promise(resolve => setTimeout(() => resolve({ success: true }), milliseconds)) as never
  vi.spyOn(apiService, 'cpUnloadAllItems').mockImplementation(answerIn(2000))
  const off = vi.spyOn(apiService, 'cpDeactivateAllExpressions').mockImplementation(answerIn(20))
  host.durations.set('moods', 3000)
  store('expressionFolder moods 0')
  void play()
  await pass(1000)
  host._stopRun()
  void CPPlaybackCleanup.run({ settings: { expressions: true, items: true, postfx: false } })
  await pass(500)
  expect(off).not.toHaveBeenCalled()
  store('item hat 0')
  await playAll()
  // The folder ends at 3000, and switching the expressions off takes another 20 ms. The second
  // journal starts at 1500, so the hat, due at once, is noted at 1520.
  expect([off.mock.calls.length, host.journal[0]]).toEqual([1, '1520 item hat'])
})

test('a show goes on with its lighting as soon as VTube Studio has done with the last change', async () => {
  const busy = { success: false, confirmed: false, code: 'CO_TRIGGER_BUSY' }
  host.answers.set('sunset', busy)
  // Until this moment the lighting is refused as busy. The show has to try again without telling
  // the user, and only a later attempt can succeed.
  setTimeout(() => host.answers.delete('sunset'), 1000)
  store('co_light sunset 0', 'item hat 500')
  expect(await playAll()).toBe(true)
  expect(shownMessages()).toEqual([])
})

test('a model that the user has just clicked on holds up the one of a show, but does not take its place', async () => {
  // The switch is skipped, not failed, as another one is under way. The step has to ask again
  // until its own model comes.
  host.answers.set('yuzu', { success: false, skipped: true, reason: 'switching' })
  setTimeout(() => host.answers.delete('yuzu'), 1000)
  store('model yuzu 0')
  expect(await playAll()).toBe(true)
  expect(host.journal).toContainEqual(expect.stringContaining('yuzu is there'))
})

test('what the last show has left and cannot be cleared is told, and the show begins', async () => {
  store('item hat 0')
  CPPlaybackCleanup.save({ enabled: true, postfx: false, items: true })
  vi.spyOn(apiService, 'cpUnloadAllItems').mockResolvedValue({ success: false } as never)
  vi.spyOn(apiService, 'checkVtsRunning').mockResolvedValue({ success: true, vts_running: true } as never)
  expect(await playAll()).toBe(true)
  // The failed clean-up costs the show no time and does not cancel it; it is only told, once.
  expect(host.journal[0]).toBe('0 item hat')
  expect(shownMessages()).toEqual(['error cp.playbackCleanup.partialFailed'])
})

test('the Run button cancels a run that is still being prepared', async () => {
  store('item hat 0')
  host._modelReload.run.mockImplementation(() => new Promise(resolve => setTimeout(() => resolve(true), 5000)))
  host.store.updateScript(host._currentScript()?.id ?? '', {
    steps: [stepOf('background beach 0 {"requireReload":true}') as never],
  })
  const result = play()
  // Checked before the clock moves, so the panel must show the run as soon as it is asked for, not
  // when the preparation is done.
  expect(host._syncStepState).toHaveBeenCalled()
  await pass(1000)
  host._toggleRun()
  // Goes past the end of the reload at 5000, after which the cancelled preparation must not begin
  // the show. The result is `undefined`, unlike the `false` of a show that fails.
  await pass(10_000)
  expect([await result, host.journal, host._run]).toEqual([undefined, [], null])
})
