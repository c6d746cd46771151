import { isRecord } from '../../../../../../shared/records.ts'
import { kindOfDomain } from '../../tab-definitions.ts'
import type { Names, NamesByTab } from '../names-here.ts'
import type { ShareHost } from './share-host.ts'

/** The tab that sets up what belongs to the domain. */
export function ownerOf(domain: unknown): string | undefined {
  if (domain === 'colorOverlay') return 'postfx'
  return domain === 'physicsWind' ? 'backgrounds' : kindOfDomain(domain)?.tabId
}

/** Gives each tab the configs that it owns, one tab after the other. The answer has the ids that differ here. */
export async function applyImportedWorkflowResourceConfigs(
  host: Pick<ShareHost, '_applyImportedResourceConfigs'>,
  configs: readonly unknown[],
): Promise<NamesByTab> {
  const names = new Map<string, Names>()
  const owned = configs.filter(isRecord).filter(({ domain }) => ownerOf(domain))
  for (const [tabId, group] of Map.groupBy(owned, ({ domain }) => ownerOf(domain))) {
    if (tabId) names.set(tabId, await host._applyImportedResourceConfigs(tabId, group))
  }
  return names
}
