import { isPanelSetting } from '../../../../../../shared/asset-domains.ts'
import { filledText, recordOf } from '../../../../../../shared/records.ts'
import { safeFileName } from './slug.ts'
import type { UsedResource } from './used-resource.ts'

/**
 * Returns the path at which an asset should be packed. Several assets can get the same path: the backend makes them
 * distinct.
 */
export function livePresetPayloadPath(domain: string, assetId: string, resource: UsedResource): string {
  const name = filledText(recordOf(resource.raw).fileName, resource.fileName, resource.id, assetId)
  const extension = /\.[^.]*$/.exec(name)?.[0] ?? ''
  const folder = `payload/${domain}/`
  if (domain === 'effects' && !extension) return folder + safeFileName(`${name}.effects.json`)
  if (domain !== 'cameras' && extension) return folder + safeFileName(name)
  return folder + assetId + (extension || (isPanelSetting(domain) ? '.json' : '.dat'))
}
