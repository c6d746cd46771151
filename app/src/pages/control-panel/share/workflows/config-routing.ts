import { isRecord } from '../../../../../../shared/records.ts'
import { kindOfDomain } from '../../tab-definitions.ts'
import type { ImportedNames, NamesByTab } from '../imported-names.ts'
import type { ShareHost } from './share-host.ts'

/** Returns the tab that stores the settings of a domain. */
export function ownerOf(domain: unknown): string | undefined {
  if (domain === 'colorOverlay') return 'postfx'
  return domain === 'physicsWind' ? 'backgrounds' : kindOfDomain(domain)?.tabId
}

/**
 * Applies settings in the tabs that own them, one tab after the other. Returns the new ids of entries that got another
 * id.
 */
export async function applyImportedWorkflowResourceConfigs(
  host: Pick<ShareHost, '_applyImportedResourceConfigs'>,
  configs: readonly unknown[],
): Promise<NamesByTab> {
  const names = new Map<string, ImportedNames>()
  const owned = configs.filter(isRecord).filter(({ domain }) => ownerOf(domain))
  for (const [tabId, group] of Map.groupBy(owned, ({ domain }) => ownerOf(domain))) {
    if (tabId) names.set(tabId, await host._applyImportedResourceConfigs(tabId, group))
  }
  return names
}
