import { rulesOfDomain } from '../../../../../../shared/asset-domains.ts'
import { isRecord } from '../../../../../../shared/records.ts'
import type { ImportedNames, NamesByTab } from '../imported-names.ts'
import type { ShareHost } from './share-host.ts'

/**
 * Applies settings in the tabs that own them, one tab after the other. Returns the new ids of entries that got another
 * id.
 */
export async function applyImportedWorkflowResourceConfigs(
  host: Pick<ShareHost, '_applyImportedResourceConfigs'>,
  configs: readonly unknown[],
): Promise<NamesByTab> {
  const names = new Map<string, ImportedNames>()
  const byTab = Map.groupBy(configs.filter(isRecord), ({ domain }) => rulesOfDomain(domain)?.tabId)
  for (const [tabId, group] of byTab) {
    if (tabId) names.set(tabId, await host._applyImportedResourceConfigs(tabId, group))
  }
  return names
}
