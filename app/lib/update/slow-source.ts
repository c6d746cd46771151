/*
 * Builds the warning about a slow download source in the user's language. The caller reads the
 * answer as a button index, with 1 for switching, so the buttons need the same order in every
 * language.
 */
import type { MessageBox } from '../../../platform/shell/types.ts'
import { inLanguage, type Text } from '../../../shared/text.ts'

/** The second button switches to the next source. */
export function slowSourceBox(source: string, language: keyof Text): MessageBox {
  const { title, slow, current, ways, buttons } = inLanguage(texts, language)
  return { kind: 'warning', title, message: `${slow}\n${current} ${source}`, detail: ways, buttons, cancel: 0 }
}

/**
 * The figures in `slow` repeat `slowAfterMs` and `slowBelowBytes` of the download code and must
 * change together with them.
 */
const texts = {
  title: { zh: '下载速度过慢', en: 'The download is slow', ja: 'ダウンロードに時間がかかっています' },
  slow: {
    zh: '当前源下载速度过慢（30 秒不足 1.5MB）。',
    en: 'This source is very slow (less than 1.5 MB in 30 seconds).',
    ja: 'このダウンロード元は非常に低速です（30 秒で 1.5 MB 未満）。',
  },
  current: { zh: '当前源: 源', en: 'Source', ja: 'ダウンロード元' },
  ways: {
    zh: '可以选择继续等待，或切换到备用源重新下载。',
    en: 'You can go on waiting, or start again from another source.',
    ja: 'このまま待つか、別のダウンロード元からやり直すことができます。',
  },
  buttons: {
    zh: ['继续等待', '切换到备用源'],
    en: ['Keep waiting', 'Try another source'],
    ja: ['このまま待つ', '別のダウンロード元を使う'],
  },
}
