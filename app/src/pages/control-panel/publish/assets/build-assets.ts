/*
 * Turns the resources of a publish into two matching lists: manifest entries, and export entries
 * that tell the backend where each file is. Resources pass two filters first, one for steps
 * without an asset and one that holds back encrypted models. An item scene then expands into
 * several pairs, while another resource becomes one pair or none. The set of used ids is shared by
 * both routes, so an id appears once in the result, taken from the first resource that has it.
 */
import { isPanelSetting, isVtsFile } from '../../../../../../shared/asset-domains.ts'
import { filledText, recordOf, type UnknownRecord } from '../../../../../../shared/records.ts'
import { configService } from '../../../../services/config-service.ts'
import { plainCopy } from '../../../../services/stored-record.ts'
import { modelsPage } from '../../../models/models-page.ts'
import { CPAssetPolicy } from '../../asset-policy.ts'
import type { TabResource } from '../../resource.ts'
import type { BundleAsset } from '../../share/bundle-assets.ts'
import type { ResourceConfig } from '../../share/resource-configs.ts'
import type { CPTabBase } from '../../tab-base.ts'
import { livePresetAssetId } from '../ids/asset-ids.ts'
import { livePresetResourceDomain } from '../ids/domains.ts'
import { livePresetPayloadPath } from '../ids/payload-path.ts'
import type { LivePresetPublishOptions } from '../options.ts'
import { packagedCamera } from './cameras.ts'
import { type AssetLists, type AssetPair, listsOf, type PackageAsset, packageAsset } from './package-asset.ts'
import { type AssetPublishRule, assetPublishRuleFromResourceMeta } from './protection.ts'
import { buildItemSceneAssetRecords } from './scenes.ts'

export type AssetSourceHost = Pick<CPTabBase, '_assetFromShareResource' | '_resourceConfigFromShareResource'>
/**
 * Both members may be left out: without `assetRules` no choice overrides the resources' own marks,
 * and without `modelIds` no encrypted model is packed.
 */
export type AssetRules = Pick<Partial<LivePresetPublishOptions>, 'assetRules' | 'modelIds'>

/** Returns the assets that the resources need on another computer, without duplicates. */
export function buildLivePresetAssets(
  host: AssetSourceHost,
  resources: readonly TabResource[],
  options: AssetRules,
): AssetLists {
  const usedIds = new Set<string>()
  // Asking has a side effect: the id counts as used from then on, so ask once per candidate. Empty
  // ids are refused. For the ids a, b, a the answers are true, true, false.
  const isNew = (assetId: string) => {
    const isUsed = usedIds.has(assetId)
    usedIds.add(assetId)
    return assetId !== '' && !isUsed
  }
  // An encrypted model goes in only if `modelIds` names its asset id. If `modelIds` is missing,
  // the optional call gives undefined, which isn't `true`, so the model stays out.
  const isIncluded = (resource: TabResource) =>
    !isEncryptedModel(resource) || options.modelIds?.includes(livePresetAssetId(resource)) === true
  const pairs = resources
    .filter(needsAsset)
    .filter(isIncluded)
    .flatMap(resource => {
      // The scene and its files are checked one by one, so a file that two scenes share is packed
      // once, with the first scene.
      if (resource.type === 'itemScene') {
        return buildItemSceneAssetRecords(resource).filter(({ asset }) => isNew(asset.assetId))
      }
      // A null pair becomes an empty array, which `flatMap` drops. The id is checked before the
      // pair is built, so a repeated id costs no lookups on the host.
      return isNew(livePresetAssetId(resource)) ? (assetPair(host, resource, options) ?? []) : []
    })
  return listsOf(pairs)
}

/** Returns false for steps that need no asset, and for resources that are missing in the creator's control panel. */
export function needsAsset({ type, meta, raw, isGone }: TabResource): boolean {
  // An item scene stays in even if it is gone from the control panel, since its records are built
  // from what the resource itself carries, without asking the host.
  if (type === 'physicsWind' || (isGone && type !== 'itemScene')) return false
  // The mark may be on the resource's own `meta` or on the one in `raw`. Either is enough to leave
  // the resource out.
  return ![meta, recordOf(raw).meta].some(records => recordOf(records).assetless)
}

/** Returns true for models that are sold encrypted. Anybody with such a file could use the model without buying it. */
export function isEncryptedModel(resource: TabResource): boolean {
  // Both conditions are needed: a protected resource of another domain isn't held back by this.
  return livePresetResourceDomain(resource) === 'models' && CPAssetPolicy.isProtected(resource)
}

