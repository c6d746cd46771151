/*
 * Merges shared camera configs into the camera store, folders first and then cameras. What the
 * store already has under the same id is kept, except that a known folder gains the members it
 * lacks.
 */
import { isRecord, recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import { type CameraStore, cameraStoreInstance } from '../cameras/camera-store.ts'
import { freeFolderName, united } from './merge-folders.ts'

/** Adds the cameras and their folders that are not there yet. Workflows know both by their ids, which stay. */
export function applyCameraConfigs(configs: readonly UnknownRecord[], store: CameraStore = cameraStoreInstance): void {
  const ours = configs.filter(({ domain }) => domain === 'cameras')
  // The type can stand on the config or in its data.
  const isFolder = ({ type, data }: UnknownRecord) => [type, recordOf(data).type].includes('cameraFolder')
  for (const config of ours.filter(isFolder)) applyFolder(store, config)
  for (const { data } of ours.filter(config => !isFolder(config))) {
    if (!isRecord(data)) continue
    const camera = store._normalizeCamera(structuredClone(data))
    if (!store.getCamera(camera.id)) store.add(camera)
  }
}

function applyFolder(store: CameraStore, config: UnknownRecord): void {
  const data = recordOf(config.data)
  const given = isRecord(data.folder) ? data.folder : data
  const id = firstPresent(given.id, data.id, config.id)
  // The default applies if no name is given at all. A blank name ends the search, and the folder
  // is then skipped.
  const name = firstPresent(given.name, data.name, config.name, '导入镜头组')
  // What every object has, such as `constructor`, would make the list of members unreadable for good
  if (!id || !name || id in {}) return
  const known = store.getFolder(id)
  // Anything but an explicit false counts as enabled.
  const triggerEnabled = given.triggerEnabled !== false
  if (!known) {
    // The order is taken out and put back only if it is a finite number, so a text such as '3' is
    // dropped.
    const { order, ...others } = structuredClone(given)
    const place = Number.isFinite(order) ? { order: Number(order) } : {}
    store.addFolder({ ...others, ...place, id, name: freeFolderName(store.getFolders(), name), triggerEnabled })
  }
  // Runs for new and known folders alike. A known one keeps its name, order and trigger setting.
  store.setMembers(id, united(store.getMembers(id), data.members))
}

function firstPresent(...values: readonly unknown[]): string {
  return String(values.find(value => value !== undefined && value !== null) ?? '').trim()
}
