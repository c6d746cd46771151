/*
 * Checks when the user has to set up a preset's cameras for their own model. The tests follow the
 * real sequence: registering puts a preset's cameras into the store, and marking them as
 * calibrated ends the need for setup. They cover updates, official cameras shared between presets,
 * equal names from different creators, and deletion.
 */
import { beforeEach, expect, test, vi } from 'vitest'

vi.hoisted(() => import('../../../services/fake-bridge.ts'))

import { blankState } from '../../../services/cp-state.ts'
import { cpStateStore } from '../../../services/cp-state-store.ts'
import { useFakeStorage } from '../../../services/fake-storage.ts'
import { CameraStore } from '../../control-panel/cameras/camera-store.ts'
import { registerCameraDependencies } from '../cameras/register-cameras.ts'
import { presetOf, settingOf } from '../fake-presets.ts'
import { markCameraBindingComplete, needsCameraBinding, uncalibratedCameras } from './camera-binding.ts'

const compatibility = { requiresModelSpecificCameraBinding: true }
/**
 * Without a key the camera is an ordinary one of its creator. Further members override the
 * defaults, since they are spread last.
 */
const camera = (id: string, name: string, key = '', members: object = {}) =>
  settingOf('cameras', id, { id, name, positionX: 1, meta: { officialCameraKey: key }, ...members })
/**
 * A function, so that each preset gets its own camera object: registration writes the installed id
 * into the dependency.
 */
const halfBody = () => camera('c1', 'Half body', 'official:half_body')
/**
 * Another preset and package id make the preset count as the work of another creator.
 */
const other = { compatibility, livePresetId: 'other', packageId: 'other' }

let store: CameraStore
beforeEach(() => {
  useFakeStorage()
  // Resets the shared state in place, because other modules hold the same object. The store is
  // created afterwards and so starts without cameras.
  Object.assign(cpStateStore.state, blankState())
  store = new CameraStore()
})

type Preset = ReturnType<typeof presetOf>

/**
 * Both steps are needed: a camera that is marked but absent from the store still counts as not set
 * up.
 */
function calibrate(preset: Preset): void {
  registerCameraDependencies(preset, store)
  markCameraBindingComplete(preset, store)
}

const namesOf = (preset: Preset) => uncalibratedCameras(preset, store).map(({ displayName }) => displayName)

test('the user sets up the cameras of a preset once, and after an update only the new ones', () => {
  const concert = presetOf([halfBody(), camera('c2', 'Left')], { compatibility })
  expect(needsCameraBinding(concert, store)).toBe(true)
  calibrate(concert)
  expect(needsCameraBinding(concert, store)).toBe(false)
  expect(needsCameraBinding({ ...concert, compatibility: {} }, store)).toBe(false)
  expect(needsCameraBinding(presetOf([], { compatibility }), store)).toBe(false)

  // The update also changes the order of the cameras. Right is registered but not marked, so it
  // alone remains, which shows that position in the list doesn't matter.
  const update = presetOf([camera('c3', 'Right'), halfBody(), camera('c2', 'Left')], { compatibility })
  registerCameraDependencies(update, store)
  expect(namesOf(update)).toEqual(['Right'])
})

test('an official camera is set up once for all presets, whatever they call it', () => {
  calibrate(presetOf([halfBody()], { compatibility }))
  // Id and name differ from the first preset and only the official key matches. The second preset
  // needn't even be registered.
  expect(namesOf(presetOf([camera('x9', 'Talk', 'official:half_body')], other))).toEqual([])
})

test('a camera of another creator with the same name is set up separately', () => {
  const [first, second] = [presetOf([camera('left', 'Left')]), presetOf([camera('left', 'Left')], other)]
  calibrate(first)
  expect(namesOf(second)).toEqual(['Left'])
  registerCameraDependencies(second, store)
  // Registration notes in each dependency the id under which its camera is stored. Both cameras
  // ask for "left", so the test reads the actual ids.
  const [own, others] = [first, second].map(preset => preset.dependencyAssets?.[0]?.installedResourceId)
  store.updateCamera(String(others), { positionX: 5 })
  // Moving the second camera leaves the first at 1, and a new position alone doesn't mark the
  // second as set up.
  expect([store.getCamera(String(own))?.positionX, namesOf(first), namesOf(second)]).toEqual([1, [], ['Left']])
})

test('a deleted camera must be set up again, since it returns with its author’s position', () => {
  const concert = presetOf([halfBody(), camera('c2', 'Left')])
  calibrate(concert)
  store.deleteCamera('c2')
  expect(namesOf(concert)).toEqual(['Left'])
  registerCameraDependencies(concert, store)
  // Registration has brought the camera back, but its earlier mark must not count for the returned
  // position.
  expect(namesOf(concert)).toEqual(['Left'])
})
