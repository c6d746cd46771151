import { recordOf } from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { type CameraStore, cameraStoreInstance } from '../../control-panel/cameras/camera-store.ts'
import { isCalibrated, markCalibrated } from '../cameras/calibrated-cameras.ts'
import { type CameraDependency, cameraDependencies } from '../cameras/camera-dependencies.ts'
import { storageIdOf } from '../cameras/register-cameras.ts'

/**
 * Returns true if the preset's cameras were made for its author's model and the user has not yet saved all of them for
 * their own.
 */
export function needsCameraBinding(preset: LivePresetSummary, store?: CameraStore): boolean {
  const { requiresModelSpecificCameraBinding } = recordOf(preset.compatibility)
  return requiresModelSpecificCameraBinding === true && uncalibratedCameras(preset, store).length > 0
}

export function uncalibratedCameras(preset: LivePresetSummary, store?: CameraStore): readonly CameraDependency[] {
  return cameraDependencies(preset).filter(camera => needsCalibration(camera, preset, store))
}

/**
 * Returns true if the user hasn't saved the camera for their model yet, not even for another preset. Also true for a
 * deleted camera, since it comes back with its author's position.
 */
export function needsCalibration(
  camera: CameraDependency,
  preset: LivePresetSummary,
  store: CameraStore = cameraStoreInstance,
): boolean {
  const id = storageIdOf(camera, preset, store)
  return !store.getCamera(id) || !isCalibrated(id)
}

export function markCameraBindingComplete(preset: LivePresetSummary, store?: CameraStore): void {
  for (const camera of cameraDependencies(preset)) markCalibrated(storageIdOf(camera, preset, store))
}
