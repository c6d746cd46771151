/*
 * Checks which recorded key changes still count as waiting, judged by the keys in the model's file
 * and the time of its last load. Each test records two writes in a row with `rememberWrites`, then
 * asks `pendingWrites` with a file content of its choice.
 */
import { afterAll, expect, test } from 'vitest'
import { useOwnApplicationData } from './fixtures/bridge.ts'
import { noPendingWrites, pendingWrites, rememberWrites } from './model-file-record.ts'

afterAll(useOwnApplicationData())

const model = (Trigger1: string) => ({ Hotkeys: [{ HotkeyID: 'a', Triggers: { Trigger1 } }] })

test('keys that were taken back before VTube Studio had them wait for nothing', async () => {
  const change = { kind: 'triggers', action: 'changed', hotkeyID: 'a' } as const
  await rememberWrites('n', model('A'), { model: model('F9'), changes: [change] })
  // The first write noted A as the oldest known keys. Going back to A matches them, so the entry
  // is deleted instead of replaced.
  await rememberWrites('n', model('F9'), { model: model('A'), changes: [change] })
  expect(await pendingWrites({ modelID: 'n', timeSinceModelLoaded: 1000 }, model('A'))).toEqual(noPendingWrites)
})

test.each([
  { file: 'F9', loadedAfter: false, waits: true, name: 'written, but not loaded yet' },
  { file: 'F9', loadedAfter: true, waits: false, name: 'loaded' },
  { file: 'A', loadedAfter: true, waits: true, name: 'saved over' },
  { file: 'B', loadedAfter: false, waits: true, name: 'saved over with keys that were never loaded either' },
  { file: 'X', loadedAfter: true, waits: false, name: 'replaced by the user in VTube Studio' },
])('keys that were $name: waiting $waits', async ({ file, loadedAfter, waits }) => {
  const change = { kind: 'triggers', action: 'changed', hotkeyID: 'a' } as const
  await rememberWrites('m', model('A'), { model: model('B'), changes: [change] })
  // The entry now wants F9 and has A and B as earlier keys: either of these in the file means
  // saved over, while X is a newer choice.
  await rememberWrites('m', model('B'), { model: model('F9'), changes: [change] })
  // A negative age puts the load one second after the writes, a positive one before them.
  const timeSinceModelLoaded = loadedAfter ? -1000 : 1000
  const { triggers } = await pendingWrites({ modelID: 'm', timeSinceModelLoaded }, model(file))
  expect(triggers.get('a')?.Trigger1).toBe(waits ? 'F9' : undefined)
  // Keys that were settled once must not be restored when the user returns to the old ones
  const later = await pendingWrites({ modelID: 'm', timeSinceModelLoaded }, model('A'))
  expect(later.triggers.size).toBe(waits ? 1 : 0)
})
