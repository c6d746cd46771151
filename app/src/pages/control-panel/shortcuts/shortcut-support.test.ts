/*
 * Checks how stored combinations are read, named and compared with pressed keys.
 */
import { expect, test } from 'vitest'
import { isPureModifier, label, matchesEvent, readShortcut } from './shortcut-support.ts'

/**
 * matchesEvent compares the flags with ===, so a missing flag would not equal a stored false.
 */
const plain = { ctrlKey: false, metaKey: false, altKey: false, shiftKey: false }

// The key ' ' is trimmed to nothing, so label falls back to the code and gives SPACE; Digit1 has
// no key either and loses its prefix. Without a code readShortcut returns null, whose label is
// empty.
test.each([
  [{ code: 'KeyA', key: 'a', ctrlKey: true }, 'Ctrl+A'],
  [{ code: 'Space', key: ' ' }, 'SPACE'],
  [{ code: 'Digit1', shiftKey: true, altKey: true }, 'Alt+Shift+1'],
  [{ code: 'F5', key: 'F5', metaKey: 1 }, 'Cmd+F5'],
  [{ code: 'KeyA', label: ' My key ' }, 'My key'],
  [{ key: 'a', ctrlKey: true }, ''],
  ['KeyA', ''],
])('%o is called %s', (stored, name) => {
  expect(label(readShortcut(stored))).toBe(name)
})

test('a combination is its key and modifiers, whatever the layout makes of them', () => {
  const stored = readShortcut({ code: 'KeyQ', key: 'q', ctrlKey: true })
  expect(matchesEvent(stored, { ...plain, code: 'KeyQ', ctrlKey: true })).toBe(true)
  expect(matchesEvent(stored, { ...plain, code: 'KeyQ', ctrlKey: true, shiftKey: true })).toBe(false)
  expect(matchesEvent(stored, { ...plain, code: 'KeyA', ctrlKey: true })).toBe(false)
  expect(matchesEvent(null, { ...plain, code: 'KeyQ' })).toBe(false)
  expect(['ShiftLeft', 'metaright', 'KeyS'].map(code => isPureModifier({ code }))).toEqual([true, true, false])
})
