import { firstFilledText, recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import type { CameraRecord } from '../../control-panel/cameras/camera-record.ts'
import { type CameraPatch, type CameraStore, cameraStoreInstance } from '../../control-panel/cameras/camera-store.ts'
import { managedDependencyId } from '../resources/managed-ids.ts'
import { ensureOfficialCameraFolder, officialSource } from '../resources/official-folder.ts'
import { forgetCalibration } from './calibrated-cameras.ts'
import { type CameraDependency, cameraDependencies } from './camera-dependencies.ts'
import { registerCameraFolders } from './camera-folders.ts'
import { resolveOfficialCameraStorageId } from './storage-id.ts'

type Registration = Pick<LivePresetSummary, 'dependencyAssets'> & Partial<Pick<LivePresetSummary, 'packageId'>>

/**
 * Adds the cameras of a preset to the control panel, and returns how many are new. Cameras that are there already keep
 * the position that the user has saved for their model.
 */
export function registerCameraDependencies(preset: Registration, store: CameraStore = cameraStoreInstance): number {
  const cameras = cameraDependencies(preset)
  if (cameras.length === 0) return 0
  const folderId = ensureOfficialCameraFolder(store)
  const added = cameras.filter(camera => registerCamera(store, folderId, camera, preset.packageId ?? ''))
  registerCameraFolders(store, preset, preset.packageId ?? '')
  store._save()
  return added.length
}

/** Returns the id of a preset's camera in the control panel, also before it is registered there. */
export function storageIdOf(
  camera: CameraDependency,
  { packageId }: Pick<LivePresetSummary, 'packageId'>,
  store: CameraStore = cameraStoreInstance,
): string {
  return resolveOfficialCameraStorageId(store, cameraPatchOf(camera, packageId))
}

/** Returns true if the camera is new. */
function registerCamera(store: CameraStore, folderId: string, camera: CameraDependency, packageId: string): boolean {
  const data = cameraPatchOf(camera, packageId)
  const { stored, isNew } = storeOfficialCamera(store, data)
  const { id } = stored
  Object.assign(camera.dep, { installedResourceId: id, installedRuntimeName: id })
  if (!isNew) Object.assign(stored, updatedTexts(stored, data))
  if (folderId) store.addToFolder(folderId, id)
  return isNew
}

/**
 * Adds a preset's camera to the store. If it is there already, only its empty members are filled. A camera of the user's
 * own with the same id is left alone: the official camera gets another id. The caller saves the store.
 */
export function storeOfficialCamera(
  store: CameraStore,
  data: UnknownRecord,
): { readonly stored: CameraRecord; readonly isNew: boolean } {
  const id = resolveOfficialCameraStorageId(store, data)
  const stored = store.getCamera(id)
  if (!stored) {
    forgetCalibration(id)
    return { stored: store.add({ ...data, id }), isNew: true }
  }
  const [own, meta] = [recordOf(stored.meta), recordOf(data.meta)]
  Object.assign(stored, {
    name: stored.name || data.name,
    source: stored.source || data.source || officialSource,
    meta: {
      ...meta,
      ...own,
      source: own.source || officialSource,
      packageId: own.packageId || meta.packageId,
      assetId: own.assetId || meta.assetId,
    },
  })
  return { stored, isNew: false }
}

/** Returns the texts that a newer version of the package replaces. A name that the user has changed stays. */
function updatedTexts({ meta }: CameraRecord, { nameI18n, bindingHintI18n, cameraGuide }: CameraPatch): CameraPatch {
  return {
    ...(nameI18n && !meta?.isRenamed && { nameI18n }),
    ...(bindingHintI18n && { bindingHintI18n }),
    ...(cameraGuide && { cameraGuide }),
  }
}

function cameraPatchOf(
  { dep, guide, ...camera }: CameraDependency,
  packageId: string,
): CameraPatch & { readonly id: string } {
  const config = recordOf(dep.configData)
  const meta = recordOf(config.meta)
  const fallback = firstFilledText(config.name, camera.title, camera.cameraId)
  const key = camera.officialCameraKey
  const marked = { ...dep, configData: { ...config, meta: { ...meta, officialCameraKey: key } } }
  const id = managedDependencyId('cameras', marked, fallback)
  const nameI18n = { ...guide?.nameI18n, ...recordOf(config.nameI18n) }
  const bindingHintI18n = { ...recordOf(config.bindingHintI18n) }
  const guided = guide && {
    nameI18n,
    bindingHintI18n,
    cameraGuide: {
      ...recordOf(config.cameraGuide),
      key: guide.key,
      safeKey: guide.safeKey,
      layout: guide.layout,
      nameI18n,
      hintI18n: bindingHintI18n,
    },
  }
  return {
    ...config,
    id,
    name: firstFilledText(config.name, camera.displayName, camera.title, camera.cameraId),
    source: firstFilledText(config.source) || officialSource,
    ...guided,
    meta: {
      ...meta,
      source: officialSource,
      packageId,
      assetId: camera.assetId,
      officialCameraKey: firstFilledText(guide?.key, meta.officialCameraKey, key, id),
    },
  }
}
