import { filledText, recordOf, type UnknownRecord } from '../../../../../../shared/records.ts'
import { OfficialCameraGuides } from '../../cameras/guides/official-guides.ts'
import { cameraStableKey, isGenericCameraKey } from '../ids/camera-key.ts'
import type { UsedResource } from '../ids/used-resource.ts'
import { givenAssetId } from '../ids/used-resource.ts'

export const officialSource = 'official_live_preset'

/**
 * Returns a camera or folder of cameras for a package, with the instructions that streamers get when they save it for
 * their own model.
 */
export function packagedCamera(resource: UsedResource, data: UnknownRecord, otherId: string): UnknownRecord {
  const id = filledText(cameraStableKey(resource), otherId)
  const guide = OfficialCameraGuides.resolveForResource(resource)
  const [meta, own] = [recordOf(data.meta), recordOf(data.cameraGuide)]
  // The standard framing's name doesn't count as a name given by the creator
  const [nameI18n, hintI18n] = [recordOf(data.nameI18n), recordOf(data.bindingHintI18n)]
  const explicitFlags = [own.namesExplicit, meta.cameraGuideNamesExplicit]
  const namesExplicit = explicitFlags.includes(true) || Object.values(nameI18n).some(Boolean)
  const { key, safeKey, layout } = guide ?? {}
  return {
    ...data,
    id,
    ...(guide && {
      nameI18n,
      bindingHintI18n: hintI18n,
      cameraGuide: { ...own, key, safeKey, layout, nameI18n, hintI18n, namesExplicit },
    }),
    meta: {
      ...meta,
      source: meta.source || officialSource,
      officialCameraKey: key || distinctCameraKey(resource, meta.officialCameraKey) || id,
      cameraGuideNamesExplicit: namesExplicit,
    },
  }
}

/** Returns the camera's official key if no other camera has it. Streamers' launchers store cameras under this key. */
function distinctCameraKey(resource: UsedResource, given: unknown): string {
  return givenAssetId(resource) || isGenericCameraKey(given) ? '' : filledText(given)
}
