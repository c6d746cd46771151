import { recordOf } from '../../../../../../shared/records.ts'
import { OfficialCameraGuides } from '../../cameras/guides/official-guides.ts'
import { filledText } from '../../workflow/values.ts'
import { slugOrNothing } from './texts.ts'
import type { UsedResource } from './used-resource.ts'
import { givenAssetId } from './used-resource.ts'

export const cameraPrefix = 'cameras_'

/**
 * By this, streamers find the place again that they have saved for their own model. A name that people can read lasts
 * longer than any id: the same camera comes back under it when its creator makes it anew.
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
  const marks = keysOf(meta.officialCameraKey, rawMeta.officialCameraKey, officialCameraKey, raw.officialCameraKey)
  const ids = keysOf(raw.id, id, targetId, resourceId, meta.assetId, rawMeta.assetId)
  const mark = marks.find(key => !isGenericCameraKey(key))
  return names[0] ?? mark ?? ids[0] ?? marks[0] ?? 'camera'
}

/** Earlier packages have written these for any camera. */
export function isGenericCameraKey(key: unknown): boolean {
  return ['live_preset', 'camera', 'cameras', 'official_camera', 'official_preset'].includes(filledText(key))
}

/** Nothing is left of a name in kana: it cannot be a key. */
function keysOf(...values: readonly unknown[]): readonly string[] {
  return values.map(slugOrNothing).filter(Boolean)
}
