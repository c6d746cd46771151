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

test('a full disk is told once, tried again, and told when it is over', async () => {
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

test('what passes at once is not told', async () => {
  const storage = useFakeStorage({ diskFull: true })
  await storeChanges([])
  storage.diskFull = false
  await vi.advanceTimersByTimeAsync(60_000)
  expect(told).toEqual([])
})
