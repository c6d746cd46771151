/*
 * Tests `EffectEditor` with a real `EffectController`, and in two cases `EffectPresetList`,
 * against a fake bridge. `bridge.answers` holds the reply to each request, `bridge.calls` records
 * the requests with their arguments, and `bridge.journal` keeps request names and warnings in
 * order. Every test starts with the editor open on "Glow" and both records emptied, so it sees
 * only what it caused. Timers are fake: a changed value is sent only once a test moves the clock.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { EffectController } from '../effect-controller.ts'
import { EffectPresetList } from '../effect-preset-list.ts'
import { EffectEditor } from './effect-editor.ts'

/**
 * Hoisted so that the fake bridge loads before the imports above, whose modules would otherwise be
 * evaluated first.
 */
const { bridge } = await vi.hoisted(() => import('../../../../services/fake-bridge.ts'))

vi.mock('../../../../utils/toast.ts')

const entry = (enumID: string, members: object) => ({ enumID, internalID: enumID, explanation: enumID, ...members })
/**
 * Holds one file setting and one float whose id begins with the same text, so that a new preset
 * must empty the first and keep the second.
 */
const bloom = {
  ...entry('Bloom', { effectIsActive: true, effectIsRestricted: false }),
  configEntries: [
    entry('Bloom_Tint', { type: 'color', colorValue: '12ab5640' }),
    entry('Bloom_Strength', { type: 'float', floatValue: 0.5, floatMin: 0, floatMax: 1 }),
    entry('SimpleOverlay_TextureFile', { type: 'sceneitem', sceneItemValue: 'beach.png' }),
    entry('SimpleOverlay_TextureFileZoom', { type: 'float', floatValue: 0.3, floatMin: 0, floatMax: 1 }),
  ],
}
/**
 * Restricted, so its setting is left out of the sent values as long as `restrictedAllowed` is
 * false.
 */
const glitch = {
  ...entry('ModelGlitch', { effectIsActive: false, effectIsRestricted: true }),
  configEntries: [entry('ModelGlitch_Explode', { type: 'float', floatValue: 0, floatMin: 0, floatMax: 1 })],
}
const detail = (members = {}) => ({ success: true, restrictedAllowed: false, effects: [bloom, glitch], ...members })
const updated = { success: true, activePreset: '', activeEffectCount: 1 }

let stage: EffectController
let editor: EffectEditor

beforeEach(async () => {
  vi.useFakeTimers()
  bridge.reset({ cpGetPPEffectsDetail: detail(), cpUpdatePPValues: updated, cpSavePPPreset: { success: true } })
  stage = new EffectController(() => {})
  editor = new EffectEditor(stage, () => {})
  await editor.open('Glow')
  bridge.calls = []
  bridge.journal = []
})

afterEach(() => {
  vi.useRealTimers()
})

/** Returns the value of one setting in each request that was sent. */
function sent(configID: string): unknown[] {
  // Gives one item per request; undefined marks a request that lacked the setting.
  return bridge.calls
    .filter(([name]) => name === 'cpUpdatePPValues')
    .map(([, list]) => JSON.parse(String(list)).find((value: { configID: string }) => value.configID === configID))
    .map(value => value?.configValue)
}

test('a slider that is dragged sends its newest value, never a backlog', async () => {
  const answers = [Promise.withResolvers<object>(), Promise.withResolvers<object>()]
  bridge.answers.cpUpdatePPValues = answers.map(({ promise }) => promise)
  for (let step = 1; step <= 100; step += 1) {
    editor.change('Bloom_Strength', String(step / 100), 80)
    await vi.advanceTimersByTimeAsync(10)
  }
  // Changes come at 0, 10, 20 ms and so on. The first starts the wait of 80 ms and later ones
  // don't extend it, so step 8, made at 70 ms, is the newest when the wait ends. Nothing more is
  // sent while that request is unanswered.
  expect(sent('Bloom_Strength')).toEqual(['0.08'])
  answers[0]?.resolve(updated)
  await vi.advanceTimersByTimeAsync(0)
  expect(sent('Bloom_Strength')).toEqual(['0.08', '1'])
  answers[1]?.resolve(updated)
  await vi.runAllTimersAsync()
  // Further requests are allowed but not required: `every` is also true for an empty list.
  expect(
    sent('Bloom_Strength')
      .slice(2)
      .every(value => value === '1'),
  ).toBe(true)
  // The answer names no preset; "Glow" comes from the editor, which passes its preset along with
  // the values.
  expect(stage.shown).toEqual({ activePreset: 'Glow', activeEffectCount: 1 })
})

