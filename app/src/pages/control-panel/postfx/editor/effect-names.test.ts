/*
 * Checks that `effectName` finds a Japanese name for each effect the simulator defines; settings
 * aren't covered.
 */
import { expect, test, vi } from 'vitest'
import type { PostProcessingEffect } from '../../../../../bridge/control-panel.ts'

// Loads the fake bridge before the imports below are evaluated.
await vi.hoisted(() => import('../../../../services/fake-bridge.ts'))

import { effects } from '../../../../../../simulators/vts/effect-definitions.ts'
import { useTexts } from '../../../../i18n/use-texts.ts'
import { effectName } from './effect-names.ts'

test('every effect of VTube Studio has a Japanese name', async () => {
  await useTexts('ja-JP')
  const names = effects.map(({ enumID, explanation }) => effectName({ enumID, explanation } as PostProcessingEffect))
  // One Japanese character is enough, so "VHS・古いテレビ" passes.
  expect(names.filter(name => !/[\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Han}]/u.test(name))).toEqual([])
})
