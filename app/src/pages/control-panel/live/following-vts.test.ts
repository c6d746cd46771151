/*
 * Plays the life of an open control panel against a fake bridge and fake time: opening, polling,
 * losing VTube Studio, coming back and waiting for a model. A test sets the bridge's answers,
 * moves the clock and then compares the journal or the panel's state. Where an answer is a list,
 * successive calls take successive entries. The clock matters throughout: the monitor looks at the
 * model every 10 seconds, the recovery tries every 2.5 seconds, and a wait for a model asks every
 * 500 ms.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { rememberTranslations } from '../../../services/user-language.ts'
import type { Show } from '../../../stage/show.ts'
import { stage } from '../../../stage/stage.ts'
import { showError } from '../../../utils/toast.ts'
import { modelStyleRuntime } from '../model-styles/style-runtime.ts'
import { FakePanel, hotkeysOf, noConnection, noModel } from './fake-panel.ts'

/**
 * Mock factories are moved above the imports, so the bridge they write to has to be loaded in a
 * hoisted step as well.
 */
const { bridge } = await vi.hoisted(() => import('../../../services/fake-bridge.ts'))

vi.mock('../../models/models-page.ts', () => {
  // Choosing a folder is only logged and leaves vtsPath as it is, like a user who picks nothing
  // new.
  const modelsPage = { vtsPath: 'D:\\VTS', selectVtsDirectory: async () => void bridge.journal.push('choose a folder') }
  Object.assign(globalThis, { modelsPage })
  return { modelsPage }
})
vi.mock('../../../utils/loading-overlay.ts', () => ({ showLoading: () => {}, hideLoading: () => {} }))
vi.mock('../../../utils/toast.ts')

/**
 * Answers of a VTube Studio that runs without trouble. Tests spread them into a reset or overwrite
 * single ones in bridge.answers.
 */
const calm = {
  encryptedRuntimeStatus: { success: true, has_encrypted_models: false, has_protected_assets: false },
  ensureVtsReady: { success: true },
  checkVtsRunning: { success: true, vts_running: true, vts_found: true },
  cpGetModelConfigReloadStatus: { success: false },
  cpModelStyleReapply: { success: true },
}

let panel: FakePanel

beforeEach(() => {
  // The clock is replaced before the panel is built, so that its timers and deadlines run on fake
  // time.
  vi.useFakeTimers()
  panel = new FakePanel()
  // The live bridge already has the user's colours
  modelStyleRuntime.rememberSnapshot(modelStyleRuntime._readSnapshot())
})

