/*
 * Tests the tab for effect presets, and the controller behind it, against a fake bridge instead of
 * VTube Studio. Each test sets the answers, acts as a user or workflow would, and checks what was
 * recorded: the calls with their arguments, or the journal, which holds requests, messages and
 * questions in their order. Before each test the shared state is blanked and a new tab reads a
 * state in which Glow is shown and Rain is available. Time is faked, so waits pass only when a
 * test advances them.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { blankState } from '../../../services/cp-state.ts'
import { cpStateStore } from '../../../services/cp-state-store.ts'
import { cleanStatus } from '../live/reload-status-rules.ts'
import type { Panel } from '../panel.ts'
import { cpUserData } from '../user-data.ts'
import { EffectController } from './effect-controller.ts'
import { CPPostFXTab } from './postfx-tab.ts'

/**
 * Hoisted above the imports, so that the fake bridge is there before the modules that use it are
 * loaded.
 */
const { bridge } = await vi.hoisted(() => import('../../../services/fake-bridge.ts'))

vi.mock('../../../utils/toast.ts')
// The name dialog always answers "dusk". The question only leaves "asks" in the journal and
// returns undefined, which counts as a refusal.
vi.mock('../cp-utils.ts', () => ({
  showAliasDialog: async () => 'dusk',
  showConfirmDialog: async () => void bridge.journal.push('asks'),
}))

const state = { success: true, presets: ['Glow', 'Rain'], activePreset: 'Glow', activeEffectCount: 2 }
const rain = { success: true, activePreset: 'Rain', activeEffectCount: 1 }
const allOff = { success: true, activePreset: '', activeEffectCount: 0 }
const values = { success: true, restrictedAllowed: false, effects: [] }

let tab: CPPostFXTab

beforeEach(async () => {
  vi.useFakeTimers()
  vi.stubGlobal('document', { getElementById: () => null })
  // The store is shared by all tests in this file, so what one leaves behind would show in the
  // next.
  Object.assign(cpStateStore.state, blankState())
  const panel: Partial<Panel> = {
    currentTab: 'postfx',
    getTab: () => undefined,
    refreshModelConfigReloadState: async () => cleanStatus,
  }
  tab = new CPPostFXTab(panel as Panel)
  await read()
})

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

/**
 * Has the tab read the state, then resets the bridge a second time, so that this read isn't among
 * the calls and journal entries that a test checks.
 */
async function read(): Promise<void> {
  bridge.reset({ cpGetPPState: state })
  await tab._fetchState({ force: true })
  bridge.reset({ cpGetPPState: state })
}

test('a click on what shows ends all effects, one on another preset brings it', async () => {
  // Activation answers with Rain whatever is asked for. After the second click on Glow the tab
  // therefore takes Rain as shown, and the third click, on Rain, ends the effects.
  Object.assign(bridge.answers, { cpDeactivateAllPP: allOff, cpActivatePPPreset: rain })
  await tab.togglePreset('Glow')
  await tab.togglePreset('Glow')
  await tab.togglePreset('Rain')
  await tab.togglePreset('Rain')
  expect(bridge.calls).toEqual([
    ['cpDeactivateAllPP', 0.5],
    ['cpActivatePPPreset', 'Glow', 0.5],
    // VTube Studio's last answer named another preset
    ['cpDeactivateAllPP', 0.5],
    ['cpActivatePPPreset', 'Rain', 0.5],
  ])
})

test('workflows bring a preset without a word, and learn what became of it', async () => {
  const refusal = { success: false, error: 'settings open' }
  // A list of answers is used up one per request, so the third activation is the one refused.
  bridge.answers.cpActivatePPPreset = [rain, rain, refusal]
  expect(await tab.activatePreset('Rain', { silent: true })).toMatchObject({ success: true, activePreset: 'Rain' })
  await tab.activatePreset('Rain', { fadeTime: 0, silent: true })
  expect(await tab.activatePreset('Glow', { silent: true })).toMatchObject(refusal)
  // An empty name sends nothing, which is why only three calls are expected below.
  expect(await tab.activatePreset('')).toBeUndefined()
  expect(bridge.calls.map(([, ...given]) => given)).toEqual([
    ['Rain', 0.2],
    ['Rain', 0],
    ['Glow', 0.2],
  ])
  // Requests begin with "cp", messages with their kind, such as "success". Nothing may be left
  // once the requests are removed.
  expect(bridge.journal.filter(entry => !entry.startsWith('cp'))).toEqual([])
})

