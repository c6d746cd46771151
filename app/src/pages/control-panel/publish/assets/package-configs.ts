import { filledText, isRecord, recordOf, type UnknownRecord } from '../../../../../../shared/records.ts'
import { plainCopy } from '../../../../services/stored-record.ts'
import { CPAssetPolicy } from '../../asset-policy.ts'
import type { TabResource } from '../../resource.ts'
import type { ResourceConfig } from '../../share/resource-configs.ts'
import type { StepResource } from '../../share/workflows/step-resources.ts'
import { livePresetAssetId } from '../ids/asset-ids.ts'
import { cameraStableKey } from '../ids/camera-key.ts'
import { isCameraResource } from '../ids/domains.ts'
import type { UsedResource } from '../ids/used-resource.ts'
import type { AssetSourceHost } from './build-assets.ts'
import { officialSource } from './cameras.ts'
import type { PackageAsset } from './package-asset.ts'

/** Returns the creator's settings for the resources. */
export function collectResourceConfigs(
  host: Pick<AssetSourceHost, '_resourceConfigFromShareResource'>,
  resources: readonly TabResource[],
): readonly ResourceConfig[] {
  const configs = resources.filter(CPAssetPolicy.canExportConfig).flatMap(resource => {
    const config = host._resourceConfigFromShareResource(resource.moduleId ?? '', resource)
    if (!config) return []
    return isCameraResource(resource) ? cameraConfig(resource, config) : config
  })
  return mergeResourceConfigs(configs)
}

/** Sets the asset's id on a camera's settings, by which streamers' launchers find them. */
function cameraConfig(resource: TabResource, config: ResourceConfig): ResourceConfig {
  const data = recordOf(config.data)
  const meta = recordOf(data.meta)
  const key = cameraStableKey(resource)
  const id = filledText(key, data.id, config.id)
  const officialCameraKey = filledText(key, meta.officialCameraKey, id)
  return {
    ...config,
    id: livePresetAssetId(resource),
    data: { ...data, id, meta: { ...meta, source: meta.source || officialSource, officialCameraKey } },
  }
}

/** Merges settings. If several are for the same resource, the first one wins. */
export function mergeResourceConfigs(...lists: readonly (readonly ResourceConfig[])[]): readonly ResourceConfig[] {
  const merged = new Map<string, ResourceConfig>()
  for (const config of lists.flat()) {
    if (!config?.domain || !config.id || !config.data) continue
    const key = `${config.domain}:${config.id}`
    if (!merged.has(key)) merged.set(key, { ...config, data: plainCopy(config.data) })
  }
  return [...merged.values()]
}

/** Returns true if the item scene is from the creator's own VTube Studio, and not from a package. */
export function isSourceBackedItemSceneResource({ type, stepId, source, raw }: UsedResource): boolean {
  return type === 'itemScene' && Boolean(stepId) && [source, recordOf(raw).source].includes('vts-item-scene')
}

/** An item scene in the package. */
export interface SceneAsset {
  readonly assetId: string
  readonly configData: UnknownRecord
}

/**
 * Returns the item scene for each step, by step id. Takes it from the package's assets, since the scene may have
 * changed after the step was made.
 */
export function buildSourceBackedItemSceneStepAssets(
  stepResources: readonly (UsedResource | StepResource)[],
  assets: readonly PackageAsset[],
): ReadonlyMap<string, SceneAsset> {
  const scenes = new Map(assets.filter(({ domain }) => domain === 'itemScenes').map(asset => [asset.assetId, asset]))
  return new Map(
    stepResources.filter(isSourceBackedItemSceneResource).flatMap(resource => {
      const assetId = livePresetAssetId(resource)
      const configData = scenes.get(assetId)?.configData
      return isRecord(configData) ? [[String(resource.stepId), { assetId, configData: plainCopy(configData) }]] : []
    }),
  )
}
