import { recordOf } from '../../../../../../shared/records.ts'
import { filledText } from '../../workflow/values.ts'
import { safeFileName } from './texts.ts'
import type { UsedResource } from './used-resource.ts'

/** Where an asset wants to lie in its package. Whoever packs it keeps files of one name apart. */
export function livePresetPayloadPath(domain: string, assetId: string, resource: UsedResource): string {
  const name = filledText(recordOf(resource.raw).fileName, resource.fileName, resource.id, assetId)
  const ending = /\.[^.]*$/.exec(name)?.[0] ?? ''
  const place = `payload/${domain}/`
  if (domain === 'effects' && !ending) return place + safeFileName(`${name}.effects.json`)
  if (domain !== 'cameras' && ending) return place + safeFileName(name)
  const isSetting = domain === 'cameras' || domain === 'colorOverlay'
  return place + assetId + (ending || (isSetting ? '.json' : '.dat'))
}
