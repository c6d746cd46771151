/*
 * Checks how a stored record, which may be damaged, becomes the ordered list of entries for the
 * live bridge. Bad values must fall back to a default or drop their group, never throw. The helper
 * `sent` reduces each entry to its key and priority, since these two decide which colour wins.
 */
import { expect, test, vi } from 'vitest'
import { cpBuildModelStyleSnapshot, cpModelStyleHexToColor, cpNormalizeModelStyleState } from './style-snapshot.ts'

vi.hoisted(() => import('../../../services/fake-bridge.ts'))

// `'7.9'` is converted and cut to 7, -3 is raised to 0, and `'new'` gives NaN and so 0. An array
// is no record, so `models: []` becomes an empty object.
test.each([
  [null, 0],
  [{ revision: 7.9 }, 7],
  [{ revision: '7.9' }, 7],
  [{ revision: -3 }, 0],
  [{ revision: 'new', models: [] }, 0],
])('a record that may be damaged: %o', (stored, revision) => {
  expect(cpNormalizeModelStyleState(stored)).toEqual({ schema: 'cp_model_styles_v1', revision, models: {} })
  expect(cpBuildModelStyleSnapshot(stored)).toEqual({ revision, groups: [] })
})

// Each pair of digits is one channel: `ab` is 171, `cd` 205, `ef` 239. The short form isn't
// expanded: `#fff` fails the six-digit pattern and is white only as the fallback.
test.each([
  ['#ABCDEF', [171, 205, 239]],
  [' #abcdef ', [171, 205, 239]],
  ['#fff', [255, 255, 255]],
  ['abcdef', [255, 255, 255]],
  [undefined, [255, 255, 255]],
])('the colour %o', (text, [r, g, b]) => {
  expect(cpModelStyleHexToColor(text)).toEqual({ r, g, b, a: 255 })
})

const on = { enabled: true, color: '#102030', groupName: 'Own name' }
const custom = (groupID: string, updatedAt: number) => ({ ...on, groupID, updatedAt })

/** Returns the key and priority of these groups of the model `ink`, in the order in which the live bridge gets them. */
function sent(groups: object, others: object = {}) {
  const snapshot = cpBuildModelStyleSnapshot({ revision: 1, models: { ink: { groups }, ...others } })
  return snapshot.groups.map(({ stateKey, priority }) => `${stateKey} ${priority}`)
}

// Own groups start at 1000 and add their rank by age. In the last case `a` and `b` tie at 3, so
// the key puts `a` first with 1000 and `b` next with 1001; `c`, changed at 5, gets 1002.
test.each([
  ['only true turns a group on', { 'custom:a': { ...custom('a', 1), enabled: 'true' } }, []],
  ['the key tells the standard', { 'standard:eye.left': on }, ['ink:standard:eye.left 200']],
  ['an unknown standard needs an id', { 'standard:tail': on }, []],
  ['and is a group of the model then', { 'standard:tail': custom('t', 0) }, ['ink:custom:t 1000']],
  [
    'the youngest of the own groups wins',
    { 'custom:b': custom('b', 3), 'custom:a': custom('a', 3), 'custom:c': custom('c', 5) },
    ['ink:custom:a 1000', 'ink:custom:b 1001', 'ink:custom:c 1002'],
  ],
])('%s', (_case, groups, expected) => {
  expect(sent(groups)).toEqual(expected)
})

test('all models travel together, each entry bound to its own', () => {
  const other = {
    nim: { groups: { 'custom:x': custom('x', 1), 'standard:hair.all': { ...on, standardKey: 'hair.all' } } },
  }
  // Ranks are counted per model, so both own groups have 1000 and the key decides their order, not
  // the time of change. The model with an empty id is dropped.
  expect(sent({ 'custom:a': custom('a', 9) }, { ...other, '': { groups: { 'custom:z': custom('z', 1) } } })).toEqual([
    'nim:standard:hair.all 100',
    'ink:custom:a 1000',
    'nim:custom:x 1000',
  ])
  // The name comes from the table of standards, not from the stored `Own name`.
  expect(cpBuildModelStyleSnapshot({ models: other }).groups[0]).toEqual({
    stateKey: 'nim:standard:hair.all',
    selector: { kind: 'standard', standardKey: 'hair.all', groupName: 'TVR_HAIR', modelID: 'nim' },
    priority: 100,
    color: { r: 16, g: 32, b: 48, a: 255 },
    colorPolicy: 'override',
    sceneLightingMix: 0,
    updatedAt: 0,
    layer: 'personal',
  })
})
