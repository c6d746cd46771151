/*
 * Checks the way from a step to the form and back. `startingValues` gives the texts, `fieldsOf`
 * puts them into a `FormData` as the form would, and `editedStep` makes a step of them again.
 */
import { expect, test } from 'vitest'
import { useTexts } from '../../../../i18n/use-texts.ts'
import { normalizedStep } from '../normalize.ts'
import { editedStep, startingValues } from './step-fields.ts'

/**
 * The times don't fit into two decimals: 1234 ms shows as 1.23 and 1567 ms as 1.57. Reading the
 * texts back would give 1230 and 1570, so the tests notice lost milliseconds.
 */
const step = normalizedStep({
  type: 'expression',
  moduleId: 'expressions',
  targetName: 'Blush',
  startMs: 1234,
  durationMs: 1567,
  waitDuration: 0.3,
  laneId: 'track_2',
})

/**
 * `left` names the fields to leave out, as a browser does with disabled ones. The two checkboxes
 * are absent unless `changes` has them, which means no tick.
 */
function fieldsOf(changes: Readonly<Record<string, string>> = {}, left: readonly string[] = []): FormData {
  const fields = new FormData()
  const { name, wait, start, clip } = startingValues(step)
  const shown = { name, wait, start, clip, lane: step.laneId, trigger: step.triggerMode, ...changes }
  for (const [field, value] of Object.entries(shown)) if (!left.includes(field)) fields.set(field, value)
  return fields
}

test('what is saved without a change is the step as it was, to the millisecond', () => {
  // `delay` is named because saving writes the wait into both `waitDuration` and `delay`.
  expect(editedStep(step, fieldsOf())).toEqual({ ...step, delay: 0.3 })
})

test.each([
  ['an empty length', { clip: '' }, { durationMs: 50, startMs: 1234 }],
  ['an empty start', { start: '' }, { startMs: 0, durationMs: 1567 }],
  ['a start before the beginning', { start: '-4' }, { startMs: 0 }],
  ['a wait', { wait: '2.5' }, { waitDuration: 2.5, delay: 2.5 }],
  ['an empty name', { name: '  ' }, { displayName: 'Blush', targetName: 'Blush' }],
  ['another name', { name: ' Pink ' }, { displayName: 'Pink', targetName: 'Pink' }],
  [
    'marks',
    { retrigger: 'on', loop: 'on', trigger: 'manual' },
    { retriggerAtEnd: true, loopTrigger: true, triggerMode: 'manual' },
  ],
])('takes over %s', (_what, changes, expected) => {
  expect(editedStep(step, fieldsOf(changes))).toMatchObject(expected)
})

test('a fixed length is not in the form, and stays', () => {
  expect(editedStep(step, fieldsOf({}, ['clip'])).durationMs).toBe(1567)
})

test('a wait of an earlier version keeps its time', () => {
  // With a `waitDuration` of 0 the wait is taken from `delay`, and saving writes the 2 seconds
  // into both.
  const earlier = { ...normalizedStep({ ...step, type: 'wait' }), waitDuration: 0, delay: 2 }
  const { wait } = startingValues(earlier)
  expect(editedStep(earlier, fieldsOf({ wait }))).toMatchObject({ waitDuration: 2, delay: 2 })
})

test('a wait has its name in the language of the user, and keeps its own', async () => {
  await useTexts('en-US')
  const wait = normalizedStep({ ...step, type: 'wait', displayName: '等待步骤', targetName: '等待' })
  const { name } = startingValues(wait)
  expect(name).toBe('Wait Step')
  // The translated name equals the one shown, so it counts as unchanged and isn't stored over the
  // step's own.
  expect(editedStep(wait, fieldsOf({ name }))).toMatchObject({ displayName: '等待步骤', targetName: '等待' })
})

test('a pause for the user never waits by itself', () => {
  const pause = { ...step, type: 'manual', preDelayMs: 400 }
  // The form disables this field, but the 5 is passed in anyway: `editedStep` has to ignore it by
  // itself.
  expect(editedStep(pause, fieldsOf({ wait: '5' }))).toMatchObject({ waitDuration: 0, delay: 0, preDelayMs: 0 })
})
