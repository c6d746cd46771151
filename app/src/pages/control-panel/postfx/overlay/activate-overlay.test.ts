/*
 * Checks when a colour overlay counts as shown, and how activation copes with lost answers,
 * refusals and a wrong state. A table first compares presets with reported states directly. The
 * remaining tests run `activateOverlay` against a fake bridge and fake timers, so waits of many
 * seconds pass at once. They look at the outcome, the simulated time and the number of triggers
 * sent.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ColorOverlayPreset } from '../../../../../bridge/control-panel.ts'
import { activateOverlay } from './activate-overlay.ts'
import { type ColorOverlayState, shows } from './overlay-state.ts'

/**
 * Hoisted code runs before the static imports, so the fake bridge is loaded before the modules
 * under test.
 */
const { bridge } = await vi.hoisted(() => import('../../../../services/fake-bridge.ts'))

const pink: ColorOverlayPreset = {
  id: 'custom_pink',
  name: 'Pink',
  on: true,
  is_static_color: true,
  static_color: { r: 1, g: 0.5, b: 0, a: 0.1 },
  base_value: 12,
  overlay_value: 37,
  smoothing: 21,
  include_items: true,
  window_name: '',
  display_id: '',
  display: 1,
}
const capture: ColorOverlayPreset = { ...pink, is_static_color: false }
const off: ColorOverlayPreset = { ...pink, id: 'builtin_off', on: false, base_value: 0, overlay_value: 0, smoothing: 0 }

/**
 * The state that matches `pink`. Preset colours run from 0 to 1 and reported ones from 0 to 255,
 * so 0.5 is 127.5 and is reported as 128.
 */
const lit: ColorOverlayState = {
  active: true,
  itemsIncluded: true,
  isWindowCapture: false,
  baseBrightness: 12,
  colorBoost: 37,
  smoothing: 21,
  colorAvgR: 255,
  colorAvgG: 128,
  colorAvgB: 0,
}
const dark: ColorOverlayState = { ...lit, active: false }
/**
 * Still calls itself active, but with brightness and smoothing at 0 and a boost of only 2 it has
 * to count as off.
 */
const neutral: ColorOverlayState = { ...lit, itemsIncluded: false, baseBrightness: 0, colorBoost: 2, smoothing: 0 }

// Each row lays its changes over `lit`. Brightness 14 against 12 still matches, 15 doesn't. For
// captures the average colour is ignored, and a window name in the form of a display path stands
// for a display, in any case of letters. 'My DISPLAY2' is an ordinary window, so it doesn't match
// a state without window capture.
test.each<readonly [string, ColorOverlayPreset, Partial<ColorOverlayState>, boolean]>([
  ['the same colour', pink, {}, true],
  ['values that differ by 2', pink, { baseBrightness: 14, colorAvgG: 129 }, true],
  ['values that differ by 3', pink, { baseBrightness: 15 }, false],
  ['another colour', pink, { colorAvgB: 3 }, false],
  ['a version that tells no colour', pink, { colorAvgR: undefined as never }, false],
  ['a window', { ...capture, window_name: 'Game' }, { isWindowCapture: true, colorAvgR: 9 }, true],
  ['a display by its id', { ...capture, display_id: '\\\\.\\DISPLAY2' }, {}, true],
  ['a display by its name', { ...capture, window_name: '\\\\.\\display2' }, {}, true],
  ['a window that only sounds like a display', { ...capture, window_name: 'My DISPLAY2' }, {}, false],
  ['off', off, dark, true],
  ['off that calls itself active', off, neutral, true],
  ['another light than off', off, {}, false],
])('%s', (_case, preset, overlay, expected) => {
  expect(shows({ ...lit, ...overlay }, preset)).toBe(expected)
})

const status = (overlay: ColorOverlayState) => ({ success: true, overlay })
/**
 * The reason tells a lost answer from a refusal: the trigger may have worked all the same.
 */
const silence = { success: false, error: 'timed out', reason: 'connection' }

beforeEach(() => {
  vi.useFakeTimers()
  // Defaults for a VTube Studio that runs and accepts triggers. Tests override only what differs.
  bridge.reset({ cpCoTrigger: { success: true }, checkVtsRunning: { success: true, vts_running: true } })
})

afterEach(() => {
  vi.useRealTimers()
})

