import { recordOf, recordsIn, type UnknownRecord } from '../../../../../../shared/records.ts'
import { livePresetsPage } from '../../../live-presets/view/launcher-page.ts'
import { filledText } from '../../workflow/values.ts'
import {
  type AssetPublishRule,
  assetPublishRuleFromRegistryEntry,
  assetPublishRuleFromResourceMeta,
  defaultAssetPublishRule,
} from '../assets/protection.ts'
import type { UsedResource } from '../ids/used-resource.ts'
import { rememberedRule } from './asset-memory.ts'

/** How the installed packages protect their assets: by asset id, and by package id, a colon and asset id. */
export type OfficialRules = Readonly<Record<string, AssetPublishRule>>

/** From a list that was just read, and from what the live presets' page knows, which counts more. */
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

/** None for an entry that does not say which asset it is. */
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
  const marks = [recordOf(resource.meta), recordOf(raw.meta), resource, raw]
  const packageId = filledText(...marks.map(mark => mark.packageId))
  const keys = packageId && assetId ? [`${packageId}:${assetId}`, assetId] : [assetId]
  const key = keys.find(candidate => Object.hasOwn(rules, candidate))
  return key === undefined ? null : (rules[key] ?? null)
}

export interface KnownRules {
  readonly official: OfficialRules
  /** Of this package, the last time. */
  readonly stored: unknown
  /** Of any package. */
  readonly remembered: unknown
}

/** What the dialog proposes: what was published once stays as it is. */
export function proposedRule(resource: UsedResource, assetId: string, known: KnownRules): AssetPublishRule {
  return (
    officialAssetRuleForResource(resource, assetId, known.official) ??
    assetPublishRuleFromResourceMeta(resource) ??
    rememberedRule(known.stored, assetId) ??
    rememberedRule(known.remembered, assetId) ??
    defaultAssetPublishRule(resource)
  )
}
