import { rulesOfDomain } from '../../../../../shared/asset-domains.ts'
import type { Panel } from '../../control-panel/panel.ts'
import { readListsOf } from '../../control-panel/share/read-lists.ts'

/** Returns the names of VTube Studio's effect presets, as last loaded. */
export function effectPresetsOf(panel: Panel): readonly string[] {
  return panel.getTab('postfx')?._presets ?? []
}

/** Returns true if the control panel lists the resource, so that its tab needn't be reloaded. */
export function isListed(panel: Panel, domain: string, id: string): boolean {
  const tabId = rulesOfDomain(domain)?.tabId
  // Lights are looked up by type: until the effects are loaded, the tab accepts any name as an effect
  const type = domain === 'colorOverlay' ? 'co_light' : null
  return Boolean(tabId && panel.getTab(tabId)?.resolveWorkflowResource(id, type))
}

/** Reloads the control panel's lists for the given domains or tabs. The tabs show failures themselves. */
export function refreshControlPanelResources(panel: Panel, domains: readonly string[]): Promise<void> {
  return readListsOf(
    panel,
    domains.map(domain => rulesOfDomain(domain)?.tabId ?? domain),
  )
}
