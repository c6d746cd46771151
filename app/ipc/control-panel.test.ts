/*
 * Checks the control panel's handlers from the page's JSON request down to the shared live bridge,
 * whose request method is replaced by a spy. The spy records the time, name and time limit of each
 * request, and the test's current answer function decides the reply. Fake timers let retries and
 * pauses run at once while their exact moments can still be compared. The list of requests and the
 * answer function are shared by the tests and set anew before each one.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { UnknownRecord } from '../../shared/records.ts'
import type { controlPanelRequests } from '../bridge/control-panel.ts'
import { answerRequest } from '../bridge/host.ts'
import { sharedVtsLiveBridge } from '../lib/vts-live-bridge.ts'
import { register } from './control-panel.ts'

type Operation = keyof typeof controlPanelRequests

/**
 * Here after is the fake time in milliseconds since the test began, and budget is the time limit
 * handed to the bridge.
 */
let requests: { after: number; name: unknown; budget: number | undefined }[]
let answer: (name: unknown) => UnknownRecord

beforeEach(() => {
  vi.useFakeTimers()
  register()
  requests = []
  answer = () => ({ success: true })
  // Read after the switch to fake timers, so that the differences below count fake time only.
  const begin = Date.now()
  vi.spyOn(sharedVtsLiveBridge, 'request').mockImplementation(async (command, payload, budget) => {
    // Some commands carry the real name of the request in payload.action; the others are known by
    // the command itself.
    const name = payload?.action ?? command
    requests.push({ after: Date.now() - begin, name, budget })
    return answer(name)
  })
})

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

async function ask(name: Operation, ...args: readonly unknown[]): Promise<UnknownRecord> {
  // Not awaited yet: a handler may be waiting for a fake timer, and that fires only once the next
  // line moves the clock. Awaiting here would hang on the first retry pause.
  const reply = answerRequest(JSON.stringify({ id: 1, name, args }))
  await vi.runAllTimersAsync()
  return JSON.parse(await reply).answer
}

test('each request to VTube Studio has its own time limit', async () => {
  const budgets: Partial<Record<Operation, number>> = {
    cpGetCurrentModel: 5000,
    cpGetHotkeys: 12_000,
    cpTriggerHotkey: 1500,
    cpUpdateHotkeyTriggers: 4000,
    cpUpdateMultipleHotkeyTriggers: 4000,
    cpGetExpressionState: 1500,
    cpReloadModel: 6000,
    cpDeactivateAllExpressions: 2500,
    cpClearAllTriggers: 8000,
    cpGetAvailableModels: 10_000,
    cpLoadModel: 12_000,
    cpModelStyleCatalog: 12_000,
    cpModelStyleSync: 30_000,
    cpModelStyleLayerSync: 30_000,
    cpModelStyleStatus: 2500,
    cpModelStyleReapply: 30_000,
    cpGetItems: 15_000,
    cpLoadItem: 16_000,
    cpUnloadItem: 12_000,
    cpUnloadAllItems: 3000,
    cpFlipItem: 2500,
    cpUpdateItemState: 2500,
    cpMoveItem: 2500,
    cpDeleteItemAsset: 4000,
    cpPrepareItemScene: 45_000,
    cpGetPPState: 2500,
    cpActivatePPPreset: 3500,
    cpDeactivateAllPP: 2500,
    cpGetPPEffectsDetail: 4000,
    cpUpdatePPValues: 2500,
    cpSavePPPreset: 4000,
    cpListBackgrounds: 5000,
    cpGetModelConfigReloadStatus: 5000,
    cpPhysicsWind: 3000,
    cpGetModelPosition: 1500,
    cpMoveModel: 1500,
    cpCoNeedsReload: 5000,
    cpCoStatus: 5000,
    cpCoTrigger: 30_000,
    cpCoReload: 30_000,
  }
  // Asks one after the other, so the recorded limits come in the order of the table. The default
  // answer is a success, which keeps each operation to a single request; a retry would add an
  // entry and break the comparison.
  for (const name of Object.keys(budgets) as Operation[]) await ask(name, {})
  expect(requests.map(({ budget }) => budget)).toEqual(Object.values(budgets))

  // Arguments can shorten the limit: cpGetItems drops from 15000 to 8000 with false, a live item
  // move from 2500 to 1000, a fast model move from 1500 to 1000.
  requests = []
  await ask('cpGetItems', false)
  await ask('cpMoveItem', { live: true })
  await ask('cpMoveModel', { fast: true })
  expect(requests.map(({ budget }) => budget)).toEqual([8000, 1000, 1000])
})

test('a model that failed to load is tried again, and then VTube Studio is asked which model it shows', async () => {
  answer = () => ({ success: false, error: 'busy' })
  expect(await ask('cpLoadModel', 'm1')).toMatchObject({ success: false, error: 'busy' })
  // The second load follows the 650 ms pause. 'busy' comes without a numeric errorID, so the
  // handler waits another 900 ms (650 + 900 = 1550) and then looks up the current model three
  // times, 500 ms apart.
  expect(requests).toEqual([
    { after: 0, name: 'load_model', budget: 12_000 },
    { after: 650, name: 'load_model', budget: 12_000 },
    { after: 1550, name: 'get_current_model', budget: 5000 },
    { after: 2050, name: 'get_current_model', budget: 5000 },
    { after: 2550, name: 'get_current_model', budget: 5000 },
  ])
})

test('a failed live request answers with its reason and the whole reply', async () => {
  const texts = { error: '断开', error_en: 'Lost', error_ja: '切断' }
  const said = { success: false, ...texts, reason: 'connection', code: 'BRIDGE_CLOSED' }
  answer = () => said
  // toEqual makes sure that code appears only inside data and not beside the error texts.
  expect(await ask('cpTriggerHotkey', 'h1')).toEqual({
    success: false,
    ...texts,
    reason: 'connection',
    data: said,
  })
  // Without a reason in the reply, the error is made up from the name of the command.
  answer = () => ({ success: false })
  expect(await ask('cpTriggerHotkey', 'h1')).toMatchObject({ error: 'VTS live trigger_hotkey failed' })
})

test('the list of models is asked for twice before it fails', async () => {
  answer = () => ({ success: false })
  // Two simultaneous questions cause two requests in all, not four, so they share one attempt and
  // its retry.
  await Promise.all([ask('cpGetAvailableModels'), ask('cpGetAvailableModels')])
  expect(requests.map(({ after }) => after)).toEqual([0, 600])
})

// In the last row the wanted and the shown ID are equal but empty, which must not count as a
// recovered load.
test.each([
  ['m1', 'm1', { success: true, recovered: true, modelID: 'm1', model: { modelID: 'm1' }, previousError: 'late' }],
  ['m1', 'm2', { success: false, error: 'late' }],
  ['', '', { success: false, error: 'late' }],
])(
  'a failed load of the model "%s" counts only if VTube Studio shows it; here it shows "%s"',
  async (wanted, modelID, expected) => {
    answer = name =>
      name === 'get_current_model' ? { success: true, model: { modelID } } : { success: false, error: 'late' }
    expect(await ask('cpLoadModel', wanted)).toMatchObject(expected)
  },
)
