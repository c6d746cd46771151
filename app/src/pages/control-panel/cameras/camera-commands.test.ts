/*
 * Checks saving and replacing cameras with a real store but a pretend model and stage. `look`
 * stands in for VTube Studio and returns a placement or null. What the commands tell the user ends
 * up in the journal of the bridge, which the tests empty as they read it, so that one case doesn't
 * see the messages of another.
 */
import { expect, test, vi } from 'vitest'

/**
 * Hoisted, so that the bridge is loaded before the modules imported below.
 */
const { bridge } = await vi.hoisted(() => import('../../../services/fake-bridge.ts'))

vi.mock('../../../utils/toast.ts')

import { BODY_TYPE_PRESETS } from './body-types.ts'
import { type CameraCommandContext, replacePlacement, saveCamera } from './camera-commands.ts'
import type { CameraRecord } from './camera-record.ts'
import { CameraStore } from './camera-store.ts'

test('a camera brings the model back to exactly where it was saved, and fits it to another build', async () => {
  const store = new CameraStore()
  // `look` reads this variable at each call, so assigning a new placement moves the model.
  let seen = { positionX: 0.2, positionY: -1, rotation: 350, size: -40 }
  const context = { store, look: async () => seen, redraw: () => {} } as unknown as CameraCommandContext
  const returnsTo = (id: string) => {
    const { positionX, positionY, ...others } = store.placementFor(store.getCamera(id) as CameraRecord)
    // Adding and subtracting hundredths leaves tiny floating-point errors, which rounding to nine
    // decimals removes.
    return { positionX: Number(positionX.toFixed(9)), positionY: Number(positionY.toFixed(9)), ...others }
  }

  store.setGlobalBodyType(BODY_TYPE_PRESETS.adult)
  const answer = { name: 'Near', seconds: 1, guide: null, withExpressions: false }
  const { id } = (await saveCamera(context, answer)) as CameraRecord
  expect(returnsTo(id)).toEqual(seen)
  store.setGlobalBodyType(null)
  // The camera was stored without the `adult` offsets of 3 and 5: -1 - 0.03 is -1.03 and -40 - 5
  // is -45. With these offsets in force, the model returned to the place seen.
  expect(returnsTo(id)).toEqual({ ...seen, positionY: -1.03, size: -45 })

  // The camera now has offsets of its own. Taking them out moves x from -0.4 to -0.9 and rotation
  // from 10 to -80; adding them again must give the place seen.
  store.updateCamera(id, { bodyTypeAdjustments: { ...BODY_TYPE_PRESETS.chibi, xOffset: 50, rotationOffset: 90 } })
  seen = { positionX: -0.4, positionY: 0.6, rotation: 10, size: 12 }
  await replacePlacement(context, id, true)
  expect(returnsTo(id)).toEqual(seen)
  bridge.journal.splice(0)
})

test('replacing a camera warns that the position of the model cannot be read, except when called silently', async () => {
  const store = new CameraStore()
  const { id } = store.createCamera({ name: 'Near' }).camera
  const desk = { store, look: async () => null, redraw: () => {} } as unknown as CameraCommandContext
  // The elements are evaluated in order, so the journal is read after the command has ended.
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
    // `activeExpressions` is the only member of the stage that saving uses, and only when
    // expressions are asked for.
    redraw: () => {},
    stage: { activeExpressions: async () => null },
  } as unknown as CameraCommandContext
  const answer = { name: 'Near', seconds: 1, guide: null }
  const save = async (withExpressions: boolean) => [
    (await saveCamera(desk, { ...answer, withExpressions }))?.expressionIds ?? null,
    bridge.journal.splice(0),
  ]
  // Null stands for a camera that wasn't saved, the empty list for one saved without expressions.
  expect([await save(true), await save(false)]).toEqual([
    [null, ['warning cp.cameras.saveWithoutExpressions']],
    [[], ['success cp.camSaved']],
  ])
})
