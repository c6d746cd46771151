import { afterEach, expect, test } from 'vitest'
import { CONFIG } from '../shared.ts'
import { bridgeErrors, bridgeFailure, withReason } from './errors.ts'

afterEach(() => {
  CONFIG.isOwnBackend = true
})

test.each([
  ['a closed connection', { error: 'WebSocket closed' }, 'connection'],
  ['a late answer, in another form', { success: false, message: 'Request timed out' }, 'connection'],
  ['one that says it below', { success: false, data: { error: 'VTS API连接断开' } }, 'connection'],
  ['an empty stage', { success: false, error: '当前没有加载模型' }, 'no_model'],
  ['a refusal', { success: false, error: 'Request refused' }, 'refused'],
  [
    'a reason of its own',
    { success: false, error: 'Drive timeout', reason: 'dokan_not_installed' },
    'dokan_not_installed',
  ],
  ['anything else', { success: false, error: 'No such hotkey' }, undefined],
  ['a success', { success: true, message: 'connected' }, undefined],
])('another backend tells in words of %s', (_what, answer, reason) => {
  CONFIG.isOwnBackend = false
  expect(withReason({ ...answer })).toEqual({ ...answer, ...(reason ? { reason } : {}) })
})

test('our own backend gives the reason itself, whatever words it uses', () => {
  const offline = { success: false, error: 'Check your connection' }
  expect(withReason(offline)).toBe(offline)
})

test('whatever befalls the bridge is a lost connection, a fault of ours is none', () => {
  const errors = [bridgeErrors.exited(1, null, []), bridgeErrors.paused(), new TypeError('undefined')]
  expect(errors.map(error => bridgeFailure(error).reason)).toEqual(['connection', 'connection', undefined])
})
