import { expect, test, vi } from 'vitest'

const { bridge } = await vi.hoisted(() => import('../../../services/fake-bridge.ts'))

vi.mock('../../../utils/toast.ts')

import { type CameraDesk, replacePlacement } from './camera-commands.ts'
import { CameraStore } from './camera-store.ts'

test('a place that cannot be read is told once: by the one who asked silently, or here', async () => {
  const store = new CameraStore()
  const { id } = store.createCamera({ name: 'Near' }).camera
  const desk = { store, look: async () => null, redraw: () => {} } as unknown as CameraDesk
  const told = async (isSilent: boolean) => [await replacePlacement(desk, id, isSilent), bridge.journal.splice(0)]
  expect([await told(true), await told(false)]).toEqual([
    [null, []],
    [null, ['warning cp.cameras.replaceWithoutPlace']],
  ])
})
