import { recordOf, type UnknownRecord } from '../../../../../../shared/records.ts'
import type { TabResource } from '../../resource.ts'
import { filledText } from '../../workflow/values.ts'
import type { WorkflowScript } from '../../workflow/workflow-records.ts'
import { hasFile, needsAsset } from '../assets/build-assets.ts'
import { type AssetPublishRule, assetPublishRule } from '../assets/protection.ts'
import { livePresetAssetId } from '../ids/asset-ids.ts'
import type { AssetOwners } from '../ids/distinct-ids.ts'
import { livePresetDomainLabel, livePresetResourceDomain } from '../ids/domains.ts'
import { type KnownRules, livePresetOfficialAssetRuleIndex, proposedRule } from '../memory/official-rules.ts'
import type { PackageHost } from '../package.ts'
import { type PresetContents, presetContents, withDistinctIds } from '../preset-contents.ts'

export interface AssetRow {
  readonly assetId: string
  readonly title: string
  readonly kind: string
  readonly ownId: string
  /** Null for settings, which have nothing to protect. */
  readonly rule: AssetPublishRule | null
}

export interface AssetKnowledge extends Omit<KnownRules, 'official'> {
  readonly host: Pick<PackageHost, 'catalog'>
  readonly owners: AssetOwners
}

/** How the creator wants each asset to travel. What he has chosen stays, whatever else changes. */
export class AssetChoices {
  readonly #known: AssetKnowledge
  readonly #contents = new Map<string, PresetContents>()
  readonly #chosen = new Map<string, AssetPublishRule>()
  #official = livePresetOfficialAssetRuleIndex()

  constructor(known: AssetKnowledge) {
    this.#known = known
  }

  choose(assetId: string, runtimeProtection: string): void {
    this.#chosen.set(assetId, assetPublishRule(runtimeProtection))
  }

  takeOfficialList(list: UnknownRecord): void {
    this.#official = livePresetOfficialAssetRuleIndex(list)
  }

  /** One for each asset, in the order of the presets. The ids depend on the order in which the package will be made. */
  rowsOf(presets: readonly WorkflowScript[], inPackageOrder: readonly WorkflowScript[]): readonly AssetRow[] {
    const contents = withDistinctIds(
      inPackageOrder.map(script => this.#contentsOf(script)),
      this.#known.owners,
    )
    const resources = new Map(contents.map(entry => [entry.script.id, entry.resources]))
    const rows = new Map<string, AssetRow>()
    for (const resource of presets.flatMap(({ id }) => resources.get(id) ?? []).filter(needsAsset)) {
      const row = this.#rowOf(resource)
      if (row.assetId && !rows.has(row.assetId)) rows.set(row.assetId, row)
    }
    return [...rows.values()]
  }

  #rowOf(resource: TabResource): AssetRow {
    const assetId = livePresetAssetId(resource)
    const domain = livePresetResourceDomain(resource)
    const { name, title, stepName, id, targetId, resourceId, raw } = resource
    return {
      assetId,
      title: filledText(name, title, stepName, id, assetId),
      kind: livePresetDomainLabel(domain),
      ownId: filledText(id, targetId, resourceId, recordOf(raw).id, recordOf(raw).fileName),
      rule: hasFile(domain) ? this.#ruleOf(assetId, resource) : null,
    }
  }

  #ruleOf(assetId: string, resource: TabResource): AssetPublishRule {
    const known = { ...this.#known, official: this.#official }
    return this.#chosen.get(assetId) ?? proposedRule(resource, assetId, known)
  }

  #contentsOf(script: WorkflowScript): PresetContents {
    const known = this.#contents.get(script.id) ?? presetContents(this.#known.host, script)
    this.#contents.set(script.id, known)
    return known
  }
}
