/*
 * Keeps two maps in stored JSON, both keyed by asset id: the protection rules and the owners. Each
 * save reads the current map and lays the new entries over it, so ids that aren't given survive.
 */
import { isRecord, recordOf, type UnknownRecord } from '../../../../../../shared/records.ts'
import { readStored, writeStored } from '../../../../services/stored-json.ts'
import { wfNow } from '../../workflow/ids.ts'
import { type AssetPublishRule, assetPublishRule } from '../assets/protection.ts'
import type { AssetOwners } from '../ids/distinct-ids.ts'

/** The creator's choices for assets in all packages. Entries are only added, never deleted. */

export function livePresetAssetRuleMemoryKey(): string {
  return 'official_live_preset_asset_rule_memory'
}

export function loadLivePresetAssetRuleMemory(): UnknownRecord {
  return recordOf(readStored(livePresetAssetRuleMemoryKey()))
}

export function saveLivePresetAssetRuleMemory(assetRules: Readonly<Record<string, AssetPublishRule>>): void {
  const savedAt = wfNow()
  const given = Object.entries(assetRules).filter(([assetId]) => assetId !== '')
  // Each rule is rebuilt from `runtimeProtection` alone, so other fields given with it aren't
  // stored.
  const added = given.map(([assetId, rule]) => [assetId, { ...assetPublishRule(rule?.runtimeProtection), savedAt }])
  writeStored(livePresetAssetRuleMemoryKey(), { ...loadLivePresetAssetRuleMemory(), ...Object.fromEntries(added) })
}

/** Returns null if there is no rule for the asset. */
export function storedRule(rules: unknown, assetId: string): AssetPublishRule | null {
  // Looks at own keys only, so an asset id such as `constructor` doesn't find an inherited member.
  const rule = Object.hasOwn(recordOf(rules), assetId) ? recordOf(rules)[assetId] : null
  return isRecord(rule) ? assetPublishRule(rule.runtimeProtection) : null
}

const ownersKey = 'official_live_preset_asset_owners'

export function loadAssetOwners(): AssetOwners {
  const owners = Object.entries(recordOf(readStored(ownersKey)))
  // Drops entries whose owner isn't a string. As saving starts from this result, they also vanish
  // from storage at the next save.
  return Object.fromEntries(owners.flatMap(([assetId, owner]) => (typeof owner === 'string' ? [[assetId, owner]] : [])))
}

export function saveAssetOwners(owners: AssetOwners): void {
  writeStored(ownersKey, { ...loadAssetOwners(), ...owners })
}
