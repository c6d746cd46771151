/*
 * Checks the order and the times at which steps without start times reach a fake stage. Each test
 * plays short texts through the host's executor and compares the journal, whose entries begin with
 * the milliseconds passed.
 */
import { beforeEach, expect, test, vi } from 'vitest'

// Hoisted above the static imports, so the fake bridge starts loading before the modules under
// test.
vi.hoisted(() => import('../../../../services/fake-bridge.ts'))

import { type FakeHost, fakeStage, moduleOf } from '../fake-host.ts'

vi.mock('../../../../utils/toast.ts')

let host: FakeHost

beforeEach(() => {
  host = fakeStage()
})

/** Plays steps without times, such as `item hat`. */
async function play(...steps: readonly string[]) {
  host.startJournal()
  const run = host.executor.run({
    steps: steps.map((text, index) => {
      const [type = '', targetId = ''] = text.split(' ')
      return { id: `${index}`, type, moduleId: moduleOf(type), targetId, waitDuration: 1 }
    }),
  })
  // The clock must move before the run is awaited, or its pauses would never end.
  await vi.advanceTimersByTimeAsync(20_000)
  await run
  return host.journal
}

test('steps run together up to the next wait, the last of each group in the place of the first', async () => {
  // The first group takes 20 ms and the wait 1000, hence 1020 for the scarf.
  expect(await play('camera far', 'item hat', 'camera near', 'wait -', 'item scarf')).toEqual([
    '0 camera near',
    '0 item hat',
    '1020 item scarf',
  ])
})

test('a model runs alone, and lighting at the end of its phase', async () => {
  // Lighting stands before the scarf in the list, yet starts 20 ms after it, once the scarf has
  // ended.
  expect(await play('item hat', 'model yuzu', 'co_light sunset', 'item scarf')).toEqual([
    '0 item hat',
    '20 model yuzu',
    '2540 yuzu is there',
    '2540 item scarf',
    '2560 lighting sunset',
  ])
})

test('nothing follows lighting that failed', async () => {
  host.answers.set('sunset', { success: false })
  expect(await play('co_light sunset', 'wait -', 'item scarf')).toEqual(['0 lighting sunset'])
})

test('what is gone from its tab is passed over, unless the step itself knows enough', async () => {
  for (const tab of host.tabs.values()) for (const id of ['a', 'b', 'c', 'd']) tab.missing.add(id)
  expect(await play('expression a', 'item b', 'camera c', 'postfx d')).toEqual(['0 item b'])
})
