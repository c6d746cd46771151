import { recordOf, type UnknownRecord } from '../../../../../../shared/records.ts'
import { OfficialCameraGuides } from '../../cameras/guides/official-guides.ts'
import { filledText } from '../../workflow/values.ts'
import { cameraStableKey, isGenericCameraKey } from '../ids/camera-key.ts'
import type { UsedResource } from '../ids/used-resource.ts'
import { givenAssetId } from '../ids/used-resource.ts'

export const officialSource = 'official_live_preset'

/** A camera or a folder of them, with what streamers are shown when they save it for their own model. */
export function packagedCamera(resource: UsedResource, data: UnknownRecord, otherId: string): UnknownRecord {
  const id = filledText(cameraStableKey(resource), otherId)
  const guide = OfficialCameraGuides.resolveForResource(resource)
  const [meta, own] = [recordOf(data.meta), recordOf(data.cameraGuide)]
  // What an official framing is called is no name of the creator's
  const [nameI18n, hintI18n] = [recordOf(data.nameI18n), recordOf(data.bindingHintI18n)]
  const marks = [own.namesExplicit, meta.cameraGuideNamesExplicit]
  const namesExplicit = marks.includes(true) || Object.values(nameI18n).some(Boolean)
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
      officialCameraKey: key || ownMark(resource, meta.officialCameraKey) || id,
      cameraGuideNamesExplicit: namesExplicit,
    },
  }
}

/** Streamers' launchers file cameras by it, so it counts only where it means this one alone. */
function ownMark(resource: UsedResource, given: unknown): string {
  return givenAssetId(resource) || isGenericCameraKey(given) ? '' : filledText(given)
}
