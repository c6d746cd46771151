/*
 * Checks how the cameras and camera groups of presets get into the control panel's store, and what
 * survives a second installation. The tests register made-up presets in a real `CameraStore`, then
 * read the store back. Registration also writes the ids it has chosen into the preset's dependency
 * objects, so several tests read the result there. All tests share one state object, which is
 * emptied before each of them.
 */
import { beforeEach, expect, test, vi } from 'vitest'

// Hoisted so that the fake bridge is loaded before the modules imported below.
vi.hoisted(() => import('../../../services/fake-bridge.ts'))

import { isRecord } from '../../../../../shared/records.ts'
import { blankState } from '../../../services/cp-state.ts'
import { cpStateStore } from '../../../services/cp-state-store.ts'
import { cameraName, renamePatch } from '../../control-panel/cameras/camera-name.ts'
import { CameraStore } from '../../control-panel/cameras/camera-store.ts'
import type { Panel } from '../../control-panel/panel.ts'
import { presetOf, settingOf } from '../fake-presets.ts'
import { applyLivePresetResourceConfigs } from '../resources/apply-configs.ts'
import { resourceConfigsFromLivePreset } from '../resources/preset-configs.ts'
import { registerCameraDependencies } from './register-cameras.ts'

let store: CameraStore

beforeEach(() => {
  // Fills the existing state object instead of replacing it, so whoever holds a reference to it
  // sees the blank state as well.
  Object.assign(cpStateStore.state, blankState())
  store = new CameraStore()
})

/**
 * Makes a new dependency at each call, since registration writes ids into it. The camera is stored
 * under its official key, as `official_close_face`, and not as `cam_1`.
 */
const closeFace = (members: object = {}) =>
  settingOf('cameras', 'close', {
    id: 'cam_1',
    name: 'Close',
    positionX: 1,
    meta: { officialCameraKey: 'official:close_face' },
    ...members,
  })

test('a camera keeps the position that the user has saved for their model when its preset is installed again', () => {
  expect(registerCameraDependencies(presetOf([closeFace()]), store)).toBe(1)
  store.updateCamera('official_close_face', { positionX: 7 })
  const again = closeFace()
  // Another package may share this camera because its id belongs to an official framing. Only
  // empty members are filled, so position 7 and the first owner, `stage`, remain.
  expect(registerCameraDependencies(presetOf([again], { packageId: 'other' }), store)).toBe(0)
  expect(store.getCamera('official_close_face')).toMatchObject({
    positionX: 7,
    name: 'Close',
    meta: { packageId: 'stage', source: 'official_live_preset' },
  })
  expect(again.installedResourceId).toBe('official_close_face')
})

test('a camera that the user has renamed keeps its new name when its preset is installed again', () => {
  const typed = { id: 'cam_2', nameI18n: { 'zh-CN': '舞台' }, meta: { cameraGuideNamesExplicit: true } }
  // A function, so that the second registration starts without the ids written by the first.
  const preset = () => presetOf([settingOf('cameras', 'stage', typed)])
  registerCameraDependencies(preset(), store)
  const [camera] = store.getCameras()
  if (!camera) throw new Error('The camera is missing')
  expect(cameraName(camera)).toBe('舞台')
  store.updateCamera(camera.id, renamePatch(camera, 'Mine'))
  // Registering again replaces `nameI18n` unless `meta.isRenamed` is set, so this fails if the
  // rename leaves no such mark.
  registerCameraDependencies(preset(), store)
  expect(store.getCameras().map(cameraName)).toEqual(['Mine'])
})

test("a camera of the user's own is never touched: the official one gets another id", () => {
  // Goes straight into the state without an official source, which makes it the user's own and its
  // id taken.
  store.state.cameras.push(store._normalizeCamera({ id: 'official_close_face', name: 'Mine', positionX: 5 }))
  const dependency = closeFace()
  registerCameraDependencies(presetOf([dependency]), store)
  expect(store.getCamera('official_close_face')).toMatchObject({ name: 'Mine', positionX: 5 })
  expect(dependency.installedResourceId).toBe('TVR_stage_official_close_face')
})

test("deleting one package's camera leaves the camera of the same name to the other package", () => {
  const side = () => settingOf('cameras', 'side', { id: 'cam_side', name: 'Side' })
  const install = (packageId: string) => {
    const camera = side()
    registerCameraDependencies(presetOf([camera], { packageId }), store)
    return String(camera.installedResourceId)
  }
  const [first, second] = [install('anna'), install('ben')]
  store.updateCamera(second, { positionX: 3 })
  store.deleteCamera(first)
  // The deletion has freed the id that ben wanted at first. Ids that the package already owns are
  // tried before free ones, so ben's camera is found again, with position 3, instead of being
  // added anew.
  expect(install('ben')).toBe(second)
  expect(store.getCameras()).toMatchObject([{ id: second, positionX: 3 }])
})

test('cameras of all presets are in one folder, which takes over those of earlier versions', () => {
  for (const name of ['Old official', '官方预设镜头']) {
    const made = store.createFolder(name)
    if (made.success) Object.assign(made.folder, { source: 'official_live_preset' })
  }
  const [old] = store.getFolders()
  store.addToFolder(old?.id ?? '', 'cam_old')
  registerCameraDependencies(presetOf([closeFace()]), store)
  const folders = store.getFolders()
  expect(folders).toMatchObject([{ name: '官方预设镜头', triggerEnabled: false }])
  // The old folders are merged before the cameras are registered, hence the old member comes
  // first.
  expect(store.getMembers(folders[0]?.id ?? '')).toEqual(['cam_old', 'official_close_face'])
})