afterEach(() => {
  // Leaving the panel must stop its timers. The count is read before the real clock returns, and
  // it also catches a wait that a test has left running.
  panel.entry.exit()
  expect(vi.getTimerCount()).toBe(0)
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/** Returns and removes the journal's entries on these topics. */
function news(...topics: readonly string[]): readonly string[] {
  // Empties the whole journal, even of entries that match no topic. Entries to be compared with
  // each other therefore have to be fetched in one call.
  const all = bridge.journal.splice(0)
  return topics.length === 0 ? all : all.filter(entry => topics.some(topic => entry.startsWith(topic)))
}

async function openOn(modelID: string): Promise<void> {
  // Both answers name the same model, since the monitor would otherwise see a change at its first
  // poll.
  bridge.reset({ ...calm, cpGetHotkeys: hotkeysOf(modelID), cpGetCurrentModel: hotkeysOf(modelID) })
  await panel.entry.enter()
  // Drops the entries of opening, so that a test sees only what comes afterwards.
  news()
}

describe('the panel opens', () => {
  test('at once on a running VTube Studio', async () => {
    bridge.reset({ ...calm, cpGetHotkeys: hotkeysOf('inky'), cpGetCurrentModel: hotkeysOf('inky') })
    await panel.entry.enter()
    // The models tab is refreshed but the expressions tab is not, because drawing the current tab
    // already gives it the new data. The topic ensureVtsReady is asked for to show that nothing
    // was started.
    expect(news('draw', 'refreshed', 'activate', 'ensureVtsReady')).toEqual([
      'draw expressions',
      'refreshed models',
      'activate expressions',
    ])
    expect(panel.state).toMatchObject({ currentModelId: 'inky', isModelLive: true, isLoading: false })
  })

  test('after it has started a closed one', async () => {
    // The first look fails, which makes the panel start VTube Studio; the second one finds the
    // model.
    bridge.reset({ ...calm, cpGetHotkeys: [noConnection, hotkeysOf('inky')], cpGetCurrentModel: hotkeysOf('inky') })
    await panel.entry.enter()
    expect(news('draw', 'activate', 'ensureVtsReady')).toEqual([
      'ensureVtsReady',
      'draw expressions',
      'activate expressions',
    ])
  })

  test('on the models tab, without an error, while no model is loaded', async () => {
    bridge.reset({ ...calm, cpGetHotkeys: noModel, cpGetCurrentModel: noModel })
    await panel.entry.enter()
    await vi.advanceTimersByTimeAsync(30_000)
    // Topics match the start of an entry, so 'activate' leaves out the 'deactivate expressions'
    // that the switch to the models tab logs. A single cpGetHotkeys in 30 seconds shows that an
    // empty stage is not treated as a lost connection.
    expect(news('draw', 'activate', 'error', 'cpGetHotkeys', 'ensureVtsReady')).toEqual([
      'cpGetHotkeys',
      'draw models',
      'activate models',
    ])
    // The tabs of the model say that none is loaded
    expect(panel.state).toMatchObject({ showsNoModel: true, modelInfo: null })
  })

  test('where it was while a show plays, which may bring its model itself and is ended there', async () => {
    // Any object will do as the show, since the context only checks whether there is one before it
    // switches tabs.
    vi.spyOn(stage, 'show', 'get').mockReturnValue({} as Show)
    bridge.reset({ ...calm, cpGetHotkeys: noModel, cpGetCurrentModel: noModel })
    await panel.entry.enter()
    expect(news('draw')).toEqual(['draw expressions'])
  })

  test('only once when it is opened twice, and not at all when it was left meanwhile', async () => {
    bridge.reset({ ...calm, cpGetHotkeys: hotkeysOf('inky'), cpGetCurrentModel: hotkeysOf('inky') })
    await Promise.all([panel.entry.enter(), panel.entry.enter()])
    expect(news('activate')).toEqual(['activate expressions'])

    // The panel is left while this call is still pending. When the call finishes, it must neither
    // activate a tab nor start a timer again.
    const entering = panel.entry.enter()
    panel.entry.exit()
    await entering
    expect(news('activate', 'deactivate')).toEqual(['deactivate expressions'])
    expect(vi.getTimerCount()).toBe(0)
  })
})

describe('VTube Studio', () => {
  test('was only silent for a while: the user can still read what has failed because of it', async () => {
    await openOn('inky')
    rememberTranslations({ success: false, error: '没有回应', reason: 'connection' })
    for (const message of ['没有回应', 'No such item']) showError(message)
    news()
    await vi.advanceTimersByTimeAsync(10_000)
    expect(news('taken back')).toEqual([])
  })

  test('shows another model: the tabs hear of it within the period', async () => {
    await openOn('inky')
    Object.assign(bridge.answers, { cpGetHotkeys: hotkeysOf('nimbus'), cpGetCurrentModel: hotkeysOf('nimbus') })
    await vi.advanceTimersByTimeAsync(10_000)
    // The whole journal is compared, so the order counts. The tabs hear of the other model before
    // cpGetHotkeys is asked, and only once: by the time of the refresh nimbus is already the
    // stored id, so storing it again reports no change.
    expect(news()).toEqual([
      'cpGetCurrentModel',
      'other model expressions',
      'other model models',
      'deactivate expressions',
      'cpModelStyleReapply',
      'cpGetHotkeys',
      'draw expressions',
      'refreshed models',
      'cpGetModelConfigReloadStatus',
      'activate expressions',
      expect.stringContaining('success'),
    ])
  })

  test('unloads its model: the panel no longer shows it as live', async () => {
    await openOn('inky')
    // The first poll finds no model, the second finds inky again. As the id is the same as before,
    // no tab is told of another model and the hotkeys are not read again.
    bridge.answers.cpGetCurrentModel = [noModel, hotkeysOf('inky')]
    await vi.advanceTimersByTimeAsync(10_000)
    expect(panel.state.isModelLive).toBe(false)
    await vi.advanceTimersByTimeAsync(10_000)
    expect(panel.state.isModelLive).toBe(true)
    expect(news()).toEqual(['cpGetCurrentModel', 'on stage nobody', 'cpGetCurrentModel', 'on stage inky'])
  })

  test('is closed and started again: the panel looks every 2.5 seconds and comes back by itself', async () => {
    await openOn('inky')
    Object.assign(bridge.answers, { cpGetHotkeys: noConnection, cpGetCurrentModel: noConnection })
    await vi.advanceTimersByTimeAsync(10_000)
    expect(panel.state.isModelLive).toBe(false)
    expect(panel.recovery.lastFailure).toMatchObject(noConnection)
    expect(news('lost')).toEqual(['lost expressions', 'lost models'])
    await vi.advanceTimersByTimeAsync(10_000)
    // Four tries, since 10,000 ms divided by 2500 ms is 4. The earlier call of news has removed
    // what was logged before the loss.
    expect(news('cpGetHotkeys')).toEqual(Array(4).fill('cpGetHotkeys'))

    bridge.answers.cpGetHotkeys = hotkeysOf('nimbus')
    await vi.advanceTimersByTimeAsync(2500)
    // The encrypted models are checked before the tabs hear of the new model. The current tab is
    // drawn first and refreshed at the end, after the others.
    expect(news('draw', 'other model', 'refreshed', 'encryptedRuntimeStatus')).toEqual([
      'encryptedRuntimeStatus',
      'other model expressions',
      'other model models',
      'draw expressions',
      'refreshed models',
      'refreshed expressions',
    ])
    expect(panel.recovery.isRunning).toBe(false)
    expect(panel.state.isModelLive).toBe(true)
  })

  test('is back, but not what shows encrypted models to it: the user is told once, and the panel soon works without', async () => {
    await openOn('inky')
    Object.assign(bridge.answers, {
      encryptedRuntimeStatus: { success: true, has_encrypted_models: true },
      prepareEncryptedRuntime: { success: false, code: 'VFS_START_FAILED', error: 'No drive' },
    })
    panel.recovery.start('test', noConnection)
    // After 29 seconds the recovery still holds on for the encrypted models; by 60 seconds it has
    // ended without them. Two attempts to prepare lead to one warning.
    await vi.advanceTimersByTimeAsync(29_000)
    expect(panel.recovery.isRunning).toBe(true)
    await vi.advanceTimersByTimeAsync(31_000)
    expect(news('prepare', 'warning')).toEqual([
      'prepareEncryptedRuntime',
      'warning No drive',
      'prepareEncryptedRuntime',
    ])
    expect(panel.recovery.isRunning).toBe(false)
  })

  test('is back, and the panel with it, even if the state of the encrypted models can’t be read', async () => {
    await openOn('inky')
    Object.assign(bridge.answers, {
      encryptedRuntimeStatus: { success: false, error: 'Access denied' },
      checkVtsRunning: { success: true, vts_running: true },
    })
    panel.recovery.start('test', noConnection)
    // Leaves room for two tries of 2.5 seconds each. A status that can't be read must not block
    // the return, and nothing is prepared on its account.
    await vi.advanceTimersByTimeAsync(5100)
    expect(panel.recovery.isRunning).toBe(false)
    expect(news('prepare')).toEqual([])
  })

  test('loads a model for the panel, which tells of it itself', async () => {
    await openOn('inky')
    bridge.answers.cpGetCurrentModel = hotkeysOf('nimbus')
    // While the models tab is switching, the monitor stays still: in 20 seconds the journal
    // doesn't even get a cpGetCurrentModel.
    Object.assign(panel.tabs.models, { _switching: true })
    await vi.advanceTimersByTimeAsync(20_000)
    expect(news()).toEqual([])
  })

  test('does not count as lost while the launcher reloads the model', async () => {
    await openOn('inky')
    // Two reloads overlap, so the first end must not lift the guard. Only the second end, further
    // down, does.
    for (const _apply of ['this one', 'the next']) panel.guard.begin()
    bridge.answers.cpGetCurrentModel = noConnection
    await vi.advanceTimersByTimeAsync(9000)
    panel.guard.end()
    await vi.advanceTimersByTimeAsync(11_000)
    expect(news()).toEqual([])

    panel.guard.end()
    bridge.answers.cpGetCurrentModel = hotkeysOf('inky')
    // Both failures arrive at the same moment, 39 seconds after the guard was lifted. The lost
    // connection is still put down to the reload, whereas a failure without that reason starts the
    // recovery at once.
    for (const [after, failure, isRecovering] of [
      [39_000, noConnection, false],
      [0, { success: false, error: 'The model file is damaged' }, true],
    ] as const) {
      await vi.advanceTimersByTimeAsync(after)
      panel.recovery.schedule('test', failure)
      expect(panel.recovery.isRunning, failure.error).toBe(isRecovering)
    }
  })

  test('is closed right after a reload of the model: 10 s later nothing is shown as live', async () => {
    await openOn('inky')
    // Puts an active hotkey into the state first, so that the loss has something to switch off.
    bridge.answers.cpGetHotkeys = { ...hotkeysOf('inky'), hotkeys: [{ hotkeyID: 'wink', active: true }] }
    await panel.context.refreshModelContext()
    panel.guard.begin()
    panel.guard.end()
    Object.assign(bridge.answers, { cpGetHotkeys: noConnection, cpGetCurrentModel: noConnection })
    // The patience that schedule shows after a reload doesn't hold back the monitor: its poll at
    // 10 seconds starts the recovery.
    await vi.advanceTimersByTimeAsync(10_000)
    expect(panel.recovery.isRunning).toBe(true)
    expect(panel.state).toMatchObject({ isModelLive: false, hotkeys: [{ active: false }] })
    expect(news('lost')).toEqual(['lost expressions', 'lost models'])
  })

  test('misses one refresh right after a reload of the model: the panel shows its cards again by itself', async () => {
    await openOn('inky')
    panel.guard.begin()
    panel.guard.end()
    bridge.answers.cpGetHotkeys = [noConnection, hotkeysOf('inky')]
    // A full refresh shows the error page and therefore starts the recovery directly instead of
    // scheduling it. The first try, 2.5 seconds later, draws the cards again.
    await panel.context.refresh()
    await vi.advanceTimersByTimeAsync(2500)
    expect(news('error', 'draw')).toEqual([`error ${noConnection.error}`, 'draw expressions'])
  })

  test('reports another model or none: the panel follows before its next poll', async () => {
    await openOn('inky')
    bridge.answers.cpGetCurrentModel = noModel
    panel.monitor.handleVtsChange({ isConnected: true })
    // Moving the clock by 0 ms lets pending promises finish without reaching the next poll, so the
    // change must come from the report itself.
    await vi.advanceTimersByTimeAsync(0)
    expect(panel.state).toMatchObject({ isModelLive: false, showsNoModel: true })

    Object.assign(bridge.answers, { cpGetHotkeys: hotkeysOf('nimbus'), cpGetCurrentModel: hotkeysOf('nimbus') })
    panel.monitor.handleVtsChange({ isConnected: true })
    await vi.advanceTimersByTimeAsync(0)
    expect(panel.state).toMatchObject({ isModelLive: true, showsNoModel: false, currentModelId: 'nimbus' })
  })

  test.each([
    ['closed while the panel waits for a model', false, true],
    ['cut off for a moment while it loads one', true, false],
  ])('is %s', async (_what, vts_running, isRecovering) => {
    await openOn('inky')
    Object.assign(bridge.answers, { cpGetHotkeys: noConnection, cpGetCurrentModel: noConnection })
    bridge.answers.checkVtsRunning = { success: true, vts_running }
    void panel.context.waitForModelContext('nimbus')
    // The report alone doesn't decide. During a wait, checkVtsRunning tells a closed program from
    // a short break.
    panel.monitor.handleVtsChange({ isConnected: false })
    await vi.advanceTimersByTimeAsync(1000)
    expect(panel.recovery.isRunning).toBe(isRecovering)
    // Lets the wait run out: it has a budget of 12 seconds and is not ended by leaving the panel,
    // so its timer would otherwise remain.
    await vi.advanceTimersByTimeAsync(12_000)
  })

  test('is closed while the panel waits for a model: the monitor makes up for its rest', async () => {
    await openOn('inky')
    Object.assign(bridge.answers, { cpGetHotkeys: noConnection, cpGetCurrentModel: noConnection })
    // The wait begins at 9 seconds and ends at 21, so it covers the polls due at 10 and 20. The
    // recovery must run by 22 seconds, well before a poll at 30.
    await vi.advanceTimersByTimeAsync(9000)
    void panel.context.waitForModelContext('nimbus')
    await vi.advanceTimersByTimeAsync(13_000)
    expect(panel.recovery.isRunning).toBe(true)
  })
})

test('the panel tells why VTube Studio is away, and no message repeats it', async () => {
  await openOn('inky')
  Object.assign(bridge.answers, { cpGetHotkeys: noConnection, checkVtsRunning: { success: true, vts_running: false } })
  panel.recovery.start('test', noConnection)
  // Lets the first check finish while VTube Studio is still away; only then does the next line
  // bring it back.
  await vi.advanceTimersByTimeAsync(0)
  bridge.answers.cpGetHotkeys = hotkeysOf('inky')
  await vi.advanceTimersByTimeAsync(2500)
  expect(news('quiet', 'loud')).toEqual(['quiet', 'loud'])
})

test('a check that fails never counts as closed, and does not leave the user waiting for ever', async () => {
  await openOn('inky')
  Object.assign(bridge.answers, { cpGetHotkeys: noConnection, checkVtsRunning: { success: false, error: 'EBUSY' } })
  panel.recovery.start('test', noConnection)
  await vi.advanceTimersByTimeAsync(10_000)
  // One failed check leaves the reason open. If the checks go on failing, 'failed' is shown by 20
  // seconds.
  expect(panel.vtsProblem.reason).toBeNull()
  await vi.advanceTimersByTimeAsync(10_000)
  expect(panel.vtsProblem.reason).toBe('failed')
})

test('nothing is started where VTube Studio is missing and its user chooses no other folder', async () => {
  await openOn('inky')
  const missing = { success: true, vts_running: false, vts_found: false }
  Object.assign(bridge.answers, { cpGetHotkeys: noConnection, checkVtsRunning: missing })
  panel.recovery.start('test', noConnection)
  await vi.advanceTimersByTimeAsync(0)
  await panel.vtsProblem.help()
  expect([panel.vtsProblem.reason, news('choose', 'ensureVtsReady')]).toEqual(['missing', ['choose a folder']])
})

test('refreshes at the same time share one look, and one that has to draw does', async () => {
  await openOn('inky')
  // The order of the two calls matters. The first starts a request without drawing, and the second
  // joins it and has to draw by itself.
  await Promise.all([panel.context.refreshModelContext(), panel.context.refresh()])
  expect(news('cpGetHotkeys', 'draw')).toEqual(['cpGetHotkeys', 'draw expressions'])
})

describe('waiting for a model', () => {
  test('tells the tabs when it is another one, and gives it its colours in any case', async () => {
    await openOn('inky')
    // The looks come at 0, 500 and 1000 ms, so nimbus is found exactly at the end of the second
    // below. The answer with inky is stored but doesn't end the wait.
    bridge.answers.cpGetHotkeys = [noConnection, hotkeysOf('inky'), hotkeysOf('nimbus')]
    const waiting = panel.context.waitForModelContext('nimbus')
    await vi.advanceTimersByTimeAsync(1000)
    expect(await waiting).toMatchObject({ success: true, model: { modelID: 'nimbus' } })
    expect(news('other model models', 'cpModelStyleReapply', 'refreshed models')).toEqual([
      'other model models',
      'cpModelStyleReapply',
      'refreshed models',
    ])
    // Without an expected id the first loaded model will do. It is nimbus again, so the tabs hear
    // of no other model, but the colours are applied once more.
    await panel.context.waitForModelContext()
    expect(news('other model', 'cpModelStyleReapply')).toEqual(['cpModelStyleReapply'])
  })

  test.each([
    [0, 12_000],
    [500, 1000],
    [15_000, 15_000],
  ])('with a budget of %i ms ends after %i ms with the last answer', async (timeoutMs, end) => {
    await openOn('inky')
    let answer: unknown
    void panel.context.waitForModelContext('nimbus', { timeoutMs }).then(given => {
      answer = given
    })
    await vi.advanceTimersByTimeAsync(end - 1)
    expect(answer).toBeUndefined()
    await vi.advanceTimersByTimeAsync(1)
    // The answer is a success although the wrong model is loaded, so a caller has to compare the
    // id and not only look at success.
    expect(answer).toMatchObject({ success: true, model: { modelID: 'inky' } })
  })
})
