/*
 * Checks that the error about missing disk space, put into the user's language, matches one whole
 * pattern in each of three languages.
 */
import { expect, test } from 'vitest'
import { assertUpdateDownloadSpace } from '../../lib/update/disk-space.ts'
import { useTexts } from '../i18n/use-texts.ts'
import { inUserLanguage } from '../services/user-language.ts'

test.each([
  ['zh-CN', /^更新临时盘 .*空间不足.*后重试。$/],
  ['en-US', /^Not enough free space .* try again\.$/],
  ['ja-JP', /^一時ドライブ .*お試しください。$/],
] as const)('an update that fails on a full disk says so in one language: %s', async (language, text) => {
  await useTexts(language)
  // 2 ** 52 exceeds any ordinary disk, so the promise rejects and `catch` yields the message.
  const reason = await assertUpdateDownloadSpace('.', 2 ** 52).catch(error => error.message)
  expect(inUserLanguage(reason)).toMatch(text)
})
