/*
 * Runs the expressions tab against a fake bridge, a plain object as panel, and fake timers. A test
 * sets the bridge's answers, acts through the tab, and then compares which hotkeys are `active`,
 * which calls reached the bridge, and which messages its journal holds. Hotkeys have names of one
 * letter, so a string such as `ab` can stand for a set of cards, the members of a folder or a
 * sequence of triggers. The later tests follow chosen keys from the dialog until they are applied,
 * taken back or dropped. `panel` and `tab` are shared, so `beforeEach` must set them up again.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { KeyTriggers } from '../../../../bridge/control-panel.ts'
import { blankState } from '../../../services/cp-state.ts'
import { cpStateStore } from '../../../services/cp-state-store.ts'
import { cleanStatus } from '../live/reload-status-rules.ts'
import type { HotkeyRecord, Panel } from '../panel.ts'
import type { ModelConfigApplyResult, ModelConfigReloadStatus } from '../reload-status.ts'
import { CPExpressionsTab } from './expressions-tab.ts'

/**
 * `vi.hoisted` runs before the static imports, so the fake bridge is loaded before the modules of
 * the tab.
 */
const { bridge } = await vi.hoisted(() => import('../../../services/fake-bridge.ts'))
/**
 * Hoisted as well, because the factories of `vi.mock` below are moved above the imports and use
 * this object.
 */
const dialog = vi.hoisted(() => ({ keys: vi.fn(), confirms: true }))

vi.mock('./keys-dialog.ts', () => ({ askForKeys: dialog.keys }))
// Reads `confirms` at each call, so a test can change the user's answer after the mock was made.
vi.mock('../cp-utils.ts', () => ({ showConfirmDialog: async () => dialog.confirms }))
vi.mock('../../../utils/toast.ts')

const done = { success: true }
/**
 * Holds the reason in two languages; the tests below expect the text of `error` in the message.
 */
const refused = { success: false, error: '未找到快捷键', error_en: 'No such hotkey' }
const keys = (Trigger1: string): KeyTriggers => ({ Trigger1, Trigger2: '', Trigger3: '' })

/** A panel that shows the model `ink` with the hotkeys a, b and c. */
const panel = {
  modelInfo: { modelID: 'ink', modelName: 'Inky', modelLoaded: true },
  hotkeys: [] as HotkeyRecord[],
  currentTab: 'expressions',
  settings: { pollInterval: 1 },
  isActive: () => true,
  getTab: () => undefined,
  status: cleanStatus as ModelConfigReloadStatus,
  // Reads `status` when called, so a test can replace it between two clicks to play a change of
  // the loaded model.
  getModelConfigReloadState: () => panel.status,
  refreshModelConfigReloadState: vi.fn(async () => {
    // Tells the tab before the promise resolves. `tab` is assigned later in `beforeEach`, which is
    // early enough since this runs only when called.
    tab.onModelConfigReloadStatusChanged(panel.status)
    return panel.status
  }),
  applyUnifiedModelConfigReload: vi.fn(async () => ({ success: true }) as ModelConfigApplyResult),
  refreshModelContext: vi.fn(async () => done),
}
let tab: CPExpressionsTab

beforeEach(() => {
  vi.useFakeTimers()
  // `document.hidden` is undefined here and so counts as visible; otherwise polls would skip
  // reading the state.
  vi.stubGlobal('document', { getElementById: () => null })
  Object.assign(cpStateStore.state, blankState())
  // Makes a new object, since tests switch the model by replacing `modelInfo` and the next test
  // must start with `ink` again.
  panel.modelInfo = { ...panel.modelInfo, modelID: 'ink' }
  panel.hotkeys = ['a', 'b', 'c'].map(id => ({
    hotkeyID: id,
    name: id,
    file: `${id}.exp3.json`,
    type: 'ToggleExpression',
    active: false,
    triggers: keys(id),
  }))
  panel.status = { ...cleanStatus, modelID: 'ink' }
  panel.currentTab = 'expressions'
  dialog.confirms = true
  // An answer without any states means that every expression is off.
  bridge.reset({ cpTriggerHotkey: done, cpGetExpressionState: statesOf('') })
  tab = new CPExpressionsTab(panel as unknown as Panel)
})

