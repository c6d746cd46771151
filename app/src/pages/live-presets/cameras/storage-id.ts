import { firstFilledText, recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import type { CameraStore } from '../../control-panel/cameras/camera-store.ts'
import { managedDependencyKey } from '../resources/managed-ids.ts'
import { isOfficial } from '../resources/official-folder.ts'

const maxCandidates = 100

/** Returns the id under which an official camera is stored: its own, unless a camera of the user's own has it. */
export function resolveOfficialCameraStorageId(store: Pick<CameraStore, 'getCamera'>, data: UnknownRecord): string {
  const wanted = firstFilledText(data.id)
  const isFree = (id: string) => {
    const holder = store.getCamera(id)
    return !holder || isOfficial(holder)
  }
  if (wanted === '' || isFree(wanted)) return wanted
  const meta = recordOf(data.meta)
  const packageKey = managedDependencyKey(firstFilledText(meta.packageId), 'package')
  const cameraKey = managedDependencyKey(firstFilledText(meta.officialCameraKey, wanted), 'camera')
  const base = `TVR_${packageKey}_${cameraKey}`.slice(0, 120)
  const candidates = Array.from({ length: maxCandidates }, (_, index) => (index === 0 ? base : `${base}_${index + 1}`))
  return candidates.find(isFree) ?? `TVR_${Date.now().toString(36)}_${cameraKey}`
}