test('an installed group of cameras has the ids that its cameras got on this computer', () => {
  const group = settingOf('cameras', 'tour', {
    type: 'cameraFolder',
    id: 'f_1',
    name: 'Tour',
    members: ['cam_1', 'cam_2'],
  })
  const far = settingOf('cameras', 'far', { id: 'cam_2', name: 'Far' })
  // The group is listed before its cameras, yet its members get the new ids, because groups are
  // registered last: `cam_1` becomes `official_close_face`. In the second round `f_1` is held by
  // the same package, so the group keeps it and doesn't move to `TVR_stage_f_1`.
  for (const _use of [1, 2]) registerCameraDependencies(presetOf([group, closeFace(), far]), store)
  expect(group.installedResourceId).toBe('f_1')
  expect(store.getMembers('f_1')).toEqual(['official_close_face', 'cam_2'])
})

test('cameras and groups of two creators stay apart, also with the same names', async () => {
  const presetBy = (packageId: string, positionX: number) => {
    const side = settingOf('cameras', 'cameras_side', { id: 'side', name: 'Side', positionX })
    // The group is `tour` as a dependency but `f_1` in the settings below. Applying the settings
    // must find the registered group despite that.
    const group = { type: 'cameraFolder', id: 'tour', folder: { id: 'f_1' }, members: ['side'] }
    const tour = settingOf('cameras', 'cameras_tour', group)
    const resourceConfigs = [
      { domain: 'cameras', id: 'cameras_side', data: { id: 'side', positionX } },
      { domain: 'cameras', id: 'f_1', data: { ...group, id: 'f_1' } },
    ]
    return presetOf([side, tour], { packageId, resourceConfigs })
  }
  const presets = [presetBy('first', 1), presetBy('second', 2)]
  // In the second round both packages are already stored, which would show duplicates or mixed-up
  // owners.
  for (const _use of [1, 2]) {
    for (const preset of presets) {
      registerCameraDependencies(preset, store)
      await applyConfigs(preset)
    }
  }
  const shown = presets.map(({ dependencyAssets }) => {
    const members = store.getMembers(String(dependencyAssets[1]?.installedResourceId))
    return members.map(id => store.getCamera(id)?.positionX)
  })
  // Follows each group to its member's position. If both groups led to the first package's camera,
  // this would be [[1], [1]].
  expect(shown).toEqual([[1], [2]])
  expect(store.getCameras()).toHaveLength(2)
  // A preset that is copied for editing finds its groups of cameras by these ids. Otherwise it would add them again
  const configs = presets.flatMap(preset => resourceConfigsFromLivePreset(preset, { installedAssets: new Map() }))
  // Keeps the groups only, and pairs each config's id with the one inside its `folder`.
  const groups = configs.flatMap(({ id, data }) => (isRecord(data.folder) ? [[id, data.folder.id]] : []))
  expect(groups).toEqual([
    ['tour', 'tour'],
    ['TVR_second_tour', 'TVR_second_tour'],
  ])
})

/**
 * Has no open tabs; the tests pass their store directly.
 */
const panel = { getTab: () => null } as unknown as Panel

const applyConfigs = (preset: ReturnType<typeof presetOf>) =>
  applyLivePresetResourceConfigs(panel, resourceConfigsFromLivePreset(preset, { installedAssets: new Map() }), store)

test('a camera from a preset’s settings is added once, and never replaces one of the user', async () => {
  store.state.cameras.push(store._normalizeCamera({ id: 'cam_side', name: 'Mine', positionX: 5 }))
  const config = (id: string, data: object) => ({ domain: 'cameras', id, data: { id, positionX: 1, ...data } })
  // Without dependencies, the cameras can come from the settings alone. `cam_far` has no name, so
  // its id serves as one.
  const preset = presetOf([], { resourceConfigs: [config('cam_side', { name: 'Side' }), config('cam_far', {})] })
  expect(await applyConfigs(preset)).toEqual(['cameras'])
  store.updateCamera('cam_far', { positionX: 7 })
  await applyConfigs(preset)
  // The array must match in length too, so a camera added twice would fail here.
  expect(store.state.cameras).toMatchObject([
    { id: 'cam_side', name: 'Mine', positionX: 5 },
    { id: 'TVR_stage_cam_side', name: 'Side', positionX: 1, source: 'official_live_preset' },
    { id: 'cam_far', name: 'cam_far', positionX: 7, meta: { packageId: 'stage' } },
  ])
})

test('applying a preset’s settings does not change the cameras that it has registered', async () => {
  const preset = presetOf([closeFace({ nameI18n: { 'zh-CN': '近' } })])
  registerCameraDependencies(preset, store)
  // A deep copy, since stored cameras are changed in place and would otherwise be compared with
  // themselves.
  const registered = structuredClone(store.state.cameras)
  // The preset names the camera in `zh-CN` only. The other languages come from the framing's
  // guide, and applying the preset's own settings must not drop them.
  expect(registered[0]?.nameI18n).toHaveProperty('en-US')
  await applyConfigs(preset)
  expect(store.state.cameras).toEqual(registered)
})
