/*
 * Checks how the launcher's hotkeys are merged into a model's configuration and how the keys of
 * existing hotkeys are set, emptied and validated. Most cases go through `plan`, which applies the
 * wanted hotkeys to a small model and returns the resulting hotkeys with a short list of changes.
 * `written` builds the state that an earlier run would have left, so that a case can start from
 * it.
 */
import { describe, expect, test } from 'vitest'
import type { UnknownRecord } from '../../shared/records.ts'
import { sceneSlot } from '../../shared/scene-slot.ts'
import { launcherHotkeyID } from './hotkey-marks.ts'
import { hotkeysOf, type WantedHotkeys, withLauncherHotkeys, withoutTriggers, withTriggers } from './hotkey-plan.ts'
import { checkedTriggers } from './hotkey-triggers.ts'
import { type ColorOverlayPreset, overlayOff } from './overlay-presets.ts'

const pink: ColorOverlayPreset = {
  ...overlayOff,
  id: 'custom_pink',
  name: 'Pink',
  on: true,
  base_value: 12,
  smoothing: 20,
}
const beach = launcherHotkeyID('background', 'beach')
const smile = {
  HotkeyID: 'a1',
  Action: 'ToggleExpression',
  File: 'smile.exp3.json',
  Triggers: { Trigger1: 'N1', Trigger2: '', Trigger3: '', ScreenButton: 3 },
}
/**
 * Stands for a hotkey that the user made: its id is not one that `launcherHotkeyID` gives.
 */
const own = (Action: string, File: string) => ({ HotkeyID: 'b2', Action, File, IsActive: true })

/**
 * Applies the change twice. The second run must find nothing to do, or the model would count as
 * changed each time it is checked.
 */
function plan(hotkeys: readonly UnknownRecord[], wanted: Partial<WantedHotkeys>) {
  // An empty list asks for the launcher's hotkeys of that kind to go, while `itemScene: false`
  // leaves an existing one alone.
  const change = withLauncherHotkeys({ backgrounds: [], overlays: [], itemScene: false, ...wanted })
  const { model, changes } = change({ Name: 'Fox', Hotkeys: hotkeys })
  expect(change(model).changes, 'asked again, nothing is left to do').toEqual([])
  return { hotkeys: hotkeysOf(model), changes: changes.map(({ kind, action }) => `${kind} ${action}`) }
}

function written(wanted: Partial<WantedHotkeys>): readonly UnknownRecord[] {
  return plan([], wanted).hotkeys
}

