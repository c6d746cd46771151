/*
 * Checks `joinTexts` on small files made in memory: one merge without mistakes, then a table of
 * faulty inputs, each with a part of the message it has to cause.
 */
import { expect, test } from 'vitest'
import { joinTexts } from './texts.ts'

const all = { 'en-US': 'Refresh', 'ja-JP': '更新', 'zh-CN': '刷新' }

/**
 * Names the files by position, hence `0.json` in one expected message. A string is taken as raw
 * content, so that a case can pass broken JSON.
 */
function join(...contents: (object | string)[]) {
  return joinTexts(
    contents.map((content, index) => ({
      name: `${index}.json`,
      content: typeof content === 'string' ? content : JSON.stringify(content),
    })),
  )
}

test('gives each language its texts in groups, and Chinese messages their translations', () => {
  // The second key has Chinese characters, so it stays whole under `messages`, and its
  // translations may omit `{hint}`.
  const { tables, mistakes: faults } = join(
    { 'models.list.refresh': all, 'douyin.title': '申请' },
    { '失败: {reason}{hint}': { 'en-US': 'Failed: {reason}', 'ja-JP': '失敗: {reason}' } },
  )
  expect(faults).toEqual([])
  expect(tables).toEqual({
    'zh-CN': { models: { list: { refresh: '刷新' } }, douyin: { title: '申请' } },
    'en-US': { models: { list: { refresh: 'Refresh' } }, messages: { '失败: {reason}{hint}': 'Failed: {reason}' } },
    'ja-JP': { models: { list: { refresh: '更新' } }, messages: { '失败: {reason}{hint}': '失敗: {reason}' } },
  })
})

test.each([
  ['lacks ja-JP', [{ 'models.refresh': { 'en-US': 'Refresh', 'zh-CN': '刷新' } }]],
  ['lacks en-US', [{ 未找到: { 'ja-JP': '見つかりません' } }]],
  ['lacks zh-CN', [{ 'models.refresh': { ...all, 'zh-CN': '' } }]],
  ['stands in 0.json too', [{ 'models.refresh': all }, { 'models.refresh': all }]],
  ['different placeholders', [{ 'models.found': { ...all, 'en-US': '{count} models' } }]],
  ['different placeholders', [{ 找到: { 'en-US': 'Found {count}', 'ja-JP': '見つかりました' } }]],
  ['is a text and a group', [{ 'models.list': all }, { 'models.list.refresh': all }]],
  ['is a text and a group', [{ 'models.list.refresh': all }, { 'models.list': all }]],
  ['SyntaxError', ['{ "models.refresh"', { 'models.list': all }]],
])('a fault is told: %s', (fault, contents) => {
  const { mistakes: faults, tables } = join(...contents)
  // Only the first mistake is compared, because one fault can be reported several times: a text
  // that is also a group gives one for each language.
  expect(faults[0]).toContain(fault)
  expect(tables['en-US']).toBeDefined()
})
