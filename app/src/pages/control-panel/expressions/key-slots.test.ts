import { expect, test } from 'vitest'
import { clear, type KeySlots, press, record, slotsOf, triggersOf } from './key-slots.ts'

const slots = (...keys: readonly string[]) =>
  slotsOf({ Trigger1: keys[0] ?? '', Trigger2: keys[1] ?? '', Trigger3: keys[2] ?? '' })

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
  ['without a question keys change nothing', [take('B')], 'Alt'],
  ['a cleared slot is empty and listens no more', [ask(0), drop(0), take('B')], ''],
  ['another one goes on listening', [ask(1), drop(0), take('B')], 'B'],
])('%s', (_case, steps, keys) => {
  const end = steps.reduce((now, step) => step(now), slots('Alt'))
  expect(Object.values(triggersOf(end)).filter(Boolean).join(' ')).toBe(keys)
})
