import { readFileSync } from 'node:fs'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { i18n } from '../services/i18n.ts'
import { translateProgressMessage } from './progress-texts.ts'

const languages = ['zh-CN', 'en-US', 'ja-JP'] as const

function textsOf(language: string): Record<string, string> {
  return JSON.parse(readFileSync(`${import.meta.dirname}/../i18n/${language}/progress.json`, 'utf8'))
}

beforeEach(async () => {
  for (const method of ['log', 'warn'] as const) vi.spyOn(console, method).mockImplementation(() => {})
  vi.stubGlobal('window', new EventTarget())
  vi.stubGlobal('fetch', async (file: string) => {
    const language = languages.find(code => file.includes(code)) ?? ''
    return Response.json({ progress: textsOf(language) })
  })
  await i18n.setLanguage('en-US')
})

afterEach(() => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

test.each([
  ['扫描DAT文件...', 'Scanning DAT files...'],
  ['解密DAT文件...', 'Decrypting DAT file...'],
  ['VTS正在加载中', 'Starting VTube Studio...'],
  ['请等待 20 秒', 'Starting VTube Studio...'],
  ['等待 VTS API 就绪并加载模型... (12s)', 'Waiting for the VTS API and loading the model... (12s)'],
  ['等待 VTS API 就绪并加载模型...', 'Waiting for the VTS API and loading the model... (0s)'],
  ['从缓存加载 Akari', 'Loading from cache...'],
  ['已切换到模型：Akari', 'Launch successful!'],
  ['启动完成！', 'Launch complete!'],
  ['启动完成!', '启动完成!'],
  ['Preparing...', 'Preparing...'],
  ['', ''],
])('"%s" is shown as "%s"', (message, shown) => {
  expect(translateProgressMessage(message)).toBe(shown)
})

test.each(languages)('a text that is shown in %s already stays as it is', async language => {
  await i18n.setLanguage(language)
  const shown = Object.values(textsOf(language)).map(text => text.replace('{seconds}', '12'))
  expect(shown.map(translateProgressMessage)).toEqual(shown)
})
