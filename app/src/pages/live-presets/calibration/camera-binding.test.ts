import { beforeEach, expect, test } from 'vitest'
import { useFakeStorage } from '../../../services/fake-storage.ts'
import { presetOf, settingOf } from '../fake-presets.ts'
import { markCameraBindingComplete, needsCameraBinding } from './camera-binding.ts'

const compatibility = { requiresModelSpecificCameraBinding: true }
const camera = (id: string, name: string, key = '', members: object = {}) =>
  settingOf('cameras', id, { id, name, positionX: 1, meta: { officialCameraKey: key }, ...members })
const halfBody = () => camera('c1', 'Half body', 'official:half_body')

beforeEach(() => void useFakeStorage())

test('a preset whose cameras show the model of its author asks once', () => {
  const concert = presetOf([halfBody(), camera('c2', 'Left')], { compatibility })
  expect(needsCameraBinding(concert)).toBe(true)
  markCameraBindingComplete(concert)
  expect(needsCameraBinding(concert)).toBe(false)
  expect(needsCameraBinding({ ...concert, compatibility: {} })).toBe(false)
  expect(needsCameraBinding(presetOf([], { compatibility }))).toBe(false)
})

test('an official camera is fitted for all presets, whatever they call it; one that is new asks again', () => {
  markCameraBindingComplete(presetOf([halfBody()], { compatibility }))
  const other = { compatibility, livePresetId: 'other', packageId: 'other' }
  expect(needsCameraBinding(presetOf([camera('x9', 'Talk', 'official:half_body')], other))).toBe(false)
  expect(needsCameraBinding(presetOf([halfBody(), camera('c2', 'Left')], other))).toBe(true)
})
