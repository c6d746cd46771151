import { firstFilledText, isRecord, recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { type CameraPatch, type CameraStore, cameraStoreInstance } from '../../control-panel/cameras/camera-store.ts'
import { managedDependencyId } from '../resources/managed-ids.ts'
import { ensureOfficialCameraFolder, isOfficial, official } from '../resources/official-folder.ts'
import { type CameraDependency, cameraDependencies } from './camera-dependencies.ts'
import { registerCameraFolders } from './camera-folders.ts'
import { resolveOfficialCameraStorageId } from './storage-id.ts'

type Registration = Pick<LivePresetSummary, 'dependencyAssets'> & Partial<Pick<LivePresetSummary, 'packageId'>>

/**
 * Puts the cameras of a preset among those of the control panel, and gives how many are new. One that is there keeps the
 * place that the user has saved for his model.
 */
export function registerCameraDependencies(preset: Registration, store: CameraStore = cameraStoreInstance): number {
  const cameras = cameraDependencies(preset).filter(({ dep }) => isRecord(dep.configData))
  if (cameras.length === 0) return 0
  const folderId = ensureOfficialCameraFolder(store)
  const added = cameras.filter(camera => registerCamera(store, folderId, camera, preset.packageId ?? ''))
  registerCameraFolders(store, preset)
  store._save()
  return added.length
}

/** True when it was not there yet. */
function registerCamera(store: CameraStore, folderId: string, camera: CameraDependency, packageId: string): boolean {
  const { dep } = camera
  const data = dataOf(camera, packageId)
  const id = resolveOfficialCameraStorageId(store, data, { packageId })
  Object.assign(dep, { installedResourceId: id, installedRuntimeName: id })
  const known = store.getCamera(id)
  if (known) Object.assign(known, newsFor(known, data))
  else store.add({ ...data, id })
  if (folderId) store.addToFolder(folderId, id)
  return !known
}

function dataOf({ dep, guide, ...camera }: CameraDependency, packageId: string): CameraPatch & { readonly id: string } {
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
    source: firstFilledText(config.source) || official,
    ...guided,
    meta: {
      ...meta,
      source: official,
      packageId,
      assetId: camera.assetId,
      officialCameraKey: firstFilledText(guide?.key, meta.officialCameraKey, key, id),
    },
  }
}

/** Texts of the package may change. The name and the place are the user's. */
function newsFor(known: UnknownRecord, { name, source, nameI18n, bindingHintI18n, cameraGuide, meta }: CameraPatch) {
  if (!isOfficial(known)) return {}
  const own = recordOf(known.meta)
  return {
    name: known.name || name,
    source: known.source || source,
    ...(nameI18n && !own.isRenamed && { nameI18n }),
    ...(bindingHintI18n && { bindingHintI18n }),
    ...(cameraGuide && { cameraGuide }),
    meta: {
      ...meta,
      ...own,
      source: own.source || official,
      packageId: own.packageId || meta?.packageId,
      assetId: own.assetId || meta?.assetId,
    },
  }
}
