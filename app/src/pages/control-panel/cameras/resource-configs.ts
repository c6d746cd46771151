import { firstPresent, isRecord, recordOf, trimmedText, type UnknownRecord } from '../../../../../shared/records.ts'
import type { Folder } from '../folder-store.ts'
import type { TabResource } from '../resource.ts'
import type { ImportedNames } from '../share/imported-names.ts'
import { freeFolderId, freeFolderName, mergedMembers, sameFolder } from '../share/merge-folders.ts'
import { type ResourceConfig, recordAsConfig } from '../share/resource-configs.ts'
import { type CameraStore, cameraStoreInstance } from './camera-store.ts'

/** Returns the settings of a camera or folder for bundles and packages. */
export function cameraConfig(resource: TabResource): ResourceConfig | null {
  const { id, type, name, raw } = resource
  if (type === 'camera') return recordAsConfig('cameras', resource)
  if (type !== 'cameraFolder') return null
  const stored = cameraStoreInstance.getFolder(id)
  const folder = structuredClone(recordOf(stored ?? recordOf(raw).folder ?? raw))
  const members = cameraStoreInstance.getMembers(id)
  return { domain: 'cameras', id, type, data: { type, id, name: name || stored?.name || id, folder, members } }
}

/** Marks settings that come from a live preset. */
const official = 'official_live_preset'

/**
 * Adds cameras that don't exist yet, and their folders. If the user has a folder with the same name or id but other
 * cameras, the new folder is added beside it. Returns the new ids of folders that got another id.
 */
export function applyCameraConfigs(
  configs: readonly UnknownRecord[],
  store: CameraStore = cameraStoreInstance,
): ImportedNames {
  const cameraConfigs = configs.filter(({ domain }) => domain === 'cameras')
  const isFolder = ({ type, data }: UnknownRecord) => [type, recordOf(data).type].includes('cameraFolder')
  const ids = new Map(cameraConfigs.filter(isFolder).flatMap(config => applyFolder(store, config)))
  for (const { data } of cameraConfigs.filter(config => !isFolder(config))) {
    if (!isRecord(data)) continue
    const camera = store._normalizeCamera(structuredClone(data))
    if (!store.getCamera(camera.id)) store.add(camera)
  }
  return ids
}

/** Adds a folder of cameras. Returns its old and new id, or nothing if it kept its id. */
function applyFolder(store: CameraStore, config: UnknownRecord): readonly (readonly [string, string])[] {
  const data = recordOf(config.data)
  const given = isRecord(data.folder) ? data.folder : data
  const id = trimmedText(firstPresent(given.id, data.id, config.id))
  const name = trimmedText(firstPresent(given.name, data.name, config.name, '导入镜头组'))
  // Member lists are stored by folder id, and a member of all objects such as `constructor` would break them for good
  if (!id || !name || id in {}) return []
  // A live preset has already registered this folder with the cameras' ids on this computer
  if (config.source === official && store.getFolder(id)) return []
  const folders = store.getFolders()
  const { members } = data
  const folder =
    sameFolder(folders, folder => store.getMembers(folder.id), { id, members }) ??
    addFolder(store, given, {
      id: freeFolderId(folders, id),
      name: freeFolderName(folders, name),
    })
  store.setMembers(folder.id, mergedMembers(store.getMembers(folder.id), members))
  return folder.id === id ? [] : [[id, folder.id]]
}

function addFolder(store: CameraStore, given: UnknownRecord, named: Pick<Folder, 'id' | 'name'>): Folder {
  const { order, ...others } = structuredClone(given)
  const orderMember = Number.isFinite(order) ? { order: Number(order) } : {}
  return store.addFolder({ ...others, ...orderMember, ...named, triggerEnabled: given.triggerEnabled !== false })
}
