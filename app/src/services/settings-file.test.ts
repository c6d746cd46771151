import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useFakeStorage } from './fake-storage.ts'
import { onSavingState, storeChanges } from './settings-file.ts'

const told: string[] = []

beforeEach(() => {
  vi.useFakeTimers()
  told.length = 0
  onSavingState(state => told.push(state))
})

afterEach(() => vi.useRealTimers())

test('the user hears once that settings can’t be saved on a full disk, and again when they are', async () => {
  const storage = useFakeStorage({ diskFull: true })
  expect(await storeChanges([])).toBe(false)
  expect(await storeChanges([])).toBe(false)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(told).toEqual(['disk full'])
  storage.diskFull = false
  await vi.advanceTimersByTimeAsync(5000)
  expect(told).toEqual(['disk full', 'works'])
  await vi.advanceTimersByTimeAsync(60_000)
  expect(vi.getTimerCount()).toBe(0)
})

test('the user hears nothing when settings are saved at the second try', async () => {
  const storage = useFakeStorage({ diskFull: true })
  await storeChanges([])
  storage.diskFull = false
  await vi.advanceTimersByTimeAsync(60_000)
  expect(told).toEqual([])
})
