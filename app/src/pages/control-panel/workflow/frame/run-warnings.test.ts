import { beforeEach, expect, test, vi } from 'vitest'

vi.hoisted(() => import('../../../../services/fake-bridge.ts'))

import { useTexts } from '../../../../i18n/use-texts.ts'
import { CPPlaybackCleanup } from '../cleanup/playback-cleanup.ts'
import type { WorkflowHost } from '../host.ts'
import { normalizedScript } from '../normalize.ts'
import { runWarnings } from './run-warnings.ts'

vi.mock('../../../../utils/toast.ts')

/** Smile and wink are on, and the folder has both. */
const hotkeys = ['smile', 'wink', 'tears', 'clear'].map(name => ({
  hotkeyID: name,
  name,
  file: name,
  type: name === 'clear' ? 'RemoveAllExpressions' : 'ToggleExpression',
  active: name === 'smile' || name === 'wink',
}))
const tabs = {
  expressions: { getWorkflowFolderResources: () => [{ id: 'smile' }, { id: 'wink' }] },
  items: { _items: [] as object[] },
  postfx: { _shownEffects: { activePreset: '', activeEffectCount: 0 } },
}
const host = {
  _run: null,
  cp: {
    hotkeys,
    modelInfo: { modelID: 'ink' },
    getTab: (id: string) => tabs[id as keyof typeof tabs],
  },
  _resolveStepDisplay: ({ targetId }: { targetId: string }) => ({
    name: targetId.replace(/^other /, ''),
    missing: /^(lost|other)/.test(targetId),
  }),
} as unknown as WorkflowHost

/** Returns the warnings for steps such as `expression smile`, a second apart. */
const warningsFor = (steps: string, playheadMs = 0) => {
  const moduleIds: Record<string, string> = {
    expression: 'expressions',
    expressionFolder: 'expressions',
    model: 'models',
  }
  const script = normalizedScript({
    playheadMs,
    steps: steps.split(', ').map((text, index) => {
      const [type = '', ...name] = text.split(' ')
      return { type, moduleId: moduleIds[type] ?? `${type}s`, targetId: name.join(' '), startMs: index * 1000 }
    }),
  })
  return runWarnings(host, script).join('\n')
}

beforeEach(async () => {
  await useTexts('en-US')
  CPPlaybackCleanup.save({ enabled: true, expressions: false })
})

const off = 'On already, will go off:'

test.each([
  [
    'a face that is on is turned off by the first step that has its key',
    'expression smile, expression smile',
    `${off} smile`,
  ],
  ['one that is off comes on', 'expression tears', ''],
  ['a folder turns its faces off when all are on', 'expressionFolder moods, expression wink', `${off} moods`],
  [
    'but not when the step before has turned one of them off',
    'expression smile, expressionFolder moods',
    `${off} smile`,
  ],
  ['after all were turned off, nothing is on', 'expression clear, expression smile', ''],
  ['another model comes with a face of its own', 'model yuzu, expression smile', ''],
  [
    'steps without a target do nothing',
    'item hat, expression lost frown, expression lost frown, background lost beach',
    '3 of 4 steps will not run: this model has no lost frown; lost beach not found',
  ],
  [
    'the face of another model can have the name of one that this model has',
    'expression other tears',
    '1 of 1 step will not run: made for another model (tears)',
  ],
])('%s', (_what, steps, expected) => {
  expect(warningsFor(steps)).toBe(expected)
})

test('an item scene reloads a model that lacks the key for scenes', () => {
  expect(warningsFor('itemScene beach')).toBe('Needs model reload: 1 item - some steps need reload')
  expect(warningsFor('model yuzu, itemScene beach')).toBe('')
  hotkeys.push({ hotkeyID: '5eed1a00ff', name: '', file: '', type: 'ToggleItemScene', active: false })
  expect(warningsFor('itemScene beach')).toBe('')
})

test('what lies before the playhead is no matter', () => {
  expect(warningsFor('expression smile, expression tears', 1100)).toBe('')
})

test('what a run takes off first is named, unless its user has switched that off', () => {
  tabs.items._items = [
    { fileName: 'hat.png', loadedCount: 1 },
    { fileName: 'mug.png', loadedCount: 0 },
  ]
  tabs.postfx._shownEffects = { activePreset: 'Dreamy glow', activeEffectCount: 3 }
  expect(warningsFor('expression tears')).toBe('Run first takes off: hat.png, Dreamy glow')
  CPPlaybackCleanup.save({ enabled: true, expressions: true, items: false, postfx: false })
  expect(warningsFor('expression smile')).toBe('Run first takes off: smile, wink')
  CPPlaybackCleanup.save({ enabled: false })
  expect(warningsFor('expression tears')).toBe('')
})
