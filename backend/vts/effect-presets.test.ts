/*
 * Checks that effect values are found by their ids in differently shaped presets, and that writing
 * them back leaves the rest of the preset as it was. The cases use made-up shapes, with ids as
 * member names or as texts beside the value.
 */
import { expect, test } from 'vitest'
import { valuesOf, withValues } from './effect-presets.ts'

const red = { r: 1, g: 0, b: 0, a: 1 }

test.each([
  ['as member names', { Values: { 'bloom-strength': '0.5', other: '1' } }],
  [
    'beside their values',
    {
      List: [
        { ID: 'bloom-strength', Name: 'Bloom', Value: '0.5' },
        { ID: 'other', Value: '1' },
      ],
    },
  ],
  ['as numbers', { Effects: [{ id: 'bloom', configs: [{ configID: 'bloom-strength', floatValue: 0.5, min: 0 }] }] }],
])('values named %s are read and replaced in place', (_case, preset) => {
  expect([...valuesOf(preset, ['bloom-strength', 'unknown'])]).toEqual([['bloom-strength', '0.5']])
  const changed = withValues(preset, new Map([['bloom-strength', '0.75']]))
  // Comparing the JSON texts also proves that the order of members and neighbours such as `min`
  // are unchanged, which `toEqual` would not notice for the order.
  expect(JSON.stringify(changed)).toBe(JSON.stringify(preset).replace('0.5', '0.75'))
})

test.each([
  [{ List: [{ ID: 'bloom-strength', Value: '0.5' }] }],
  [{ Values: { 'bloom-strength': 0.5 } }],
  [{ 'bloom-strength': { ID: 'bloom-strength', Value: 0.5 } }],
])('what %o does not have yet is added to it', preset => {
  // Only the first id is in the presets. The other two are added as copies of its entry, and the
  // colour stays a text even beside numbers.
  const values = new Map([
    ['bloom-strength', '0.75'],
    ['grain-strength', '0.25'],
    ['grain-tint', 'FF0000FF'],
  ])
  const changed = withValues(preset, values)
  expect([...valuesOf(changed, values.keys())]).toEqual([...values])
  expect(withValues(changed, values)).toEqual(changed)
})

test('switches and colours keep the form that the file had', () => {
  const preset = { 'grain-on': true, 'bloom-tint': red }
  expect(Object.fromEntries(valuesOf(preset, Object.keys(preset)))).toEqual({
    'grain-on': 'true',
    'bloom-tint': 'FF0000FF',
  })
  const values = new Map([
    ['grain-on', 'false'],
    ['bloom-tint', '00FF00FF'],
  ])
  expect(withValues(preset, values)).toEqual({ 'grain-on': false, 'bloom-tint': { r: 0, g: 1, b: 0, a: 1 } })
})
