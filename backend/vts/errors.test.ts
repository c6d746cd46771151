/*
 * Checks the machine-readable reasons that failures of VTube Studio carry, for lost connections
 * and for refusals by error code.
 */
import { expect, test } from 'vitest'
import { failureOf } from '../failures.ts'
import { ApiClosed, ConnectionLost, VtsRefusal } from './errors.ts'

test('callers can tell a lost connection and an empty stage from all other failures', () => {
  const losses = [new ConnectionLost('x'), new ApiClosed('x')].map(failureOf)
  expect(losses).toMatchObject([{ reason: 'connection' }, { reason: 'api_closed' }])
  // The message names both causes on purpose: the reason must come from the code alone.
  const reasonFor = (errorID: number) => failureOf(new VtsRefusal(errorID, 'Connection timeout, no model'))?.reason
  const ids = Array.from({ length: 1300 }, (_, errorID) => errorID)
  expect(ids.filter(errorID => reasonFor(errorID) === 'connection')).toEqual([1])
  expect(ids.filter(errorID => reasonFor(errorID) === 'no_model')).toEqual([201, 250, 300, 652, 700])
})