test('while one preset is on its way the newest wish waits, and those between are never sent', async () => {
  // This answer is held back, so the first activation is still under way when the other two wishes
  // arrive.
  const answer = Promise.withResolvers<object>()
  Object.assign(bridge.answers, { cpActivatePPPreset: [answer.promise, rain], cpDeactivateAllPP: allOff })
  const first = tab.togglePreset('Rain')
  const between = tab.activatePreset('Glow', { silent: true })
  const last = tab.deactivateAll()
  answer.resolve(rain)
  await Promise.all([first, last])
  // The wish that was replaced ends without a result instead of failing or waiting forever.
  expect(await between).toBeUndefined()
  // The waiting request is sent before the message about the first one appears.
  expect(bridge.journal).toEqual([
    'cpActivatePPPreset',
    'cpDeactivateAllPP',
    'success cp.ppActivated',
    'success cp.ppAllDeactivated',
  ])
})

test('a new effect begins beside what viewers see, which still shows as on and goes off with a click', async () => {
  Object.assign(bridge.answers, { cpGetPPEffectsDetail: values, cpDeactivateAllPP: allOff })
  await tab.openEditor()
  await tab.togglePreset('Glow')
  // Glow still counts as shown after the editor has opened; otherwise the click would have
  // activated it.
  expect(bridge.journal).toEqual(['cpGetPPEffectsDetail', 'cpDeactivateAllPP', 'success cp.ppDeactivated'])
})

test('a clicked preset shows that it is on its way before VTube Studio answers', async () => {
  const drawn: string[] = []
  // Notes the awaited preset at each drawing, so the test sees what the user would have seen at
  // that moment.
  const stage = new EffectController(() => drawn.push(stage.awaitedPreset))
  const answer = Promise.withResolvers()
  bridge.answers.cpActivatePPPreset = answer.promise
  const coming = stage.activate('Rain', 0.5)
  // Advancing by nothing lets pending promises run while the answer is still open.
  await vi.advanceTimersByTimeAsync(0)
  expect(drawn.at(-1)).toBe('Rain')
  answer.resolve(rain)
  await coming
  expect(drawn.at(-1)).toBe('')
})

test('no message says that effects are off when VTube Studio no longer answers', () => {
  const drawn: boolean[] = []
  const effects = new EffectController(() => drawn.push(effects.isKnown))
  effects.show({ activePreset: 'Rain', activeEffectCount: 1 })
  effects.disconnect()
  // There are exactly two drawings, and the second already has an unknown state. None in between
  // claims that no effect is active.
  expect(drawn).toEqual([true, false])
})

test('what the user changes in VTube Studio itself shows, but never over a change of ours', async () => {
  // VTube Studio now shows Rain, which the tab learns only by reading again. That is why the click
  // on Rain below ends the effects instead of activating it.
  bridge.answers.cpGetPPState = { ...state, activePreset: 'Rain' }
  tab.onActivate()
  await vi.advanceTimersByTimeAsync(0)
  bridge.answers.cpDeactivateAllPP = allOff
  await tab.togglePreset('Rain')
  expect(bridge.journal.at(-1)).toBe('success cp.ppDeactivated')
  tab.onDeactivate()
})

test('a double click brings a preset once', async () => {
  bridge.answers.cpActivatePPPreset = rain
  const first = tab.togglePreset('Rain')
  // Lets the first click get under way. The second then finds Rain awaited and must neither send
  // it again nor switch it off.
  await Promise.resolve()
  await Promise.all([first, tab.togglePreset('Rain')])
  expect(bridge.journal).toEqual(['cpActivatePPPreset', 'success cp.ppActivated'])
})

test('what was read before a change does not undo it on the cards', async () => {
  // The read starts before the change but is answered after it, still with Glow as active. If that
  // answer were taken over, the last click would bring Rain again instead of ending it.
  const late = Promise.withResolvers<object>()
  Object.assign(bridge.answers, { cpGetPPState: late.promise, cpActivatePPPreset: rain, cpDeactivateAllPP: allOff })
  const reading = tab._fetchState({ force: true })
  await tab.togglePreset('Rain')
  late.resolve(state)
  await reading
  await tab.togglePreset('Rain')
  expect(bridge.journal.at(-1)).toBe('success cp.ppDeactivated')
})

test('a deleted preset is gone at once and with all that the user gave it, whatever VTube Studio still lists', async () => {
  cpUserData.setAlias('postfx', 'Glow', 'Lantern')
  Object.assign(bridge.answers, { cpDeletePPPreset: { success: true }, cpDeactivateAllPP: allOff })
  const deleting = tab.deletePreset('Glow')
  await vi.waitFor(() => expect(tab._presets).toEqual(['Rain']))
  await vi.runAllTimersAsync()
  await deleting
  // The state read at the end still lists Glow, since the fake's answer hasn't changed, and yet
  // the card must not return.
  expect(tab._presets).toEqual(['Rain'])
  expect(cpUserData.getAlias('postfx', 'Glow')).toBe('')
  // Glow was being shown, so deleting it also ends the effects.
  expect(bridge.journal).toEqual([
    'cpDeletePPPreset',
    'success cp.ppPresetDeleted',
    'cpDeactivateAllPP',
    'cpGetPPState',
  ])
})

