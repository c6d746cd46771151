/*
 * Checks the English text of the warnings shown before a run: steps that will be skipped, a reload
 * of the model, and what is taken off the scene. warningsFor turns a short text into a script and
 * joins the warnings by line breaks. The stub host reads the shared `hotkeys` and `tabs`, which
 * tests change as they go, so their order matters.
 */
import { beforeEach, expect, test, vi } from 'vitest'

vi.hoisted(() => import('../../../../services/fake-bridge.ts'))

import { useTexts } from '../../../../i18n/use-texts.ts'
import { CPPlaybackCleanup } from '../cleanup/playback-cleanup.ts'
import { workflowGetStepDisplay } from '../editor/step-display.ts'
import type { WorkflowHost } from '../host.ts'
import { normalizedScript } from '../normalize.ts'
import type { WorkflowStep } from '../workflow-records.ts'
import type { PendingReload } from './preflight.ts'
import { runWarnings } from './run-warnings.ts'

vi.mock('../../../../utils/toast.ts')

/** Smile and wink are on. */
const hotkeys = ['smile', 'wink', 'tears', 'clear'].map(name => ({
  hotkeyID: name,
  name,
  file: name,
  type: name === 'clear' ? 'RemoveAllExpressions' : 'ToggleExpression',
  active: name === 'smile' || name === 'wink',
}))
const tabs = {
  items: { _items: [] as object[] },
  postfx: { _shownEffects: { activePreset: '', activeEffectCount: 0 } },
}
const catalog = {
  isListLoaded: () => true,
  isModelLoaded: true,
  hasName: (_moduleId: string, name: string) => hotkeys.some(hotkey => hotkey.name === name),
  // Ids that start with `lost` or `other` have no resource. hasName then separates the two cases:
  // `tears` is also a hotkey of this model, `lost frown` is not.
  resolveResource: (_moduleId: string, id: string) => (/^(lost|other)/.test(id) ? null : { name: id }),
}
const host = {
  _run: null,
  cp: {
    hotkeys,
    modelInfo: { modelID: 'ink' },
    getTab: (id: string) => tabs[id as keyof typeof tabs],
  },
  _resolveStepDisplay: (step: WorkflowStep) => workflowGetStepDisplay(step, '', catalog),
} as unknown as WorkflowHost

/** Returns the warnings for steps such as `expression smile`, a second apart. */
const warningsFor = (steps: string, pending: PendingReload | null = null) => {
  const moduleIds: Record<string, string> = {
    expression: 'expressions',
    expressionFolder: 'expressions',
    model: 'models',
  }
  const script = normalizedScript({
    steps: steps.split(', ').map((text, index) => {
      // `expression lost frown` becomes the type `expression` and the target `lost frown`. Types
      // without an entry above get an s, as in `backgrounds`.
      const [type = '', ...name] = text.split(' ')
      const targetId = name.join(' ')
      // The id `other tears` stays unresolved, while its name `tears` matches a hotkey of the
      // loaded model.
      const targetName = targetId.replace(/^other /, '')
      return { type, moduleId: moduleIds[type] ?? `${type}s`, targetId, targetName, startMs: index * 1000 }
    }),
  })
  return runWarnings(host, script, pending).join('\n')
}

beforeEach(async () => {
  await useTexts('en-US')
  // Set before each test because the last one saves other settings. With expressions off, the
  // active smile and wink stay out of the warnings.
  CPPlaybackCleanup.save({ enabled: true, expressions: false })
})

test.each([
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
  // In the first case only the hat resolves, which leaves 3 of 4 steps. The two steps for `lost
  // frown` are named once.
  expect(warningsFor(steps)).toBe(expected)
})

test('a run reloads a model that lacks the key for item scenes, unless it loads another one before', () => {
  const reloadsFirst = 'Run first reloads the model, to prepare its item scenes'
  expect(warningsFor('itemScene beach')).toBe(reloadsFirst)
  expect(warningsFor('itemScene beach, model yuzu')).toBe(reloadsFirst)
  // The item scene now comes after the change of model, so the loaded model needs no reload for
  // it.
  expect(warningsFor('model yuzu, itemScene beach')).toBe('')
  // The number counts both the steps that wait for a reload and the item scenes
  const pending = { mode: 'reload', count: 2, reason: '' } as const
  // 2 pending steps and 1 item scene make 3. The empty reason is replaced by a general text.
  expect(warningsFor('itemScene beach', pending)).toBe('Needs model reload: 3 items - some steps need reload')
  // Once the model has such a hotkey, the reload is not needed. The entry stays in the array for
  // the following test.
  hotkeys.push({ hotkeyID: '5eed1a00ff', name: '', file: '', type: 'ToggleItemScene', active: false })
  expect(warningsFor('itemScene beach')).toBe('')
})

test('what a run takes off first is named, unless its user has switched that off', () => {
  tabs.items._items = [
    { fileName: 'hat.png', loadedCount: 1 },
    { fileName: 'mug.png', loadedCount: 0 },
  ]
  tabs.postfx._shownEffects = { activePreset: 'Dreamy glow', activeEffectCount: 3 }
  // The mug is not named, since none of it is loaded.
  expect(warningsFor('expression tears')).toBe('Run first takes off: hat.png, Dreamy glow')
  // The last warning can be cut off. Lost steps are also marked on the timeline
  expect(warningsFor('background lost beach').split('\n')).toEqual([
    'Run first takes off: hat.png, Dreamy glow',
    '1 of 1 step will not run: lost beach not found',
  ])
  CPPlaybackCleanup.save({ enabled: true, expressions: true, items: false, postfx: false })
  // With items and effects switched off, just the two active expressions are left to name.
  expect(warningsFor('expression smile')).toBe('Run first takes off: smile, wink')
  CPPlaybackCleanup.save({ enabled: false })
  expect(warningsFor('expression tears')).toBe('')
})