afterEach(() => {
  // Comes before the real timers return, so that the tab ends while the timers it started are
  // still the fake ones.
  tab.destroy()
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

const lit = () =>
  panel.hotkeys
    .filter(({ active }) => active)
    .map(({ name }) => name)
    .join('')

/**
 * Joins the IDs in the order of the calls. A hotkey that was pressed twice appears twice, unlike
 * in `lit`.
 */
const triggered = () => bridge.calls.flatMap(([name, id]) => (name === 'cpTriggerHotkey' ? `${id}` : [])).join('')

/** Turns these expressions on, in VTube Studio and on the cards. */
function light(names: string): void {
  // Looks for the letter in the string, so `light('')` turns all cards off.
  for (const hotkey of panel.hotkeys) hotkey.active = names.includes(hotkey.name)
  bridge.answers.cpGetExpressionState = statesOf(names)
}

/**
 * Splits the string into letters: `ab` gives `a.exp3.json` and `b.exp3.json`, both on. Files that
 * are absent count as off.
 */
function statesOf(names: string) {
  return { success: true, expressionStates: Object.fromEntries([...names].map(name => [`${name}.exp3.json`, true])) }
}

test('a card is lit by its click, and dark again when VTube Studio refuses', async () => {
  const click = tab.triggerHotkey('a')
  // Checked before the click is awaited: the request is out and the card lit although no answer
  // has been handled yet.
  expect([lit(), triggered()]).toEqual(['a', 'a'])
  await click
  bridge.answers = { cpTriggerHotkey: refused }
  const refusal = tab.triggerHotkey('b')
  expect(lit()).toBe('ab')
  await refusal
  expect([lit(), bridge.journal.at(-1)]).toEqual(['a', 'error 未找到快捷键'])
})

test('a card stays dark when VTube Studio is closed during its click', async () => {
  light('a')
  bridge.answers = { cpTriggerHotkey: { success: false, reason: 'connection' }, checkVtsRunning: { success: true } }
  const click = tab.triggerHotkey('a')
  // Replaces the records during the click, as a new reading of the list does. The click has turned
  // the old record off; undoing that on the old record would light every hotkey with the same
  // file, so it must be left out once the record is no longer in the list.
  panel.hotkeys = panel.hotkeys.map(hotkey => ({ ...hotkey, active: false }))
  await click
  expect(lit()).toBe('')
})

// The answer to the click is lost, so the state decides: the first look finds the expression still
// off, the second finds it on. The card must stay lit and no error may appear.
test('what VTube Studio does late is no failure', async () => {
  const stateOf = (on: boolean) => ({ success: true, expressionStates: { 'a.exp3.json': on } })
  bridge.answers = {
    cpTriggerHotkey: { success: false, error: 'timed out', reason: 'connection' },
    checkVtsRunning: { success: true, vts_running: true },
    cpGetExpressionState: [stateOf(false), stateOf(true)],
  }
  const click = tab.triggerHotkey('a')
  await vi.advanceTimersByTimeAsync(1000)
  await click
  expect([lit(), bridge.journal.filter(entry => entry.startsWith('error'))]).toEqual(['a', []])

  // An animation has no state to check: it counts as played if VTube Studio answers again
  Object.assign(panel.hotkeys[1] ?? {}, { type: 'TriggerAnimation' })
  const step = tab.triggerHotkeyForWorkflow('b')
  await vi.advanceTimersByTimeAsync(1000)
  expect(await step).toEqual({ success: true })

  const off = { success: true, deactivated: 0, failed: [] }
  bridge.answers.cpDeactivateAllExpressions = [{ success: false, error: 'timed out', reason: 'connection' }, off]
  const ended = tab.endExpressions()
  await vi.advanceTimersByTimeAsync(1000)
  // The first request has turned `a` off but its answer was lost, so the second finds nothing to
  // do and reports 0. One expression was on before, and the larger number, 1, is returned.
  expect([await ended, lit()]).toMatchObject([{ ...off, deactivated: 1 }, ''])
})

test('the event of a double click triggers nothing after its clicks', async () => {
  const card = { dataset: { hotkeyId: 'a' } }
  // Answers only the selector of the card. Any other search finds nothing, so the click doesn't
  // look like one on a button.
  const name = { closest: (selector: string) => (selector === '.cp-card' ? card : null) }
  const event = { target: name } as unknown as MouseEvent
  // A browser sends two clicks and then the event of the double click. The two clicks turn `a` on
  // and off again; a third trigger would leave it on.
  for (const meta of [{}, {}, { doubleClick: true }]) tab.handleClick(event, meta)
  await vi.advanceTimersByTimeAsync(0)
  expect([triggered(), lit()]).toEqual(['aa', ''])
})

test('an animation is over at once, so its card is never lit', async () => {
  Object.assign(panel.hotkeys[0] ?? {}, { type: 'TriggerAnimation' })
  const click = tab.triggerHotkey('a')
  expect([lit(), triggered()]).toEqual(['', 'a'])
  await click
})

test('the cards follow VTube Studio, but not what it said before the last click', async () => {
  const states = (names: string) => ({ success: true, expressionStates: { [`${names}.exp3.json`]: true } })
  // The second answer names `x`, which no hotkey has. If it were applied, all cards would go dark,
  // which shows whether an outdated state was used.
  bridge.answers = { cpTriggerHotkey: done, cpGetExpressionState: [states('b'), states('x'), states('a')] }
  tab.onActivate()
  await vi.advanceTimersByTimeAsync(0)
  expect(lit()).toBe('b')
  // The synchronous version starts the next poll without letting its answer arrive, so the click
  // falls between question and answer.
  vi.advanceTimersByTime(1000)
  const click = tab.triggerHotkey('a')
  await vi.advanceTimersByTimeAsync(0)
  await click
  expect(lit()).toBe('ab')
  await vi.advanceTimersByTimeAsync(1000)
  // The third answer was asked for after the click had ended, so it counts: `b` is missing there
  // and goes dark.
  expect(lit()).toBe('a')
  tab.onDeactivate()
  // Five more intervals must add no call once the tab is inactive.
  const asked = bridge.calls.length
  await vi.advanceTimersByTimeAsync(5000)
  expect(bridge.calls.length).toBe(asked)
})

// Each row has the answer, the expected message and the cards still lit, starting from `ab`. A
// list of failed files leaves just those lit. The last row has no such list, so nothing is known
// to be off and both stay lit.
test.each([
  [{ success: true, deactivated: 2, failed: [] }, 'success cp.deactivateAllDone', ''],
  [{ success: true, deactivated: 0, failed: [] }, 'info cp.deactivateAllNone', ''],
  [{ success: false, deactivated: 0, failed: ['a.exp3.json'], error: 'no' }, 'warning cp.deactivateAllPartly', 'a'],
  [{ success: false, error: 'VTube Studio is away' }, 'error VTube Studio is away', 'ab'],
])('turning all expressions off shows the answer %o', async (answer, message, left) => {
  light('ab')
  bridge.answers = { cpDeactivateAllExpressions: answer }
  await tab.deactivateAllExpressions()
  expect([bridge.journal.at(-1), lit()]).toEqual([message, left])
})

/**
 * Creates a folder for the model `ink` and returns its ID. Each letter of `members` becomes a
 * hotkey ID; an empty string still needs a name for the folder. One toggle is enough to switch the
 * trigger off.
 */
function folder(members: string, triggerEnabled = true): string {
  const made = tab._folderStore.createFolder('ink', members || 'empty')
  if (!made.success) throw new Error(made.reason)
  tab._folderStore.setMembers('ink', made.folder.id, [...members])
  if (!triggerEnabled) tab._folderStore.toggleTrigger('ink', made.folder.id)
  return made.folder.id
}

// Each row has the members, what is on before, the expected triggers, and the least time in fake
// milliseconds. With 0 the time isn't checked. In `axb` the model has no `x`, so only `a` and `b`
// are pressed.
test.each([
  ['turns on what is off', 'ab', 'a', 'b', 100],
  ['turns all off when all are on, without pauses', 'ab', 'ab', 'ab', 0],
  ['passes over what the model does not have', 'axb', '', 'ab', 150],
])('a folder %s', async (_case, members, before, expected, milliseconds) => {
  light(before)
  const began = Date.now()
  const run = tab.runFolder(folder(members))
  await vi.runAllTimersAsync()
  await run
  expect(triggered()).toBe(expected)
  // The card's highlight ends after 420 ms
  expect(milliseconds === 0 || Date.now() - began >= milliseconds).toBe(true)
})

// Both hotkeys switch the same file, so pressing `a` marks both as on and `b` is passed over.
// Pressing `b` too would turn the expression off again.
test('an expression with two hotkeys is turned on once', async () => {
  Object.assign(panel.hotkeys[1] ?? {}, { file: 'a.exp3.json' })
  const run = tab.runFolder(folder('ab'))
  await vi.runAllTimersAsync()
  await run
  expect([triggered(), lit()]).toEqual(['a', 'ab'])
})

test('a folder in a workflow turns nothing off that was turned on elsewhere', async () => {
  // On this tab no poll updates the cards, so they say that `a` is off while VTube Studio has it
  // on. The folder must ask first: a press based on the cards would turn `a` off.
  panel.currentTab = 'livePresets'
  bridge.answers.cpGetExpressionState = { success: true, expressionStates: { 'a.exp3.json': true } }
  const run = tab.runFolder(folder('ab'))
  await vi.runAllTimersAsync()
  await run
  expect([triggered(), lit()]).toEqual(['b', 'ab'])
})

test('a show asks what is on, even while the cards follow VTube Studio: a hotkey may have been pressed just now', async () => {
  bridge.answers.cpGetExpressionState = [statesOf('a'), statesOf('')]
  tab.onActivate()
  // Stops halfway between two polls, so only `catchUp` can fetch the second answer.
  await vi.advanceTimersByTimeAsync(500)
  expect(lit()).toBe('a')
  await tab.catchUp()
  expect(lit()).toBe('')
})

// A hotkey only toggles. Pressing it without knowing the state could turn off what is on, so the
// folder warns and presses nothing.
test('a folder changes nothing while it is unknown which of its expressions are on', async () => {
  panel.currentTab = 'livePresets'
  bridge.answers.cpGetExpressionState = { success: false, error: 'timed out', reason: 'connection' }
  const run = tab.runFolder(folder('ab'))
  await vi.runAllTimersAsync()
  await run
  expect([triggered(), bridge.journal.at(-1)]).toEqual(['', 'warning cp.expressions.unknownState'])
})

test.each([
  ['the button', () => tab.deactivateAllExpressions()],
  ['a cleared stage', () => tab.endExpressions()],
])('%s also ends a folder that is still turning expressions on', async (_who, turnOff) => {
  bridge.answers.cpDeactivateAllExpressions = { success: true, deactivated: 1, failed: [] }
  const run = tab.runFolder(folder('abc'))
  // After 20 ms `a` has been pressed and the folder is pausing before `b`. Turning all off in that
  // pause must keep `b` and `c` from being pressed.
  await vi.advanceTimersByTimeAsync(20)
  await turnOff()
  await vi.runAllTimersAsync()
  await run
  expect([triggered(), lit()]).toEqual(['a', ''])
})

test('a folder that only sorts is opened, and another model ends the run of one', async () => {
  const sorting = folder('a', false)
  await tab.runFolder(sorting)
  expect([tab._activeFolderId, triggered()]).toEqual([sorting, ''])
  const run = tab.runFolder(folder('abc'))
  // After 60 ms `a` and `b` have been pressed but not `c`. The new model ends the run there, and
  // its list of folders is empty because folders are stored by model ID.
  await vi.advanceTimersByTimeAsync(60)
  panel.modelInfo = { ...panel.modelInfo, modelID: 'copy' }
  await vi.runAllTimersAsync()
  await run
  expect([triggered(), tab.getFolders()]).toEqual(['ab', []])
})

/**
 * Plays a user who enters `key` as first trigger and accepts the dialog. The answer holds for one
 * opening, so each choice needs its own call.
 */
async function choose(hotkeyID: string, key: string): Promise<void> {
  dialog.keys.mockResolvedValueOnce(keys(key))
  await tab.showEditKeysDialog(hotkeyID)
}

/**
 * The button finds itself whatever selector is asked for. `handleClick` returns before its work is
 * done; advancing by 0 ms lets the pending promises finish without moving the clock.
 */
function click(action: string): Promise<void> {
  const button = { closest: () => button, dataset: { cpAction: action } }
  expect(tab.handleClick({ target: button } as unknown as MouseEvent)).toBe(true)
  return vi.advanceTimersByTimeAsync(0).then(() => {})
}

test('chosen keys wait until the user applies them, and can be taken back', async () => {
  expect(tab.getModelConfigReloadPayload()).toEqual({ expression_updates: {} })
  await choose('a', 'F1')
  await choose('a', 'F2')
  expect(tab.hasPendingWorkflowReload()).toBe(true)
  expect(tab.getModelConfigReloadPayload()).toEqual({ expression_updates: { a: keys('F2') } })
  // `F2` has replaced `F1` in the waiting change, but cancelling goes back to `a`, the key from
  // before the first choice.
  await click('cancel-keys')
  expect([tab.hasPendingWorkflowReload(), panel.hotkeys[0]?.triggers]).toEqual([false, keys('a')])
  // After a failed reload the new keys may be in the model's file
  expect(bridge.calls).toContainEqual([
    'cpUpdateMultipleHotkeyTriggers',
    { updates_json: JSON.stringify({ a: keys('a') }) },
  ])
})

test('keys that the user chooses during a reload are not lost with those that it brings', async () => {
  await choose('a', 'F1')
  await choose('b', 'F2')
  const applied = tab.getPendingWorkflowReloadUpdates()
  // During the reload `b` changes from `F2` to `F3` and `c` gets `F4`. Clearing with `applied` may
  // remove only what is the same as in that snapshot: `a` goes, while `b` and `c` keep waiting.
  panel.applyUnifiedModelConfigReload.mockImplementationOnce(async () => {
    await choose('b', 'F3')
    await choose('c', 'F4')
    tab.clearPendingWorkflowReloadState({ rerender: false, applied })
    return { success: true, reloadDone: true, restartDone: false, applyMode: 'reload' }
  })
  await click('apply-keys')
  expect(tab.getPendingWorkflowReloadUpdates()).toEqual({ b: keys('F3'), c: keys('F4') })
  await click('cancel-keys')
  // Cancelling now returns `b` to `F2`, since the reload has brought that key to the model; `c`
  // was never applied and returns to its first key.
  expect(panel.hotkeys.map(({ triggers }) => triggers.Trigger1)).toEqual(['F1', 'F2', 'c'])
})

// A skipped reload that succeeds also ends the waiting, though neither a reload nor a restart took
// place.
test('keys that the model has already do not wait for ever', async () => {
  await choose('a', 'a')
  const upToDate = { success: true, skipped: true, reloadDone: false, restartDone: false, applyMode: 'none' } as const
  panel.applyUnifiedModelConfigReload.mockResolvedValueOnce(upToDate)
  await click('apply-keys')
  expect(tab.hasPendingWorkflowReload()).toBe(false)
})

test('a reload that fails keeps the keys, and says why unless the user has ended it', async () => {
  await choose('a', 'F1')
  const failed = { success: false, reloadDone: false, restartDone: false, applyMode: 'none' } as const
  // Remembers the journal's length, so that only messages from the cancelled reload are searched
  // for errors.
  const told = bridge.journal.length
  panel.applyUnifiedModelConfigReload.mockResolvedValueOnce({ ...failed, cancelled: true, error: 'User cancelled' })
  await click('apply-keys')
  expect(bridge.journal.slice(told).filter(line => line.startsWith('error'))).toEqual([])
  panel.applyUnifiedModelConfigReload.mockResolvedValueOnce({ ...failed, error: 'VTube Studio is away' })
  await click('apply-keys')
  expect([bridge.journal.at(-1), tab.hasPendingWorkflowReload()]).toEqual(['error VTube Studio is away', true])
})

test('chosen keys never go to another model, not even to a copy with the same hotkeys', async () => {
  // Switches the model while the dialog is open. The hotkey IDs stay the same, so only the model's
  // ID can show that the keys belong elsewhere.
  dialog.keys.mockImplementationOnce(async () => {
    panel.modelInfo = { ...panel.modelInfo, modelID: 'copy' }
    return keys('F1')
  })
  await tab.showEditKeysDialog('a')
  expect([bridge.journal.at(-1), tab.hasPendingWorkflowReload()]).toEqual(['warning cp.expressions.otherModel', false])

  panel.applyUnifiedModelConfigReload.mockClear()
  // Both buttons must refuse: the keys were chosen for `copy`, but by the time of the click
  // `third` is loaded. The card shows its old key again.
  for (const button of ['apply-keys', 'cancel-keys']) {
    panel.status = { ...cleanStatus, modelID: 'copy' }
    await choose('a', 'F1')
    panel.status = { ...cleanStatus, modelID: 'third' }
    await click(button)
    const told = [bridge.journal.at(-1), panel.hotkeys[0]?.triggers]
    expect(told, button).toEqual(['warning cp.expressions.otherModel', keys('a')])
  }
  expect(panel.applyUnifiedModelConfigReload).not.toHaveBeenCalled()

  panel.status = { ...cleanStatus, modelID: 'copy' }
  await choose('a', 'F1')
  // Nobody knows which model is loaded
  panel.status = { ...cleanStatus, success: false, error: 'VTube Studio is away' }
  // A failed status doesn't prove that another model is loaded, so the keys keep waiting and the
  // user sees the reason. Only the notice of a changed model, next, drops them.
  await click('cancel-keys')
  expect([bridge.journal.at(-1), tab.hasPendingWorkflowReload()]).toEqual(['error VTube Studio is away', true])
  expect(bridge.journal).not.toContain('cpUpdateMultipleHotkeyTriggers')
  tab.onModelChanged()
  expect([bridge.journal.at(-1), tab.hasPendingWorkflowReload()]).toEqual(['warning cp.expressions.otherModel', false])

  // The panel still shows `copy` while the bridge names `third`. The question for the current
  // model must be the last call, so nothing is cleared.
  bridge.answers = { cpGetCurrentModel: { success: true, model: { modelID: 'third' } } }
  await tab.clearAllTriggers()
  expect(bridge.calls.at(-1)).toEqual(['cpGetCurrentModel'])
})

test('cleared keys wait for the reload like any change, and can be had back', async () => {
  bridge.answers = {
    cpGetCurrentModel: { success: true, model: { modelID: 'ink' } },
    cpClearAllTriggers: [refused, { success: true, cleared: 3 }],
    cpUpdateMultipleHotkeyTriggers: done,
  }
  await choose('a', 'F1')
  // `c` has no keys to begin with, so clearing changes nothing for it and it must not appear among
  // the waiting updates.
  Object.assign(panel.hotkeys[2] ?? {}, { triggers: keys('') })
  // The first attempt is refused, so `F1` must still be waiting. Only the second, which succeeds,
  // replaces it with empty keys.
  await tab.clearAllTriggers()
  expect([bridge.journal.at(-1), tab.getPendingWorkflowReloadUpdates()]).toEqual([
    'error 未找到快捷键',
    { a: keys('F1') },
  ])
  await tab.clearAllTriggers()
  expect([bridge.journal.at(-1), tab.getPendingWorkflowReloadUpdates()]).toEqual([
    'success cp.clearAllTriggersDone',
    { a: keys(''), b: keys('') },
  ])
  await click('cancel-keys')
  const before = JSON.stringify({ a: keys('a'), b: keys('b') })
  // `a` gets back the key from before `F1`, not `F1` itself, which was never applied.
  expect(bridge.calls.at(-1)).toEqual(['cpUpdateMultipleHotkeyTriggers', { updates_json: before }])
})
