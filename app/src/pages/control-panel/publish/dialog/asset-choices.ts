/*
 * Works out the rows that the publish dialog shows for a package's assets, and remembers which
 * protection the creator picked. Rows are computed again on each call from the workflows'
 * contents, while the choices are kept apart from them by asset id. A rule therefore comes from
 * the creator's choice if there is one, and otherwise from a proposal based on the known rules.
 * `applyInstalledList` changes what is proposed, but not what was chosen.
 */
import { isVtsFile } from '../../../../../../shared/asset-domains.ts'
import { filledText, recordOf, type UnknownRecord } from '../../../../../../shared/records.ts'
import type { TabResource } from '../../resource.ts'
import type { WorkflowScript } from '../../workflow/workflow-records.ts'
import { isEncryptedModel, needsAsset } from '../assets/build-assets.ts'
import { type AssetPublishRule, assetPublishRule } from '../assets/protection.ts'
import { livePresetAssetId } from '../ids/asset-ids.ts'
import type { AssetOwners } from '../ids/distinct-ids.ts'
import { livePresetDomainLabel, livePresetResourceDomain } from '../ids/domains.ts'
import type { PackageHost } from '../package.ts'
import { type PresetContents, presetContents, withDistinctIds } from '../preset-contents.ts'
import { type KnownRules, livePresetOfficialAssetRuleIndex, proposedRule } from '../storage/official-rules.ts'

export interface AssetRow {
  readonly assetId: string
  readonly title: string
  readonly kind: string
  /**
   * The id or file name that the resource has in its own records, next to the id that the package
   * gives it. It may be empty.
   */
  readonly ownId: string
  /** Null for settings, which can't be encrypted. */
  readonly rule: AssetPublishRule | null
  /**
   * Marks models that `buildLivePresetAssets` leaves out unless their ids are in `modelIds`. They
   * still get a row.
   */
  readonly isEncryptedModel: boolean
}

/**
 * `official` is left out because `AssetChoices` holds that index itself and can replace it.
 */
export interface KnownAssets extends Omit<KnownRules, 'official'> {
  readonly host: Pick<PackageHost, 'catalog'>
  readonly owners: AssetOwners
}

/** The creator's choice for each asset: plain or encrypted. Choices stay when other fields of the dialog change. */
export class AssetChoices {
  readonly #known: KnownAssets
  /**
   * Contents by script id. They are read once, so a later call with the same id gets the first
   * contents, even if the script has changed.
   */
  readonly #contents = new Map<string, PresetContents>()
  readonly #chosen = new Map<string, AssetPublishRule>()
  #official = livePresetOfficialAssetRuleIndex()

  constructor(known: KnownAssets) {
    this.#known = known
  }

  choose(assetId: string, runtimeProtection: string): void {
    // Any value but `encrypted-vfs` is stored as plain.
    this.#chosen.set(assetId, assetPublishRule(runtimeProtection))
  }

  applyInstalledList(list: UnknownRecord): void {
    // The new index replaces the old one completely. Rows that were already returned keep their
    // rules, so they have to be asked for again.
    this.#official = livePresetOfficialAssetRuleIndex(list)
  }

  /**
   * Returns a row for each asset, in the order of `presets`. `inPackageOrder` has the same workflows in the order in
   * which they are packed, on which the assets' ids depend.
   */
  rowsOf(presets: readonly WorkflowScript[], inPackageOrder: readonly WorkflowScript[]): readonly AssetRow[] {
    // Ids are made distinct over the whole package before the rows are picked. Doing it in display
    // order could give the rows other ids than the packed assets have.
    const contents = withDistinctIds(
      inPackageOrder.map(script => this.#contentsOf(script)),
      this.#known.owners,
    )
    const resources = new Map(contents.map(entry => [entry.script.id, entry.resources]))
    const rows = new Map<string, AssetRow>()
    for (const resource of presets.flatMap(({ id }) => resources.get(id) ?? []).filter(needsAsset)) {
      const row = this.#rowOf(resource)
      // An asset used by several steps gets one row, from the first step in display order.
      // Resources without an id get none.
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
      rule: isVtsFile(domain) ? this.#ruleOf(assetId, resource) : null,
      isEncryptedModel: isEncryptedModel(resource),
    }
  }

  #ruleOf(assetId: string, resource: TabResource): AssetPublishRule {
    const known = { ...this.#known, official: this.#official }
    // The choice wins even if the official index is replaced afterwards.
    return this.#chosen.get(assetId) ?? proposedRule(resource, assetId, known)
  }

  #contentsOf(script: WorkflowScript): PresetContents {
    const known = this.#contents.get(script.id) ?? presetContents(this.#known.host, script)
    this.#contents.set(script.id, known)
    return known
  }
}
