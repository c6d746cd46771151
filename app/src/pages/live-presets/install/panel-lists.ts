import type { Panel } from '../../control-panel/panel.ts'
import { kindOfDomain } from '../../control-panel/tab-definitions.ts'

/** The names of VTube Studio's presets of effects, as last read. */
export function effectPresetsOf(panel: Panel): readonly string[] {
  return panel.getTab('postfx')?._presets ?? []
}

/** Whether the control panel lists a resource already, so that its tab need not be read anew. */
export function isListed(panel: Panel, domain: string, id: string): boolean {
  // Until the effects are read, any name may be one of them, but none is a light
  const isLight = domain === 'colorOverlay'
  const tabId = isLight ? 'postfx' : kindOfDomain(domain)?.tabId
  return tabId !== undefined && Boolean(panel.getTab(tabId)?.resolveWorkflowResource(id, isLight ? 'co_light' : null))
}

/** Reads anew what an installation has changed. A failure is told where the cards are shown. */
export async function refreshControlPanelResources(panel: Panel, domains: readonly string[]): Promise<void> {
  const isWanted = (...names: readonly string[]) => names.some(name => domains.includes(name))
  const anew = { force: true, silent: true }
  await Promise.allSettled([
    isWanted('items') && panel.getTab('items')?._fetchItems({ includeAvailableFiles: true, ...anew }),
    isWanted('backgrounds', 'physicsWind') && panel.getTab('backgrounds')?._fetchBackgrounds(anew),
    isWanted('effects', 'postfx', 'colorOverlay') && panel.getTab('postfx')?._fetchState({ force: true }),
    isWanted('models') && panel.getTab('models')?._fetchModels(anew),
    isWanted('cameras') && panel.getTab('cameras')?._renderGrid(),
  ])
}
