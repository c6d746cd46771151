import { expect, test } from 'vitest'
import { ConnectionLost, failureOf, VtsRefusal } from './errors.ts'

test('callers can tell a lost connection and an empty stage from all other failures', () => {
  expect(failureOf(new ConnectionLost('x'))).toMatchObject({ reason: 'connection' })
  const reasonFor = (errorID: number) => failureOf(new VtsRefusal(errorID, 'Connection timeout, no model'))?.reason
  const ids = Array.from({ length: 1300 }, (_, errorID) => errorID)
  expect(ids.filter(errorID => reasonFor(errorID) === 'connection')).toEqual([1])
  expect(ids.filter(errorID => reasonFor(errorID) === 'no_model')).toEqual([201, 250, 300, 652, 700])
})
