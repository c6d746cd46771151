import { beforeEach, expect, test, vi } from 'vitest'
import { useTexts } from '../../../i18n/use-texts.ts'
import { bridge } from '../../../services/fake-bridge.ts'
import { useFakeStorage } from '../../../services/fake-storage.ts'
import type { Panel } from '../../control-panel/panel.ts'
import { presetOf } from '../fake-presets.ts'
import type { LivePresetsPage } from '../live-presets-page.ts'
import { setShortcut, shortcutLabel } from './preset-bindings.ts'
import { handleShortcutKeydown } from './preset-keys.ts'
import { configureShortcut } from './preset-shortcuts.ts'

vi.mock('../../../utils/toast.ts')
// Vitest lifts this mock above the declaration of `keys`. That works because `keys` is read only
// when the dialog is opened.
vi.mock('../../control-panel/shortcuts/shortcut-dialog.ts', () => ({
  openDialog: async () => ({ action: 'save', shortcut: keys }),
}))

const concert = presetOf([], { livePresetId: 'concert', title: 'Night concert' })
const beach = presetOf([], { livePresetId: 'beach' })
const keys = { code: 'KeyP', key: 'p', ctrlKey: true, altKey: true, metaKey: false, shiftKey: false }

let storage: ReturnType<typeof useFakeStorage>
let used: string[]
const page = {
  livePresets: [concert, beach],
  isPreparing: false,
  // Reads the flag at each call, so a test can switch it after the page is built.
  isLivePresetBackgroundPreparing: () => page.isPreparing,
  enableLivePreset: async ({ livePresetId }: typeof concert) => used.push(livePresetId),
}
/**
 * Sends a key event that matches `keys` unless `event` overrides a part of it. Each press also
 * checks that the browser's default action is prevented exactly when the handler reports the key
 * as taken.
 */
const press = (event: object = {}) => {
  const preventDefault = vi.fn()
  const pressed = { ...keys, defaultPrevented: false, repeat: false, target: null, preventDefault, ...event }
  const isTaken = handleShortcutKeydown(page as unknown as LivePresetsPage, pressed as unknown as KeyboardEvent)
  expect(preventDefault.mock.calls.length > 0).toBe(isTaken)
  return isTaken
}

beforeEach(() => {
  storage = useFakeStorage()
  used = []
  bridge.reset()
  page.isPreparing = false
  // Stands for a page on which no dialog is open.
  vi.stubGlobal('document', { querySelector: () => null })
  // Beach is stored before concert, the reverse of the page's list, so the tests can tell the
  // order of the catalogue from that of the storage.
  for (const preset of [beach, concert]) setShortcut(preset, keys)
})

test('a key combination of several presets starts the first one in the catalogue', () => {
  // An additional Shift or another key is a different combination, so neither of the last two
  // presses is taken.
  expect([shortcutLabel(beach), press(), press({ shiftKey: true }), press({ code: 'KeyQ' })]).toEqual([
    'Ctrl+Alt+P',
    true,
    false,
    false,
  ])
  setShortcut(concert, null)
  expect([press(), shortcutLabel(concert)]).toEqual([true, ''])
  // The first press started concert. Once concert had lost its combination, the same press reached
  // beach.
  expect(used).toEqual(['concert', 'beach'])
})

test('presets of two creators with the same id have separate key combinations', () => {
  // Has the id of `concert` but another package, so its combination is stored under a key of its
  // own and concert's doesn't show up for it.
  const namesake = presetOf([], { livePresetId: 'concert', packageId: 'other' })
  expect(shortcutLabel(namesake)).toBe('')
  setShortcut(namesake, { ...keys, code: 'KeyQ', key: 'q' })
  expect([concert, namesake].map(shortcutLabel)).toEqual(['Ctrl+Alt+P', 'Ctrl+Alt+Q'])
  setShortcut(concert, null)
  expect([concert, namesake].map(shortcutLabel)).toEqual(['', 'Ctrl+Alt+Q'])
})

test.each([
  ['another preset has them', true, ['warning Several live presets have Ctrl+Alt+P. It starts “Night concert”.']],
  ['no other preset has them', false, []],
])('a preset gets a key combination while %s', async (_case, isShared, told) => {
  await useTexts('en-US')
  // Beach keeps its combination from the setup, so without concert's there is nobody left to warn
  // about.
  if (!isShared) setShortcut(concert, null)
  await configureShortcut(beach, [concert, beach], { hotkeys: [] } as unknown as Panel)
  expect([shortcutLabel(beach), bridge.journal]).toEqual(['Ctrl+Alt+P', told])
})

// The boolean says whether the key counts as taken. A held key and a press during preparation are
// taken although nothing starts, so the browser doesn't act on them either. The `&&` only chains
// the setup with the press, as its left side is truthy. In the last case `{` isn't valid JSON, and
// the press finds no combination.
test.each<[string, () => unknown, boolean]>([
  ['somebody else has taken the key', () => press({ defaultPrevented: true }), false],
  ['the user types', () => press({ target: { closest: () => ({}) } }), false],
  ['a dialog of the panel is open', () => vi.stubGlobal('document', { querySelector: () => ({}) }) && press(), false],
  ['the key is only held down', () => press({ repeat: true }), true],
  ['backgrounds are being prepared', () => Object.assign(page, { isPreparing: true }) && press(), true],
  [
    'the bindings are damaged',
    () => Object.assign(storage.local, { live_preset_shortcut_bindings: '{' }) && press(),
    false,
  ],
])('a preset’s key combination starts nothing while %s', (_what, pressKey, isTaken) => {
  expect([pressKey(), used]).toEqual([isTaken, []])
})
