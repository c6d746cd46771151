import { describe, expect, test } from 'vitest'
import {
  type ModelStyles,
  NO_MODEL_STYLES,
  type StyleStep,
  withPersonalStyles,
  withPresetStyles,
  withSceneLighting,
} from './model-styles.ts'

const hair = { stateKey: 'hair', color: 'red', sceneLightingMix: 0.5 }
const eyes = { stateKey: 'eyes', color: 'blue' }
const green = { stateKey: 'hair', color: 'green' }
const merge = { mode: ' Merge_Preset_Layer ' }

type Change = (styles: ModelStyles) => StyleStep
const personal = (snapshot: unknown) => (styles: ModelStyles) => withPersonalStyles(styles, snapshot)
const preset = (snapshot: unknown) => (styles: ModelStyles) => withPresetStyles(styles, snapshot)

function stylesAfter(...changes: Change[]): ModelStyles {
  return changes.reduce((styles, change) => change(styles).styles, NO_MODEL_STYLES)
}

/** Returns the colours for the child as "key colour", in their order. */
function shown(styles: ModelStyles): string[] {
  return (styles.composed?.groups ?? []).map(group => `${group.stateKey} ${group.color}`)
}

describe('layers', () => {
  const edited = personal({ revision: 2, groups: [hair, eyes], personalOverrideStateKeys: [' hair '] })
  const start = [personal({ revision: 1, groups: [hair, eyes] }), preset({ groups: [green, { color: 'white' }] })]
  const own = ['personal:hair red', 'personal:eyes blue']

  test.each<[string, Change[], string[]]>([
    ['a preset lies over the own colours', [], [...own, 'preset:hair green', 'preset:3 white']],
    ['an edited group lies on top', [edited], [...own, 'preset:hair green', 'preset:3 white', 'manual:hair red']],
    [
      'a merged step takes its group back and keeps the others',
      [edited, preset({ ...merge, groups: [{ ...hair, color: 'pink' }, eyes] })],
      [...own, 'preset:hair pink', 'preset:3 white', 'preset:eyes blue'],
    ],
    ['a step without groups clears presets and edits', [edited, preset({ groups: [] })], own],
    [
      'a workflow start clears presets and edits',
      [edited, personal({ revision: 2, groups: [hair, eyes], clearPresetLayer: true })],
      own,
    ],
  ])('%s', (_name, changes, expected) => {
    expect(shown(stylesAfter(...start, ...changes))).toEqual(expected)
  })

  test('colours of later steps lie over earlier ones, and edits of the user over all', () => {
    const { composed } = stylesAfter(...start, preset({ ...merge, groups: [eyes] }), edited)
    expect(composed?.groups.map(group => group.applicationOrder)).toEqual([undefined, undefined, 1, 1, 2, 2147483647])
    expect(composed?.groups.at(-1)).toMatchObject({ layer: 'preset', colorPolicy: 'override' })
  })
})

test('each change of the colours is sent with a higher revision, and at least with that of the page', () => {
  const steps = [personal({ revision: 10 }), preset({}), preset({}), personal({ revision: '11.9' })]
  expect(steps.map((_, index) => stylesAfter(...steps.slice(0, index + 1)).composed?.revision)).toEqual([
    10, 11, 12, 13,
  ])
})

test.each([
  ['an older revision', { revision: 5 }, { success: true, accepted: false, stale: true, desiredRevision: 6 }],
  ['no revision', {}, { success: true, accepted: false, stale: true, desiredRevision: 6 }],
  [
    'the same revision with other content',
    { revision: 6, groups: [eyes] },
    {
      success: false,
      accepted: false,
      code: 'MODEL_STYLE_REVISION_CONFLICT',
      error: 'The same model-style revision contained different state',
    },
  ],
  [
    'a value that is no plain data',
    { revision: 7, groups: [1n] },
    { success: false, error: 'Model style snapshot is not serializable' },
  ],
])('a list of colours with %s is refused and changes nothing', (_name, snapshot, answer) => {
  const styles = stylesAfter(personal({ revision: 6, groups: [hair] }))
  expect(withPersonalStyles(styles, snapshot)).toEqual({ styles, answer })
})

test('unchanged colours are sent again, with `forceApply` only where something asks for it', () => {
  const snapshot = { revision: 6, groups: [hair] }
  const styles = stylesAfter(personal(snapshot))
  const forced = (directive: object) => withPersonalStyles(styles, { ...snapshot, ...directive })
  expect(forced({})).toMatchObject({ forceApply: false })
  expect(forced({ forceApply: true })).toMatchObject({ forceApply: true })
  expect(forced({ clearPresetLayer: true })).toMatchObject({ forceApply: true })
  expect(forced({ personalOverrideStateKeys: ['hair'] })).toMatchObject({ forceApply: true })
})

test('colours are unmixed while scene lighting is off, and get their own mix back', () => {
  const mixes = (step: StyleStep) => step.styles.composed?.groups.map(group => group.sceneLightingMix)
  const skipped = { success: true, skipped: true, sceneLightingActive: false }

  const empty = withSceneLighting(NO_MODEL_STYLES, false, true)
  expect(empty).toMatchObject({ answer: { ...skipped, reason: 'no_model_style_groups' } })
  const off = withPersonalStyles(empty.styles, { revision: 1, groups: [hair, eyes] })
  expect(mixes(off)).toEqual([1, 1])
  expect(withSceneLighting(off.styles, false, false)).toMatchObject({
    answer: { ...skipped, reason: 'scene_lighting_state_unchanged' },
  })
  expect(withSceneLighting(off.styles, false, true)).toMatchObject({ forceApply: true })
  expect(mixes(withSceneLighting(off.styles, true, false))).toEqual([0.5, undefined])
})
