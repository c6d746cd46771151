import { expect, test, vi } from 'vitest'

const { bridge } = await vi.hoisted(() => import('../../../services/fake-bridge.ts'))

vi.mock('../../../utils/toast.ts')

import { type CameraCommandContext, replacePlacement, saveCamera } from './camera-commands.ts'
import { CameraStore } from './camera-store.ts'

test('a place that cannot be read is told once: by the one who asked silently, or here', async () => {
  const store = new CameraStore()
  const { id } = store.createCamera({ name: 'Near' }).camera
  const desk = { store, look: async () => null, redraw: () => {} } as unknown as CameraCommandContext
  const told = async (isSilent: boolean) => [await replacePlacement(desk, id, isSilent), bridge.journal.splice(0)]
  expect([await told(true), await told(false)]).toEqual([
    [null, []],
    [null, ['warning cp.cameras.replaceWithoutPlace']],
  ])
})

test('a camera with expressions is not saved without them when VTube Studio does not say which are on', async () => {
  const store = new CameraStore()
  const look = async () => ({ positionX: 0, positionY: 0, rotation: 0, size: 0 })
  const desk = {
    store,
    look,
    redraw: () => {},
    stage: { activeExpressions: async () => null },
  } as unknown as CameraCommandContext
  const answer = { name: 'Near', seconds: 1, guide: null }
  const save = async (withExpressions: boolean) => [
    (await saveCamera(desk, { ...answer, withExpressions }))?.expressionIds ?? null,
    bridge.journal.splice(0),
  ]
  expect([await save(true), await save(false)]).toEqual([
    [null, ['warning cp.cameras.saveWithoutExpressions']],
    [[], ['success cp.camSaved']],
  ])
})
