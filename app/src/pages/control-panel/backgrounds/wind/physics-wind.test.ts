/*
 * Tests the wind against a fake bridge and fake timers: switching, repeating, outages, workflow
 * steps and the limits of settings. `sent` and `said` empty the recorded calls and messages as
 * they read them, so each expectation covers only what happened since the last read. The expected
 * counts rest on the default interval of 0.8 seconds.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { PhysicsWindPayload } from '../../../../../bridge/control-panel.ts'
import { blankState } from '../../../../services/cp-state.ts'
import { cpStateStore } from '../../../../services/cp-state-store.ts'
import { PhysicsWind } from './physics-wind.ts'
import { onSliders } from './wind-dialog.ts'
import { CP_PHYSICS_WIND_DEFAULT, CP_PHYSICS_WIND_QUICK_PRESETS, normalizedWind, windPayload } from './wind-settings.ts'

const { bridge } = await vi.hoisted(() => import('../../../../services/fake-bridge.ts'))

vi.mock('../../../../utils/toast.ts')

let wind: PhysicsWind

beforeEach(() => {
  vi.useFakeTimers()
  Object.assign(cpStateStore.state, blankState())
  bridge.reset({ cpPhysicsWind: { success: true } })
  // Must follow the reset of the state, because a new `PhysicsWind` reads its settings from the
  // store.
  wind = new PhysicsWind(() => {})
})

afterEach(() => {
  // A wind that still blows waits on a timer, so a test that switches it on must also stop it.
  expect(vi.getTimerCount()).toBe(0)
  vi.useRealTimers()
})

const pass = (milliseconds: number) => vi.advanceTimersByTimeAsync(milliseconds)
/** Returns the force in each request since the last call. 0 ends the wind. */
const sent = () => bridge.calls.splice(0).map(([, wind]) => (wind as PhysicsWindPayload).baseWind)
/**
 * The journal also holds the names of bridge calls, which are left out here.
 */
const said = () => bridge.journal.splice(0).filter(text => text !== 'cpPhysicsWind')

test('the wind blows until the user switches it off', async () => {
  await wind.toggle('physics_wind')
  await pass(2500)
  // The leading 0 comes from the silent stop before each start. Then 45 is sent at once and after
  // 800, 1600 and 2400 ms.
  expect([wind.isOn, sent(), said()]).toEqual([true, [0, 45, 45, 45, 45], ['success cp.backgrounds.windStarted']])
  await wind.toggle('physics_wind')
  await pass(5000)
  expect([wind.isOn, sent(), said()]).toEqual([false, [0], ['success cp.backgrounds.windStopped']])
})

test('new settings reach the wind that blows, at once and for good', async () => {
  await wind.toggle('physics_wind')
  sent()
  wind.save({ baseWind: 80, updateIntervalSeconds: 2 })
  await pass(3000)
  // One request comes from `save`. The next was already due at 800 ms, and only the one after it
  // uses the new interval, at 2800 ms.
  expect(sent()).toEqual([80, 80, 80])
  wind.stop()
})

test('the wind stays off when the user switches it off during its first request', async () => {
  void wind.toggle('physics_wind')
  // The first call is still waiting for its answer. It finds its run aborted afterwards, and so
  // never reports a start.
  void wind.toggle('physics_wind')
  await pass(5000)
  expect([wind.isOn, sent(), said()]).toEqual([false, [0, 45, 0], ['success cp.backgrounds.windStopped']])
})

test('wind that VTube Studio refuses is off; a later failure is shown once, a change of the model is not', async () => {
  const refusal = { success: false, error: 'No physics' }
  bridge.answers.cpPhysicsWind = refusal
  await wind.toggle('physics_wind')
  expect([wind.isOn, said()]).toEqual([false, ['warning No physics']])

  bridge.answers.cpPhysicsWind = { success: true }
  await wind.toggle('physics_wind')
  said()
  bridge.answers.cpPhysicsWind = refusal
  // Several requests are refused in this time, but only the first changes `isLive` and shows a
  // warning.
  await pass(5000)
  expect([wind.isOn, wind.isLive]).toEqual([true, false])
  bridge.answers.cpPhysicsWind = { success: true }
  await pass(2000)
  expect(wind.isLive).toBe(true)
  // Having no model does not count as a failure, so no second warning appears.
  bridge.answers.cpPhysicsWind = { success: false, reason: 'no_model' }
  await pass(2000)
  expect([wind.isOn, said()]).toEqual([true, ['warning No physics']])
  wind.stop()
})

