import { filledText, recordOf, recordsIn, type UnknownRecord } from '../../../../../../shared/records.ts'
import { livePresetsPage } from '../../../live-presets/view/launcher-page.ts'
import {
  type AssetPublishRule,
  assetPublishRuleFromRegistryEntry,
  assetPublishRuleFromResourceMeta,
  defaultAssetPublishRule,
} from '../assets/protection.ts'
import type { UsedResource } from '../ids/used-resource.ts'
import { storedRule } from './asset-rules.ts'

/** Protection of the installed packages' assets. Keys are `assetId` and `packageId:assetId`. */
export type OfficialRules = Readonly<Record<string, AssetPublishRule>>

/** Builds the index from a newly read list and from the live-presets page. Entries of the page win. */
export function livePresetOfficialAssetRuleIndex(list: UnknownRecord | null = null): OfficialRules {
  const { assetRegistry, packages } = livePresetsPage
  return Object.fromEntries([
    ...rulesOf(recordsIn(list?.assetRegistry), ''),
    ...recordsIn(list?.packages).flatMap(rulesOfPackage),
    ...[...assetRegistry].flatMap(([key, entry]) => {
      const rule = assetPublishRuleFromRegistryEntry(entry)
      return [[key, rule] as const, ...idsOf(entry).map(assetId => [assetId, rule] as const)]
    }),
    ...packages.flatMap(rulesOfPackage),
  ])
}

type Rules = readonly (readonly [key: string, rule: AssetPublishRule])[]

function rulesOfPackage({ packageId, assetRegistry, assets }: UnknownRecord): Rules {
  return rulesOf([...recordsIn(assetRegistry), ...recordsIn(assets)], filledText(packageId))
}

function rulesOf(entries: readonly UnknownRecord[], ownerId: string): Rules {
  return entries.flatMap(entry => {
    const rule = assetPublishRuleFromRegistryEntry(entry)
    const packageId = filledText(entry.packageId, recordOf(entry.package).packageId, ownerId)
    return idsOf(entry).flatMap(assetId => {
      const keys = packageId ? [assetId, `${packageId}:${assetId}`] : [assetId]
      return keys.map(key => [key, rule] as const)
    })
  })
}

/** Returns the entry's asset id in a list, or an empty list if it has none. */
function idsOf({ assetId, id }: UnknownRecord): readonly string[] {
  const own = filledText(assetId, id)
  return own ? [own] : []
}

export function officialAssetRuleForResource(
  resource: UsedResource,
  assetId: string,
  rules: OfficialRules,
): AssetPublishRule | null {
  const raw = recordOf(resource.raw)
  const records = [recordOf(resource.meta), recordOf(raw.meta), resource, raw]
  const packageId = filledText(...records.map(record => record.packageId))
  const keys = packageId && assetId ? [`${packageId}:${assetId}`, assetId] : [assetId]
  const key = keys.find(candidate => Object.hasOwn(rules, candidate))
  return key === undefined ? null : (rules[key] ?? null)
}

export interface KnownRules {
  readonly official: OfficialRules
  /** Rules of this package's last published version. */
  readonly fromThisPackage: unknown
  /** Rules from all packages that the creator has published. */
  readonly fromAllPackages: unknown
}

/** Returns the rule that the dialog proposes. Published assets keep their rule. */
export function proposedRule(resource: UsedResource, assetId: string, known: KnownRules): AssetPublishRule {
  return (
    officialAssetRuleForResource(resource, assetId, known.official) ??
    assetPublishRuleFromResourceMeta(resource) ??
    storedRule(known.fromThisPackage, assetId) ??
    storedRule(known.fromAllPackages, assetId) ??
    defaultAssetPublishRule(resource)
  )
}