async function bring(preset: ColorOverlayPreset, answers: object, options = {}) {
  Object.assign(bridge.answers, answers)
  const began = Date.now()
  // The time is taken when the activation settles, so timers that run later don't count. The fake
  // clock also drives `Date.now()`.
  const bringing = activateOverlay(preset, options).then(outcome => ({ outcome, seconds: (Date.now() - began) / 1000 }))
  // Must come before the await below: the activation waits on fake timers, which don't advance by
  // themselves.
  await vi.runAllTimersAsync()
  const { outcome, seconds } = await bringing
  return { outcome, seconds, triggers: bridge.calls.filter(([name]) => name === 'cpCoTrigger').length }
}

test('a colour overlay counts as on only when VTube Studio shows it, also after a lost answer', async () => {
  // The trigger's own answer is lost, and the overlay is first seen dark, then lit. Only the
  // matching state confirms it.
  const answers = { cpCoTrigger: silence, cpCoStatus: [silence, status(dark), status(lit)] }
  const { outcome, triggers } = await bring(pink, answers)
  expect(outcome).toMatchObject({ success: true, confirmed: true, triggerAttempts: 1, overlay: lit })
  expect(triggers).toBe(1)
})

test('a colour overlay that is off is not turned off again', async () => {
  expect(await bring(off, { cpCoStatus: status(neutral) })).toMatchObject({
    outcome: { confirmed: true, alreadyApplied: true, triggerAttempts: 0 },
    triggers: 0,
  })
  // Without the check beforehand the trigger is sent even though the overlay is already off.
  // Answers and calls carry over from the run above, which added no trigger.
  expect(await bring(off, {}, { preflightStatus: false })).toMatchObject({ triggers: 1 })
})

test('a colour overlay is triggered only once while VTube Studio is silent', async () => {
  // Silence doesn't show whether the trigger arrived, so no second one may follow. The attempt
  // ends after about 30 simulated seconds.
  const { outcome, triggers, seconds } = await bring(pink, { cpCoStatus: silence })
  expect(outcome).toMatchObject({ code: 'CO_APPLY_UNCONFIRMED', apiRecovered: false, triggerAttempts: 1 })
  expect([triggers, Math.round(seconds)]).toEqual([1, 30])
})

test('a colour overlay is triggered only once when VTube Studio falls silent after its first answer', async () => {
  const cpCoStatus = [status(dark), ...Array(60).fill(silence), status(lit)]
  expect(await bring(pink, { cpCoStatus })).toMatchObject({ outcome: { confirmed: true }, triggers: 1 })
})

test('a colour overlay does not wait for a VTube Studio that was closing', async () => {
  // Running at the first check and gone at the next, which cuts the wait from about 30 seconds to
  // 6.
  const checkVtsRunning = [true, false].map(vts_running => ({ success: true, vts_running }))
  const { outcome, seconds } = await bring(pink, { cpCoTrigger: silence, cpCoStatus: silence, checkVtsRunning })
  expect(outcome).toMatchObject({ code: 'CO_APPLY_UNCONFIRMED', triggerAttempts: 1 })
  expect(Math.round(seconds)).toBe(6)
})

test('a colour overlay is triggered again when VTube Studio shows another one', async () => {
  // Here VTube Studio does answer, with a state that doesn't match, so a second trigger is
  // expected before giving up.
  const { outcome, triggers, seconds } = await bring(pink, { cpCoStatus: status(dark) })
  expect(outcome).toMatchObject({ code: 'CO_APPLY_UNCONFIRMED', apiRecovered: true, triggerAttempts: 2 })
  expect(triggers).toBe(2)
  expect(Math.round(seconds)).toBe(51)
})

// Covers a refusal with a reason, one with only an error text, and a lost answer while VTube
// Studio isn't running. None of them may cost any waiting time or a second trigger.
test.each([
  ['refuses the hotkey', { cpCoTrigger: { success: false, error: 'no', reason: 'invalid_hotkey' } }],
  ['knows no such preset', { cpCoTrigger: { success: false, error: '未找到预设: custom_pink' } }],
  ['does not run', { cpCoTrigger: silence, checkVtsRunning: { success: true, vts_running: false } }],
])('the user learns at once when VTube Studio %s', async (_case, answers) => {
  const { outcome, seconds } = await bring(pink, answers)
  expect(outcome).toMatchObject({ success: false, confirmed: false, triggerAttempts: 1 })
  expect(seconds).toBe(0)
})
