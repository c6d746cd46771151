import { firstFilledText, recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import type { CameraStore } from '../../control-panel/cameras/camera-store.ts'
import { OfficialCameraGuides } from '../../control-panel/cameras/guides/official-guides.ts'
import { managedDependencyKey } from '../resources/managed-ids.ts'
import { isOfficial } from '../resources/official-folder.ts'

const maxCandidates = 100

/**
 * Returns the id under which an official camera is stored: its own, unless a camera of the user's own or of another
 * package has it. All packages share the cameras with an official framing.
 */
export function resolveOfficialCameraStorageId(store: Pick<CameraStore, 'getCamera'>, data: UnknownRecord): string {
  const wanted = firstFilledText(data.id)
  const meta = recordOf(data.meta)
  const packageId = firstFilledText(meta.packageId)
  const isFree = (id: string) => {
    const holder = store.getCamera(id)
    return !holder || (isOfficial(holder) && (isOfficialFraming(id) || belongsToPackage(packageId, holder.meta)))
  }
  const isOwn = (id: string) => {
    const holder = store.getCamera(id)
    return holder !== null && isFree(id) && recordOf(holder.meta).packageId === packageId
  }
  if (wanted === '') return wanted
  const packageKey = managedDependencyKey(packageId, 'package')
  const cameraKey = managedDependencyKey(firstFilledText(meta.officialCameraKey, wanted), 'camera')
  const base = `TVR_${packageKey}_${cameraKey}`.slice(0, 120)
  const candidates = Array.from({ length: maxCandidates }, (_, index) => (index === 0 ? base : `${base}_${index + 1}`))
  // The wanted id may have become free since, when the user deleted the other package's camera
  const ownId = isOwn(wanted) ? wanted : candidates.find(id => isOwn(id) || !store.getCamera(id))
  if (ownId && isOwn(ownId)) return ownId
  return [wanted, ...candidates].find(isFree) ?? `TVR_${Date.now().toString(36)}_${cameraKey}`
}

function isOfficialFraming(id: string): boolean {
  return Object.values(OfficialCameraGuides.all).some(({ safeKey }) => safeKey === id)
}

/** Returns true for a camera or folder of this package, or of an unknown one. */
export function belongsToPackage(packageId: string, { packageId: ownerId }: UnknownRecord = {}): boolean {
  return !ownerId || ownerId === packageId
}
