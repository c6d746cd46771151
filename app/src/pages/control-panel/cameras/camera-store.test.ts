/*
 * Checks how `CameraStore` completes, changes, deletes and adjusts cameras. Each test starts with
 * blank state and a new store, and what a store saves goes to the shared `cpStateStore`, so a
 * second store made from it shows what was really saved.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { blankState } from '../../../services/cp-state.ts'
import { cpStateStore } from '../../../services/cp-state-store.ts'
import type { BodyTypeAdjustments } from './body-types.ts'
import { CameraStore } from './camera-store.ts'

// Hoisted above the static imports, since importing camera-store.ts already creates a store that
// reads the saved state.
await vi.hoisted(() => import('../../../services/fake-bridge.ts'))

let store: CameraStore

beforeEach(() => {
  // Fixes `Date.now()`, so a camera without `createdAt` gets 5000.
  vi.setSystemTime(5000)
  // Must come before the new store, whose constructor reads this state once.
  Object.assign(cpStateStore.state, blankState())
  store = new CameraStore()
})

test.each([
  [
    'almost nothing',
    { id: 'a', name: ' Far ' },
    { id: 'a', name: 'Far', size: 0, timeInSeconds: 0.3, createdAt: 5000 },
  ],
  ['no name', { id: 'a', name: '  ' }, { name: '导入镜头' }],
  [
    'texts and nulls',
    { positionX: '1.5', size: 'big', timeInSeconds: null },
    { positionX: 1.5, size: 0, timeInSeconds: 0 },
  ],
  [
    'offsets as texts, which would be put behind the size',
    { bodyTypeAdjustments: { preset: 'adult', sizeOffset: '5', yOffset: 'up' } },
    { bodyTypeAdjustments: { preset: 'adult', sizeOffset: 5, yOffset: 0 } },
  ],
  [
    'wrong kinds',
    { expressionIds: 'smile', bodyTypeAdjustments: [] },
    { expressionIds: [], bodyTypeAdjustments: null },
  ],
  [
    'members of others',
    { source: 'x', own: [1], bodyTypeAdjustments: {} },
    { source: 'x', own: [1], bodyTypeAdjustments: {} },
  ],
])('completes a camera with %s', (_case, given, expected) => {
  // `expected` is spread last, so its `id` replaces the pattern. The pattern accepts the given `a`
  // or a generated id.
  expect(store._normalizeCamera(given)).toMatchObject({ id: expect.stringMatching(/^(a|cam_\w+)$/), ...expected })
})

test('cameras of others are there once they are appended and saved, and changes to a record last', () => {
  store.state.cameras.push(store._normalizeCamera({ id: 'mine', name: 'One' }))
  store._save()
  const record = store.getCamera('mine')
  // Completes all records again. The change to `record` below is only saved if this keeps the same
  // object.
  store.getCameras()
  Object.assign(record ?? {}, { name: 'Two' })
  store.createCamera({ id: 'mine', createdAt: 1 })
  const later = new CameraStore()
  expect(later.getCameras().map(({ name }) => name)).toEqual(['Two', '新镜头'])
  // `createCamera` replaces the given `id`, so the second camera can't take over `mine`.
  expect(later.getCameras().filter(({ id }) => id === 'mine')).toHaveLength(1)
})

test('a change replaces what it names and nothing else', () => {
  const { camera } = store.createCamera({ name: 'One', size: 7, timeInSeconds: 2, expressionIds: ['smile'] })
  // `id` and `createdAt` can't be changed, an undefined `size` counts as missing and leaves 7, and
  // NaN falls back to the default of 0.3 seconds.
  const change = { name: ' Two ', timeInSeconds: Number.NaN, id: 'other', createdAt: 1, size: undefined }
  const { id } = camera
  expect(store.updateCamera(id, change as object)).toMatchObject({
    success: true,
    camera: { id, name: 'Two', size: 7, timeInSeconds: 0.3, createdAt: 5000, expressionIds: ['smile'] },
  })
  expect(store.updateCamera('gone', {})).toEqual({ success: false, reason: 'not_found' })
})

test('a deleted camera leaves all folders, a deleted folder leaves its cameras', () => {
  const { camera } = store.createCamera({})
  const folders = ['A', 'B'].flatMap(name => {
    const made = store.createFolder(name)
    return made.success ? [made.folder.id] : []
  })
  for (const folder of folders) store.setMembers(folder, ['unknown', camera.id])
  // The second call finds nothing to remove, so the number of cameras stays the same and it
  // returns false.
  expect([store.deleteCamera(camera.id), store.deleteCamera(camera.id)]).toEqual([true, false])
  // Folders keep ids that match no camera; only the deleted id goes.
  expect(folders.map(folder => store.getMembers(folder))).toEqual([['unknown'], ['unknown']])
  store.createCamera({})
  store.deleteFolder(String(folders[0]))
  expect(store.getCameras()).toHaveLength(1)
})

// An empty object counts as no adjustment, but an offset of 0 counts as one. The teen case shows
// that the global `sizeOffset` of 5 isn't merged into a camera's own values.
test.each<[string, BodyTypeAdjustments | null, BodyTypeAdjustments]>([
  ['none of its own', null, { sizeOffset: 5 }],
  ['its own taken away', {}, { sizeOffset: 5 }],
  ['one of its own', { preset: 'teen', yOffset: -2 }, { preset: 'teen', yOffset: -2 }],
  ['one that changes nothing', { sizeOffset: 0 }, { sizeOffset: 0 }],
])('a camera with %s has the right adjustment', (_case, bodyTypeAdjustments, expected) => {
  store.setGlobalBodyType({ sizeOffset: 5 })
  expect(store.getEffectiveBodyType({ bodyTypeAdjustments })).toEqual(expected)
})
