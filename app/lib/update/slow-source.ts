import type { MessageBox } from '../../../platform/shell/types.ts'
import type { Text } from '../../../shared/text.ts'

/** The second button switches to the next source. */
export function slowSourceBox(source: string, language: keyof Text): MessageBox {
  const { title, slow, current, ways, buttons } = texts[language]
  return { kind: 'warning', title, message: `${slow}\n${current} ${source}`, detail: ways, buttons, cancel: 0 }
}

const texts = {
  zh: {
    title: '下载速度过慢',
    slow: '当前源下载速度过慢（30 秒不足 1.5MB）。',
    current: '当前源: 源',
    ways: '可以选择继续等待，或切换到备用源重新下载。',
    buttons: ['继续等待', '切换到备用源'],
  },
  en: {
    title: 'The download is slow',
    slow: 'This source is very slow (less than 1.5 MB in 30 seconds).',
    current: 'Source',
    ways: 'You can go on waiting, or start again from another source.',
    buttons: ['Keep waiting', 'Try another source'],
  },
  ja: {
    title: 'ダウンロードに時間がかかっています',
    slow: 'このダウンロード元は非常に低速です（30 秒で 1.5 MB 未満）。',
    current: 'ダウンロード元',
    ways: 'このまま待つか、別のダウンロード元からやり直すことができます。',
    buttons: ['このまま待つ', '別のダウンロード元を使う'],
  },
} as const
