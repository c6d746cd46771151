/*
 * Runs one `VtsPresence` through five checks that never find VTube Studio, so that only a new
 * `preparedAt` can set its count back.
 */
import { expect, test } from 'vitest'
import type { RuntimeRecord } from './record.ts'
import { VtsPresence } from './watchdog-vts.ts'

test('preparing the runtime again restarts the time that the watchdog waits for VTube Studio', async () => {
  const runtime: RuntimeRecord = {
    vtsFolder: '/nowhere',
    letter: 'O',
    mode: 'drive',
    session: '',
    program: '',
    plainTextures: true,
    resident: false,
    preparedAt: 1,
    isOnDisk: false,
    models: [],
    damaged: {},
  }
  const vts = new VtsPresence()
  const missed: number[] = []
  // The first 1 gives 0 because it differs from the counter's initial 0.
  for (const preparedAt of [1, 1, 1, 2, 2]) {
    await vts.check({ ...runtime, preparedAt })
    missed.push(vts.missedChecks)
  }
  expect(missed).toEqual([0, 1, 2, 0, 1])
})
