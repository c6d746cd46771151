/*
 * Checks that a lost connection is told apart from two other failures by its message alone, in
 * three languages.
 */
import { expect, test, vi } from 'vitest'

// Runs before the imports below, whose modules may look for `launcher` as they load.
await vi.hoisted(() => import('./fake-bridge.ts'))

import { texts } from '../../../backend/vts/errors.ts'
import { tellsOfLostVts } from './late-answer.ts'
import { learnTexts } from './user-language.ts'

const offline = {
  zh: '无法读取目录，请检查网络后重试',
  en: 'The catalogue cannot be read; check your connection and try again',
  ja: 'カタログを読み取れません。接続を確認してもう一度お試しください',
}

test.each(['zh', 'en', 'ja'] as const)('a lost VTube Studio is known from its message: %s', language => {
  const reasons = [texts.connectionLost, texts.noModel, offline]
  // Every reason is learnt in all languages before any message is checked.
  for (const { zh, en, ja } of reasons) learnTexts({ error: `${zh} (${en})`, error_en: en, error_ja: ja })
  expect(reasons.map(reason => tellsOfLostVts(`!: ${reason[language]}`))).toEqual([true, false, false])
})