// A step ends at the first interval at or after its duration: 3 s take four intervals of 800 ms,
// thus 3200 ms. A duration of 0.1 s is raised to 0.5 s, which still takes one interval. The strong
// wind repeats every 700 ms, and the 300 from the options is sent as given.
test.each([
  ['physics_wind', { durationSeconds: 3 }, 3200, [45, 45, 45, 45]],
  ['physics_wind', { durationSeconds: 0.1 }, 800, [45]],
  ['wind_strong', { durationSeconds: 1, baseWind: 300 }, 1400, [300, 300]],
])('a step with %s and %j takes %i ms and then ends by itself', async (id, options, length, forces) => {
  let isOver = false
  void wind.apply(id, options).then(({ success }) => {
    isOver = success
  })
  await pass(length - 1)
  expect(isOver).toBe(false)
  await pass(1)
  expect([isOver, sent()]).toEqual([true, forces])
})

test('a step without a wind, or without VTube Studio, fails', async () => {
  expect(await wind.apply('wind_unknown', {})).toMatchObject({ error: 'physics wind preset not found' })
  bridge.answers.cpPhysicsWind = { success: false, error: 'gone' }
  // An empty id does find a wind, so this failure comes from the bridge's answer, which ends the
  // step at once.
  expect(await wind.apply('', {})).toMatchObject({ success: false, error: 'gone' })
})

test('a silence of VTube Studio does not end the wind of a step', async () => {
  const lost = { success: false, reason: 'connection' }
  // The lost second answer must not shorten the step: requests still go out at 0, 800, 1600 and
  // 2400 ms.
  bridge.answers.cpPhysicsWind = [{ success: true }, lost, { success: true }]
  const blowing = wind.apply('physics_wind', { durationSeconds: 3 })
  await pass(4000)
  expect([(await blowing).success, sent()]).toEqual([true, [45, 45, 45, 45]])
})

test('settings of any origin are brought into their limits', () => {
  // Unusable values fall back to the defaults, numbers are limited or rounded (150 to 100, 7.6 to
  // 8), and the unknown member `own` is kept.
  const given = { id: 'x', name: ' ', baseWind: 150, strength: 'x', maxGroups: 7.6, durationSeconds: null, own: 1 }
  const expected = { baseWind: 100, maxGroups: 8, own: 1 }
  expect(normalizedWind(given)).toEqual({ ...CP_PHYSICS_WIND_DEFAULT, ...expected })
  expect(normalizedWind({ maxGroups: 0 }).maxGroups).toBe(1)
  expect(windPayload(CP_PHYSICS_WIND_DEFAULT, { overrideSeconds: 9 })).toMatchObject({
    overrideSeconds: 5,
    enabled: true,
  })
})

test('wind settings that equal the defaults do not count as set', () => {
  expect(wind.isSet).toBe(false)
  // The additional `type` does not matter, since only the members of the defaults are compared.
  wind.save({ ...CP_PHYSICS_WIND_DEFAULT, type: 'physicsWind' })
  expect(wind.isSet).toBe(false)
  wind.save({ baseWind: 3 })
  // The second instance shows that the settings come back from the store.
  expect([wind.isSet, new PhysicsWind(() => {}).isSet]).toEqual([true, true])
})

test('a wind preset gets only values that the sliders can show', () => {
  const strong = CP_PHYSICS_WIND_QUICK_PRESETS[2]?.force
  expect(onSliders({ ...CP_PHYSICS_WIND_DEFAULT, ...strong }).updateIntervalSeconds).toBe(0.7)
  expect(onSliders(CP_PHYSICS_WIND_DEFAULT)).toEqual(CP_PHYSICS_WIND_DEFAULT)
})
