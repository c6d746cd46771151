/*
 * Checks which problem is reported for a VTube Studio that doesn't answer. Each row changes a few
 * facts of one common silence and names the expected result, where null means that it is too early
 * to tell.
 */
import { expect, test } from 'vitest'
import { problemOf, type Silence } from './vts-problem-monitor.ts'

const lost = { success: false, reason: 'connection' }
const shut = { ...lost, reason: 'api_closed' }
/**
 * Describes a VTube Studio that has run for ten minutes and has only just gone silent, so neither
 * the limit for loading nor the one for starting decides by accident.
 */
const silence: Silence = {
  lastFailure: lost,
  hasFolder: true,
  isDiskAway: false,
  isRunning: true,
  hasAnswered: false,
  wasClosed: false,
  isApiOff: false,
  silentFor: 0,
  runsFor: 600_000,
}

test.each<[string, Partial<Silence>, ReturnType<typeof problemOf>]>([
  ['busy with a model', { silentFor: 5000 }, null],
  ['silent for good', { silentFor: 20_000 }, 'failed'],
  ['closed', { isRunning: false }, 'closed'],
  ['started by its user', { wasClosed: true, runsFor: 40_000 }, 'starting'],
  ['still starting when the panel is opened', { lastFailure: shut, runsFor: 40_000, silentFor: 30_000 }, 'starting'],
  ['switched off for plugins right after its start', { lastFailure: shut, hasAnswered: true, runsFor: 40_000 }, null],
  ['running without its API', { lastFailure: shut, silentFor: 20_000 }, 'off'],
  ['known to have its API off', { lastFailure: shut, isApiOff: true, runsFor: 5000 }, 'off'],
  ['asking', { lastFailure: { success: false, reason: 'permission_asked' } }, 'asks'],
  ['forbidding', { lastFailure: { success: false, reason: 'permission_refused' } }, 'refused'],
  ['there, but not the drive', { lastFailure: { success: false, reason: 'drive_letter_in_use' } }, 'failed'],
  ['closed before it was answered', { lastFailure: lost, isRunning: false }, 'closed'],
  ['on a disk that is not connected', { isDiskAway: true, isRunning: false }, 'disk-away'],
  ['nowhere to be found', { hasFolder: false, isRunning: false }, 'missing'],
])('a VTube Studio that is %s', (_state, more, reason) => {
  // The row is spread last, so its facts replace the common ones.
  expect(problemOf({ ...silence, ...more })).toBe(reason)
})
