/*
 * Runs the colour overlay panel against a fake bridge and a fake page, with fake timers. Bridge
 * calls, page actions and toasts are all written to one journal, so a test can check their order
 * as well as what is absent. The store is shared by the whole module, so it is reset before each
 * test together with the bridge's answers. Tests replace the reload status or single answers,
 * start an action, and move the clock to let it finish.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Panel } from '../../panel.ts'
import { coLightStore } from './co-light-store.ts'
import { CPColorOverlayPanel } from './color-overlay-panel.ts'

/**
 * Hoisted so that the fake bridge is loaded before the static imports above are evaluated.
 */
const { bridge } = await vi.hoisted(() => import('../../../../services/fake-bridge.ts'))

vi.mock('../../../../utils/toast.ts')

const values = { base_value: 0, overlay_value: 0, smoothing: 0, include_items: false, window_name: '', display_id: '' }
const off = { id: 'builtin_off', name: 'OFF', on: false, is_static_color: true, static_color: {}, ...values }
const game = {
  ...off,
  id: 'win_game',
  name: 'Game',
  on: true,
  is_static_color: false,
  base_value: 40,
  window_name: 'Game',
}
/**
 * The brightness tells the lights apart: 40 is the `base_value` of the preset "win_game", so an
 * active state with 40 matches it and one with 90 doesn't.
 */
const stateOf = (active: boolean, baseBrightness: number) => ({
  success: true,
  overlay: { active, isWindowCapture: active, itemsIncluded: false, baseBrightness, colorBoost: 0, smoothing: 0 },
})
const gameOn = stateOf(true, 40)

const clean = { success: true, summary: { needsApply: false }, domains: { colorOverlay: { needsReload: false } } }
const pending = { success: true, summary: { needsApply: true }, domains: { colorOverlay: { needsReload: true } } }

/**
 * The fake page reads this when it is called, so a test can change the status or result after the
 * panel has been created.
 */
let reload: { readonly status: object; readonly result: object }
let panel: CPColorOverlayPanel

beforeEach(() => {
  vi.useFakeTimers()
  Object.assign(coLightStore, { presets: [], activePresetId: null, needsReload: false, busy: false })
  bridge.reset({
    cpCoListPresets: { success: true, all: [off, game] },
    cpCoTrigger: { success: true },
    cpCoStatus: gameOn,
    cpModelStyleReapply: { success: true },
  })
  reload = { status: clean, result: { success: true } }
  const page = {
    getModelConfigReloadState: () => reload.status,
    refreshModelConfigReloadState: async () => reload.status,
    async applyUnifiedModelConfigReload() {
      bridge.journal.push('reload')
      return reload.result
    },
    // `push` returns the journal's new length, so each lock gets its own token, such as "lock 3"
    // for the third entry, while the journal just holds "lock".
    lockInteractions: () => `lock ${bridge.journal.push('lock')}`,
    clearInteractionLock: () => bridge.journal.push('unlock'),
  }
  panel = new CPColorOverlayPanel(page as unknown as Panel, () => {})
})

afterEach(() => {
  vi.useRealTimers()
})

/**
 * The timers have to run before the work is awaited. The clock stands still otherwise, and an
 * action that waits for a delay would never end.
 */
async function settle<Outcome>(work: Promise<Outcome>): Promise<Outcome> {
  await vi.runAllTimersAsync()
  return work
}

test('a workflow finds a preset that nobody has looked at yet, and only one light changes at a time', async () => {
  // Not awaited, so it is still at work when the second request arrives. The journal shows that
  // the refused request reaches no bridge call.
  const first = panel.triggerColorOverlayForWorkflow('win_game')
  const second = await panel.triggerColorOverlayForWorkflow('builtin_off')
  expect(second).toMatchObject({ success: false, confirmed: false, code: 'CO_TRIGGER_BUSY' })
  expect(await settle(first)).toMatchObject({ success: true, confirmed: true })
  expect(coLightStore).toMatchObject({ activePresetId: 'win_game', busy: false })
  expect(bridge.journal).toEqual(['cpCoListPresets', 'cpCoTrigger', 'cpCoStatus', 'cpModelStyleReapply'])
  expect(bridge.calls.at(-1)?.[1]).toMatchObject({ sceneLightingActive: true, force: true })
})

test('a preset that does not exist is looked for once and never sent', async () => {
  expect(await panel.triggerColorOverlayForWorkflow('gone')).toMatchObject({ code: 'CO_PRESET_NOT_FOUND' })
  expect(bridge.journal).toEqual(['cpCoListPresets'])
})

