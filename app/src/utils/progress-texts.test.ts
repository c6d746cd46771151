/*
 * Checks the translation of backend progress messages: by recognised parts, by whole text, by key,
 * and for texts that must pass through unchanged.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useTexts } from '../i18n/use-texts.ts'
import { textsIn } from '../services/i18n.ts'
import { progressText, translateProgressMessage } from './progress-texts.ts'

beforeEach(() => useTexts('en-US'))
afterEach(() => {
  vi.unstubAllGlobals()
})

test.each([
  ['扫描DAT文件...', 'scanningDat'],
  ['解密DAT文件...', 'decryptingDat'],
  ['VTS正在加载中', 'startingVts'],
  ['请等待 20 秒', 'startingVts'],
  ['等待 VTS API 就绪并加载模型... (12s)', 'waitingVtsApiModel', '12'],
  ['等待 VTS API 就绪并加载模型...', 'waitingVtsApiModel', '0'],
  ['从缓存加载 Akari', 'loadingFromCache'],
  ['已切换到模型：Akari', 'success'],
  ['启动完成！', 'launchComplete'],
])('the progress message "%s" is shown as the text %s', (message, key, seconds = '') => {
  // The expected text comes from the loaded texts, so rewording them does not break this test.
  // Rows without seconds have no number to fill in.
  expect(translateProgressMessage(message)).toBe(String(textsIn('progress')[key]).replace('{seconds}', seconds))
})

test('progress of our own backend is shown by its key', () => {
  expect(progressText({ key: 'progress.packingAssets', message: '正在打包素材...' })).toBe('Packing files...')
})

// The first message ends in an ASCII "!", while the table has the full-width "！", so the exact
// lookup misses it.
test.each(['启动完成!', 'Preparing...', ''])('the unknown progress message "%s" is shown unchanged', message => {
  expect(translateProgressMessage(message)).toBe(message)
})

// This matters most for Chinese, the language in which the messages are recognised.
test.each(['zh-CN', 'en-US', 'ja-JP'] as const)('a text that is shown in %s already stays as it is', async language => {
  await useTexts(language)
  const shown = Object.values(textsIn('progress')).map(text => String(text).replace('{seconds}', '12'))
  expect(shown.map(translateProgressMessage)).toEqual(shown)
})
