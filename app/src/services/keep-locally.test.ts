/*
 * Tests which entries give way when a record is written to a full local storage, using a small
 * fake.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { keepLocally } from './keep-locally.ts'

/**
 * Counts the characters of values, not of keys. The three entries take 40 + 20 + 40, so the
 * storage starts out full.
 */
const room = 100
let stored: Record<string, string>

/** Like local storage: the entries are its own members, and its space is limited. */
beforeEach(() => {
  stored = {
    vessarine_config: 'c'.repeat(40),
    'models.catalog.cache::D:\\VTS': 'm'.repeat(20),
    cp_control_panel_state: 's'.repeat(40),
  }
  const methods = {
    getItem: (key: string) => stored[key] ?? null,
    removeItem: (key: string) => delete stored[key],
    setItem(key: string, text: string) {
      const others = Object.entries(stored).filter(([name]) => name !== key)
      if (others.reduce((sum, [, value]) => sum + value.length, text.length) > room) throw new Error('full')
      stored[key] = text
    },
  }
  vi.stubGlobal(
    'localStorage',
    new Proxy(methods, {
      ownKeys: () => Object.keys(stored),
      // `Object.keys` skips names without an enumerable descriptor, and a proxy may report a
      // property that its target lacks only as configurable.
      getOwnPropertyDescriptor: () => ({ enumerable: true, configurable: true }),
    }),
  )
})
afterEach(() => vi.unstubAllGlobals())

// 20 characters fit once the catalogue is gone: 40 + 40 + 20 = 100. 60 need the panel state's
// space too: 40 + 60 = 100.
test.each([
  [20, 'vessarine_config cp_control_panel_state keys'],
  [60, 'vessarine_config keys'],
])('a record of %i characters deletes only as many copies from a full local storage as it needs', (length, kept) => {
  keepLocally('keys', 'k'.repeat(length))
  expect(Object.keys(stored).join(' ')).toBe(kept)
})

// With both copies gone, 40 + 61 still exceeds 100, so the storage's error comes through.
test('a record that is longer than local storage fails', () => {
  expect(() => keepLocally('keys', 'k'.repeat(61))).toThrow('full')
})
