import { firstFilledText, recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { readStored, writeStored } from '../../../services/stored-json.ts'
import { type CameraDependency, cameraDependencies } from '../cameras/camera-dependencies.ts'
import { managedDependencyKey, officialCameraDependencyKey } from '../resources/managed-ids.ts'
import { simpleHash } from '../simple-hash.ts'

/**
 * Returns true if the preset's cameras were made for its author's model and the user has not yet saved them for their
 * own.
 */
export function needsCameraBinding(preset: LivePresetSummary): boolean {
  const { requiresModelSpecificCameraBinding } = recordOf(preset.compatibility)
  return (
    requiresModelSpecificCameraBinding === true &&
    cameraDependencies(preset).length > 0 &&
    !isCameraBindingComplete(preset)
  )
}

/** Returns true if all cameras are saved for the user's model, even if the user saved them for another preset. */
export function isCameraBindingComplete(preset: LivePresetSummary): boolean {
  if (isMarked(cameraBindingKey(preset))) return true
  const cameras = cameraDependencies(preset)
  return cameras.length > 0 && cameras.every(camera => cameraBindingKeysForCamera(camera).some(isMarked))
}

export function markCameraBindingComplete(preset: LivePresetSummary): void {
  const keys = cameraDependencies(preset).flatMap(cameraBindingKeysForCamera)
  for (const key of new Set([cameraBindingKey(preset), ...keys])) writeStored(key, 1)
}

function isMarked(key: string): boolean {
  return readStored(key) === 1
}

/**
 * Returns the storage key for "all cameras are saved". It changes when the author changes a camera, so that the user is
 * asked again.
 */
export function cameraBindingKey(preset: LivePresetSummary): string {
  const cameras = cameraDependencies(preset).map(({ assetId, cameraId, title, dep }) => {
    const { positionX, positionY, rotation, size, timeInSeconds } = recordOf(dep.configData)
    return { assetId, cameraId, title, positionX, positionY, rotation, size, timeInSeconds }
  })
  const { packageId, livePresetId } = preset
  return `live_preset_camera_binding:${simpleHash(JSON.stringify({ packageId, livePresetId, cameras }))}`
}

/** Returns a storage key for each name of the camera, since presets refer to the same camera by different names. */
export function cameraBindingKeysForCamera(camera: CameraDependency): readonly string[] {
  const { dep } = camera
  const config = recordOf(dep.configData)
  const registered = recordOf(recordOf(dep.assetRegistry).configData)
  const keyIn = ({ meta }: UnknownRecord) => recordOf(meta).officialCameraKey
  const names = [
    camera.officialCameraKey,
    ...[config, registered, dep].map(keyIn),
    officialCameraDependencyKey(dep, firstFilledText(config.name, dep.title, dep.assetId)),
    camera.cameraId,
    dep.installedResourceId,
    dep.installedRuntimeName,
    ...[config.id, registered.id, config.name, registered.name],
    ...[dep.assetId, camera.assetId, camera.title, dep.title],
  ]
  const keys = new Set(names.map(name => managedDependencyKey(name, '')).filter(Boolean))
  return [...keys].map(key => `live_preset_camera_binding_one:${key}`)
}