test('a copy gets a free name, shows at once and opens in the editor', async () => {
  // Names are compared without regard to case: "glow - copy" takes the first name and "Glow - copy
  // 2" the second, which leaves 3.
  bridge.answers.cpGetPPState = { ...state, presets: ['Glow', 'glow - copy', 'Glow - copy 2'] }
  await tab._fetchState({ force: true })
  // Drops the read above, so that the expected calls begin with the copying.
  bridge.calls = []
  Object.assign(bridge.answers, {
    cpCopyPPPreset: { success: true, fileName: 'Glow - copy 3.effects.json' },
    cpActivatePPPreset: { success: true, activePreset: 'Glow - copy 3', activeEffectCount: 1 },
    cpGetPPEffectsDetail: values,
  })
  const copying = tab.copyPreset('Glow')
  await vi.runAllTimersAsync()
  await copying
  // The copy is activated with a fade of 0, unlike the 0.5 of a click, and only then are its
  // effects read for the editor.
  expect(bridge.calls).toEqual([
    ['cpCopyPPPreset', 'Glow', 'Glow - copy 3'],
    ['cpGetPPState'],
    ['cpActivatePPPreset', 'Glow - copy 3', 0],
    ['cpGetPPEffectsDetail', 'Glow - copy 3'],
  ])
  // The state that was read after copying doesn't list the copy yet, but the tab shows it anyway.
  expect(tab._presets).toContain('Glow - copy 3')
})

test('a new preset does not replace one that was saved in VTube Studio since, unless its user agrees', async () => {
  // Dusk is missing from the list that the tab read earlier. Saving has to read again to notice
  // that the entered "dusk" is taken, and the refusal then ends it without a request to save.
  bridge.answers.cpGetPPState = { ...state, presets: ['Glow', 'Rain', 'Dusk'] }
  await tab.saveAsPreset()
  expect(bridge.journal).toEqual(['cpGetPPState', 'asks'])
})

test.each([
  ['cpActivatePPPreset', () => tab.togglePreset('Rain')],
  ['cpDeactivateAllPP', () => tab.deactivateAll()],
  ['cpDeletePPPreset', () => tab.deletePreset('Rain')],
  ['cpCopyPPPreset', () => tab.copyPreset('Rain')],
  ['cpActivatePPPreset', () => tab.editPreset('Rain')],
])('%s that fails changes nothing and says why', async (request, act) => {
  bridge.answers[request] = { success: false, error: 'gone' }
  await act()
  expect(bridge.journal).toEqual([request, 'warning gone'])
  expect(tab._presets).toEqual(['Glow', 'Rain'])
  // Clicking Glow must end the effects, which proves that it still counts as shown after the
  // failed request.
  bridge.answers.cpDeactivateAllPP = allOff
  await tab.togglePreset('Glow')
  expect(bridge.journal.at(-1)).toBe('success cp.ppDeactivated')
})

/**
 * The reason "connection" sets this failure apart from a refusal such as "gone" above, which is
 * reported after a single request.
 */
const late = { success: false, error: 'connection lost', reason: 'connection' }

// In the first row the second request succeeds, so only a repeated request leads to the success
// message. In the second row every answer is the failure, and the user is told in the end.
test.each([
  ['for a moment', [late, allOff], 'success cp.ppDeactivated'],
  ['for long', late, 'warning connection lost'],
])('effects that are to go off while VTube Studio is silent %s', async (_what, cpDeactivateAllPP, told) => {
  Object.assign(bridge.answers, { cpDeactivateAllPP, checkVtsRunning: { success: true, vts_running: true } })
  const toggling = tab.togglePreset('Glow')
  // Enough time for the repeated requests to pass or be given up.
  await vi.advanceTimersByTimeAsync(5000)
  await toggling
  expect(bridge.journal.at(-1)).toBe(told)
})

// While the list is confirmed, an unknown name gives null. After a change of model it is accepted
// as pending, since the presets may differ by then, but only for the tab's own types. The old
// cards stay in the meantime.
test('workflows can use any name until VTube Studio has told its presets', async () => {
  expect(tab.resolveWorkflowResource('Fog', 'postfx')).toBeNull()
  expect(tab.resolveWorkflowResource('Rain')).toMatchObject({ type: 'postfx', source: 'store' })
  tab.onModelChanged()
  expect(tab.resolveWorkflowResource('Fog')).toMatchObject({ type: 'postfx', source: 'pending-vts-state' })
  expect(tab.resolveWorkflowResource('Fog', 'co_light')).toBeNull()
  expect(tab._presets).toEqual(['Glow', 'Rain'])
})
