/*
 * Checks how the three key slots of a hotkey change while the user records, presses, releases and
 * clears keys. Each case starts with Alt in the first slot, passes the state through its steps,
 * and compares the keys that remain.
 */
import { expect, test } from 'vitest'
import { clear, isLoneModifier, type KeySlots, press, record, release, slotsOf, triggersOf } from './key-slots.ts'

/**
 * Slots without a key are filled with an empty string.
 */
const slots = (...keys: readonly string[]) =>
  slotsOf({ Trigger1: keys[0] ?? '', Trigger2: keys[1] ?? '', Trigger3: keys[2] ?? '' })

/**
 * Each helper takes its argument first and returns a step from one state to the next. `release`
 * needs no argument, so it is a step already.
 */
const [ask, take, drop] = [
  (slot: number) => (now: KeySlots) => record(now, slot),
  (key: string | null) => (now: KeySlots) => press(now, key),
  (slot: number) => (now: KeySlots) => clear(now, slot),
]

test.each([
  ['a key is recorded where the user asks for it', [ask(2), take('F5')], 'Alt F5'],
  ['one that VTube Studio does not know leaves the former', [ask(0), take(null)], 'Alt'],
  ['also after a double click', [ask(0), ask(0), take(null)], 'Alt'],
  ['a slot that still waits for its key is empty', [ask(0)], ''],
  ['the one before too, when another was clicked', [ask(0), ask(1), take('B')], 'B'],
  [
    'without a click on a slot a new combination takes the place of the former',
    [take('LeftControl'), take('N1')],
    'LeftControl N1',
  ],
  ['also after another one', [take('B'), release, take('LeftShift'), take('F5')], 'LeftShift F5'],
  ['a modifier that is let go again changes nothing', [take('LeftShift'), release], 'Alt'],
  ['nor do more keys than VTube Studio takes', [take('LeftControl'), take('LeftShift'), take('Alt'), take('Q')], 'Alt'],
  [
    'a whole combination is pressed at once',
    [ask(0), take('LeftControl'), take('LeftShift'), take('Q')],
    'LeftControl LeftShift Q',
  ],
  ['and ends with the first key that is let go', [ask(0), take('LeftControl'), release], 'LeftControl'],
  ['it has no fourth key', [ask(1), take('B'), take('C'), take('D')], 'Alt B C'],
  ['a cleared slot is empty', [ask(0), drop(0)], ''],
  ['another one goes on listening', [ask(1), drop(0), take('B')], 'B'],
])('%s', (_case, steps, keys) => {
  // Each step gets the result of the one before.
  const end = steps.reduce((now, step) => step(now), slots('Alt'))
  // Empty slots are left out: Alt, empty, F5 reads 'Alt F5'.
  expect(Object.values(triggersOf(end)).filter(Boolean).join(' ')).toBe(keys)
})

// Two modifiers without another key still count as a modifier alone; empty slots don't.
test('a modifier alone is told from a combination', () => {
  expect(
    [slots(), slots('LeftControl'), slots('LeftControl', 'Alt'), slots('LeftControl', 'Q')].map(isLoneModifier),
  ).toEqual([false, true, true, false])
})
