import { afterEach, expect, test, vi } from 'vitest'
import { inBoth } from '../../../shared/text.ts'
import { joinTexts } from '../../scripts/texts.ts'
import { i18n } from './i18n.ts'
import { inUserLanguage } from './user-language.ts'

const { tables } = joinTexts([
  {
    name: 'texts.json',
    content: JSON.stringify({
      未找到目标模型: { 'en-US': 'Model not found', 'ja-JP': 'モデルが見つかりません' },
      '启动失败: {reason}': { 'en-US': 'Launch failed: {reason}', 'ja-JP': '起動失敗: {reason}' },
      '启动失败: {reason} ({count} 次)': { 'en-US': '{count} × {reason}', 'ja-JP': '{count} × {reason}' },
      '已保存“{name}”': { 'en-US': 'Saved "{name}"', 'ja-JP': '「{name}」を保存しました' },
    }),
  },
])

async function show(language: keyof typeof tables) {
  for (const method of ['log', 'warn'] as const) vi.spyOn(console, method).mockImplementation(() => {})
  vi.stubGlobal('window', new EventTarget())
  vi.stubGlobal('fetch', async () => Response.json(tables[language]))
  await i18n.setLanguage(language)
}

afterEach(() => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

const noModel = inBoth({ zh: '没有模型', en: 'No model' })

test('an English user reads English', async () => {
  await show('en-US')
  const shown = {
    未找到目标模型: 'Model not found',
    '启动失败: 未找到目标模型': 'Launch failed: Model not found',
    '启动失败: a+b\nc (3 次)': '3 × a+b\nc',
    '已保存“未找到目标模型”': 'Saved "未找到目标模型"',
    '未找到目标模型\n\nD:\\琥珀': 'Model not found\n\nD:\\琥珀',
    [`启动失败: ${noModel}`]: 'Launch failed: No model',
    琥珀: '琥珀',
    '{reason}': '{reason}',
  }
  expect(Object.keys(shown).map(inUserLanguage)).toEqual(Object.values(shown))
})

test('a Chinese user reads Chinese alone, a Japanese one English where Japanese is missing', async () => {
  await show('zh-CN')
  expect(inUserLanguage(`启动失败: ${noModel}`)).toBe('启动失败: 没有模型')
  await show('ja-JP')
  expect(inUserLanguage(`启动失败: ${noModel}`)).toBe('起動失敗: No model')
})
