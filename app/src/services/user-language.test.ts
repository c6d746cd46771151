/*
 * Checks how backend messages read in three languages, using the real `i18n` with a small table.
 * `show` stubs `fetch` so that `i18n` loads the table of one language, and the functions under
 * test then translate by it. Translations learned through `rememberTranslations` live in the
 * module and outlast a test, since only the stubbed globals are undone.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { chineseAndEnglish } from '../../../shared/text.ts'
import { joinTexts } from '../../scripts/texts.ts'
import { i18n } from './i18n.ts'
import { inUserLanguage, reasonOf, rememberTranslations, saysVtsIsLost } from './user-language.ts'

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
  vi.stubGlobal('window', new EventTarget())
  vi.stubGlobal('fetch', async () => Response.json(tables[language]))
  await i18n.setLanguage(language)
}

afterEach(() => {
  vi.unstubAllGlobals()
})

const noModel = chineseAndEnglish({ zh: '没有模型', en: 'No model' })
const busy = { error: '正忙', error_en: 'Busy', error_ja: '処理中' }

test('messages and reasons of the backend are shown in English to an English user', async () => {
  await show('en-US')
  rememberTranslations({ success: false, data: { error: noModel, error_en: 'No model' } })
  // Both patterns with `{reason}` fit the text that ends in `(3 次)`. The one with 11 fixed
  // characters is tried before the one with 6, so the count doesn't end up in the reason. A
  // `reason` is translated in turn, a `name` stays as it is.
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
  // The second answer has no English of its own and falls back to the table. The third has no
  // text, which gives an empty string.
  expect([busy, { error: '未找到目标模型' }, { success: false }].map(reasonOf)).toEqual(['Busy', 'Model not found', ''])
})

test('a Chinese user reads Chinese alone, a Japanese one English where Japanese is missing', async () => {
  rememberTranslations(busy)
  rememberTranslations({ error: noModel, error_en: 'No model' })
  await show('zh-CN')
  expect(inUserLanguage(`启动失败: ${noModel}`)).toBe('启动失败: 没有模型')
  await show('ja-JP')
  // `noModel` came without Japanese and isn't in the table either, so its English fills the gap.
  expect([`启动失败: ${noModel}`, '启动失败: 正忙'].map(inUserLanguage)).toEqual([
    '起動失敗: No model',
    '起動失敗: 処理中',
  ])
})

test('a message that passes on a lost VTube Studio is known in each language, others are not', () => {
  const lost = { zh: '未连接', en: 'Connection lost', ja: '接続が切れました' }
  const offline = { zh: '请检查网络', en: 'Check your connection', ja: '接続を確認してください' }
  // The English in brackets has to be cut off `error` when it is remembered, or `未连接` alone
  // wouldn't be recognised.
  const failureOf = ({ zh, en, ja }: typeof lost) => ({ error: `${zh} (${en})`, error_en: en, error_ja: ja })
  rememberTranslations({ success: false, ...failureOf(lost), reason: 'connection' })
  rememberTranslations({ success: false, ...failureOf(offline) })
  for (const language of ['zh', 'en', 'ja'] as const) {
    expect([lost, offline].map(texts => saysVtsIsLost(`!: ${texts[language]}`))).toEqual([true, false])
  }
})
