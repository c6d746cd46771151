/*
 * Checks what a cancelled layer dialog leaves on stage. The mocked dialog closes without an
 * answer, so each case runs through the preview's load and then its undo, and the last journal
 * entry shows how it ended.
 */
import { beforeEach, expect, test, vi } from 'vitest'

const { bridge } = await vi.hoisted(() => import('../../../services/fake-bridge.ts'))

vi.mock('../../../utils/toast.ts')
// The user cancels each dialog at once
vi.mock('../../../components/modal.ts', () => ({ showModal: async () => undefined }))

import { itemOf, startItemsTest } from './fake-items.ts'
import { ItemController } from './item-controller.ts'
import { openLayerDialog } from './layer-dialog.ts'

beforeEach(() => {
  startItemsTest({ checkVtsRunning: { success: true, vts_running: true } })
  return () => vi.unstubAllGlobals()
})

/**
 * Answer to a removal that worked.
 */
const taken = { success: true, unloadedCount: 1 }

// The number is the `unloadedCount` of the load. With 1, the load replaced an instance that was
// already there, so no removal may follow and 'cpLoadItem' stays last.
test.each([
  ['an item that was off stage goes again', 0, taken, 'cpUnloadItem'],
  ['one that came on stage unseen stays there', 1, taken, 'cpLoadItem'],
  ['one that VTube Studio keeps is told of', 0, { success: false, error: 'busy' }, 'warning cp.itemUnloadFailed: busy'],
])('after a cancelled preview %s', async (_what, unloadedCount, unloaded, last) => {
  Object.assign(bridge.answers, {
    cpLoadItem: { success: true, instanceID: 'a', unloadedCount },
    cpUnloadItem: unloaded,
  })
  const items = new ItemController(() => {})
  items.known.items = [itemOf('fan.png')]
  await openLayerDialog(items, 'fan.png')
  items.unwatch()
  expect(bridge.journal.at(-1)).toBe(last)
})
