import { isRecord } from '../../../../../shared/records.ts'
import type { Panel } from '../panel.ts'
import { applyCameraConfigs } from './apply-cameras.ts'
import { applyOverlayConfigs } from './apply-overlays.ts'
import { type ImportedNames, noNames } from './imported-names.ts'

/**
 * Applies the settings for one tab, without replacing the user's own. Returns the new ids of entries that got another
 * id.
 */
export async function applyResourceConfigs(
  panel: Pick<Panel, 'getTab'>,
  tabId: string,
  given: readonly unknown[],
): Promise<ImportedNames> {
  const configs = given.filter(isRecord)
  if (tabId === 'cameras') return applyCameraConfigs(configs)
  if (tabId === 'items') await panel.getTab('items')?.applyImportedItemResourceConfigs(configs)
  if (tabId === 'backgrounds') await panel.getTab('backgrounds')?.applyImportedBackgroundResourceConfigs(configs)
  return tabId === 'postfx' ? applyOverlayConfigs(configs) : noNames
}
