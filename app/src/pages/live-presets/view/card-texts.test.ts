/*
 * Checks the texts and media of preset cards and the page's summary line. The language is shared
 * state, so English is set before each test.
 */
import { beforeEach, expect, test } from 'vitest'
import { useTexts } from '../../../i18n/use-texts.ts'
import { livePresetAuthorNote } from '../details/author-note.ts'
import { notesOf } from '../details/preset-notes.ts'
import { presetOf } from '../fake-presets.ts'
import { pickMedia } from './media.ts'
import { summaryOf } from './summary.ts'

beforeEach(() => useTexts('en-US'))

// Versions are trimmed, blanks dropped and duplicates merged: ' 1.0.4 ', '' and '1.0.4' leave one
// version, though all three packages count.
test.each([
  [[' 1.0.4 ', '', '1.0.4'], 0, '1 live preset - 3 official packages · v1.0.4'],
  [['1', '2'], 3, '1 live preset - 2 official packages · 2 versions · 3 remote packages'],
  [[], 0, '1 live preset - 0 official packages'],
])('the presets page sums up packages of versions %j and %d to download as: %s', (versions, waiting, text) => {
  const packages = versions.map(version => ({ packageId: 'p', version, assets: [], assetRegistry: [] }))
  // Only the number of remote packages matters here, so empty objects will do.
  const remotePackages = Array.from({ length: waiting }, () => ({}) as never)
  expect(summaryOf({ livePresets: [presetOf([])], packages, remotePackages })).toBe(text)
})

// Video and GIF win over an image. In file URLs '#' becomes %23, as it would otherwise begin a
// fragment.
test.each([
  [{ video: 'D:\\Sets\\a b#1.webm', image: 'x.png' }, {}, 'video', 'file:///D:/Sets/a%20b%231.webm'],
  [{ gif: 'https://a/b.gif', image: 'x.png' }, {}, 'gif', 'https://a/b.gif'],
  [{}, { absolutePath: '/sets/cover.png', emoji: '🎏' }, 'image', 'file:///sets/cover.png'],
  [{}, { emoji: '🎏' }, 'emoji', ''],
])('a preset card with preview %j and cover %j shows the %s', (resolvedPreview, resolvedCover, type, url) => {
  expect(pickMedia(presetOf([], { resolvedPreview, resolvedCover }))).toEqual({ type, url })
})

test('notes of preset authors are shown in the user’s language; texts without a language count as Chinese', async () => {
  const preset = presetOf([], {
    authorNote: '该直播预设包含镜头步骤，首次使用时建议根据自己的模型重新绑定镜头。',
    notes: [{ kind: 'camera', target: 'c1', title: '半身', titleI18n: { 'ja-JP': '半身像' } }, 'damaged'],
  })
  const titleIn = async (language: 'zh-CN' | 'en-US' | 'ja-JP') => {
    await useTexts(language)
    return notesOf(preset).map(({ title }) => title)
  }
  // The calls run one after another because each switches the language. English comes last and
  // stays for the checks below. It has no title, so the result is empty, and the 'damaged' entry
  // is dropped.
  expect([await titleIn('zh-CN'), await titleIn('ja-JP'), await titleIn('en-US')]).toEqual([['半身'], ['半身像'], ['']])
  expect(livePresetAuthorNote(preset)).toMatch(/^This live preset includes/)
  // A text without a known translation stays as written, only trimmed.
  expect(livePresetAuthorNote({ ...preset, authorNote: ' 自己写的 ' })).toBe('自己写的')
  expect(livePresetAuthorNote({ ...preset, authorNoteI18n: { 'en-US': 'Mine' } })).toBe('Mine')
})
