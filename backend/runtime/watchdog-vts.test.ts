import { expect, test } from 'vitest'
import type { RuntimeRecord } from './record.ts'
import { VtsWatch } from './watchdog-vts.ts'

test('a launch that prepares the runtime anew gives VTube Studio new time to come', async () => {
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
  const vts = new VtsWatch()
  const missed: number[] = []
  for (const preparedAt of [1, 1, 1, 2, 2]) {
    await vts.look({ ...runtime, preparedAt })
    missed.push(vts.missed)
  }
  expect(missed).toEqual([0, 1, 2, 0, 1])
})
