/*
 * Runs `expressionChanges` on small workflows and compares the text of the result for all steps at
 * once. Each row gives raw steps, which are normalized into a script; the changes of each step are
 * then turned into text and joined in list order.
 */
import { expect, test, vi } from 'vitest'

// Hoisted so that loading the fake bridge starts before the static imports are evaluated.
vi.hoisted(() => import('../../../../services/fake-bridge.ts'))

import { useTexts } from '../../../../i18n/use-texts.ts'
import type { Panel } from '../../panel.ts'
import { normalizedScript } from '../normalize.ts'
import { changesText, expressionChanges } from './expression-changes.ts'

/**
 * One expression that stays on until it is triggered again, one that ends by itself, and an
 * animation, which changes no expression.
 */
const hotkeys = [
  { hotkeyID: 'smile', file: 'smile', type: 'ToggleExpression', staysOn: true },
  { hotkeyID: 'gasp', file: 'gasp', type: 'ToggleExpression', staysOn: false },
  { hotkeyID: 'wave', file: 'wave', type: 'TriggerAnimation', staysOn: false },
]
const panel = { hotkeys, getTab: () => undefined } as unknown as Panel

/**
 * Ends after 1000 ms, while steps start 2000 ms apart by default, so two of them in a row don't
 * overlap.
 */
const smile = { targetId: 'smile', durationMs: 1000 }

// In the expected text ' | ' separates the steps, and a step without changes leaves its place
// empty. With start times 5000 and 2000, the second step in the list comes first and turns the
// expression on, hence 'off | on'.
test.each([
  ['the second step of an expression turns it off', [smile, smile], 'on | off'],
  ['the order of the times counts, not that of the list', [{ ...smile, startMs: 5000 }, smile], 'off | on'],
  ['one that ends by itself', [{ targetId: 'gasp' }, { targetId: 'gasp' }], 'on, off | on, off'],
  ['a step that is triggered again at its end', [{ ...smile, retriggerAtEnd: true }, smile], 'on, off | on'],
  [
    'a step that repeats',
    [
      { ...smile, loopTrigger: true },
      { targetId: 'wave', startMs: 9000 },
    ],
    'on, off, … | ',
  ],
  ['a step that is switched off', [{ ...smile, enabled: false }, smile], ' | on'],
  ['an expression of another model', [{ targetId: 'ears' }, smile], ' | on'],
])('%s', async (_what, steps, expected) => {
  await useTexts('en-US')
  const script = normalizedScript({
    steps: steps.map((step, index) => ({
      id: `${index}`,
      type: 'expression',
      moduleId: 'expressions',
      startMs: index * 2000,
      ...step,
    })),
  })
  const changes = expressionChanges(panel, script)
  expect(script.steps.map(({ id }) => changesText(changes.get(id) ?? [])).join(' | ')).toBe(expected)
})
