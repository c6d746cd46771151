import { readStored, removeStored, writeStored } from '../../../services/stored-json.ts'

/** Returns true if the user has saved the camera for their model, or has accepted its position. */
export function isCalibrated(cameraId: string): boolean {
  return readStored(keyOf(cameraId)) === 1
}

export function markCalibrated(cameraId: string): void {
  if (!isCalibrated(cameraId)) writeStored(keyOf(cameraId), 1)
}

/** Call this when a camera gets its author's position again. */
export function forgetCalibration(cameraId: string): void {
  if (isCalibrated(cameraId)) removeStored(keyOf(cameraId))
}

function keyOf(cameraId: string): string {
  return `live_preset_camera_binding_one:${cameraId}`
}
