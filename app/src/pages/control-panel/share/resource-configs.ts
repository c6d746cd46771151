import type { AssetDomain } from '../../../../../shared/asset-domains.ts'
import { recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import type { Panel, TabId } from '../panel.ts'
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
  return resource.isGone ? null : (panel.getTab(tabId as TabId)?.exportConfig(resource) ?? null)
}

/** Returns the settings of a card whose record contains nothing else. */
export function recordAsConfig(domain: AssetDomain, { id, type, raw }: TabResource): ResourceConfig {
  return { domain, id, type, data: structuredClone(recordOf(raw)) }
}
