import { expect, test, vi } from 'vitest'

await vi.hoisted(() => import('./fake-bridge.ts'))

import type { Language } from '../config/features.ts'
import { useTexts } from '../i18n/use-texts.ts'
import { i18n } from './i18n.ts'
import { retold } from './retold.ts'
import { inUserLanguage, learnTexts } from './user-language.ts'

const said: readonly (() => string)[] = [
  () => i18n.t('models.pleaseSetVts'),
  () => i18n.t('models.launchSwitched', { model: 'Mochi: {reason}' }),
  () => i18n.t('cp.allItemsUnloaded', { count: 3 }),
  () => i18n.t('models.loadFailed', { reason: inUserLanguage('未找到目标模型') }),
  () => `${i18n.t('cp.share.exportFailed')}: ${inUserLanguage('正忙')}`,
  () => `${i18n.t('models.reset.oneDone', { model: 'Mochi' })}\n\n${i18n.t('models.reset.launchAgain')}`,
  () => `复制失败: ${inUserLanguage('正忙')}`,
  () => 'D:\\VTS',
]
const languages: readonly Language[] = ['en-US', 'ja-JP', 'zh-CN']

test.each(languages.flatMap(before => languages.map(now => [before, now] as const)))(
  'what was said in %s is said again in %s',
  async (before, now) => {
    learnTexts({ error: '正忙', error_en: 'Busy', error_ja: '処理中' })
    await useTexts(before)
    const earlier = said.map(say => say())
    await useTexts(now)
    expect(earlier.map(text => inUserLanguage(retold(text, before)))).toEqual(said.map(say => inUserLanguage(say())))
  },
)
