/*
 * Checks key names in both directions of use: from browser codes to VTube Studio's names, and from
 * those to keyboard labels.
 */
import { expect, test } from 'vitest'
import { keysInWords, vtsShortcutKeys } from './vts-keys.ts'

test.each([
  ['KeyQ', 'Q'],
  ['Digit7', 'N7'],
  ['Numpad7', 'Numpad7'],
  ['F12', 'F12'],
  ['F13', null],
  ['ArrowUp', 'Up'],
  ['AltRight', 'Alt'],
  ['ControlLeft', 'LeftControl'],
  ['ControlRight', null],
  ['Enter', null],
  ['', null],
])('the key %s is %s to VTube Studio', (code, name) => {
  expect(vtsShortcutKeys.normalizeEvent({ code })).toBe(name)
})

test('keys are named as on a keyboard', () => {
  expect(keysInWords(['LeftControl', 'RightShift', 'N1'])).toBe('Ctrl + Shift + 1')
  // "Add" becomes "Numpad +", hence the two plus signs. "N" alone stays, as only an N before a
  // digit is removed.
  expect(keysInWords(['Numpad7', 'Add', 'N'])).toBe('Numpad 7 + Numpad + + N')
})
