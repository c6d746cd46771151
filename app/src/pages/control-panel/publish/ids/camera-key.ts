import { filledText, recordOf } from '../../../../../../shared/records.ts'
import { OfficialCameraGuides } from '../../cameras/guides/official-guides.ts'
import { slugOrNothing } from './slug.ts'
import type { UsedResource } from './used-resource.ts'
import { givenAssetId } from './used-resource.ts'

export const cameraPrefix = 'cameras_'

/**
 * Returns a camera's key, under which streamers' launchers keep the position saved for their own model. Prefers the
 * name to any id, so that a camera that its creator deletes and adds again keeps its key.
 */
export function cameraStableKey(resource: UsedResource): string {
  const given = givenAssetId(resource)
  if (given) return given.slice(cameraPrefix.length)
  const official = OfficialCameraGuides.resolveForResource(resource)?.safeKey
  if (official) return slugOrNothing(official)
  const [raw, meta] = [recordOf(resource.raw), recordOf(resource.meta)]
  const rawMeta = recordOf(raw.meta)
  const { name, title, stepName, targetName, resourceName, officialCameraKey, id, targetId, resourceId } = resource
  const names = keysOf(raw.name, name, title, stepName, targetName, resourceName)
  const officialKeys = keysOf(
    meta.officialCameraKey,
    rawMeta.officialCameraKey,
    officialCameraKey,
    raw.officialCameraKey,
  )
  const ids = keysOf(raw.id, id, targetId, resourceId, meta.assetId, rawMeta.assetId)
  const officialKey = officialKeys.find(key => !isGenericCameraKey(key))
  return names[0] ?? officialKey ?? ids[0] ?? officialKeys[0] ?? 'camera'
}

/** Returns true for keys that earlier versions wrote for any camera. */
export function isGenericCameraKey(key: unknown): boolean {
  return ['live_preset', 'camera', 'cameras', 'official_camera', 'official_preset'].includes(filledText(key))
}

/** Turns the values into keys. Leaves out names in Japanese kana, which would give empty keys. */
function keysOf(...values: readonly unknown[]): readonly string[] {
  return values.map(slugOrNothing).filter(Boolean)
}