describe('hotkeys that the launcher needs', () => {
  // Each row gives the hotkeys before, what is wanted, and the expected changes. A user's hotkey
  // for the same target makes the launcher's superfluous, whatever the case of the file name
  // (`Beach` and `beach`), but only while it is active. `overlays: null` means that the presets
  // are unknown, so nothing is removed; an empty list would remove them.
  test.each<[string, readonly UnknownRecord[], Partial<WantedHotkeys>, string[]]>([
    ['a new background', [smile], { backgrounds: ['beach'] }, ['background added']],
    [
      'a background that has gone',
      written({ backgrounds: ['beach', 'city'] }),
      { backgrounds: ['city'] },
      ['background removed'],
    ],
    [
      'a hotkey of the user for the same background',
      [own('ChangeBackground', 'Beach')],
      { backgrounds: ['beach'] },
      [],
    ],
    [
      'one that the user has switched off',
      [{ ...own('ChangeBackground', 'beach'), IsActive: false }],
      { backgrounds: ['beach'] },
      ['background added'],
    ],
    [
      'a preset with other values',
      written({ overlays: [pink] }),
      { overlays: [{ ...pink, base_value: 50 }] },
      ['overlay changed'],
    ],
    [
      'a preset that was deleted',
      written({ overlays: [overlayOff, pink] }),
      { overlays: [overlayOff] },
      ['overlay removed'],
    ],
    ['presets that cannot be read', written({ overlays: [overlayOff, pink] }), { overlays: null }, []],
    ['the item scene stays when nobody asks for it', written({ itemScene: true }), {}, []],
    [
      'the item scene aimed elsewhere',
      written({ itemScene: true }).map(hotkey => ({ ...hotkey, File: 'Tea' })),
      { itemScene: true },
      ['scene changed'],
    ],
    [
      'two hotkeys for the item scene',
      [own('ToggleItemScene', sceneSlot.name), ...written({ itemScene: true })],
      { itemScene: true },
      ['scene removed'],
    ],
  ])('%s', (_case, hotkeys, wanted, expected) => {
    expect(plan(hotkeys, wanted).changes).toEqual(expected)
  })

  test('what the user changed in VTube Studio stays, and so does what VTube Studio rounds or does not know', () => {
    const [background, overlay] = written({ backgrounds: ['beach'], overlays: [pink] })
    // The saved overlay lacks most members and has 12.000001 where the preset has 12. Neither may
    // count as a change, or the launcher would rewrite the file again and again.
    const saved = [
      { ...background, Name: 'Summer', Triggers: { Trigger1: 'F5' } },
      { HotkeyID: overlay?.HotkeyID, Action: 'ScreenColorOverlay', ColorOverlay: { On: true, BaseValue: 12.000001 } },
    ]
    const { hotkeys, changes } = plan(saved, { backgrounds: ['beach'], overlays: [pink] })
    expect(changes).toEqual([])
    expect(hotkeys[0]).toMatchObject({ HotkeyID: beach, Name: 'Summer', Triggers: { Trigger1: 'F5' } })
  })

  test('a window is captured as VTube Studio has recorded it, also when the recording is gone', () => {
    const game: ColorOverlayPreset = { ...pink, is_static_color: false, window_name: 'My game', display: -1 }
    // The recording belongs to the user and has display 2, while the preset has -1. The launcher's
    // new hotkey takes the display from the recording and all else that is checked from the
    // preset.
    const recorded = { ...own('ScreenColorOverlay', ''), ColorOverlay: { WindowName: 'My game', Display: 2, Depth: 7 } }
    const withRecording = plan([recorded], { overlays: [game] })
    expect(withRecording.hotkeys[1]?.ColorOverlay).toMatchObject({ Display: 2, BaseValue: 12, IsStaticColor: false })
    // Without the recording, the launcher's own hotkey is the only source of display 2, and it
    // must not fall back to -1.
    expect(plan(withRecording.hotkeys.slice(1), { overlays: [game] }).changes).toEqual([])
  })

  test('a change keeps members that only a newer VTube Studio knows', () => {
    const [overlay] = written({ overlays: [pink] })
    // The value 1 differs from the preset's 12 and forces a change; `Depth` has no counterpart in
    // the preset and must survive it.
    const newer = { ...overlay, ColorOverlay: { ...pink, BaseValue: 1, Depth: 7 } }
    expect(plan([newer], { overlays: [pink] }).hotkeys[0]?.ColorOverlay).toMatchObject({ BaseValue: 12, Depth: 7 })
  })
})

describe('keys of expressions', () => {
  test('are set for known ids, with the button on the screen kept', () => {
    // No hotkey has the id `gone`, so it is ignored and just one change is reported.
    const keys = new Map([
      ['a1', { Trigger1: 'LeftShift', Trigger2: 'A', Trigger3: '' }],
      ['gone', { Trigger1: 'B', Trigger2: '', Trigger3: '' }],
    ])
    const { model, changes } = withTriggers(keys)({ Hotkeys: [smile] })
    expect(hotkeysOf(model)[0]?.Triggers).toEqual({
      Trigger1: 'LeftShift',
      Trigger2: 'A',
      Trigger3: '',
      ScreenButton: 3,
    })
    expect(changes).toHaveLength(1)
    expect(withTriggers(keys)(model).changes).toEqual([])
  })

  test('are emptied for hotkeys of all kinds, with the button on the screen kept', () => {
    const party = { ...smile, HotkeyID: 'c3', Action: 'TriggerAnimation' }
    const hotkeys = hotkeysOf(withoutTriggers({ Hotkeys: [smile, party] }).model)
    // Only `Trigger1` was filled in `smile`, so clearing it is enough to describe the expected
    // result for both hotkeys.
    expect(hotkeys.map(hotkey => hotkey.Triggers)).toEqual(Array(2).fill({ ...smile.Triggers, Trigger1: '' }))
  })

  // Gaps are closed: keys in the second and third place move up to the first and second. No keys
  // at all is valid, but one unsupported key, such as `F25`, rejects the whole set with null.
  test.each([
    [
      { Trigger1: '', Trigger2: 'Numpad5', Trigger3: 'F24' },
      { Trigger1: 'Numpad5', Trigger2: 'F24', Trigger3: '' },
    ],
    [{}, { Trigger1: '', Trigger2: '', Trigger3: '' }],
    [{ Trigger1: 'Enter' }, null],
    [{ Trigger1: 'F25' }, null],
    ['A', null],
  ])('%j are checked', (given, expected) => {
    expect(checkedTriggers(given)).toEqual(expected)
  })
})
