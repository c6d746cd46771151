import { expect, test } from 'vitest'
import { flatAnswer } from './service-answer.ts'

const outer = { success: true, code: 'OK' }

test.each<[string, unknown, unknown]>([
  ['a failure inside', { ...outer, data: { success: false, error: 'e', a: 1 } }, { success: false, error: 'e', a: 1 }],
  ['a failure outside', { success: false, error: 'o', data: { success: true } }, { success: false, error: 'o' }],
  ['members inside', { ...outer, data: { profile: {}, code: 'X' } }, { success: true, profile: {}, code: 'X' }],
  ['a list', { ...outer, data: [1] }, { ...outer, data: [1] }],
  ['no data', { success: false, error: 'e' }, { success: false, error: 'e' }],
  ['a bare list', [1], [1]],
])('%s', (_case, result, expected) => {
  expect(flatAnswer(result, ['error'])).toMatchObject(expected as object)
})

test('a message inside is a reason only where the caller says so', () => {
  const result = { success: true, error: 'outer', data: { success: false, message: 'inner' } }
  expect(flatAnswer(result, ['error'])).toMatchObject({ success: false, error: 'outer' })
  expect(flatAnswer(result, ['error', 'message'])).toMatchObject({ success: false, error: 'inner' })
})