/** Returns null if the file isn't on this computer, or if the creator has deleted the setting. */
function assetPair(host: AssetSourceHost, resource: TabResource, { assetRules = {} }: AssetRules): AssetPair | null {
  const assetId = livePresetAssetId(resource)
  const domain = livePresetResourceDomain(resource)
  const raw = recordOf(resource.raw)
  const moduleId = resource.moduleId ?? ''
  const config = host._resourceConfigFromShareResource(moduleId, resource)
  const file = host._assetFromShareResource(moduleId, resource)
  // The two checks cover different domains: a VTube Studio file needs the file itself, a panel
  // setting needs its `raw` record. A resource in neither group passes without them.
  if (!file && isVtsFile(domain)) return null
  if (!resource.raw && isPanelSetting(domain)) return null

  // The creator's choice is looked up just for VTube Studio files. Other domains are plain
  // whatever `assetRules` says.
  const asset = packageAsset({
    assetId,
    domain,
    title: filledText(resource.name, resource.title, raw.name, resource.id, assetId),
    path: livePresetPayloadPath(domain, assetId, resource),
    originalName: filledText(raw.fileName, resource.fileName, resource.id, assetId),
    runtimeProtection: isVtsFile(domain) ? protectionOf(resource, assetRules[assetId]) : 'plain',
    configData: configDataOf(resource, domain, assetId, config),
  })
  const { runtimeProtection, protection, payload, configData: data } = asset
  const source = sourceOf(resource, file, asset)
  // The protection members come from the finished manifest entry, so that the backend and the
  // manifest can't disagree about encryption.
  return { asset, exportAsset: { assetId, ...source, data, runtimeProtection, protection, payload } }
}

function protectionOf(resource: TabResource, chosen: AssetPublishRule | undefined): string {
  // The creator's choice comes before the marks on the resource. If the choice is `plain` and the
  // meta says `encrypted-vfs`, the result is `plain`. The text on the three records counts only if
  // there is neither a choice nor a protected mark.
  const rule = chosen ?? assetPublishRuleFromResourceMeta(resource)
  const records = [resource, recordOf(resource.raw), recordOf(resource.meta)]
  return filledText(rule?.runtimeProtection, ...records.map(({ runtimeProtection }) => runtimeProtection)) || 'plain'
}

function configDataOf(
  resource: TabResource,
  domain: string,
  assetId: string,
  config: ResourceConfig | null,
): UnknownRecord | null {
  if (!config?.data) return null
  const data = plainCopy(config.data)
  // Cameras get their id and guide added here. The config's id, or else the asset's id, is the
  // fallback for a camera without a stable key.
  return domain === 'cameras' ? packagedCamera(resource, data, config.id || assetId) : data
}

/** Returns the names and paths by which the backend looks for the file. */
function sourceOf(resource: TabResource, file: BundleAsset | null, { assetId, domain }: PackageAsset) {
  const { name, id } = resource
  const raw = recordOf(resource.raw)
  // Spreading null gives an empty record, so without a file the lookups below fall through to the
  // resource and its `raw` record.
  const found: UnknownRecord = { ...file }
  const registered = [resource, raw].map(({ assetRegistry }) => recordOf(assetRegistry).resolvedPayloadPath)
  const resolved = [resource, raw].map(({ resolvedPayloadPath }) => resolvedPayloadPath)
  // For each member the first filled value wins, and the found file is asked first. For
  // `sourcePath`, paths from the asset registry come next, then resolved paths, and the plain
  // paths of `raw` come last.
  return {
    id: filledText(found.id, id, assetId),
    domain,
    name: filledText(found.name, name, raw.modelName, id),
    vtsModelName: filledText(found.vtsModelName, raw.vtsModelName, raw.modelName, name),
    modelName: filledText(found.modelName, raw.modelName, name),
    fileName: filledText(found.fileName, raw.fileName, id),
    sourcePath: filledText(
      ...[found.sourcePath, found.path, ...registered, ...resolved],
      ...[raw.filePath, raw.sourcePath, raw.path],
    ),
    datPath: filledText(found.datPath, raw.datPath),
    vtsRoot: vtsFolder(),
  }
}

/** Returns VTube Studio's folder. The models page may know one that is not saved yet. */
export function vtsFolder(): string {
  // The saved path wins over the one on the models page. The result is empty if neither is known.
  return configService.getVtsPath() || modelsPage.vtsPath || ''
}
