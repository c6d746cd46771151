/*
 * Runs the cleanup against a fake bridge and fake panel tabs and checks what is cleared, in which
 * order, and which messages the user sees. Before each test the setup restores blank settings and
 * successful answers; a test then replaces single answers and starts a run. Item, effect and
 * expression calls end up at the fake bridge, while the lighting is a mock of its own whose
 * answers also say whether the change was confirmed.
 */
import { beforeEach, expect, test, vi } from 'vitest'

/**
 * Hoisted code runs before the static imports, so the fake bridge is loaded ahead of the service
 * modules below.
 */
const { bridge } = await vi.hoisted(() => import('../../../../services/fake-bridge.ts'))

import { useTexts } from '../../../../i18n/use-texts.ts'
import { apiService } from '../../../../services/api-service.ts'
import { blankState } from '../../../../services/cp-state.ts'
import { cpStateStore } from '../../../../services/cp-state-store.ts'
import { shownMessages } from '../fake-host.ts'
import { countOnStage } from './existing-items.ts'
import { CPPlaybackCleanup as cleanup } from './playback-cleanup.ts'

vi.mock('../../../../utils/toast.ts')

const lighting = vi.fn()
const done = { success: true }

beforeEach(async () => {
  await useTexts('en-US')
  vi.clearAllMocks()
  // Overwrites the fields of the shared state object instead of replacing it, so modules that hold
  // a reference see the reset too.
  Object.assign(cpStateStore.state, blankState())
  // Set again for each test, since some tests below give this mock a different lasting answer.
  lighting.mockResolvedValue({ success: true, confirmed: true })
  const tabs: Record<string, object> = {
    expressions: { endExpressions: () => apiService.cpDeactivateAllExpressions() },
    items: { clearStage: () => apiService.cpUnloadAllItems() },
    postfx: {
      triggerColorOverlayForWorkflow: lighting,
      endEffects: (fadeTime: number) => apiService.cpDeactivateAllPP(fadeTime),
    },
  }
  vi.stubGlobal('controlPanelPage', { init: async () => {}, getTab: (id: string) => tabs[id] })
  const checkVtsRunning = { success: true, vts_running: true }
  const cleared = { cpUnloadAllItems: done, cpDeactivateAllPP: done, cpDeactivateAllExpressions: done }
  bridge.reset({ ...cleared, cpMoveModel: done, checkVtsRunning })
})

test('a new user has items and effects cleared; one who ticks nothing has no automatic clearing', () => {
  expect(cleanup.summary()).toBe('Items / Post-processing')
  expect(cleanup.shouldAutoRun()).toBe(true)
  cleanup.save({ items: false, postfx: false })
  expect([cleanup.shouldAutoRun(), cleanup.summary()]).toEqual([false, 'None selected'])
})

test('the lighting goes last, when all else has been cleared', async () => {
  lighting.mockImplementation(async () => {
    // The mock bypasses the bridge, so it has to enter itself in the journal for its place in the
    // order to show.
    bridge.journal.push('lighting')
    return { success: true, confirmed: true }
  })
  expect(await cleanup.run()).toMatchObject({ success: true, failed: [] })
  expect(bridge.journal).toEqual([
    'cpUnloadAllItems',
    'cpDeactivateAllPP',
    'lighting',
    'success Cleaned: Items / Post-processing',
  ])
})

test('a VTube Studio that was busy for a moment is asked again', async () => {
  const late = { success: false, error: 'timed out', reason: 'connection' }
  // The answers are used in turn: the first move times out, the second works. An empty `failed`
  // therefore proves that the camera reset was repeated.
  bridge.answers.cpMoveModel = [late, done]
  const settings = { items: false, postfx: false, camera: true }
  expect(await cleanup.run({ settings })).toMatchObject({ success: true, failed: [] })
})

const unsure = { success: true, confirmed: false }

// Items and lighting both fail in each row, but `colorOverlay: false` skips the lighting, which
// leaves only a failure that silence hides. With `strictColorOverlay: false` the lighting moves
// from the failures to the warnings, and that warning appears even in a silent run.
test.each([
  ['says what it could not clear', {}, 'error', ['items', 'colorOverlay']],
  ['says so even where it is to be silent, for the lighting', { silent: true }, 'error', ['items', 'colorOverlay']],
  ['says nothing of the rest then', { silent: true, colorOverlay: false }, undefined, ['items']],
  ['only warns of the lighting when asked to', { silent: true, strictColorOverlay: false }, 'warning', ['items']],
])('%s', async (_what, options, toast, failed) => {
  bridge.answers.cpUnloadAllItems = { success: false, error: 'No connection' }
  lighting.mockResolvedValue(unsure)
  expect(await cleanup.run(options)).toMatchObject({ success: false, failed })
  expect(shownMessages().map(text => text.split(' ')[0])).toEqual(toast ? [toast] : [])
})

test('names what failed in the language of the user, and nothing once VTube Studio is closed', async () => {
  lighting.mockResolvedValue(unsure)
  await cleanup.run()
  bridge.answers.checkVtsRunning = { success: true, vts_running: false }
  await cleanup.run()
  expect(shownMessages()).toEqual([
    'error Cleanup finished, but Color overlay failed',
    'warning VTube Studio is not running.',
  ])
})

// Ids are compared without surrounding spaces, so 'a', ' a' and 'b' make 2. A higher overall count
// wins, as 3 does over one listed instance. A `loadedCount` beside listed instances is not added,
// or the third row would reach at least 9.
test.each([
  [[{ instances: [{ instanceID: 'a' }, { instanceID: ' a' }, { instanceID: 'b' }] }], 0, 2],
  [[{ instances: [{ instanceID: 'a' }] }], 3, 3],
  [[{ instances: [{}, {}], loadedCount: 9 }, { loadedCount: 2.5 }, { loadedCount: -1 }], 0, 4],
  [[], 0, 0],
])('of %j and a count of %d there are %d items on stage', (items, count, onStage) => {
  expect(countOnStage(items, count)).toBe(onStage)
})

test('lighting that the stopped show is still changing is turned off after that', async () => {
  // Only the first answer is busy; the second call gets the confirmed default from the setup.
  lighting.mockResolvedValueOnce({ success: false, confirmed: false, code: 'CO_TRIGGER_BUSY' })
  expect(await cleanup.run()).toMatchObject({ success: true, failed: [] })
  expect(lighting).toHaveBeenCalledTimes(2)
})

test('the user is not asked about items that are only fading out', async () => {
  await cleanup.run()
  const fading = { success: true, items: [{ instances: [{ instanceID: 'a' }] }], itemsInSceneCount: 1 }
  bridge.answers.cpGetItems = fading
  // For 150 ms of real time the list still holds one item, as during a fade, and then it is empty.
  setTimeout(() => {
    bridge.answers.cpGetItems = { success: true, items: [], itemsInSceneCount: 0 }
  }, 150)
  expect(await cleanup.chooseExistingItems()).toBe('none')
})

// A failed read does not prove that the stage is empty, so the answer is 'keep' and not 'none'.
test('the items of the last show stay when their list cannot be read', async () => {
  bridge.answers.cpGetItems = { success: false, error: 'No connection' }
  expect(await cleanup.chooseExistingItems()).toBe('keep')
  bridge.answers.cpGetItems = { success: true, items: [], itemsInSceneCount: 0 }
  expect(await cleanup.chooseExistingItems()).toBe('none')
})
