import { isRecord } from '../../../../../../shared/records.ts'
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

/** Gives each tab the configs that it owns, one tab after the other. */
export async function applyImportedWorkflowResourceConfigs(
  host: Pick<ShareHost, '_applyImportedResourceConfigs'>,
  configs: readonly unknown[],
): Promise<void> {
  const owned = configs.filter(isRecord).filter(({ domain }) => ownerOf(domain))
  for (const [tabId, group] of Map.groupBy(owned, ({ domain }) => ownerOf(domain))) {
    if (tabId) await host._applyImportedResourceConfigs(tabId, group)
  }
}
