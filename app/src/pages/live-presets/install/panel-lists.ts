import type { Panel } from '../../control-panel/panel.ts'
import { kindOfDomain } from '../../control-panel/tab-definitions.ts'

/** Returns the names of VTube Studio's effect presets, as last loaded. */
export function effectPresetsOf(panel: Panel): readonly string[] {
  return panel.getTab('postfx')?._presets ?? []
}

/** Returns true if the control panel lists the resource, so that its tab needn't be reloaded. */
export function isListed(panel: Panel, domain: string, id: string): boolean {
  // Lights are looked up by type: until the effects are loaded, the tab accepts any name as an effect
  const isLight = domain === 'colorOverlay'
  const tabId = isLight ? 'postfx' : kindOfDomain(domain)?.tabId
  return tabId !== undefined && Boolean(panel.getTab(tabId)?.resolveWorkflowResource(id, isLight ? 'co_light' : null))
}

/** Reloads the control panel's lists for the given domains. The tabs show failures themselves. */
export async function refreshControlPanelResources(panel: Panel, domains: readonly string[]): Promise<void> {
  const isWanted = (...names: readonly string[]) => names.some(name => domains.includes(name))
  const reloadOptions = { force: true, silent: true }
  await Promise.allSettled([
    isWanted('items') && panel.getTab('items')?._fetchItems({ includeAvailableFiles: true, ...reloadOptions }),
    isWanted('backgrounds', 'physicsWind') && panel.getTab('backgrounds')?._fetchBackgrounds(reloadOptions),
    isWanted('effects', 'postfx', 'colorOverlay') && panel.getTab('postfx')?._fetchState({ force: true }),
    isWanted('models') && panel.getTab('models')?._fetchModels(reloadOptions),
    isWanted('cameras') && panel.getTab('cameras')?._renderGrid(),
  ])
}
