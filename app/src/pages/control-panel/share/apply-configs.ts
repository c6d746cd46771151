import { isRecord } from '../../../../../shared/records.ts'
import type { Panel } from '../panel.ts'
import { applyCameraConfigs } from './apply-cameras.ts'
import { applyOverlayConfigs } from './apply-overlays.ts'
import { type Names, noNames } from './names-here.ts'

/**
 * Sets the tab up as the configs say, but for what the user has set himself. Those of other tabs are left out. Gives the ids
 * that differ here.
 */
export async function applyResourceConfigs(
  panel: Pick<Panel, 'getTab'>,
  tabId: string,
  given: readonly unknown[],
): Promise<Names> {
  const configs = given.filter(isRecord)
  if (tabId === 'cameras') applyCameraConfigs(configs)
  if (tabId === 'items') await panel.getTab('items')?.applyImportedItemResourceConfigs(configs)
  if (tabId === 'backgrounds') await panel.getTab('backgrounds')?.applyImportedBackgroundResourceConfigs(configs)
  return tabId === 'postfx' ? applyOverlayConfigs(configs) : noNames
}
