import { expect, test } from 'vitest'
import { permissionQuestion, permissionRefusal } from '../../../../../shared/permission-question.ts'
import { inBoth } from '../../../../../shared/text.ts'
import { type Silence, whyAway } from './panel-away.ts'

const silence: Silence = {
  lastResult: 'VTube Studio connection lost or timed out',
  hasFolder: true,
  isRunning: true,
  wasClosed: false,
  silentFor: 0,
}

test.each<[string, Partial<Silence>, ReturnType<typeof whyAway>]>([
  ['busy with a model', { silentFor: 5000 }, null],
  ['silent for good', { silentFor: 20_000 }, 'off'],
  ['closed', { isRunning: false }, 'closed'],
  ['started by its user', { wasClosed: true, silentFor: 40_000 }, 'starting'],
  ['started without its API', { wasClosed: true, silentFor: 100_000 }, 'off'],
  ['asking', { lastResult: inBoth(permissionQuestion) }, 'asks'],
  ['forbidding', { lastResult: inBoth(permissionRefusal) }, 'refused'],
  ['closed before it was answered', { lastResult: inBoth(permissionQuestion), isRunning: false }, 'closed'],
  ['nowhere to be found', { hasFolder: false, isRunning: false }, 'missing'],
])('a VTube Studio that is %s', (_state, more, reason) => {
  expect(whyAway({ ...silence, ...more })).toBe(reason)
})
