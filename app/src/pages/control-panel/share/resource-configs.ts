import { recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import { cameraStoreInstance } from '../cameras/camera-store.ts'
import type { Panel } from '../panel.ts'
import type { TabResource } from '../resource.ts'

/** Settings for one card or folder, as bundles and live-preset packages contain them. */
export type ResourceConfig = Readonly<{
  domain: string
  id: string
  type?: string
  data?: UnknownRecord
  fileName?: string
  name?: string
  source?: string
}>

/** Returns null if the resource has no settings. */
export function resourceConfigOf(
  panel: Pick<Panel, 'getTab'>,
  tabId: string,
  resource: TabResource,
): ResourceConfig | null {
  if (resource.isGone) return null
  const { id, type, raw } = resource
  const copied = (domain: string) => ({ domain, id, type, data: structuredClone(recordOf(raw)) })
  switch (`${tabId}:${type}`) {
    case 'cameras:camera':
      return copied('cameras')
    case 'cameras:cameraFolder':
      return cameraFolderConfig(resource)
    case 'backgrounds:physicsWind':
    case 'backgrounds:backgroundFolder':
      return panel.getTab('backgrounds')?.exportBackgroundResourceConfig(resource) ?? null
    case 'postfx:co_light':
      return copied('colorOverlay')
    case 'expressions:expression':
      return copied('expressions')
    case 'items:item':
      return panel.getTab('items')?.exportItemResourceConfig(resource) ?? null
    default:
      return null
  }
}

function cameraFolderConfig({ id, type, name, raw }: TabResource): ResourceConfig {
  const folder = cameraStoreInstance.getFolder(id) ?? recordOf(raw).folder ?? raw
  const label = name || cameraStoreInstance.getFolder(id)?.name || id
  const members = cameraStoreInstance.getMembers(id)
  const data = { type, id, name: label, folder: structuredClone(recordOf(folder)), members }
  return { domain: 'cameras', id, type, data }
}
