/*
 * Checks which `reason` a failure gets, both from the words of another backend's answer and from
 * the bridge's own errors. The tests switch the shared `CONFIG` to choose the kind of backend.
 */
import { afterEach, expect, test } from 'vitest'
import { CONFIG } from '../shared.ts'
import { bridgeErrors, bridgeFailure, withReason } from './errors.ts'

afterEach(() => {
  // `CONFIG` is one object for the whole module, so a changed value would leak into the tests that
  // expect our own backend.
  CONFIG.isOwnBackend = true
})

test.each([
  ['a closed connection', { error: 'WebSocket closed' }, 'connection'],
  ['a late answer, in another form', { success: false, message: 'Request timed out' }, 'connection'],
  ['a failure that is described in its data', { success: false, data: { error: 'VTS API连接断开' } }, 'connection'],
  ['an empty stage', { success: false, error: '当前没有加载模型' }, 'no_model'],
  ['a refusal', { success: false, error: 'Request refused' }, 'refused'],
  [
    'a reason of its own',
    { success: false, error: 'Drive timeout', reason: 'dokan_not_installed' },
    'dokan_not_installed',
  ],
  ['anything else', { success: false, error: 'No such hotkey' }, undefined],
  ['a success', { success: true, message: 'connected' }, undefined],
])('an answer of another backend gets its reason from its words: %s', (_what, answer, reason) => {
  CONFIG.isOwnBackend = false
  expect(withReason({ ...answer })).toEqual({ ...answer, ...(reason ? { reason } : {}) })
})

test('an answer of our own backend keeps its reason, whatever words it uses', () => {
  // "connection" contains the search word "connect", so another backend's answer would get a
  // reason here. `toBe` also checks that no copy is made.
  const offline = { success: false, error: 'Check your connection' }
  expect(withReason(offline)).toBe(offline)
})

test('a bridge that ends or pauses counts as a lost connection, an error in our own code does not', () => {
  const errors = [bridgeErrors.exited(1, null, []), bridgeErrors.paused(), new TypeError('undefined')]
  expect(errors.map(error => bridgeFailure(error).reason)).toEqual(['connection', 'connection', undefined])
})
