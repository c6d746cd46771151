/*
 * Checks how `VersionedCache` and `SingleFlightByKey` share work between callers. The cache keeps
 * a value after its read has ended, while a flight is forgotten once it settles.
 */
import { expect, test, vi } from 'vitest'
import { SingleFlightByKey } from './single-flight.ts'
import { VersionedCache } from './versioned-cache.ts'

test('reads again only what has another version, and once for all who ask meanwhile', async () => {
  // Returns its own call number, since the mock records a call before running it. Equal results
  // therefore mean a shared read.
  const read = vi.fn(async () => read.mock.calls.length)
  const remembered = new VersionedCache<number>()
  const ask = (name: string, version: string) => remembered.get(name, version, read)
  expect(await Promise.all([ask('a', '1'), ask('a', '1'), ask('b', '1')])).toEqual([1, 1, 2])
  expect([await ask('a', '1'), await ask('a', '2'), await ask('b', '1')]).toEqual([1, 3, 2])
})

test('a failed reading is not remembered, and does not take away a newer one', async () => {
  const remembered = new VersionedCache<string>()
  const failed = remembered.get('a', '1', () => Promise.reject(new Error('busy')))
  // Replaces the entry before the rejection is handled. The cleanup then finds an entry that isn't
  // its own and leaves it.
  const newer = remembered.get('a', '2', async () => 'read')
  await expect(failed).rejects.toThrow('busy')
  expect(await newer).toBe('read')
  expect(await remembered.get('a', '2', async () => 'read again')).toBe('read')
  // A name holds one version at a time, so going back to an earlier version reads again.
  expect(await remembered.get('a', '1', async () => 'old again')).toBe('old again')
})

test('calls share the run of their own key, until it has settled', async () => {
  const flights = new SingleFlightByKey<string>()
  const run = vi.fn(async (text: string) => text)
  const ask = (key: string, text: string) => flights.run(key, () => run(text))
  // The second caller gets '1', because its own operation is never run while the key is busy.
  expect(await Promise.all([ask('a', '1'), ask('a', '2'), ask('b', '3')])).toEqual(['1', '1', '3'])
  expect(await ask('a', '4')).toBe('4')
  // A rejection must free the key too, or the next call would receive the old error.
  await expect(flights.run('a', () => Promise.reject(new Error('gone')))).rejects.toThrow('gone')
  expect(await ask('a', '5')).toBe('5')
})
