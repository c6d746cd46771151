import { recordOf, type UnknownRecord } from '../../../../../../shared/records.ts'
import { configService } from '../../../../services/config-service.ts'
import { plainCopy } from '../../../../services/stored-record.ts'
import { modelsPage } from '../../../models/models-page.ts'
import type { TabResource } from '../../resource.ts'
import type { BundleAsset } from '../../share/bundle-assets.ts'
import type { ResourceConfig } from '../../share/resource-configs.ts'
import type { CPTabBase } from '../../tab-base.ts'
import { kindOfDomain } from '../../tab-definitions.ts'
import { filledText } from '../../workflow/values.ts'
import { livePresetAssetId } from '../ids/asset-ids.ts'
import { livePresetResourceDomain } from '../ids/domains.ts'
import { livePresetPayloadPath } from '../ids/payload-path.ts'
import type { LivePresetPublishOptions } from '../options.ts'
import { packagedCamera } from './cameras.ts'
import { type AssetLists, type AssetPair, listsOf, type PackageAsset, packageAsset } from './package-asset.ts'
import { type AssetPublishRule, assetPublishRuleFromResourceMeta } from './protection.ts'
import { buildItemSceneAssetRecords } from './scenes.ts'

export type AssetTeller = Pick<CPTabBase, '_assetFromShareResource' | '_resourceConfigFromShareResource'>
export type AssetRules = Pick<Partial<LivePresetPublishOptions>, 'assetRules'>

/** Everything that the resources need on another computer, each once. */
export function buildLivePresetAssets(
  host: AssetTeller,
  resources: readonly TabResource[],
  options: AssetRules,
): AssetLists {
  const taken = new Set<string>()
  const isNew = (assetId: string) => {
    const isTaken = taken.has(assetId)
    taken.add(assetId)
    return assetId !== '' && !isTaken
  }
  const pairs = resources.filter(needsAsset).flatMap(resource => {
    if (resource.type === 'itemScene') {
      return buildItemSceneAssetRecords(resource).filter(({ asset }) => isNew(asset.assetId))
    }
    return isNew(livePresetAssetId(resource)) ? (assetPair(host, resource, options) ?? []) : []
  })
  return listsOf(pairs)
}

/** Some steps hold all that they do in themselves. */
export function needsAsset({ type, meta, raw }: TabResource): boolean {
  return type !== 'physicsWind' && ![meta, recordOf(raw).meta].some(marks => recordOf(marks).assetless)
}

/** Only a file can be encrypted; launchers would look for one. */
export function hasFile(domain: string): boolean {
  return kindOfDomain(domain)?.hasFiles === true
}
const settingsDomains = ['cameras', 'colorOverlay']

/** Null for a file that is not on this computer, and for a setting that its creator has deleted. */
function assetPair(host: AssetTeller, resource: TabResource, { assetRules = {} }: AssetRules): AssetPair | null {
  const assetId = livePresetAssetId(resource)
  const domain = livePresetResourceDomain(resource)
  const raw = recordOf(resource.raw)
  const moduleId = resource.moduleId ?? ''
  const config = host._resourceConfigFromShareResource(moduleId, resource)
  const file = host._assetFromShareResource(moduleId, resource)
  if (!file && hasFile(domain)) return null
  if (!resource.raw && settingsDomains.includes(domain)) return null

  const asset = packageAsset({
    assetId,
    domain,
    title: filledText(resource.name, resource.title, raw.name, resource.id, assetId),
    path: livePresetPayloadPath(domain, assetId, resource),
    originalName: filledText(raw.fileName, resource.fileName, resource.id, assetId),
    runtimeProtection: hasFile(domain) ? protectionOf(resource, assetRules[assetId]) : 'plain',
    configData: configDataOf(resource, domain, assetId, config),
  })
  const { runtimeProtection, protection, payload, configData: data } = asset
  const source = sourceOf(resource, file, asset)
  return { asset, exportAsset: { assetId, ...source, data, runtimeProtection, protection, payload } }
}

function protectionOf(resource: TabResource, chosen: AssetPublishRule | undefined): string {
  const rule = chosen ?? assetPublishRuleFromResourceMeta(resource)
  const marks = [resource, recordOf(resource.raw), recordOf(resource.meta)]
  return filledText(rule?.runtimeProtection, ...marks.map(({ runtimeProtection }) => runtimeProtection)) || 'plain'
}

function configDataOf(
  resource: TabResource,
  domain: string,
  assetId: string,
  config: ResourceConfig | null,
): UnknownRecord | null {
  if (!config?.data) return null
  const data = plainCopy(config.data)
  return domain === 'cameras' ? packagedCamera(resource, data, config.id || assetId) : data
}

/** By any of these the backend may find the file. */
function sourceOf(resource: TabResource, file: BundleAsset | null, { assetId, domain }: PackageAsset) {
  const { name, id } = resource
  const raw = recordOf(resource.raw)
  const found: UnknownRecord = { ...file }
  const registered = [resource, raw].map(({ assetRegistry }) => recordOf(assetRegistry).resolvedPayloadPath)
  const resolved = [resource, raw].map(({ resolvedPayloadPath }) => resolvedPayloadPath)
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

/** The models page may know a folder that is not saved yet. */
export function vtsFolder(): string {
  return configService.getVtsPath() || modelsPage.vtsPath || ''
}