// The filter drops the bridge calls and keeps page actions and toasts. They appear once although
// the preset is pressed twice, so the immediate second press has added none of them.
test('a click loads the model with new presets first, and once more only after a pause', async () => {
  reload = { ...reload, status: pending }
  const pressing = panel.press('win_game')
  await vi.advanceTimersByTimeAsync(400)
  await pressing
  await panel.press('win_game')
  expect(bridge.journal.filter(entry => !entry.startsWith('cp'))).toEqual([
    'reload',
    'lock',
    'unlock',
    'success cp.coApplied',
  ])
  // Enough time has passed for the same preset to be accepted again. The status is clean now, so
  // no reload is expected either.
  await vi.advanceTimersByTimeAsync(1200)
  reload = { ...reload, status: clean }
  bridge.journal = []
  await settle(panel.press('win_game'))
  // An active preset is only sent again, without a lock
  expect(bridge.journal).toEqual(['cpCoTrigger', 'cpCoStatus', 'cpModelStyleReapply', 'success cp.coApplied'])
})

test('a click on another light that comes too soon is refused with a word', async () => {
  const pressing = panel.press('win_game')
  await vi.advanceTimersByTimeAsync(400)
  await pressing
  bridge.journal = []
  // Pressing the same preset again is passed over silently. The single warning comes from the
  // press on the other one.
  await panel.press('win_game')
  await panel.press('builtin_off')
  expect(bridge.journal).toEqual(['warning cp.coAtWork'])
})

test('nothing is triggered when the model could not be loaded', async () => {
  // The error of the failed reload is what the user gets to read, and no `cpCoTrigger` follows.
  reload = { status: pending, result: { success: false, error: 'VTS is busy' } }
  await settle(panel.press('win_game'))
  expect(bridge.journal).toEqual(['reload', 'warning VTS is busy'])
})

// "before" belongs to no preset, so it shows whether the id was touched: a state that matches no
// preset clears it to null, while a failed answer leaves it as it was.
test.each([
  ['off', stateOf(false, 40), 'builtin_off'],
  ['off that calls itself active', stateOf(true, 1), 'builtin_off'],
  ['a preset', gameOn, 'win_game'],
  ['a light of the user himself', stateOf(true, 90), null],
  ['nothing', { success: false, error: 'timed out', reason: 'connection' }, 'before'],
])('the cards follow VTube Studio: %s', async (_case, status, expected) => {
  bridge.answers.cpCoStatus = status
  coLightStore.setPresets([off, game] as never)
  coLightStore.setActivePresetId('before')
  await panel.follow()
  expect(coLightStore.activePresetId).toBe(expected)
})

test('of two presets that look the same the chosen one stays lit', async () => {
  // The twin differs only in its id, so the state from VTube Studio fits both. A plain search for
  // the first match would light "win_game" instead.
  coLightStore.setPresets([off, game, { ...game, id: 'win_twin' }] as never)
  coLightStore.setActivePresetId('win_twin')
  await panel.follow()
  expect(coLightStore.activePresetId).toBe('win_twin')
})

test('a VTube Studio that is gone lights nothing, whatever it has said just before', async () => {
  coLightStore.setPresets([off, game] as never)
  await panel.follow()
  // Left pending on purpose: the connection is lost while the status is on its way, and the late
  // answer, which still reports the game preset, must not light it again.
  const look = panel.follow()
  panel.onVtsLost()
  await look
  expect(coLightStore.activePresetId).toBeNull()
})

test('while the model must be loaded, workflows know it', () => {
  coLightStore.setPresets([game] as never)
  // A function, since the strategy has to be worked out anew after the status changes.
  const strategy = () => panel.getWorkflowExecutionStrategy({ id: 'win_game', type: 'co_light', name: 'Game' })
  expect(strategy()).toMatchObject({ preflightDelay: 0, executionPolicy: 'vts-api-disruptive', apiBarrier: true })
  // The status is handed over directly. The fake page itself still reports a clean one, so the
  // panel must go by what it was told.
  panel.onModelConfigReloadStatusChanged(pending as never)
  expect(strategy()).toMatchObject({ preflightDelay: 5000, executionPolicy: 'reload-then-trigger' })
  expect(panel.listWorkflowResources()).toMatchObject([{ id: 'win_game', moduleId: 'postfx', requiresReload: true }])
  expect(panel.hasPendingWorkflowReload()).toBe(true)
})
