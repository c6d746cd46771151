/*
 * Checks how long toasts stay, from the minimum of their type and from the length of their text.
 */
import { expect, test } from 'vitest'
import { readingMs, resolveToastDuration } from './toast.ts'

// "constructor" exists on every plain object by inheritance, so it must fall back to the time for
// info.
test.each([
  ['success', undefined, 5000],
  ['info', 0, 5000],
  ['warning', 9000, 15_000],
  ['warning', 30_000, 30_000],
  ['Error', -1, 30_000],
  ['error', '60000', 60_000],
  ['error', Number.POSITIVE_INFINITY, 30_000],
  ['notice', 'soon', 5000],
  ['constructor', undefined, 5000],
  ['', null, 5000],
])('shows a toast of type "%s" asked for %s ms for %i ms', (type, requested, expected) => {
  expect(resolveToastDuration(type, requested)).toBe(expected)
})

test('a toast with a long text stays longer, in any language', () => {
  const short = ['Model switched: Ember', '模型切换成功: Ember'].map(readingMs)
  expect(Math.max(...short)).toBeLessThan(5000)
  // The English text has 270 characters at 50 ms, or 13,500 ms; the Chinese one has 120 at 120 ms,
  // or 14,400 ms.
  const long = ['The licence comes by mail. '.repeat(10), '审核通过后会收到《授权书已下发》的邮件；'.repeat(6)].map(
    readingMs,
  )
  expect(Math.min(...long)).toBeGreaterThan(12_000)
})