// Each act happens before the default wait of 120 ms is over, so the changed value is still
// unsent.
test.each([
  ['closed', () => editor.close()],
  ['opened on another preset', () => editor.open('Rain')],
  ['overtaken by another preset', () => stage.activate('Rain', 0)],
])('a preview that waits is dropped when the editor is %s', async (_case, act) => {
  Object.assign(bridge.answers, { cpActivatePPPreset: updated, cpGetPPEffectsDetail: detail({ effects: [] }) })
  editor.change('Bloom_Strength', '0.9')
  await act()
  await vi.runAllTimersAsync()
  expect(sent('Bloom_Strength')).toEqual([])
})

test('a value that was moved while another preset was on its way does not bring the former picture back', async () => {
  const answer = Promise.withResolvers<object>()
  bridge.answers.cpActivatePPPreset = answer.promise
  const coming = stage.activate('Rain', 0)
  editor.change('Bloom_Strength', '0.9')
  // 200 ms is longer than the wait of 120 ms, so the preview falls due while "Rain" is still
  // unanswered.
  await vi.advanceTimersByTimeAsync(200)
  answer.resolve(updated)
  await coming
  await vi.runAllTimersAsync()
  expect(sent('Bloom_Strength')).toEqual([])
})

test('without values nothing is sent, for VTube Studio would reset all effects', async () => {
  bridge.answers.cpGetPPEffectsDetail = detail({ effects: [] })
  await editor.open('Rain')
  editor.change('Bloom_Strength', '0.9')
  await vi.runAllTimersAsync()
  expect(await editor.save('Rain')).toMatchObject({ success: true })
  // Without effects `valuesToSend` returns null, so saving skips `cpUpdatePPValues` and goes
  // straight to `cpSavePPPreset`.
  expect(bridge.calls.map(([name]) => name)).toEqual(['cpGetPPEffectsDetail', 'cpSavePPPreset'])
})

test('the effect editor leaves out restricted effects unless VTube Studio allows them', async () => {
  await editor.save('Glow')
  // `slice(2)` skips the name and the JSON text. One of the two effects is locked, so the draft
  // gives false for both `setsOthersToDefault` and `usesRestricted`.
  expect(bridge.calls[0]?.slice(2)).toEqual([0, false, false])
  expect(sent('ModelGlitch_Explode')).toEqual([undefined])
  bridge.answers.cpGetPPEffectsDetail = detail({ restrictedAllowed: true })
  // The draft takes `restrictedAllowed` from the answer, so the new permission counts only after
  // opening again.
  await editor.open('Glow')
  bridge.calls = []
  await editor.save('Glow')
  expect(bridge.calls[0]?.slice(2)).toEqual([0, true, true])
  expect(sent('ModelGlitch_Explode')).toEqual(['0'])
  expect(sent('Bloom_Tint')).toEqual(['12ab5640'])
})

test('the effect editor saves no values that VTube Studio has refused', async () => {
  bridge.answers.cpUpdatePPValues = { success: false, error: 'settings open' }
  expect(await editor.save('Glow')).toMatchObject({ success: false, error: 'settings open' })
  expect(bridge.journal).toEqual(['cpUpdatePPValues'])
})

test('an outage is told once, however much the user moves', async () => {
  bridge.answers.cpUpdatePPValues = { success: false, error: 'gone' }
  for (const value of ['0.1', '0.2', '0.3']) {
    editor.change('Bloom_Strength', value)
    // Running the timers after each value keeps the three changes from merging into one preview.
    await vi.runAllTimersAsync()
  }
  expect(bridge.journal.filter(text => text.startsWith('warning'))).toEqual(['warning gone'])
})

test('the effect editor closes when its preset is deleted', async () => {
  Object.assign(bridge.answers, {
    cpDeletePPPreset: { success: true },
    cpGetPPState: { success: false, error: 'gone' },
  })
  const shelf = new EffectPresetList(stage, editor, () => {})
  // The promises are awaited only after the fake timers have run, so that a wait inside `remove`
  // can't hang the test.
  const deleting = [shelf.remove('Rain')]
  await vi.runAllTimersAsync()
  expect(editor.isOpen).toBe(true)
  deleting.push(shelf.remove('Glow'))
  await vi.runAllTimersAsync()
  await Promise.all(deleting)
  expect(editor.isOpen).toBe(false)
})

