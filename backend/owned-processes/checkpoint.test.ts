/*
 * Gives `parseCheckpoint` printed output and compares the outcome, or the error, as text. Together
 * the cases show that a plain success may leave out its confirmations, while a recovered one must
 * state that the VFS was unmounted.
 */
import { expect, test } from 'vitest'
import { parseCheckpoint } from './checkpoint.ts'

const done = { success: true, cacheCommitted: true, vfsUnmounted: true }
const recovered = { success: true, runtimeRecovered: true, vfsUnmounted: true }
/**
 * Without a zone these are read as local time and formatted as local time, so the expected dates
 * hold in any time zone.
 */
const [early, late] = ['2024-05-01T10:00:00', '2024-05-02T09:30:00']

test.each([
  ['saved', [done]],
  ['saved', [{ success: true }]],
  ['saved', [{ success: true, data: { ...done, cacheCommitted: true } }, { type: 'progress' }]],
  ['saved', [{ ...recovered, fallbackCache: { state: 'ABSENT ' } }]],
  ['recovered: ', [recovered]],
  ['recovered: ', [{ ...recovered, fallbackCache: { state: 'partial', savedAt: early } }]],
  ['recovered: 2024-05-01 10:00', [{ ...recovered, fallbackCache: { state: 'verified', savedAt: early } }]],
  [
    'recovered: 2024-05-01 10:00 - 2024-05-02 09:30',
    [{ success: true, data: { ...recovered, recoveryResult: { fallbackCache: times('verified') } } }],
  ],
  ['did not confirm both', [{ ...done, vfsUnmounted: false }]],
  ['did not confirm VFS unmount', [{ success: true, runtimeRecovered: true }]],
  ['did not report', [done, { success: false }]],
  ['did not report', [{ type: 'progress' }]],
])('%s: %j', (expected, lines) => {
  // Lines that aren't JSON must be skipped, and the carriage returns trimmed. The last line with a
  // `success` member decides, so a later failure overrides `done`.
  const text = ['a note', '{ no json }', ...lines.map(line => JSON.stringify(line))].join('\r\n')
  expect(outcomeOf(text)).toContain(expected)
})

function times(state: string) {
  return { state, oldestSavedAt: early, newestSavedAt: late }
}

function outcomeOf(text: string): string {
  try {
    const checkpoint = parseCheckpoint(text)
    return checkpoint.outcome === 'saved' ? 'saved' : `recovered: ${checkpoint.savedAt}`
  } catch (error) {
    return String(error)
  }
}
