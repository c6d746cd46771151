import { isRecord } from '../../../../../../shared/records.ts'
import type { Names, NamesByTab } from '../names-here.ts'
import type { ShareHost } from './host.ts'

const owners: Readonly<Record<string, string>> = {
  cameras: 'cameras',
  colorOverlay: 'postfx',
  expressions: 'expressions',
  items: 'items',
  backgrounds: 'backgrounds',
  physicsWind: 'backgrounds',
}

/** The tab that sets up what belongs to the domain. */
export function ownerOf(domain: unknown): string | undefined {
  return Object.hasOwn(owners, String(domain)) ? owners[String(domain)] : undefined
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