test('a new effect starts from the present values, without files', async () => {
  await editor.open('')
  // Bloom is active in the answer but off in the new draft. The empty object only requires that a
  // second effect exists.
  expect(editor.state).toMatchObject({ draft: { effects: [{ effectIsActive: false }, {}] } })
  expect([editor.valueOf('Bloom_Strength'), editor.valueOf('SimpleOverlay_TextureFile')]).toEqual(['0.5', ''])
  expect(editor.valueOf('SimpleOverlay_TextureFileZoom')).toBe('0.3')
})

test('no effect is edited while nobody can say what viewers see: leaving the editor would turn theirs off', async () => {
  editor.close()
  stage.disconnect()
  bridge.answers = { cpGetPPEffectsDetail: { success: false, error: 'gone' } }
  await new EffectPresetList(stage, editor, () => {}).edit('Rain')
  // The journal ends after the failed attempt to remember the effects; no second request tries to
  // open "Rain".
  expect([editor.isOpen, bridge.journal]).toEqual([false, ['cpGetPPEffectsDetail', 'warning gone']])
})

// Each row gives the effects shown before editing, what happens while the editor is open, and the
// last effect request expected after leaving. A lost connection must not lead to
// `cpDeactivateAllPP`, whereas a preset that fails for another reason is replaced by clearing all
// effects.
test.each<[string, { activePreset: string; activeEffectCount: number }, () => unknown, readonly unknown[]]>([
  [
    'the preset from before',
    { activePreset: 'Rain', activeEffectCount: 2 },
    () => {},
    ['cpActivatePPPreset', 'Rain', 0.5],
  ],
  ['nothing', { activePreset: '', activeEffectCount: 0 }, () => {}, ['cpDeactivateAllPP', 0.5]],
  [
    'the preset that was chosen meanwhile',
    { activePreset: 'Rain', activeEffectCount: 2 },
    () => editor.follow('Snow'),
    ['cpActivatePPPreset', 'Snow', 0.5],
  ],
  [
    'the preset that was saved meanwhile',
    { activePreset: 'Rain', activeEffectCount: 2 },
    () => editor.save('Mine'),
    ['cpActivatePPPreset', 'Mine', 0.5],
  ],
  [
    'nothing else when VTube Studio does not answer',
    { activePreset: 'Rain', activeEffectCount: 2 },
    () => Object.assign(bridge.answers, { cpActivatePPPreset: { success: false, error: 'x', reason: 'connection' } }),
    ['cpActivatePPPreset', 'Rain', 0.5],
  ],
  [
    'nothing where all was turned off meanwhile',
    { activePreset: 'Rain', activeEffectCount: 2 },
    () => stage.clear(0.5),
    ['cpDeactivateAllPP', 0.5],
  ],
])('leaving the editor shows %s', async (_what, shown, meanwhile, last) => {
  Object.assign(bridge.answers, {
    cpActivatePPPreset: updated,
    cpDeactivateAllPP: { ...updated, activeEffectCount: 0 },
  })
  // `rememberEffects` returns at once while the editor is open, so it must be closed before the
  // effects from before are set.
  editor.close()
  stage.show(shown)
  await editor.rememberEffects()
  await editor.open('')
  await meanwhile()
  editor.change('Bloom_Strength', '0.9')
  await vi.runAllTimersAsync()
  await editor.leave()
  expect(bridge.calls.findLast(([name]) => String(name).includes('PP'))).toEqual(last)
})

test('leaving the effect editor also restores values that belong to no preset', async () => {
  editor.close()
  // One active effect without a preset can't be restored by name, so `rememberEffects` has to
  // fetch the values themselves.
  stage.show({ activePreset: '', activeEffectCount: 1 })
  await editor.rememberEffects()
  await editor.open('')
  editor.change('Bloom_Strength', '0.9')
  await vi.runAllTimersAsync()
  await editor.leave()
  // `leave` only schedules the restoring preview, with a wait of 0 ms; it is sent when the timers
  // run.
  await vi.runAllTimersAsync()
  expect(sent('Bloom_Strength')).toEqual(['0.9', '0.5'])
  // The new draft emptied this file, but the remembered values were read with `isNew` false and
  // still contain it.
  expect(sent('SimpleOverlay_TextureFile').at(-1)).toBe('beach.png')
})

test('leaving the effect editor asks nothing if all changes are saved', async () => {
  editor.change('Bloom_Strength', '0.9')
  // `hasUnsaved` compares the maps by identity, and each change makes a new map, so moving a value
  // back would still count as unsaved.
  expect(editor.hasUnsaved).toBe(true)
  await editor.save('Glow')
  expect(editor.hasUnsaved).toBe(false)
  await editor.follow('Glow')
  bridge.calls = []
  await editor.leave()
  expect([editor.isOpen, bridge.calls]).toEqual([false, []])
})
