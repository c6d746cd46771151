import { firstFilledText, recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import type { CameraStore } from '../../control-panel/cameras/camera-store.ts'
import { managedDependencyKey } from '../resources/managed-ids.ts'
import { isOfficial } from '../resources/official-folder.ts'

const mostTries = 100

/** The id under which an official camera is stored: never that of a camera of the user's own. */
export function resolveOfficialCameraStorageId(
  store: Pick<CameraStore, 'getCamera'>,
  data: UnknownRecord,
  config: UnknownRecord,
): string {
  const wanted = firstFilledText(data.id, config.id)
  const isFree = (id: string) => {
    const holder = store.getCamera(id)
    return !holder || isOfficial(holder)
  }
  if (wanted === '' || isFree(wanted)) return wanted
  const meta = recordOf(data.meta)
  const packageKey = managedDependencyKey(firstFilledText(meta.packageId, config.packageId), 'package')
  const cameraKey = managedDependencyKey(firstFilledText(meta.officialCameraKey, config.id, wanted), 'camera')
  const base = `TVR_${packageKey}_${cameraKey}`.slice(0, 120)
  const candidates = Array.from({ length: mostTries }, (_, index) => (index === 0 ? base : `${base}_${index + 1}`))
  return candidates.find(isFree) ?? `TVR_${Date.now().toString(36)}_${cameraKey}`
}
