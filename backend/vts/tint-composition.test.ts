/*
 * Turns colour snapshots into one tint for each art mesh and checks which tints are then sent.
 * Snapshots built with `group` pass through `styleGroupsOf` into `composeTints`, with one fixture
 * model; the last test gives `tintChanges` maps of its own. The tests share only constants, so
 * each can run alone.
 */
import { describe, expect, test } from 'vitest'
import type { UnknownRecord } from '../../shared/records.ts'
import { composeTints, noTint, styleGroupsOf, type Tint, tintChanges } from './tint-composition.ts'

/**
 * `Lost` is listed in a group but not in `artMeshNames`, so no tint may name it. `Fringe` is in
 * two groups, which makes strength matter, and two groups are called TVR_HAIR_FRONT, so one
 * standard key reaches both `Fringe` and `Curl`.
 */
const model = {
  modelID: 'fox',
  modelName: 'Fox',
  groups: [
    { groupID: 'all', groupName: 'TVR_HAIR', artMeshNames: ['Fringe', 'Back', 'Lost'] },
    { groupID: 'front', groupName: 'TVR_HAIR_FRONT', artMeshNames: ['Fringe'] },
    { groupID: 'twin', groupName: 'TVR_HAIR_FRONT', artMeshNames: ['Curl'] },
    { groupID: 'tail', groupName: 'Tail', artMeshNames: ['Tail'] },
  ],
  artMeshNames: new Set(['Fringe', 'Back', 'Curl', 'Tail']),
}
const hair = { kind: 'standard', standardKey: 'hair.all', groupName: 'TVR_HAIR', modelID: 'fox' }
const front = { kind: 'standard', standardKey: 'hair.front', groupName: 'TVR_HAIR_FRONT', modelID: 'fox' }
const tail = { kind: 'custom', groupID: 'tail', groupName: 'Tail', modelID: 'fox' }

const red = { r: 255, g: 0, b: 0, a: 255 }
const blue = { r: 0, g: 0, b: 255, a: 255 }
/**
 * Without `more`, the strength is [0, 0, 1, 100]: no preset, no order of application, edited at 1,
 * priority 100.
 */
const group = (selector: object, color: object, more: UnknownRecord = {}) => ({
  ...{ selector, color, colorPolicy: 'override', sceneLightingMix: 1, layer: 'personal', updatedAt: 1, priority: 100 },
  ...more,
})

describe('the strongest group colours each art mesh', () => {
  // The first number that differs decides. Red hair edited at 2 is [0, 0, 2, 100] and beats blue
  // front hair with [0, 0, 1, 900], so `Fringe` is red despite the lower priority. A `manual:`
  // copy counts only on meshes that a preset colours: the preset on `twin` covers `Curl`, which
  // the copy turns blue again, while `Fringe` keeps the later personal red.
  test.each<[string, object[], Record<string, string>]>([
    ['only meshes that exist', [group(hair, red)], { Fringe: 'red', Back: 'red' }],
    ['groups of one standard name together', [group(front, blue)], { Fringe: 'blue', Curl: 'blue' }],
    ['a group by its own id', [group(tail, red)], { Tail: 'red' }],
    ['groups of other models wait', [group({ ...tail, modelID: 'cat' }, red)], {}],
    [
      'a preset over a later personal colour',
      [group(hair, blue, { layer: 'preset', applicationOrder: 1 }), group(front, red, { updatedAt: 9 })],
      { Fringe: 'blue', Back: 'blue', Curl: 'red' },
    ],
    [
      'the preset applied last',
      [
        group(tail, red, { layer: 'preset', applicationOrder: 2 }),
        group(tail, blue, { layer: 'preset', applicationOrder: 1, updatedAt: 9 }),
      ],
      { Tail: 'red' },
    ],
    [
      'the personal colour edited last',
      [group(hair, red, { updatedAt: 2 }), group(front, blue, { priority: 900 })],
      { Fringe: 'red', Back: 'red', Curl: 'blue' },
    ],
    [
      'priority among equals',
      [group(front, blue, { priority: 210 }), group(hair, red)],
      { Fringe: 'blue', Back: 'red', Curl: 'blue' },
    ],
    [
      'the user over a preset, and himself only where he was last',
      [
        group(front, blue, { updatedAt: 1 }),
        group(hair, red, { updatedAt: 2 }),
        group(front, blue, { layer: 'preset', applicationOrder: 9, stateKey: 'manual:front' }),
        group({ ...tail, groupID: 'twin' }, red, { layer: 'preset', applicationOrder: 1 }),
      ],
      { Fringe: 'red', Back: 'red', Curl: 'blue' },
    ],
    ['malformed groups are left out', [{}, group({}, red), group(tail, blue)], { Tail: 'blue' }],
  ])('%s', (_, groups, expected) => {
    const { tints } = composeTints(styleGroupsOf({ groups }) ?? [], model)
    // Only `r` is looked at, so cases have to keep to red and blue.
    const colours = [...tints].map(([name, tint]) => [name, tint.r === 255 ? 'red' : 'blue'])
    expect(Object.fromEntries(colours)).toEqual(expected)
  })
})

test('a group without a colour leaves the one below, also that of the model, and changes how it mixes with the light', () => {
  const inherit = { layer: 'preset', colorPolicy: 'inherit', color: undefined, sceneLightingMix: 1 }
  // The preset is stronger but has no colour. `Fringe` keeps red and takes mix 1; `Curl` has no
  // weaker group, so it starts from `noTint`.
  const groups = [group(hair, red, { sceneLightingMix: 0 }), group(front, blue, inherit)]
  expect(composeTints(styleGroupsOf({ groups }) ?? [], model).tints).toEqual(
    new Map([
      ['Fringe', { ...red, mix: 1 }],
      ['Back', { ...red, mix: 0 }],
      ['Curl', { ...noTint, mix: 1 }],
    ]),
  )
})

test('groups that the model lacks are named', () => {
  const eyes = { kind: 'standard', standardKey: 'eyes.all', groupName: 'TVR_EYES', modelID: 'fox' }
  const wanted = styleGroupsOf({
    groups: [group(eyes, red), group(tail, red), group({ ...tail, modelID: 'cat' }, red)],
  })
  // The group for the cat model is neither missing nor counted, which leaves eyes and tail.
  expect(composeTints(wanted ?? [], model)).toMatchObject({ missing: ['TVR_EYES'], concerned: 2 })
  expect(styleGroupsOf({ revision: 1 })).toBeNull()
})

test('only changes are sent, one request for each colour', () => {
  const tint = (color: typeof red, mix = 1): Tint => ({ ...color, mix })
  const wanted = new Map([
    ['Fringe', tint(red)],
    ['Back', tint(red)],
    ['Curl', tint(blue)],
  ])
  // `Back` differs only in its mix and is sent again, `Tail` is no longer wanted and gets reset,
  // and `Ear` already has no tint.
  const sent = new Map([
    ['Curl', tint(blue)],
    ['Back', tint(red, 0)],
    ['Tail', tint(blue)],
    ['Ear', noTint],
  ])
  const changes = (forced: boolean) => [...tintChanges(wanted, sent, forced)]
  expect(changes(false)).toEqual([
    [tint(red), ['Fringe', 'Back']],
    [noTint, ['Tail']],
  ])
  expect(changes(true)).toContainEqual([tint(blue), ['Curl']])
})
