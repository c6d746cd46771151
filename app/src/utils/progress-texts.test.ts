import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useTexts } from '../i18n/use-texts.ts'
import { textsIn } from '../services/i18n.ts'
import { translateProgressMessage } from './progress-texts.ts'

beforeEach(() => useTexts('en-US'))
afterEach(() => {
  vi.unstubAllGlobals()
})

test.each([
  ['扫描DAT文件...', 'Looking for models...'],
  ['解密DAT文件...', 'Reading the encrypted models...'],
  ['VTS正在加载中', 'Starting VTube Studio...'],
  ['请等待 20 秒', 'Starting VTube Studio...'],
  ['等待 VTS API 就绪并加载模型... (12s)', 'Waiting for VTube Studio to load the model... (12s)'],
  ['等待 VTS API 就绪并加载模型...', 'Waiting for VTube Studio to load the model... (0s)'],
  ['从缓存加载 Akari', 'Loading from cache...'],
  ['已切换到模型：Akari', 'Launch successful!'],
  ['启动完成！', 'Launch complete!'],
  ['启动完成!', '启动完成!'],
  ['Preparing...', 'Preparing...'],
  ['', ''],
])('"%s" is shown as "%s"', (message, shown) => {
  expect(translateProgressMessage(message)).toBe(shown)
})

test.each(['zh-CN', 'en-US', 'ja-JP'] as const)('a text that is shown in %s already stays as it is', async language => {
  await useTexts(language)
  const shown = Object.values(textsIn('progress')).map(text => String(text).replace('{seconds}', '12'))
  expect(shown.map(translateProgressMessage)).toEqual(shown)
})
