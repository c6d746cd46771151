/*
 * Checks the reason that `whyAway` gives for each state of VTube Studio, with null for a silence
 * that is still tolerated.
 */
import { expect, test } from 'vitest'
import { type Silence, whyAway } from './panel-away.ts'

const silence: Silence = {
  lastReason: 'connection',
  hasFolder: true,
  isRunning: true,
  wasClosed: false,
  silentFor: 0,
}

// Each row names only the fields that differ from `silence`. The row with both `permission_asked`
// and `isRunning: false` fixes the precedence: being closed outweighs an open question.
test.each<[string, Partial<Silence>, ReturnType<typeof whyAway>]>([
  ['busy with a model', { silentFor: 5000 }, null],
  ['silent for good', { silentFor: 20_000 }, 'off'],
  ['closed', { isRunning: false }, 'closed'],
  ['started by its user', { wasClosed: true, silentFor: 40_000 }, 'starting'],
  ['started without its API', { wasClosed: true, silentFor: 100_000 }, 'off'],
  ['asking', { lastReason: 'permission_asked' }, 'asks'],
  ['forbidding', { lastReason: 'permission_refused' }, 'refused'],
  ['closed before it was answered', { lastReason: 'permission_asked', isRunning: false }, 'closed'],
  ['nowhere to be found', { hasFolder: false, isRunning: false }, 'missing'],
])('a VTube Studio that is %s', (_state, more, reason) => {
  expect(whyAway({ ...silence, ...more })).toBe(reason)
})
